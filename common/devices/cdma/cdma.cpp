/*
 * Moves data between memory and peripherals over the channels of a DMA controller. CdmaTransfer()
 * takes an idle channel, and CdmaProcess() cuts the request into a batch of linked descriptors and
 * starts the controller. At the completion interrupt complete() starts the next batch or reports
 * the end, by an event flag to a waiting caller or by the callback. What is still to be moved
 * stands in the channel's rest, which caller and interrupt share; the idle flag keeps a second
 * transfer out. cdma_init() must come first, then CdmaOpen(), and the channel's flow and control
 * bits must be set before a transfer, which reads them back from the registers.
 */
#include "common/devices/cdma/cdma.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cdma/cdma_channels.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/interrupt/irq.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

cdma_channel_t *cdma_channel = nullptr;

namespace {

constexpr std::uint32_t max_descriptor_bytes = 0xFFFF;
constexpr unsigned batch = 64;  // descriptors that a channel works on without the core

// Set while no transfer owns the channel. Being open is a separate matter.
constexpr std::uint32_t idle_flag = 1;              // of cdma_channel_t::idle
constexpr std::uint32_t channel_active = 1u << 16;  // of ChStatus
// Bits of ChTimer.
constexpr std::uint32_t timer_count = 0x7FF;
constexpr std::uint32_t timer_enable = 1u << 15;

const cdma_block_t *config = nullptr;
// A handle points into this array, so a handle kept after closing reads -1 until the channel is
// opened again.
int *cdma_handles = nullptr;            // by channel: its number while it is open, else -1
cdma_descriptor_t *CdmaLink = nullptr;  // a batch for each channel
std::uint32_t largest_descriptor = 0;   // whole cache lines
// An event group has 32 flags, so channel numbers must stay below 32.
tx_event_flags completions;             // of transfers that somebody waits for, a flag a channel
// Lets one caller at a time search for a free channel in CdmaOpen().
tx_semaphore open_semaphore;

std::uint32_t register_address(unsigned channel, cdma_register offset)
{
    return config->base + channel * config->channel_stride + offset;
}

cdma_flow_t flow_of(unsigned channel)
{
    std::uint32_t flow = cdma_read(channel, ChCfg) >> cfg_flow_shift & cfg_flow;
    DBG_ASSERT_TEXT("CdmaProcess: unsupported transfer type",
                    flow <= cdma_peripheral_to_peripheral);
    return static_cast<cdma_flow_t>(flow);
}

// --- building transfers

void check_addresses(unsigned channel, const cdma_rest_t &wanted)
{
    // Only an end that lies in memory must be aligned; a peripheral's address is not checked here.
    cdma_flow_t flow = flow_of(channel);
    bool from_memory = flow == cdma_memory_to_memory || flow == cdma_memory_to_peripheral;
    bool to_memory = flow == cdma_memory_to_memory || flow == cdma_peripheral_to_memory;
    DBG_ASSERT_TEXT("CdmaProcess: Source address is not 4 byte aligned",
                    !from_memory || wanted.source % 4 == 0);
    DBG_ASSERT_TEXT("CdmaProcess: Destination address is not 4 byte aligned",
                    !to_memory || wanted.destination % 4 == 0);
    if (flow != cdma_memory_to_memory)
        return;
    std::uint32_t control = cdma_read(channel, ChCtrl);
    // Modulo 2^32, so the one that would be negative is large.
    std::uint32_t ahead = wanted.destination - wanted.source;
    std::uint32_t behind = wanted.source - wanted.destination;
    // For source 0x1000 and length 0x20, destination 0x1010 is 0x10 ahead and overlaps.
    // Destination 0x1020 does not: ahead is 0x20, and behind wraps to 0xFFFFFFE0. An address that
    // stays fixed is not checked for running into the other.
    bool overlaps = ahead == 0 || ((control & ctrl_source_increment) && ahead < wanted.length) ||
                    ((control & ctrl_destination_increment) && behind < wanted.length);
    DBG_ASSERT_TEXT("CdmaProcess: Src/Dest overlap error", !overlaps);
}

// Copies some leading bytes with the processor. A fixed source address is one word.
void copy_by_core(cdma_rest_t &rest, std::uint32_t length, std::uint32_t control)
{
    auto *to = bus_pointer<std::uint8_t>(rest.destination);
    auto *from = bus_pointer<std::uint8_t>(rest.source);
    if (control & ctrl_source_increment) {
        std::memcpy(to, from, length);
        rest.source += length;
    } else {
        // Repeats the word's four bytes: a length of 6 takes bytes 0, 1, 2, 3, 0, 1.
        for (std::uint32_t i = 0; i < length; ++i)
            to[i] = from[i % 4];
    }
    rest.destination += length;
    rest.length -= length;
}

// Builds descriptors for the remaining bytes. In a memory copy, a tail shorter than a cache line is
// left to the processor, since the line's other bytes may be dirty in the cache.
unsigned cut_descriptors(cdma_rest_t &rest, bool within_memory, std::uint32_t control,
                         cdma_descriptor_t *list)
{
    std::uint32_t line = cpu_get_dcache_line_size();
    // Peripheral transfers go down to the last byte, as no processor copy follows for them.
    std::uint32_t least = within_memory ? line : 1;
    unsigned count = 0;
    for (; count < batch && rest.length >= least; ++count) {
        std::uint32_t length = std::min(rest.length, largest_descriptor);
        // Changes only a last, short piece, because largest_descriptor is whole lines already.
        // With lines of 32 bytes, 100 becomes 96 and 4 bytes stay in rest.
        if (within_memory)
            length -= length % line;
        list[count] = {.source = rest.source,
                       .destination = rest.destination,
                       .next = 0,
                       .control = length << ctrl_count_shift | control};
        // The controller follows bus addresses. The last descriptor keeps next at 0, which ends
        // the list.
        if (count > 0)
            list[count - 1].next = bus_address(&list[count]);
        // A fixed address, such as a peripheral's data register, stays the same in all
        // descriptors.
        if (control & ctrl_source_increment)
            rest.source += length;
        if (control & ctrl_destination_increment)
            rest.destination += length;
        rest.length -= length;
    }
    return count;
}

// Invalidates whole lines only: the last one may also hold what lies behind the buffer.
void maintain_cache(const cdma_rest_t &moved, cdma_flow_t flow, std::uint32_t control)
{
    std::uint32_t line = cpu_get_dcache_line_size();
    if ((flow == cdma_memory_to_memory || flow == cdma_peripheral_to_memory) &&
        (control & ctrl_destination_increment))
        cpu_dcache_invalidate_range(bus_pointer<void>(moved.destination),
                                    moved.length - moved.length % line);
    // The controller reads memory, not the cache, so what the core has written to the source must
    // be there before the start.
    if (flow == cdma_memory_to_memory || flow == cdma_memory_to_peripheral)
        cpu_dcache_clean_range(bus_pointer<void>(moved.source), moved.length);
}

// The time-out ends nothing: cdma_isr() only acknowledges its interrupt.
void set_time_out(unsigned channel, std::uint32_t time_out)
{
    // The count has 11 bits, so 0x7FF is the largest time-out that arrives whole.
    cdma_write_bits(channel, ChTimer, timer_count | timer_enable,
                    (time_out & timer_count) | timer_enable);
    cdma_write_bits(channel, ChIntEn, int_time_out, int_time_out);
}

// Starts the next part of the channel's transfer, and leaves the rest for the interrupt. Returns
// false when all has been moved without the controller.
bool CdmaProcess(unsigned channel)
{
    cdma_channel_t &my = cdma_channel[channel];
    cdma_descriptor_t *list = CdmaLink + batch * channel;
    cdma_flow_t flow = flow_of(channel);
    bool within_memory = flow == cdma_memory_to_memory;
    std::uint32_t control = cdma_read(channel, ChCtrl) & 0xFFFF;  // without a byte count
    std::uint32_t line = cpu_get_dcache_line_size();

    // Brings the destination to the start of a cache line. With lines of 32 bytes, destination
    // 0x1010 and length 100, the core copies 16 bytes, a descriptor takes 64 and the core copies
    // the last 20. The minimum matters for a copy that ends before the line does.
    if (within_memory && my.rest.destination % line != 0)
        copy_by_core(my.rest, std::min(line - my.rest.destination % line, my.rest.length), control);
    // Kept from before the cutting, which advances rest. Once the new rest is subtracted, moved
    // covers just the bytes of this batch, and the cache is maintained for those alone.
    cdma_rest_t moved = my.rest;
    unsigned count = cut_descriptors(my.rest, within_memory, control, list);
    moved.length -= my.rest.length;
    // True only when the batch reaches the end of the copy. The length is then 0, so complete()
    // will not look for another part.
    if (within_memory && my.rest.length < line)
        copy_by_core(my.rest, my.rest.length, control);
    // Also the way out for a length of 0.
    if (count == 0)
        return false;

    maintain_cache(moved, flow, control);
    // The controller fetches the descriptors from memory, so they must have left the cache before
    // the start.
    cpu_dcache_clean_range(list, count * sizeof(cdma_descriptor_t));
    // A caller without a callback uses the time-out for its own wait in CdmaTransfer() instead.
    if (my.callback && my.rest.time_out != 0)
        set_time_out(channel, my.rest.time_out);
    cdma_start(channel, list[0], cdma_read(channel, ChCfg));
    return true;
}

// --- ending transfers

// After this the transfer moves no more data and raises no interrupt.
void stop(unsigned channel)
{
    // The interrupt goes off first and the remaining length is dropped, so that complete() cannot
    // start another batch while the channel is being halted.
    cdma_write(channel, ChIntEn, 0);
    cdma_channel[channel].rest.length = 0;
    cdma_write_bits(channel, ChCfg, cfg_halt, cfg_halt);
    // The channel may still be finishing an access, so it is disabled only after a pause. Because
    // of the sleep, this must run in a thread and with interrupts enabled.
    if (cdma_read(channel, ChStatus) & channel_active) {
        tx_thread_sleep(1);  // for the channel to come to rest
        if (cdma_read(channel, ChStatus) & channel_active)
            LOG_LINE(devices_log_id, LOG_ERR, "\n\t%s LOOP WARRING!\n\r", "CdmaTransferHalt");
    }
    cdma_write_bits(channel, ChCfg, cfg_enable | cfg_halt, 0);
    // A completion left pending would otherwise be taken for the end of the next transfer.
    cdma_clear_status(channel);
}

bool wait_for_completion(unsigned channel, std::uint32_t ticks)
{
    std::uint32_t actual;
    // Getting the flag also clears it, so each completion is seen once. TX_NO_EVENTS means that
    // the ticks ran out.
    tx_status result = tx_event_flags_get(completions, 1u << channel, TX_OR_CLEAR, &actual, ticks);
    DBG_ASSERT_VALUE(result == TX_SUCCESS || result == TX_NO_EVENTS, result);
    return result == TX_SUCCESS;
}

void complete(unsigned channel)
{
    cdma_channel_t &my = cdma_channel[channel];
    // Must come before the next part is started, or that part's own completion could be wiped out.
    cdma_clear_status(channel);
    cdma_write_bits(channel, ChCfg, cfg_enable, 0);
    if (my.rest.length > 0 && CdmaProcess(channel))
        return;
    // The waiting thread releases the channel itself, after it has seen the flag.
    if (!my.callback) {
        tx_event_flags_set(completions, 1u << channel, TX_OR);
        return;
    }
    // The channel is still taken during the callback, so a CdmaTransfer() on it from there returns
    // 0 and a CdmaClose() returns -1.
    my.callback(my.context, 1);
    cdma_release(channel);
}

// All channels may share the interrupt.
void cdma_isr(std::uint32_t)
{
    for (unsigned channel = 0; channel < config->number_of_channels; ++channel) {
        // A channel whose interrupts were switched off by stop() or CdmaTransferHalt() is passed
        // over, even if its status is still set.
        std::uint32_t pending = cdma_read(channel, ChIntStatus) & cdma_read(channel, ChIntEn);
        if (pending & int_complete)
            complete(channel);
        if (pending & int_time_out)
            cdma_write(channel, ChIntClr, int_time_out);
    }
}

void create(unsigned channel)
{
    cdma_handles[channel] = -1;
    tx_status status = tx_event_flags_create(cdma_channel[channel].idle, "CDMA");
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    // A new event group has no flags set, which would mean busy. This makes the channel available,
    // before its interrupt is attached.
    cdma_release(channel);
    cdma_attach_interrupt(channel);
}

}  // namespace

