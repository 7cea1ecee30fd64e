#include "machine/radio/networks.h"

namespace machine {
namespace {

constexpr mac_address home_mac{0x02, 0x48, 0x4F, 0x4D, 0x45, 6};
constexpr mac_address cafe_mac{0x02, 0x43, 0x41, 0x46, 0x45, 1};
constexpr mac_address nameless_mac{0x02, 0, 0, 0, 0, 11};

constexpr int home_signal = -45, cafe_signal = -72, nameless_signal = -60;

}  // namespace

home_network::home_network(air &around, lan_switch &lan)
    : port_{lan.add_port([this](frame_view out) { point_.send(out); })},
      point_{around,
             home_mac,
             {.frame = [this, &lan](frame_view sent) { lan.take(port_, sent); }},
             home_signal}
{
    point_.start(settings());
}

access_point_settings home_network::settings()
{
    return {.name = name,
            .channel = 6,
            .security = {.type = network_security::kind::wpa2, .passphrase = passphrase}};
}

neighbour_networks::neighbour_networks(air &around)
    : cafe_{around, cafe_mac, {}, cafe_signal}, nameless_{around, nameless_mac, {}, nameless_signal}
{
    cafe_.start({.name = "cafe", .channel = 1});
    nameless_.start({.is_hidden = true, .channel = 11});
}

}  // namespace machine
