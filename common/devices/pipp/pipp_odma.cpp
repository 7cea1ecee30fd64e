// pipp_odma.cpp: the output channels.
#include <algorithm>

#include "common/base/shell/cmd.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/registers/registers.h"

// Receives the pipeline's four colour planes by DMA, one channel for each. A user opens a channel,
// sets the line width, queues buffers, starts the transfer and may wait for its end. Buffers are
// split into descriptors of one row each. At a chain's end the interrupt handler sets the
// channel's bit in `chain_done`, which wakes the waiting thread, while the driver's thread
// separately takes back finished descriptors and starts whatever has been queued since.
// Initialisation must come first, since it fills in the base addresses and creates the semaphore
// and the event flags.
struct pipp_odma_handle_t : pipp_channel_t {};

namespace {

constexpr std::uint32_t open_cookie = 0xBBCC1234;
constexpr std::uint32_t core_interrupts = 1;  // what it reports isn't known

tx_semaphore opening;
tx_event_flags chain_done;  // bit n for channel n
pipp_odma_handle_t channels[NUM_PIPP_ODMA_CHANNELS];

// The cookie is set by opening and cleared by pipp_channel_close(), so a handle kept after closing
// is recognised as closed.
bool is_open(const pipp_odma_handle_t *handle)
{
    return handle && handle->cookie == open_cookie;
}

// Packs a configuration with every field at its default. It needs the base address, which
// pipp_odma_init() sets before calling it.
void write_config(const pipp_odma_handle_t &channel)
{
    bus_write32(channel.base + UDMA_UCR, udma_pack_config({}));
}

// Closes the whole channel, which frees its descriptors.
void odma_free_descriptors(pipp_odma_handle_t &handle)
{
    PIPP_TRACE("PIPP ODMA num available nodes: %d, num in use nodes %d\n",
               handle.descriptors.count_available(), handle.descriptors.count_in_use());
    // Reports a descriptor still in use, which must happen before the close below frees the list.
    if (std::uint32_t first = handle.descriptors.first_in_use())
        PIPP_TRACE("PIPP ODMA: freeing IN USE descriptor: 0x%x, list node\n", first);
    pipp_channel_close(handle);
}

}  // namespace

int pipp_odma_open(pipp_odma_handle_t **handle, std::uint32_t chan)
{
    PIPP_TRACE("%s ENTRY chan %d\n", __func__, chan);
    DBG_ASSERT_TEXT("(chan >= 0) && (chan < NUM_PIPP_ODMA_CHANNELS)",
                    chan < NUM_PIPP_ODMA_CHANNELS);
    // Makes the check and the setting of the cookie one step for competing threads.
    semaphore_guard guard{opening};
    pipp_odma_handle_t &channel = channels[chan];
    int result = is_open(&channel) ? -1 : 0;
    if (result == 0) {
        PIPP_TRACE("PIPP ODMA: opened\n");
        channel.cookie = open_cookie;
        // Zero makes pipp_add_output_dma_buffer() assert until the user has set a width.
        channel.line_width = 0;
        channel.descriptors.open("pogo odma driver mutex");
        // The last user may not have waited for its chain.
        tx_event_flags_set(chain_done, ~(1u << chan), TX_AND);
        bus_write32(channel.base + UDMA_UIER, udma_int_all);
        bus_write32(channel.base + pipp_core_int_enable, core_interrupts);
        udma_pulse_enable(channel.base + UDMA_UCR);
        *handle = &channel;
    }
    PIPP_TRACE("%s EXIT result %d\n", __func__, result);
    return result;
}

int pipp_odma_close(pipp_odma_handle_t *handle)
{
    DBG_ASSERT_TEXT("odma_channel[chan].open == true", is_open(handle));
    PIPP_TRACE("PIPP ODMA: close %d\n", handle->chan);
    // A busy engine is reported, but the close goes ahead and resets it.
    if (udma_is_busy(handle->base))
        PIPP_ERROR("PIPP ODMA: channel %d is BUSY during close!!!\n", handle->chan);
    odma_free_descriptors(*handle);
    PIPP_TRACE("PIPP ODMA: closed\n");
    return 0;
}