const cdma_block_t &cdma_block()
{
    return *config;
}

std::uint32_t cdma_read(unsigned channel, cdma_register offset)
{
    return bus_read32(register_address(channel, offset));
}

void cdma_write(unsigned channel, cdma_register offset, std::uint32_t value)
{
    bus_write32(register_address(channel, offset), value);
}

void cdma_write_bits(unsigned channel, cdma_register offset, std::uint32_t mask,
                     std::uint32_t value)
{
    bus_write_bits(register_address(channel, offset), mask, value);
}

void cdma_clear_status(unsigned channel)
{
    // Writes 8, 4, 2 and 1; the halving then gives 0 and ends the loop.
    for (std::uint32_t bit = 8; bit != 0; bit /= 2)  // the register takes one at a time
        cdma_write(channel, ChIntClr, bit);
}

unsigned cdma_channel_of(cdma_handle_t handle)
{
    DBG_ASSERT(NULL != handle);
    auto channel = static_cast<unsigned>(*handle);
    // Catches a closed handle too: its -1 becomes a huge unsigned number.
    DBG_ASSERT(channel < config->number_of_channels);
    DBG_ASSERT(cdma_channel[channel].open == true);
    return channel;
}

bool cdma_take(unsigned channel)
{
    std::uint32_t actual;
    // Testing and clearing the flag is one step, so of two callers only one gets the channel. It
    // never waits, and a taken channel gives false.
    return tx_event_flags_get(cdma_channel[channel].idle, idle_flag, TX_OR_CLEAR, &actual,
                              TX_NO_WAIT) == TX_SUCCESS;
}

