// pipp_idma.cpp: the input channels, and the joining of strips.
#include <algorithm>
#include <cstring>

#include "common/base/shell/cmd.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/registers/registers.h"

// Feeds image strips to the pipeline by DMA, cut into windows that make one row of output each. A
// user opens a channel, sets its mode, line width and row height, queues strips and starts the
// transfer. Each strip becomes a run of descriptors, and the lines that can't fill a window yet
// stay in `held` for the next strip. The interrupt handler notes the end of a chain and leaves the
// finished descriptors to the driver's thread, which takes them back and may start what was queued
// meanwhile. `held` belongs to no channel, so the strips of two images must not be mixed.
struct pipp_idma_handle_t : pipp_channel_t {
    // Written by pipp_idma_set_config() and left alone by opening. The margins, and with them the
    // window size and the row height, follow from it, so it must not change in the middle of an
    // image.
    bool cre_mode = false;
    bool idma_session_in_progress = false;  // from the start until the chain's end interrupts
    void *BOI_buffer = nullptr;             // the white lines above and below the image in CRE mode
};

namespace {

constexpr std::uint32_t open_cookie = 0xAADD1234;
constexpr register_place burst{0, 2};         // in pipp_core_control
constexpr std::uint32_t core_interrupts = 3;  // what the two report isn't known
constexpr int buffer_alignment = 32;
constexpr int white = 0xFF;

tx_semaphore opening;
pipp_idma_handle_t channels[NUM_PIPP_IDMA_CHANNELS];

// The last lines of the strip before, with which the next window begins. Only one channel takes
// strips.
struct {
    // Points into the caller's buffer or, at the start of an image in CRE mode, at the white
    // lines. Nothing is copied.
    const std::byte *lines = nullptr;
    std::uint32_t count = 0;
} held;

// A null handle counts as closed. So does a channel that was never opened, because its cookie is
// still 0.
bool is_open(const pipp_idma_handle_t *handle)
{
    return handle && handle->cookie == open_cookie;
}

// The complaint is a format with a single %s, which receives the caller's name.
void require_open(const pipp_idma_handle_t *handle, const char *complaint, const char *caller)
{
    if (is_open(handle))
        return;
    PIPP_ERROR(complaint, caller);
    DBG_ASSERT(is_open(handle));
}

std::uint32_t margin_of(const pipp_idma_handle_t &handle)
{
    return handle.cre_mode ? pipp_cre_margin_lines : 0;
}

// Made on first use and then shared by the top and the bottom margin until the channel closes. The
// memory is uncached, so the engine sees the white without a cache flush.
const std::byte *white_lines(pipp_idma_handle_t *handle)
{
    if (!handle->BOI_buffer) {
        std::uint32_t size = pipp_cre_margin_lines * handle->line_width;
        handle->BOI_buffer =
            mem_malloc_uncached(nullptr, size, buffer_alignment, __FILE__, __LINE__);
        DBG_ASSERT(handle->BOI_buffer);
        std::memset(handle->BOI_buffer, white, size);
    }
    return static_cast<const std::byte *>(handle->BOI_buffer);
}

// A window is what the pipeline reads to make one row: its lines and, in CRE mode, the margins
// above and below. Queues every window that the held lines and the new ones fill, and holds the
// rest.
void add_windows(pipp_idma_handle_t &handle, const std::byte *lines, std::uint32_t count,
                 void *user_data, bool ends_buffer)
{
    // Needs `count` to be at least one window. Then the loop ends with `top` beyond the old held
    // lines, and the lines to hold next all lie in the new buffer; with fewer, the unsigned
    // subtraction at the end could wrap.
    const std::uint32_t width = handle.line_width;
    const std::uint32_t window = pipp_row_lines + 2 * margin_of(handle);
    const std::uint32_t total = held.count + count;
    std::uint32_t top = 0;
    // Windows advance by four lines but span eight in CRE mode, so neighbours share four. With 2
    // held and 16 new lines the total is 18: windows start at 0, 4 and 8, and the one at 12 would
    // need 20 lines.
    for (; top + window <= total; top += pipp_row_lines) {
        // True when the window after this one would no longer fit, so just one descriptor ends the
        // buffer.
        bool is_last = ends_buffer && top + pipp_row_lines + window > total;
        // This window starts in the old strip and ends in the new one, so it needs both parts of a
        // descriptor. With 6 held lines in CRE mode, the window at 4 takes 2 old lines and 6 new
        // ones.
        if (top < held.count) {
            std::uint32_t old_bytes = (held.count - top) * width;
            pipp_channel_add(handle, {held.lines + top * width, old_bytes},
                             {lines, window * width - old_bytes}, user_data, is_last);
        } else {
            pipp_channel_add(handle, {lines + (top - held.count) * width, window * width}, {},
                             user_data, is_last);
        }
    }
    held = {lines + (top - held.count) * width, total - top};
}

// Closes the whole channel, which frees its descriptors.
void idma_free_descriptors(pipp_idma_handle_t &handle)
{
    PIPP_TRACE("PIPP IDMA num available nodes: %d, num in use nodes %d\n",
               handle.descriptors.count_available(), handle.descriptors.count_in_use());
    pipp_channel_close(handle);
}

}  // namespace