int pipp_odma_apply_config(pipp_odma_handle_t *handle)
{
    DBG_ASSERT(is_open(handle));
    write_config(*handle);
    return 0;
}

int pipp_odma_register_notification_callback(pipp_odma_handle_t *handle,
                                             pipp_dma_callback_t callback)
{
    DBG_ASSERT(is_open(handle));
    handle->callback = callback;
    return 0;
}

void pipp_odma_set_line_width_in_bytes(pipp_odma_handle_t *handle, std::uint32_t bytes)
{
    DBG_ASSERT(is_open(handle));
    PIPP_MEMLOG("PIPP ODMA: %s %d\n", __func__, bytes);
    bus_write32(handle->base + pipp_core_line_width, bytes);
    // Determines the size of descriptors queued from now on. Those already queued keep theirs.
    handle->line_width = bytes;
}

int pipp_add_output_dma_buffer(pipp_odma_handle_t *handle, void *buffer, std::uint32_t size,
                               void *user_data)
{
    // With a width of 0 the loop below would never advance.
    DBG_ASSERT(is_open(handle) && handle->line_width != 0);
    PIPP_MEMLOG("%s chan %d size %d\n", __func__, handle->chan, size);
    const std::uint32_t max_desc_bytes = pipp_row_lines * handle->line_width;
    // With lines of 1000 bytes, a buffer of 10000 becomes descriptors of 4000, 4000 and 2000
    // bytes. The last one is marked where no more than a full row is left, so a buffer of exactly
    // 8000 ends with its second descriptor.
    for (std::uint32_t done = 0; done < size; done += max_desc_bytes) {
        const std::uint32_t left = size - done;
        const pipp_buffer_part row{static_cast<std::byte *>(buffer) + done,
                                   std::min(max_desc_bytes, left)};
        pipp_channel_add(*handle, row, {}, user_data, left <= max_desc_bytes);
    }
    // For an empty buffer the loop queued nothing, so no callback would ever come for it.
    return size != 0 ? 0 : -1;
}

int pipp_odma_add_input_buffer(pipp_odma_handle_t *handle, void *buffer, std::uint32_t size,
                               void *user_data, bool last_of_buffer)
{
    DBG_ASSERT(is_open(handle));
    // A descriptor gives the engine the address of a part's last byte, which an empty part doesn't
    // have.
    if (size == 0) {
        PIPP_ERROR("PIPP ODMA: %s size in bytes is zero.\n", __func__);
        return -1;
    }
    pipp_channel_add(*handle, {buffer, size}, {}, user_data, last_of_buffer);
    return 0;
}

int pipp_odma_start_xfer(pipp_odma_handle_t *handle)
{
    DBG_ASSERT(is_open(handle));
    PIPP_MEMLOG("%s handle 0x%x chan %d\n", __func__, bus_address(handle), handle->chan);
    // An empty queue is no error. The driver's thread calls this after each release, whether or
    // not anything new was queued.
    if (const pipp_dma_desc_t *chain = handle->descriptors.take_chain()) {
        PIPP_MEMLOG("PIPP ODMA: start new transfer desc: 0x%x, config 0x%x\n", bus_address(chain),
                    chain->config);
        bus_write32(handle->base + UDMA_UDR, bus_address(chain));
    }
    return 0;
}