void cdma_release(unsigned channel)
{
    tx_event_flags_set(cdma_channel[channel].idle, idle_flag, TX_OR);
}

void cdma_start(unsigned channel, const cdma_descriptor_t &first, std::uint32_t configuration)
{
    // The registers take the first descriptor's contents; the controller fetches the others itself
    // through ChLink.
    cdma_write(channel, ChSrc, first.source);
    cdma_write(channel, ChDst, first.destination);
    cdma_write(channel, ChCtrl, first.control);
    cdma_write(channel, ChLink, first.next);
    cdma_write_bits(channel, ChIntEn, int_complete, int_complete);
    // Has to be last, since the enable bit starts the channel with whatever the other registers
    // hold.
    cdma_write(channel, ChCfg, (configuration & ~cfg_halt) | cfg_enable);
}

void cdma_attach_interrupt(unsigned channel)
{
    int interrupt = config->channel_interrupts[channel];
    // A negative number means that there is no interrupt to attach for this channel.
    if (interrupt < 0)
        return;
    auto number = static_cast<unsigned>(interrupt);
    irq_attach_handler(number, irq_any_slot, cdma_isr, number);
    irq_enable(number);
}

void cdma_detach_interrupt(unsigned channel)
{
    int interrupt = config->channel_interrupts[channel];
    if (interrupt < 0)
        return;
    auto number = static_cast<unsigned>(interrupt);
    irq_disable(number);
    irq_detach_handler(number);
}