// Takes a channel number instead of a handle and doesn't check that the channel is open. The base
// address comes from pipp_idma_init(), which must have run.
void pipp_idma_set_config(const pipp_idma_cfg_t *cfg)
{
    pipp_idma_handle_t &channel = channels[cfg->chan];
    std::uint32_t control =
        register_set(channel.base + pipp_core_control, {burst(cfg->burst_code)});
    PIPP_TRACE("%s chan %d set core cfg register 0x%x to 0x%x\n", __func__, cfg->chan,
               channel.base + pipp_core_control, control);
    bus_write32(channel.base + UDMA_UCR, udma_pack_config(cfg->udma));
    channel.cre_mode = cfg->cre_mode;
    PIPP_TRACE("%s chan %d set udma cfg register 0x%x to 0x%x CRE Mode %d\n", __func__, cfg->chan,
               channel.base + UDMA_UCR, udma_pack_config(cfg->udma), cfg->cre_mode);
}

int pipp_idma_open(pipp_idma_handle_t **handle, std::uint32_t chan)
{
    PIPP_TRACE("%s ENTRY chan %d\n", __func__, chan);
    DBG_ASSERT_TEXT("(chan >= 0) && (chan < NUM_PIPP_IDMA_CHANNELS)",
                    chan < NUM_PIPP_IDMA_CHANNELS);
    // Keeps two threads from both finding the channel closed and both opening it.
    semaphore_guard guard{opening};
    pipp_idma_handle_t &channel = channels[chan];
    int result = is_open(&channel) ? -1 : 0;
    if (result == 0) {
        PIPP_TRACE("PIPP IDMA: opened\n");
        channel.cookie = open_cookie;
        // The user must set the width again after each opening, before queueing strips.
        channel.line_width = 0;
        channel.idma_session_in_progress = false;
        channel.descriptors.open("pogo idma driver mutex");
        bus_write32(channel.base + UDMA_UIER, udma_int_all);
        bus_write32(channel.base + pipp_core_int_enable, core_interrupts);
        *handle = &channel;
    }
    PIPP_TRACE("%s EXIT result %d\n", __func__, result);
    return result;
}

int pipp_idma_close(pipp_idma_handle_t *handle)
{
    if (!is_open(handle))
        return -1;
    PIPP_TRACE("PIPP IDMA: close %d\n", handle->chan);
    // The engine is reset before the white lines are freed, as queued descriptors may still point
    // at them.
    idma_free_descriptors(*handle);
    mem_free(std::exchange(handle->BOI_buffer, nullptr));
    PIPP_TRACE("PIPP IDMA: closed\n");
    return 0;
}

int pipp_idma_register_notifcation_callback(pipp_idma_handle_t *handle,
                                            pipp_dma_callback_t callback)
{
    require_open(handle, "%s ERROR - no handle!!!\n", __func__);
    handle->callback = callback;
    return 0;
}

int pipp_idma_set_line_width_in_bytes(pipp_idma_handle_t *handle, std::uint32_t bytes)
{
    if (!is_open(handle))
        return -1;
    DBG_ASSERT_TEXT("idma_context[chan].idma_session_in_progress == false",
                    !handle->idma_session_in_progress);
    PIPP_TRACE("PIPP IDMA: %s %d\n", __func__, bytes);
    // The engine takes the width from the register, while the window arithmetic here uses the
    // field. Both must agree.
    bus_write32(handle->base + pipp_core_line_width, bytes);
    handle->line_width = bytes;
    return 0;
}

int pipp_idma_row_height_in_lines(pipp_idma_handle_t *handle, std::uint32_t lines)
{
    if (!is_open(handle))
        return -1;
    PIPP_TRACE("PIPP IDMA: %s %d\n", __func__, lines);
    // Reads the mode at the time of the call, so CRE mode must be set first. Four lines give 4
    // without it and 8 with it; a larger height is cut to four before the margins are added.
    bus_write32(handle->base + pipp_core_row_height,
                std::min(lines, pipp_row_lines) + 2 * margin_of(*handle));
    return 0;
}

