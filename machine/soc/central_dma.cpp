/*
 * Carries out transfers of the DMA channels as timed steps. Turning a channel on starts the
 * descriptor in its registers. When its step event fires, proceed moves bytes, and once none are
 * left, end_descriptor loads the next descriptor or stops the channel and raises its interrupt. A
 * transfer between memory and memory is done whole after one delay, while one with a device moves
 * as much as the counts in requests_ allow and then waits for set_request to book another step.
 * The channels share one interrupt line, worked out anew whenever their interrupt bits change.
 */
#include "machine/soc/central_dma.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>

#include "machine/core/memory.h"
#include "machine/soc/count_time.h"

namespace machine {
namespace {

// Offsets within one channel's block. The blocks lie channel_stride apart, so 0x2004 is the
// control word of channel 2.
enum dma_register : std::uint32_t {
    config_register = 0x00,
    control_register = 0x04,
    status_register = 0x08,
    source_register = 0x0C,
    destination_register = 0x14,
    fixed_value_register = 0x1C,
    interrupt_enable = 0x20,
    interrupt_status = 0x24,
    interrupt_clear = 0x28,
    timer_register = 0x30,
    link_register = 0x38,
};

// Fields of the configuration.
constexpr std::uint32_t enabled = 1u << 0;
constexpr std::uint32_t source_swapped = 1u << 2;
constexpr std::uint32_t destination_swapped = 1u << 3;
constexpr unsigned source_id_shift = 4;
constexpr unsigned destination_id_shift = 12;
constexpr std::uint32_t device_id = 0x3F;
constexpr std::uint32_t to_device = 1u << 20;
constexpr std::uint32_t from_device = 1u << 21;
constexpr std::uint32_t halt_request = 1u << 23;

// Fields of the control word.
constexpr unsigned source_width_shift = 8;  // an access has 2^n bytes
constexpr unsigned destination_width_shift = 10;
constexpr std::uint32_t source_increments = 1u << 12;
constexpr std::uint32_t destination_increments = 1u << 13;
constexpr unsigned count_shift = 16;  // of bytes

constexpr std::uint32_t channel_active = 1u << 16;  // in the status register

// Fields of the timer register.
constexpr std::uint32_t timer_count = 0x7FF;
constexpr unsigned timer_base_shift = 12;  // a count lasts 10^n microseconds
constexpr std::uint32_t timer_enabled = 1u << 15;

constexpr std::uint32_t link_address = ~3u;  // of the next descriptor, 0: this is the last

constexpr std::uint32_t bytes_per_microsecond = 400;
constexpr nanoseconds descriptor_time = 200ns;
constexpr nanoseconds request_time = 50ns;  // from a device's request to the access

constexpr char device_name[] = "central DMA";

// end_descriptor copies this from memory byte for byte, so the order and size of the fields are
// the layout that the firmware has to write.
struct descriptor {
    std::uint32_t source;
    std::uint32_t destination;
    std::uint32_t link;
    std::uint32_t control;
};

// Reverses the low `width` bytes: for 0x1234 and width 2, the full swap gives 0x34120000, and the
// shift by 16 leaves 0x3412. A single byte comes back as it was.
std::uint32_t swap_bytes(std::uint32_t value, unsigned width)
{
    return __builtin_bswap32(value) >> (32 - 8 * width);
}

// For 0xA005 the count is 5 and the base is 2, so the time is 5 * 100 us = 500 us. The mask of 7
// keeps timer_enabled, the bit above the base, out of the power.
nanoseconds time_out_of(std::uint32_t timer)
{
    return (timer & timer_count) * count_time(1us, timer >> timer_base_shift & 7);
}

}  // namespace

central_dma::central_dma(interrupt_line interrupt) : interrupt_{interrupt}
{
    // The events of a channel capture its address. A deque builds each channel in place and
    // doesn't move it when more are added.
    for (unsigned i = 0; i < channel_count; ++i)
        channels_.emplace_back(*this);
}

void central_dma::raise(channel &which, std::uint32_t interrupt)
{
    which.interrupts |= interrupt;
    update_interrupt();
}

void central_dma::update_interrupt() const
{
    interrupt_.set(std::ranges::any_of(
        channels_, [](auto &each) { return (each.interrupts & each.interrupts_enabled) != 0; }));
}

void central_dma::set_config(channel &which, std::uint32_t value)
{
    // Only the step from off to on starts a descriptor. A halt leaves the enabled bit in the
    // configuration, so a channel that was halted has to be turned off and on again to start.
    bool begins = !(which.config & enabled) && (value & enabled);
    which.config = value;
    if (!(value & enabled) || (value & halt_request))
        stop(which);
    else if (begins) {
        which.active = true;
        // Set once for the whole list: later descriptors don't restart it, and only stop cancels
        // it.
        if (which.timer & timer_enabled)
            which.time_out.after(time_out_of(which.timer));
        begin_descriptor(which);
    }
}

void central_dma::stop(channel &which)
{
    which.active = false;
    which.step.cancel();
    which.time_out.cancel();
}

void central_dma::begin_descriptor(channel &which)
{
    which.bytes_left = which.control >> count_shift;
    // With a device, the step only looks at the requests. Otherwise the delay covers the whole
    // descriptor: 4000 bytes take 200 ns + 4000 * 1000 / 400 ns = 10.2 us. A count of 0 still gets
    // its step, which then ends the descriptor.
    if (which.config & (to_device | from_device))
        which.step.after(request_time);
    else
        which.step.after(descriptor_time + which.bytes_left * 1000ns / bytes_per_microsecond);
}

void central_dma::proceed(channel &which)
{
    if (which.config & (to_device | from_device))
        move_as_requested(which);
    else
        move_memory(which);
    if (which.bytes_left == 0)
        end_descriptor(which);
}

void central_dma::move_memory(channel &which)
{
    constexpr std::uint32_t both = source_increments | destination_increments;
    // A block copy works only where both addresses advance and the destination is memory; memmove
    // lets the two ranges overlap. Everything else goes through move_one in words.
    if ((which.control & both) == both && is_memory(which.destination, which.bytes_left)) {
        auto from = device_memory(device_name, which.source, which.bytes_left);
        auto to = device_memory(device_name, which.destination, which.bytes_left);
        if (!from.empty())
            std::memmove(to.data(), from.data(), from.size());
        which.bytes_left = 0;
    }
    while (which.bytes_left > 0)
        move_one(which, 4);
}

// How many accesses the devices at both ends are ready for.
unsigned central_dma::requested(const channel &which) const
{
    // The neutral value for the minimum below. Callers ask only about channels with a device at
    // one end at least, so it is always replaced.
    unsigned result = UINT_MAX;
    if (which.config & from_device)
        result = requests_[which.config >> source_id_shift & device_id];
    if (which.config & to_device)
        result = std::min(result, requests_[which.config >> destination_id_shift & device_id]);
    return result;
}

void central_dma::move_as_requested(channel &which)
{
    unsigned width_code = which.control >> (which.config & from_device ? source_width_shift
                                                                       : destination_width_shift);
    std::uint32_t width = 1u << (width_code & 3);
    // The count is read again before each access, because the access can make the device call
    // set_request. If it drops to 0 with bytes left, no step is booked here, and the next request
    // continues the transfer.
    while (which.bytes_left > 0 && requested(which) > 0)
        move_one(which, width);
}

void central_dma::move_one(channel &which, std::uint32_t width)
{
    // Cuts the width down at the end of a descriptor: with 3 bytes left and a width of 4, it moves
    // 2 and then 1. There must be at least one byte left, or the width would be 0.
    width = std::bit_floor(std::min(which.bytes_left, width));
    // set_request tests bytes_left, so counting the last bytes after the access could book a step
    // for a descriptor that is already done.
    which.bytes_left -= width;  // first, since the access may change the device's request
    auto value = device_read(device_name, which.source, width);
    bool swaps_source = which.config & source_swapped;
    bool swaps_destination = which.config & destination_swapped;
    // Swapping at both ends gives the original order back, so only a single swap changes the
    // value.
    if (value && swaps_source != swaps_destination)
        value = swap_bytes(*value, width);
    // A failed access gives up the rest of the descriptor. The channel then goes on as if it were
    // done, with the next descriptor or the completion interrupt.
    if (!value || !device_write(device_name, which.destination, *value, width)) {
        which.bytes_left = 0;
        return;
    }
    if (which.control & source_increments)
        which.source += width;
    if (which.control & destination_increments)
        which.destination += width;
}

void central_dma::end_descriptor(channel &which)
{
    std::uint32_t next = which.link & link_address;
    auto bytes =
        next ? device_memory(device_name, next, sizeof(descriptor)) : std::span<std::byte>{};
    // Empty for link 0 and also for an address without readable memory; both end the list. The
    // channel stops before the interrupt rises, so a handler finds it inactive in the status
    // register.
    if (bytes.empty()) {
        stop(which);
        raise(which, complete);
        return;
    }
    descriptor loaded;
    std::memcpy(&loaded, bytes.data(), sizeof loaded);
    which.source = loaded.source;
    which.destination = loaded.destination;
    which.link = loaded.link;
    which.control = loaded.control;
    // Only books an event, so a list that links back to itself goes on as time passes instead of
    // recursing.
    begin_descriptor(which);
}

void central_dma::set_request(unsigned peripheral, unsigned accesses)
{
    // Kept even if no channel waits, since one that starts later reads the count from here.
    requests_[peripheral] = accesses;
    if (accesses == 0)
        return;
    for (channel &each : channels_) {
        bool waits =
            each.active && (each.config & (to_device | from_device)) && each.bytes_left > 0;
        // A step that is already booked will read the new count when it fires.
        if (waits && !each.step.pending() && requested(each) > 0)
            each.step.after(request_time);
    }
}

std::uint32_t central_dma::read(std::uint32_t offset)
{
    const channel &which = channels_[offset / channel_stride];
    switch (offset % channel_stride) {
    case config_register:
        return which.config;
    case control_register:
        return which.control;
    case status_register:
        return which.active ? channel_active : 0;
    case source_register:
        return which.source;
    case destination_register:
        return which.destination;
    case fixed_value_register:
        return which.fixed_value;
    case interrupt_enable:
        return which.interrupts_enabled;
    case interrupt_status:
        return which.interrupts;
    case timer_register:
        return which.timer;
    case link_register:
        return which.link;
    default:
        return 0;
    }
}

void central_dma::write(std::uint32_t offset, std::uint32_t value)
{
    channel &which = channels_[offset / channel_stride];
    switch (offset % channel_stride) {
    case config_register:
        set_config(which, value);
        break;
    case control_register:
        which.control = value;
        break;
    case source_register:
        which.source = value;
        break;
    case destination_register:
        which.destination = value;
        break;
    case fixed_value_register:
        which.fixed_value = value;
        break;
    case interrupt_enable:
        which.interrupts_enabled = value;
        break;
    case interrupt_clear:
        which.interrupts &= ~value;
        break;
    case timer_register:
        which.timer = value;
        break;
    case link_register:
        which.link = value;
        break;
    }
    update_interrupt();
}

}  // namespace machine