void cdma_init()
{
    // A second call halts here, before it could replace arrays that open handles point into.
    DBG_ASSERT(config == NULL);
    int result = cdma_config(&config);
    DBG_ASSERT(result == OK);
    DBG_ASSERT(config != NULL);
    // With cache lines of 32 bytes this is 0xFFE0, so in a memory copy each full descriptor ends
    // on a line border.
    largest_descriptor = max_descriptor_bytes - max_descriptor_bytes % cpu_get_dcache_line_size();

    std::uint32_t count = config->number_of_channels;
    cdma_handles = static_cast<int *>(mem_calloc(count, sizeof(int)));
    DBG_ASSERT(NULL != cdma_handles);
    cdma_channel = static_cast<cdma_channel_t *>(mem_calloc(count, sizeof(cdma_channel_t)));
    DBG_ASSERT(cdma_channel != NULL);
    CdmaLink =
        static_cast<cdma_descriptor_t *>(mem_calloc(count * batch, sizeof(cdma_descriptor_t)));
    DBG_ASSERT(CdmaLink != NULL);

    // Has to exist before create() attaches the interrupts, whose handler sets these flags.
    tx_status status = tx_event_flags_create(completions, "Cdma");
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    for (unsigned channel = 0; channel < count; ++channel)
        create(channel);
    status = tx_semaphore_create(open_semaphore, "CDMA", 1);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    cdma_cmd_init();
    cdma_pwr_init();
}