int pipp_idma_set_burst_width_in_bytes(pipp_idma_handle_t *handle, std::uint32_t bytes)
{
    constexpr std::uint32_t shortest_burst = 16;
    require_open(handle, "%s ERROR - no handle!!!\n", __func__);
    if (bytes != 16 && bytes != 32 && bytes != 64) {
        PIPP_ERROR("%s  ILLEGAL VALUE %d\n", __func__, bytes);
        DBG_ASSERT(0);
    }
    // The bus width is in bits: 64 bytes on a 64-bit bus are 8 beats.
    std::uint32_t beats = bytes * 8 / handle->params.bus_width;
    PIPP_TRACE("%s  %d bytes\n", __func__, bytes);
    PIPP_TRACE("%s  burst: %d, width: %d,  number beats %d\n", __func__, bytes,
               handle->params.bus_width, beats);
    // The burst code is 0, 1 or 3 for 16, 32 or 64 bytes. The current mode is passed along because
    // pipp_idma_set_config() overwrites it, and the other UDMA settings go back to their defaults.
    pipp_idma_cfg_t cfg{.udma = {.beat_code = udma_beat_code(beats)},
                        .burst_code = static_cast<std::uint8_t>(bytes / shortest_burst - 1),
                        .chan = static_cast<std::uint8_t>(handle->chan),
                        .cre_mode = handle->cre_mode};
    pipp_idma_set_config(&cfg);
    return 0;
}

bool pipp_idma_get_cre_mode(const pipp_idma_handle_t *handle)
{
    DBG_ASSERT(handle);
    return handle->cre_mode;
}

int pipp_idma_add_input_buffer(pipp_idma_handle_t *handle, std::uint32_t num_lines,
                               const void *buffer, bool soi, bool eoi, void *user_data)
{
    // The log line has a fixed text, which names idma_add_descriptor() here, too.
    require_open(handle, "IDMA PIPP: %s ERROR - no handle!!!\n", "idma_add_descriptor");
    const std::uint32_t margin = margin_of(*handle);
    // Drops whatever an earlier image left behind. In CRE mode two white lines stand in for the
    // margin above the first row.
    if (soi)
        held = {margin != 0 ? white_lines(handle) : nullptr, margin};
    DBG_ASSERT(held.count >= margin);
    const std::uint32_t remainder_line_count = pipp_idma_get_remainder_lines(handle);
    // Keeps the subtraction below from wrapping. It also catches a caller who left the remainder
    // out of `num_lines`.
    DBG_ASSERT_TEXT("num_lines_to_process > remainder_line_count",
                    num_lines > remainder_line_count);
    const std::uint32_t num_lines_in_buffer = num_lines - remainder_line_count;
    const std::uint32_t num_lines_per_desc = pipp_row_lines + 2 * margin;
    PIPP_TRACE("line_offset %d\n", 2 * margin);
    // add_windows() relies on this: the strip fills at least one window by itself.
    DBG_ASSERT(num_lines_in_buffer >= num_lines_per_desc);

    // In CRE mode the last row still lacks its margin below, so the buffer's final descriptor is
    // the one added after add_windows().
    bool has_trail = eoi && margin != 0;
    add_windows(*handle, static_cast<const std::byte *>(buffer), num_lines_in_buffer, user_data,
                !has_trail);
    if (has_trail) {
        // Two lines of margin above and the last four lines of the image must be left. An image of
        // 16 lines leaves 6; one of 18 would leave 4 and fail here.
        DBG_ASSERT_TEXT("remainder_line_count == 6", held.count == num_lines_per_desc - margin);
        pipp_channel_add(*handle, {held.lines, held.count * handle->line_width},
                         {white_lines(handle), margin * handle->line_width}, user_data, true);
    }
    // Without CRE mode, up to three lines that fill no row are dropped here.
    if (eoi)
        held = {};
    return 0;
}

std::uint32_t pipp_idma_get_remainder_lines(const pipp_idma_handle_t *handle)
{
    // In CRE mode the first two held lines have come out already and serve as margin, so 6 held
    // lines count as 4. The minimum avoids wrapping when nothing is held.
    return held.count - std::min(held.count, margin_of(*handle));
}

std::uint32_t pipp_idma_get_output_lines(const pipp_idma_handle_t *handle, std::uint32_t num_lines,
                                         bool eoi)
{
    // Before the end of the image, the last two lines serve only as margin below in CRE mode. A
    // first strip of 16 lines gives 14, rounded down to 12; if it is also the last, all 16 come
    // out.
    std::uint32_t complete = eoi ? num_lines : num_lines - std::min(num_lines, margin_of(*handle));
    return complete - complete % pipp_row_lines;
}

