/*
 * Plays the USB host towards the device controller: it resets the port, gives the device an
 * address, and then moves queued transfers packet by packet. advance_port() takes one step for
 * each firing of port_timer_, which notice_change() sets when the controller reports a change.
 * submit() fills the queues, schedule() starts a turn when the bus is free, and serve_endpoints()
 * runs it while serve() adds the cost of each packet to busy_until_. A queue whose front got a NAK
 * is passed over until its bit in waiting_ is cleared.
 */
#include "machine/usb/usb_cable.h"

#include <algorithm>
#include <utility>

namespace machine {

namespace {

constexpr auto reset_time = 10ms;
constexpr auto high_speed_byte = 20ns;  // with the protocol's share
constexpr auto full_speed_byte = 850ns;
constexpr std::size_t packet_overhead = 8;
constexpr int packets_in_a_turn = 32;
constexpr usb_setup_packet set_address_2{0x00, 5, 2};  // SET_ADDRESS is request 5

}  // namespace

usb_cable::usb_cable(usb_device_controller &controller) : controller_{controller}
{
    controller_.on_change([this](std::uint32_t endpoint_bits) { notice_change(endpoint_bits); });
}

// --- the port

void usb_cable::plug(host plugged_in)
{
    host_ = std::move(plugged_in);
    reset();
}

void usb_cable::unplug()
{
    state_ = port_state::unplugged;
    port_timer_.cancel();
    controller_.disconnect();
    fail_all();
}

void usb_cable::reset()
{
    // Changed before fail_all(), so that a `done` which submits again is turned away as
    // disconnected instead of queued.
    state_ = port_state::waiting_for_device;
    fail_all();
    port_timer_.after(0ns);
}

// Called in the middle of a register access, so the work is left to events.
void usb_cable::notice_change(std::uint32_t endpoint_bits)
{
    if (state_ == port_state::unplugged)
        return;
    // In ending_reset the timer is left alone while the controller runs, as setting it to 0 would
    // cut reset_time short.
    if (!controller_.is_running() || state_ == port_state::waiting_for_device ||
        state_ == port_state::resetting)
        port_timer_.after(0ns);
    // Control transfers of both directions wait in queue 0.
    waiting_ &= ~(endpoint_bits | (endpoint_bits >> usb_device_controller::endpoints & 1));
    schedule();
}

// A real host would reset again and again until a sleeping device follows. This one holds the
// reset.
void usb_cable::advance_port()
{
    if (!controller_.is_running()) {
        if (state_ != port_state::waiting_for_device) {
            // Comes first, so the transfers have ended and the port can be plugged again by the
            // time the host hears of it.
            unplug();
            host_.detached();
        }
    } else if (state_ == port_state::waiting_for_device) {
        state_ = port_state::resetting;
        controller_.begin_reset();
    } else if (state_ == port_state::resetting && controller_.reset_was_noticed()) {
        state_ = port_state::ending_reset;
        port_timer_.after(reset_time);
    } else if (state_ == port_state::ending_reset) {
        // submit() refuses transfers in any other state, and give_address() submits one.
        state_ = port_state::enabled;
        give_address(controller_.end_reset(host_.has_high_speed));
    }
}

void usb_cable::give_address(bool is_high_speed)
{
    byte_time_ = is_high_speed ? high_speed_byte : full_speed_byte;
    submit({.setup = set_address_2, .done = [=, this](const usb_result &result) {
                if (result.status == usb_status::done)
                    host_.attached(is_high_speed);
            }});
}

void usb_cable::fail_all()
{
    waiting_ = 0;
    // The queues are emptied before the callbacks, which may call submit() or cancel() while this
    // loop runs.
    for (std::deque<pending> &queue : std::exchange(queues_, {})) {
        for (pending &transfer : queue)
            transfer.done({usb_status::disconnected, transfer.length});
    }
}

// --- transfers

usb_cable::transfer_id usb_cable::submit(usb_transfer transfer)
{
    if (state_ != port_state::enabled ||
        transfer.endpoint.number >= usb_device_controller::endpoints) {
        transfer.done(
            {state_ == port_state::enabled ? usb_status::no_answer : usb_status::disconnected, 0});
        return 0;
    }
    usb_endpoint endpoint = transfer.endpoint;
    queues_[endpoint.queue_number()].push_back(
        {std::move(transfer), ++last_id_, endpoint.number == 0 ? stage::setup : stage::data});
    schedule();
    return last_id_;
}

bool usb_cable::cancel(transfer_id id)
{
    for (unsigned queue = 0; queue < queues_.size(); ++queue) {
        if (std::erase_if(queues_[queue],
                          [=](const pending &transfer) { return transfer.id == id; })) {
            // The bit was for the transfer at the front. If one behind it was cancelled, the front
            // is merely tried again and may get another NAK.
            waiting_ &= ~(1u << queue);
            schedule();
            return true;
        }
    }
    return false;
}

bool usb_cable::has_work(unsigned queue) const
{
    return !queues_[queue].empty() && !(waiting_ >> queue & 1);
}

void usb_cable::schedule()
{
    if (serving_.pending())
        return;
    for (unsigned queue = 0; queue < queues_.size(); ++queue) {
        if (has_work(queue)) {
            serving_.after(std::max(busy_until_ - now(), 0ns));
            return;
        }
    }
}

void usb_cable::serve_endpoints()
{
    busy_until_ = std::max(busy_until_, now());
    for (unsigned queue = 0; queue < queues_.size(); ++queue) {
        // The limit gives the other queues their share when one has much to move. A NAK or an
        // empty queue ends its part sooner.
        for (int packet = 0; packet < packets_in_a_turn && has_work(queue); ++packet)
            serve(queues_[queue]);
    }
    // A transfer submitted meanwhile may have scheduled the next turn too early.
    serving_.cancel();
    schedule();
}

void usb_cable::serve(std::deque<pending> &queue)
{
    std::size_t before = queue.front().length;
    std::optional<usb_status> status = exchange_packet(queue.front());
    // 512 bytes at high speed cost (512 + 8) * 20ns = 10.4us. A setup packet or a NAK adds nothing
    // to length and costs 8 * 20ns = 160ns.
    busy_until_ += (queue.front().length - before + packet_overhead) * byte_time_;
    if (!status)
        return;
    // Removed before `done` runs, which may submit to this queue or unplug the cable.
    pending ended = std::move(queue.front());
    queue.pop_front();
    ended.data.resize(ended.endpoint.is_in ? ended.length : 0);
    ended.done({*status, ended.length, std::move(ended.data)});
}

// Returns how the transfer ends. After a NAK it returns nothing, and the transfer waits until the
// firmware has primed the endpoint.
std::optional<usb_status> usb_cable::end_or_wait(usb_handshake answer, usb_endpoint endpoint)
{
    if (answer == usb_handshake::nak) {
        waiting_ |= 1u << endpoint.queue_number();
        return std::nullopt;
    }
    return answer == usb_handshake::ack     ? usb_status::done
           : answer == usb_handshake::stall ? usb_status::stalled
                                            : usb_status::no_answer;
}

// Returns how the transfer has ended, if it has.
std::optional<usb_status> usb_cable::exchange_packet(pending &transfer)
{
    usb_endpoint endpoint = transfer.endpoint;
    std::size_t total = endpoint.is_in ? transfer.wanted : transfer.data.size();
    if (transfer.at == stage::setup) {
        controller_.take_setup(transfer.setup);
        transfer.at = total > 0 ? stage::data : stage::status;
        return std::nullopt;
    }
    if (transfer.at == stage::status) {
        std::vector<std::uint8_t> nothing;
        // The status stage runs against the data: after an IN stage the host sends an empty
        // packet, otherwise it fetches one.
        bool had_in_stage = endpoint.is_in && total > 0;
        return end_or_wait(had_in_stage ? controller_.take_packet(0, {})
                                        : controller_.give_packet(0, nothing),
                           endpoint);
    }

    std::size_t full_size = controller_.packet_size(endpoint),
                size = std::min(full_size, total - transfer.length);
    usb_handshake answer =
        endpoint.is_in
            ? controller_.give_packet(endpoint.number, transfer.data)
            : controller_.take_packet(endpoint.number,
                                      std::span{transfer.data}.subspan(transfer.length, size));
    // length and stage are unchanged, so after a NAK the same packet is tried again.
    if (answer != usb_handshake::ack)
        return end_or_wait(answer, endpoint);
    // With 100 wanted and packets of 64, a second full packet makes 128 bytes. length stays 64,
    // and serve() cuts the data to that.
    if (endpoint.is_in && transfer.data.size() > total)
        return usb_status::overflow;
    if (endpoint.is_in)
        size = transfer.data.size() - transfer.length;
    transfer.length += size;
    // A short packet ends the data stage. An OUT transfer of 1024 bytes in packets of 512 ends
    // after the second, or with ends_with_zero_length after a third of size min(512, 0) = 0.
    if (size == full_size && (transfer.length < total || transfer.ends_with_zero_length))
        return std::nullopt;
    transfer.at = stage::status;
    return endpoint.number == 0 ? std::nullopt : std::optional{usb_status::done};
}

}  // namespace machine