int CdmaGetNumChannels(std::uint32_t *count)
{
    *count = config->number_of_channels;
    return OK;
}

int CdmaOpen(int wanted, cdma_handle_t *handle)
{
    int count = static_cast<int>(config->number_of_channels);
    DBG_ASSERT(wanted >= CDMA_FIND_CHANNEL && wanted < count);
    // A given number makes the range a single channel, so the loop returns -1 if that one is open.
    // CDMA_FIND_CHANNEL tries them all from 0 up.
    int first = wanted == CDMA_FIND_CHANNEL ? 0 : wanted;
    int last = wanted == CDMA_FIND_CHANNEL ? count - 1 : wanted;
    // Without it two callers could both see the same channel as not open.
    semaphore_guard guard{open_semaphore};
    for (int channel = first; channel <= last; ++channel) {
        if (cdma_channel[channel].open)
            continue;
        cdma_channel[channel].open = true;
        cdma_handles[channel] = channel;
        *handle = &cdma_handles[channel];
        return OK;
    }
    return -1;
}

int CdmaClose(cdma_handle_t handle)
{
    unsigned channel = cdma_channel_of(handle);
    // Taking the channel is the test that no transfer is running.
    if (!cdma_take(channel)) {
        LOG_LINE(devices_log_id, LOG_ERR, "[cdma]close failed channel in use\n");
        return -1;
    }
    // The flag must be set again, or the next one to open the channel would find it busy for ever.
    cdma_release(channel);
    cdma_handles[channel] = -1;
    cdma_channel[channel].open = false;  // last: from here on the channel may be another's
    return OK;
}

int CdmaTransfer(cdma_handle_t handle, std::uint32_t source, std::uint32_t destination,
                 std::uint32_t length, std::uint32_t time_out, cdma_callback_t callback,
                 void *context)
{
    // The result is the length when the data has been moved or, with a callback, when the transfer
    // has started. It is 0 when the request was not accepted, and -1 when the wait timed out.
    unsigned channel = cdma_channel_of(handle);
    if (!cdma_take(channel))
        return 0;
    cdma_channel_t &my = cdma_channel[channel];
    my.rest = {source, destination, length, time_out};
    my.callback = callback;
    my.context = context;
    check_addresses(channel, my.rest);

    // Invalidating a part of a cache line would destroy what lies beside the buffer.
    if (flow_of(channel) == cdma_peripheral_to_memory &&
        destination % cpu_get_dcache_line_size() != 0) {
        cdma_release(channel);
        return 0;
    }
    // The core has moved everything, so no interrupt will come. The returned length is the only
    // sign of the end, even if a callback was given.
    if (!CdmaProcess(channel)) {
        cdma_release(channel);
        return static_cast<int>(length);
    }
    // From here on the channel belongs to the interrupt, and complete() releases it after the
    // callback.
    if (callback)
        return static_cast<int>(length);

    // Here the time-out counts the kernel's ticks, and 0 waits without limit.
    bool completed = wait_for_completion(channel, time_out != 0 ? time_out : TX_WAIT_FOREVER);
    if (!completed) {
        stop(channel);
        // This also removes a flag set at the last moment, which would otherwise end the next
        // transfer's wait too early.
        completed = wait_for_completion(channel, TX_NO_WAIT);  // it may just have ended
    }
    cdma_release(channel);
    return completed ? static_cast<int>(length) : -1;
}

int CdmaTransferHalt(cdma_handle_t handle)
{
    unsigned channel = cdma_channel_of(handle);
    // Only transfers with a callback can be halted. The others have a thread waiting, which stops
    // them itself on a time-out.
    DBG_ASSERT(cdma_channel[channel].callback != NULL);
    {
        irq_guard masked;  // the transfer may end, and be called back, at any moment
        // If the channel can be taken, nothing is running: the flag is put back and the caller
        // gets -1.
        if (cdma_take(channel)) {
            cdma_release(channel);
            return -1;
        }
        // Keeps complete() away from this channel once the guard ends. The guard must end before
        // stop(), which may sleep.
        cdma_write(channel, ChIntEn, 0);
    }
    stop(channel);
    // complete() will not run for a halted transfer, so the release happens here, and the callback
    // is not called.
    cdma_release(channel);
    return OK;
}
