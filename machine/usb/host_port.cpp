/*
 * Carries the host stack's transfers to the plugged module and hands back the results after the
 * time the bus would take. submit() only queues a transfer in waiting_; the serving_ event offers
 * the front of the queues to the module, finish() stamps what has ended with its time, and the
 * finishing_ event then calls `done`. Power governs the connection: update_power() switches the
 * module, attach() follows once it has settled and start() has named a host, and detach() ends
 * outstanding transfers as disconnected.
 */
#include "machine/usb/host_port.h"

#include <algorithm>
#include <utility>

namespace machine {

namespace {

constexpr auto settling_time = 100ms;  // from power until the module is found
constexpr auto bulk_byte = 25ns;       // with the protocol's share
constexpr auto control_time = 125us;

constexpr std::uint32_t usbcmd = 0x40, usbsts = 0x44, portsc1 = 0x84;
constexpr std::uint32_t run = 1 << 0, halted = 1 << 12;
constexpr std::uint32_t port_connected = 1 << 0, port_enabled = 1 << 2, port_resume = 1 << 6,
                        port_suspend = 1 << 7, port_power = 1 << 12, port_test = 0xF << 16,
                        port_high_speed = 2u << 26;

constexpr std::uint8_t get_status = 0, clear_feature = 1, set_feature = 3, get_descriptor = 6,
                       get_configuration = 8, set_configuration = 9;
constexpr std::uint8_t device_type = 1, configuration_type = 2;
// Fields of bmRequestType, where 0 stands for a standard request, and for the device itself.
constexpr std::uint8_t request_kind = 0x60, recipient = 0x1F;
constexpr std::uint8_t remote_wakeup = 1;              // a feature
constexpr std::uint8_t remote_wakeup_status = 1 << 1;  // its bit in the answer to get_status

// Little-endian. The bytes 0, 2 at `at` give 0 | 2 << 8 = 0x200, whose high byte is the descriptor
// type in get_descriptor.
unsigned word(const usb_setup_packet &setup, unsigned at)
{
    return setup[at] | setup[at + 1] << 8;
}

usb_result with_data(std::span<const std::uint8_t> data)
{
    return {usb_status::done, data.size(), {data.begin(), data.end()}};
}

}  // namespace

usb_module::~usb_module()
{
    if (!port_)
        return;
    port_->plugged_ = false;
    port_->detach();
    port_->module_ = nullptr;
}

void usb_module::give(unsigned endpoint, std::vector<std::uint8_t> transfer)
{
    if (port_)
        port_->give(endpoint, std::move(transfer));
}

void usb_module::ready(unsigned)
{
    if (port_)
        port_->serving_.after(0ns);
}

// --- the module comes and goes

void usb_host_port::plug(usb_module &module)
{
    unplug();
    module_ = &module;
    module.port_ = this;
    plug_again();
}

void usb_host_port::unplug()
{
    plugged_ = false;
    update_power();
}

void usb_host_port::plug_again()
{
    plugged_ = module_ != nullptr;
    update_power();
}

void usb_host_port::update_power()
{
    bool powered = plugged_ && has_power_();
    if (powered == powered_)
        return;
    // Set before the calls below, so that what the module gives from within power(false) is
    // dropped, and from within power(true) is kept.
    powered_ = powered;
    if (!powered)
        detach();
    module_->power(powered);
    if (powered)
        attaching_.after(settling_time);
}

void usb_host_port::start(host stack)
{
    host_ = std::move(stack);
    command_ |= run;
    update_power();
    // A module powered before the stack came has had its attach() turned away for want of a host,
    // so the wait starts over.
    if (powered_ && !attached_)
        attaching_.after(settling_time);
}

void usb_host_port::attach()
{
    if (!host_ || attached_)
        return;
    attached_ = true;
    suspended_ = may_wake_ = has_woken_ = false;
    configuration_ = 0;
    host_->changed(true);
}

void usb_host_port::detach()
{
    attaching_.cancel();
    // Comes before the test of attached_, as give() keeps offers from power on, before the host
    // has found the module.
    offered_.clear();
    if (!attached_)
        return;
    attached_ = false;
    for (finished &transfer : finished_)
        transfer.result = {usb_status::disconnected, 0};
    for (auto &[queue_number, transfers] : std::exchange(waiting_, {})) {
        for (pending &transfer : transfers)
            finish(std::move(transfer), {usb_status::disconnected, 0});
    }
    host_->changed(false);
}

void usb_host_port::set_suspended(bool suspended)
{
    if (suspended == suspended_)
        return;
    suspended_ = suspended;
    if (!powered_)
        return;
    has_woken_ = false;
    module_->suspend(suspended);
    serving_.after(0ns);
}

// --- transfers

usb_host_port::transfer_id usb_host_port::submit(usb_transfer transfer)
{
    pending next{std::move(transfer), ++last_id_};
    if (attached_) {
        waiting_[next.endpoint.queue_number()].push_back(std::move(next));
        serving_.after(0ns);
    } else {
        finish(std::move(next), {usb_status::disconnected, 0});
    }
    return last_id_;
}

bool usb_host_port::cancel(transfer_id id)
{
    // A transfer that the module has already served can still be withdrawn until it is reported.
    // The bus time it took stays booked in busy_until_.
    bool found = std::erase_if(finished_, [=](const finished &f) { return f.id == id; }) > 0;
    for (auto &[queue_number, transfers] : waiting_)
        found |= std::erase_if(transfers, [=](const pending &p) { return p.id == id; }) > 0;
    // The one removed may have been stuck at the front and held up those behind it.
    serving_.after(0ns);
    return found;
}

void usb_host_port::give(unsigned endpoint, std::vector<std::uint8_t> transfer)
{
    if (!powered_)
        return;
    offered_[usb_endpoint{endpoint, true}.queue_number()].push_back(std::move(transfer));
    // One call of woken() for each suspension, however much the module gives: set_suspended()
    // clears has_woken_. host_ is set here, since may_wake_ comes from a control transfer, which
    // needs an attached host.
    if (suspended_ && may_wake_ && !has_woken_) {
        has_woken_ = true;
        host_->woken();
    }
    serving_.after(0ns);
}

void usb_host_port::serve_all()
{
    for (auto &[queue_number, transfers] : waiting_) {
        // attached_ is tested first, because serve_first() can pull the module out, and then
        // `transfers` refers to a queue that detach() has destroyed.
        while (attached_ && !suspended_ && !transfers.empty() &&
               serve_first(queue_number, transfers)) {
        }
        if (!attached_)
            return;  // the queues are gone
    }
}

bool usb_host_port::serve_first(unsigned queue_number, queue &transfers)
{
    pending &first = transfers.front();
    // extract() removes the fault, so it hits one transfer. Until the endpoint has a transfer at
    // the front, it stays armed.
    if (auto fault = faults_.extract(queue_number)) {
        if (fault.mapped() == usb_status::disconnected) {
            // detach() ends this transfer along with the others, and `first` is no longer valid
            // after it.
            unplug();
            return false;
        }
        if (fault.mapped() != usb_status::no_answer) {
            pending failed = std::move(first);
            transfers.pop_front();
            finish(std::move(failed), {fault.mapped(), 0});
            return true;
        }
        first.is_stuck = true;
    }
    if (first.is_stuck)
        return false;
    std::optional<usb_result> result = exchange(queue_number, first);
    if (!result)
        return false;
    pending ended = std::move(first);
    transfers.pop_front();
    finish(std::move(ended), std::move(*result));
    return true;
}

std::optional<usb_result> usb_host_port::exchange(unsigned queue_number, pending &transfer)
{
    if (transfer.endpoint.number == 0)
        return answer(transfer);
    if (!transfer.endpoint.is_in) {
        if (!module_->take(transfer.endpoint.number, transfer.data))
            return std::nullopt;
        return usb_result{usb_status::done, transfer.data.size()};
    }
    auto &offers = offered_[queue_number];
    if (offers.empty())
        return std::nullopt;
    std::vector<std::uint8_t> data = std::move(offers.front());
    offers.pop_front();
    // The offer is already taken out, so its data is lost with the overflow and the next read gets
    // the next offer.
    if (data.size() > transfer.wanted)
        return usb_result{usb_status::overflow, 0};
    return usb_result{usb_status::done, data.size(), std::move(data)};
}

usb_result usb_host_port::answer(const pending &request)
{
    std::optional<usb_result> standard = answer_standard(request.setup);
    usb_result result = standard ? *standard : module_->control(request.setup, request.data);
    // A control read is cut to the buffer, not failed: with 9 wanted of a 32-byte descriptor, 9
    // bytes come back as done.
    if (request.endpoint.is_in) {
        result.data.resize(std::min<std::size_t>(result.data.size(), request.wanted));
        result.length = result.data.size();
    }
    return result;
}

// Empty for the requests that are the module's.
std::optional<usb_result> usb_host_port::answer_standard(const usb_setup_packet &setup)
{
    if (setup[0] & request_kind)
        return std::nullopt;
    unsigned value = word(setup, 2);
    switch (setup[1]) {
    case get_status:
        return with_data(
            std::array<std::uint8_t, 2>{may_wake_ ? remote_wakeup_status : std::uint8_t{0}});
    case clear_feature:
    case set_feature:
        if ((setup[0] & recipient) == 0 && value == remote_wakeup)
            may_wake_ = setup[1] == set_feature;
        return usb_result{usb_status::done, 0};
    case get_descriptor:
        if (value >> 8 == device_type)
            return with_data(module_->device_descriptor());
        if (value >> 8 == configuration_type)
            return with_data(module_->configuration_descriptor());
        return usb_result{usb_status::stalled, 0};
    case get_configuration:
        return with_data({&configuration_, 1});
    case set_configuration:
        configuration_ = static_cast<std::uint8_t>(value);
        return usb_result{usb_status::done, 0};
    default:
        return usb_result{usb_status::stalled, 0};
    }
}

void usb_host_port::finish(pending transfer, usb_result result)
{
    // For example, two bulk transfers of 512 bytes served at once on an idle bus end after 12.8us
    // and 25.6us. As busy_until_ never goes back, pushing at the end keeps finished_ sorted. A
    // bulk failure has length 0 and takes no time of its own.
    nanoseconds duration = transfer.endpoint.number == 0
                               ? nanoseconds{control_time}
                               : static_cast<std::int64_t>(result.length) * nanoseconds{bulk_byte};
    busy_until_ = std::max(busy_until_, now()) + duration;
    finished_.push_back({busy_until_, transfer.id, std::move(transfer.done), std::move(result)});
    if (!finishing_.pending())
        finishing_.after(finished_.front().at - now());
}

void usb_host_port::report_finished()
{
    while (!finished_.empty() && finished_.front().at <= now()) {
        finished ended = std::move(finished_.front());
        // Out of the queue before `done` runs, which may submit or cancel and so change finished_.
        finished_.pop_front();
        ended.done(std::move(ended.result));
    }
    // `done` may have started the timer through finish(). If cancel() has removed the transfer it
    // was set for, it fires early and is set again here.
    if (!finished_.empty() && !finishing_.pending())
        finishing_.after(finished_.front().at - now());
}

// --- registers

std::uint32_t usb_host_port::read(std::uint32_t offset)
{
    switch (offset) {
    case usbcmd:
        return command_;
    case usbsts:
        return command_ & run ? 0 : halted;
    case portsc1:
        return port_power | port_test_ | (suspended_ ? port_suspend : 0) |
               (attached_ ? port_connected | port_enabled | port_high_speed : 0);
    default:
        return 0;
    }
}

void usb_host_port::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == usbcmd)
        command_ = value;
    if (offset != portsc1)
        return;
    port_test_ = value & port_test;
    // Resume wins when both bits are set, so writing back the value read with the resume bit
    // added, 0x80 | 0x40, ends the suspension. With neither bit the state stays.
    if (value & port_resume)
        set_suspended(false);
    else if (value & port_suspend)
        set_suspended(true);
}

}  // namespace machine
