/*
 * Passes Ethernet frames between numbered ports, learning from source addresses which port leads
 * to a station. Frames enter through take(), which sends them to the one known port or floods them
 * to the others. Cables are wired in by callbacks: a change of the uplink's link runs set_link()
 * again for the attached devices.
 */
#include "machine/network/lan_switch.h"

namespace machine {
namespace {

constexpr std::size_t most_stations = 4096;

}  // namespace

lan_switch::lan_switch()
{
    unsigned up = add_port([this](frame_view out) { uplink_.transmit(out); });
    uplink_.on_arrival([this, up] { take(up, uplink_.take()); });
    uplink_.on_link_change([this] {
        for (const auto &set_link : devices_)
            set_link();
    });
}

void lan_switch::attach(cable &device)
{
    unsigned port = add_port([&device](frame_view out) { device.deliver(out); });
    devices_.push_back([this, &device, port] { set_link(device, port); });
    set_link(device, port);
}

void lan_switch::set_link(cable &device, unsigned port)
{
    if (uplink_.has_link())
        device.connect([this, port](frame_view arriving) { take(port, arriving); });
    else
        device.connect(nullptr);
}

unsigned lan_switch::add_port(cable::frame_handler out)
{
    ports_.push_back(std::move(out));
    return static_cast<unsigned>(ports_.size() - 1);
}

void lan_switch::take(unsigned port, frame_view arriving)
{
    if (arriving.size() < 2 * mac_size)
        return;
    mac_address to = ethernet_destination(arriving), from = ethernet_source(arriving);
    // Forgetting everything bounds the table; frames are flooded until their stations are learned
    // again.
    if (stations_.size() >= most_stations)
        stations_.clear();
    // Group addresses are never stored, so frames to them miss the lookup below and are flooded.
    if (!is_group(from))
        stations_[from] = port;
    if (auto known = stations_.find(to); known != stations_.end()) {
        if (known->second != port)
            ports_[known->second](arriving);
        return;
    }
    for (unsigned each = 0; each < ports_.size(); ++each) {
        if (each != port)
            ports_[each](arriving);
    }
}

}  // namespace machine