int idma_add_descriptor(pipp_idma_handle_t *handle, pipp_buffer_part first, pipp_buffer_part second,
                        void *user_data, bool last_of_buffer)
{
    // Goes straight to the channel's queue and leaves the held lines as they are.
    require_open(handle, "IDMA PIPP: %s ERROR - no handle!!!\n", __func__);
    pipp_channel_add(*handle, first, second, user_data, last_of_buffer);
    return 0;
}

int pipp_idma_start_xfer(pipp_idma_handle_t *handle)
{
    if (!is_open(handle)) {
        PIPP_ERROR("%s handle invalid\n", __func__);
        return -1;
    }
    if (const pipp_dma_desc_t *chain = handle->descriptors.take_chain()) {
        PIPP_TRACE("%s Started %x \n", __func__, bus_address(chain));
        // Set before the engine starts. Otherwise an early interrupt could clear the flag first,
        // and it would then stay set with no transfer running.
        handle->idma_session_in_progress = true;
        bus_write32(handle->base + UDMA_UDR, bus_address(chain));
    }
    return 0;
}

int pipp_idma_soft_reset_idma(const std::uint32_t *chan)
{
    if (!chan)
        return -1;
    PIPP_TRACE("PIPP IDMA: %s ENTRY\n", __func__);
    udma_pulse_enable(pipp_idma_bases[*chan] + UDMA_UCR);
    return 0;
}

void pipp_idma_isr(std::uint32_t chan)
{
    pipp_idma_handle_t &channel = channels[chan];
    pipp_interrupt_causes causes = pipp_channel_isr(channel, pipp_input_not_owned, pipp_input_done);
    if (causes.not_owned)
        PIPP_MEMLOG("IDMA PIPP: ownership error!!!!\n");
    if (causes.chain_ended) {
        channel.idma_session_in_progress = false;
        PIPP_MEMLOG("PIPP IDMA: stopping on descriptor! 0x%x\n", causes.desc);
    }
}

void pipp_idma_release_descriptors(std::uint32_t chan)
{
    pipp_idma_handle_t &channel = channels[chan];
    // The message may be handled after the channel has been closed.
    if (!is_open(&channel))
        return;
    pipp_channel_release(channel);
    // Comes after the release, so that buffers added by the callback are included. Once the
    // chain's end has cleared the flag, the user has to start the next transfer.
    if (channel.idma_session_in_progress)
        pipp_idma_start_xfer(&channel);
}

void pipp_idma_dump()
{
    for (const pipp_idma_handle_t &channel : channels) {
        cmd_printf("\n\nPIPP IDMA Channel: %d\n", channel.chan);
        register_dump(channel.base, {{pipp_core_control, "IDMA ICR         0x%x\n"},
                                     {pipp_core_int_enable, "IDMA int enable  0x%x\n"},
                                     {pipp_core_int_pending, "IDMA int pending 0x%x\n"},
                                     {pipp_core_line_width, "IDMA line width  0x%x\n"},
                                     {pipp_core_row_height, "IDMA row height  0x%x\n\n"},
                                     {UDMA_UBAR, "IDMA UDMA burst address 0x%x\n"},
                                     {UDMA_UBLR, "IDMA UDMA burst length  0x%x\n"},
                                     {UDMA_UCR, "IDMA UDMA config        0x%x\n"},
                                     {UDMA_UDR, "IDMA UDMA descriptor    0x%x\n"},
                                     {UDMA_UIER, "IDMA UDMA int enable    0x%x\n"},
                                     {UDMA_UIPR, "IDMA UDMA int pending   0x%x\n"},
                                     {UDMA_UPR, "IDMA UDMA parameter     0x%x\n"},
                                     {UDMA_USR, "IDMA UDMA status        0x%x\n"}});
    }
}

void pipp_idma_init()
{
    const auto &bases = pipp_idma_bases;
    PIPP_TRACE("%s ENTRY\n", __func__);
    PIPP_TRACE("udma base address 0x%x, 0x%x idma base address 0x%x 0x%x\n", bases[0], bases[1],
               bases[0] + udma_core_offset, bases[1] + udma_core_offset);
    // Lets this function run again without creating the semaphore twice. The count of 1 admits one
    // opener at a time.
    if (!opening.name)
        tx_semaphore_create(opening, "IDMA_PIPP", 1);
    for (std::uint32_t chan = 0; chan < NUM_PIPP_IDMA_CHANNELS; ++chan) {
        channels[chan].chan = chan;
        channels[chan].base = bases[chan];
        // Supplies the bus width from which the burst setting computes its beats.
        udma_decode_config(bases[chan], &channels[chan].params);
    }
    PIPP_TRACE("%s EXIT\n", __func__);
}