void pipp_odma_wait_for_desc_done(std::uint32_t chan)
{
    PIPP_TRACE("%s ENTRY\n", __func__);
    std::uint32_t flags;
    // Clears the bit on the way out, so each wait uses up one chain's end, and a second wait
    // blocks until another chain ends. If two chains end before the wait, they count as one.
    tx_status tx_res =
        tx_event_flags_get(chain_done, 1u << chan, TX_AND_CLEAR, &flags, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(tx_res == TX_SUCCESS, tx_res);
    PIPP_TRACE("%s req 0x%x, flags 0x%x\n", __func__, chan, flags);
    PIPP_TRACE("%s EXIT\n", __func__);
}

int pipp_odma_get_ops(const pipp_odma_ops_t **ops)
{
    // Static, so the pointer handed out stays valid after the return.
    static constexpr pipp_odma_ops_t operations = {pipp_add_output_dma_buffer,
                                                   pipp_odma_set_line_width_in_bytes,
                                                   pipp_odma_register_notification_callback};
    *ops = &operations;
    return 0;
}

void pipp_odma_isr(std::uint32_t chan)
{
    pipp_interrupt_causes causes =
        pipp_channel_isr(channels[chan], pipp_output_not_owned, pipp_output_done);
    if (causes.not_owned)
        PIPP_MEMLOG("PIPP ODMA: ownership error!!!!\n");
    // The waiting thread can go on before the driver's thread has taken back the descriptors and
    // called the user back.
    if (causes.chain_ended)
        tx_event_flags_set(chain_done, 1u << chan, TX_OR);
}

void pipp_odma_release_descriptors_to_available_list(std::uint32_t chan)
{
    pipp_odma_handle_t &channel = channels[chan];
    // A message posted before the channel was closed can still arrive here.
    if (!is_open(&channel))
        return;
    pipp_channel_release(channel);
    // Unlike the input side, this tries to start whether or not the chain has ended. It follows
    // the release so that buffers added in the callback go out as well.
    pipp_odma_start_xfer(&channel);
}

void pipp_odma_dump()
{
    for (const pipp_odma_handle_t &channel : channels) {
        cmd_printf("\n\n PIPP ODMA channel %d:\n", channel.chan);
        // Leaves out the control and row height registers, which exist on input channels only.
        register_dump(channel.base, {{pipp_core_int_clear, "ODMA int clear   0x%8x\n"},
                                     {pipp_core_int_enable, "ODMA int enable  0x%8x\n"},
                                     {pipp_core_int_pending, "ODMA int pending 0x%8x\n"},
                                     {pipp_core_line_width, "ODMA line width  0x%8x\n"},
                                     {UDMA_UBAR, "ODMA UDMA burst address 0x%8x\n"},
                                     {UDMA_UBLR, "ODMA UDMA burst length  0x%8x\n"},
                                     {UDMA_UCR, "ODMA UDMA config        0x%8x\n"},
                                     {UDMA_UDR, "ODMA UDMA descriptor    0x%8x\n"},
                                     {UDMA_UIER, "ODMA UDMA int enable    0x%8x\n"},
                                     {UDMA_UIPR, "ODMA UDMA int pending   0x%8x\n"},
                                     {UDMA_UPR, "ODMA UDMA parameter     0x%8x\n"},
                                     {UDMA_USR, "ODMA UDMA status        0x%8x\n"}});
    }
}

void pipp_odma_init()
{
    const auto &bases = pipp_odma_bases;
    PIPP_TRACE("%s ENTRY\n", __func__);
    PIPP_TRACE("udma base address 0x%x, 0x%x odma base address 0x%x 0x%x\n", bases[0], bases[1],
               bases[0] + udma_core_offset, bases[1] + udma_core_offset);
    // One check covers both objects, as they are created together. The rest of the function runs
    // on every call.
    if (!opening.name) {
        tx_semaphore_create(opening, "ODMA_PIPP", 1);
        tx_event_flags_create(chain_done, "pipp_odma_flags");
    }
    for (std::uint32_t chan = 0; chan < NUM_PIPP_ODMA_CHANNELS; ++chan) {
        channels[chan].chan = chan;
        channels[chan].base = bases[chan];
        udma_decode_config(bases[chan], &channels[chan].params);
        write_config(channels[chan]);
    }
    PIPP_TRACE("%s EXIT\n", __func__);
}
