// piems_dma.cpp: the banks and their channels. piems_buffers.cpp has their buffers;
// piems_strips.cpp cuts the page into strips, and piems_read.cpp and piems_write.cpp load them.
#include "common/scan/enhancement/piems_dma.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/piems_bank.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "common/scan/support/scos.h"

namespace {

// Keeps the channels of each bank's read and write side loaded with strips. When a strip ends, the
// completion callback just posts a message; the scan task answers it with strip_done(), which
// lowers the channel's count and has fill() try the open channels of both sides again through each
// side's load_strip hook. The sides are initialised once, then for each scan a bank is opened
// before its channels, and closed after them. Completions and the running calls work on curr_bank,
// so it must point at the bank whose strips are in the block.
piems_bank banks[PIEMS_NUM_BANKS];
piems_bank *curr_bank;

void init_side(piems_bank &bank, piems_side &side, const char *name, const ice_dma_driver &driver,
               std::span<ice_dma_channel> channels)
{
    char full_name[sizeof side.mm.name];
    dbg_snprintf(full_name, sizeof full_name, "%s %d", name, bank.banknum);
    ice_dma_init(side.mm, full_name, driver, channels);
}

// The count of running strips stays up until strip_done() lowers it, so a channel whose message is
// still queued isn't idle. A message that finds no room is counted in msg_drops and not sent again
// here.
void announce(std::uint32_t type, piems_side &side, std::uint8_t channel)
{
    ice_dma_channel &ch = side.mm.channels[channel];
    DBG_ASSERT_TEXT("ch->running_rows > 0", piems_running_strips(ch) > 0);
    scan_msg_t message{.msgType = type, .param1 = curr_bank->banknum, .param2 = channel};
    if (scantask_msg_send_nowait(message) != SCANERR_NONE)
        ++ch.msg_drops;
}

void piems_rdma_completion(std::uint8_t channel)
{
    announce(SMSG_PIEMS_RDMA_LAUNCH, piems_get_bank().read, channel);
}

void piems_wdma_completion(std::uint8_t channel)
{
    announce(SMSG_PIEMS_WDMA_LAUNCH, piems_get_bank().write, channel);
}

// Loads strips until the channel has as many as it can hold.
void fill(piems_bank &bank, piems_side &side, std::uint8_t channel)
{
    DBG_ASSERT_TEXT("!IN_INTERRUPT()", !scos_in_interrupt());
    DBG_ASSERT_TEXT("channel < mm->num_channels", channel < side.mm.channels.size());
    ice_dma_channel &ch = side.mm.channels[channel];
    DBG_ASSERT_TEXT("ch->is_open", ch.is_open);
    int cnt = 0;
    // A successful load_strip raises piems_running_strips() itself, which ends the loop: at a
    // depth of 1 it loads one strip and stops. It returns false when a buffer is wanting, the
    // strip can't be pushed or the final strip is already loaded.
    while (piems_running_strips(ch) < side.mm.drv->max_queue_depth &&
           side.load_strip(bank, channel)) {
        ++cnt;
        // Fails if a load_strip reports success without raising the count, since the loop would
        // then not end.
        DBG_ASSERT_TEXT("cnt <= mm->drv->max_queue_depth", cnt <= side.mm.drv->max_queue_depth);
    }
}

void launch_all(piems_bank &bank, piems_side &side)
{
    piems_for_open_channels(
        side, [&](piems_strip_state &, ice_dma_channel &ch) { fill(bank, side, ch.channel); });
}

void strip_done(piems_bank &bank, piems_side &side, std::uint8_t channel)
{
    DBG_ASSERT_TEXT("channel < mm->num_channels", channel < side.mm.channels.size());
    ice_dma_channel &ch = side.mm.channels[channel];
    DBG_ASSERT_TEXT("ch->running_rows > 0", piems_running_strips(ch) > 0);
    // Lowered before the launches, or at a depth of 1 fill() would find this channel still full
    // and pass it over.
    --piems_running_strips(ch);
    // Other channels may have waited, since none may be ahead of this one by more than the window.
    launch_all(bank, bank.read);
    // Both sides push their strips to the same bank.strips, so the end of a strip on one side
    // gives the other a new try as well.
    launch_all(bank, bank.write);
}

int open_side(piems_bank &bank, piems_side &side, std::span<const std::uint8_t> channels,
              int num_empties, int total_rows, std::uint32_t bytes_per_row, int strip_size,
              icebuf_tag tag)
{
    // A strip can begin at a row in the middle of a buffer, so each row has to start at an aligned
    // address, not just the buffer.
    DBG_ASSERT_TEXT("ICE_DMA_IS_ALIGNED(bytes_per_row)", ICE_DMA_IS_ALIGNED(bytes_per_row));
    int opened = ice_dma_open(side.mm, channels, num_empties, total_rows, bytes_per_row, tag);
    if (opened <= 0)
        return opened;
    for (std::uint8_t channel : channels) {
        piems_strip_state *ms = &side.states[channel];
        // The assignment below overwrites both pad pointers, so memory they still held would be
        // lost. It also resets the paddings and the predictor, which is why these are set after
        // opening.
        DBG_ASSERT(ms->pad_icebuf == NULL);
        DBG_ASSERT(ms->top_pad == NULL);
        *ms = {.dma_strip_size = strip_size, .xy_strip_size = strip_size, .first_strip = true};
        side.mm.channels[channel].sensor_num = bank.banknum;
    }
    return opened;
}

// One strip's rows are enough for a pad, since pad_below() always fills fewer than that. Each pad
// goes into its channel's state at once, so that after a failure close_side() finds those already
// made.
int allocate_pads(piems_side &side, std::span<const std::uint8_t> channels, int strip_size,
                  std::uint32_t bytes_per_row)
{
    for (std::uint8_t channel : channels) {
        icebuf *pad = icebuf_new_with_data(static_cast<std::uint32_t>(strip_size), bytes_per_row,
                                           ICEBUF_PIEMS_STRIP);
        if (!pad)
            return -1;
        pad->channel = channel;
        side.states[channel].pad_icebuf = pad;
    }
    return 0;
}

void close_side(piems_bank &bank, piems_side &side)
{
    // The pads are reached through the open channels, so they are freed before ice_dma_close().
    piems_for_open_channels(side, [](piems_strip_state &ms, ice_dma_channel &) {
        if (ms.top_pad)
            scanmem_free(ms.top_pad);
        if (ms.pad_icebuf)
            icebuf_free(ms.pad_icebuf);
    });
    ice_dma_close(side.mm);
    stripdma_close(bank.strips);
}

void run_forever(piems_side &side)
{
    scanlog_print2("piems_dma_run_forever %s\n", side.mm.name);
    ice_dma_run_forever(side.mm);
}

// Makes each open channel look finished: no strip running, no rows pending, and as many rows
// completed as expected. With the count at zero, the idle checks depend on the block alone.
void cancel(piems_side &side)
{
    piems_for_open_channels(side, [](piems_strip_state &, ice_dma_channel &ch) {
        piems_running_strips(ch) = ch.pending_rows = 0;
        ch.completed_rows = ch.expected_rows;
    });
    ice_dma_cancel(side.mm);
}

// Counts strips, not buffers: one that PIE has finished still counts until its message has been
// handled.
bool has_strip_running(piems_side &side)
{
    return std::ranges::any_of(side.mm.channels, [](ice_dma_channel &ch) {
        return ch.is_open && piems_running_strips(ch) > 0;
    });
}

// Counts buffers, not strips: a channel may hold ready buffers while nothing runs. The pad buffers
// are in neither list and don't count.
bool is_empty(const piems_side &side)
{
    return std::ranges::none_of(side.mm.channels, [](const ice_dma_channel &ch) {
        return ch.is_open && (ch.num_readies != 0 || ch.num_running != 0);
    });
}

}  // namespace

piems_bank &piems_get_bank()
{
    DBG_ASSERT(curr_bank);
    return *curr_bank;
}

piems_bank &piems_get_bank(std::uint8_t banknum)
{
    DBG_ASSERT(banknum < PIEMS_NUM_BANKS);
    return banks[banknum];
}

// --- banks

void piems_rdma_init()
{
    for (std::uint8_t i = 0; i < PIEMS_NUM_BANKS; ++i) {
        piems_bank &bank = banks[i];
        bank.banknum = i;
        bank.read = {.states = bank.read_channel_strip_state, .load_strip = piems_load_read_strip};
        init_side(bank, bank.read, "piemsrdma", pie_rdma_get_driver(), bank.read_channels);
        char name[sizeof bank.strips.name];
        dbg_snprintf(name, sizeof name, "piemsdma %d", i);
        stripdma_init(bank.strips, name, bank.slots);
    }
    curr_bank = &banks[0];
}

void piems_wdma_init()
{
    // The names are made from bank.banknum, which piems_rdma_init() sets, so that has to run
    // first.
    for (piems_bank &bank : banks) {
        bank.write = {.states = bank.write_channel_strip_state,
                      .load_strip = piems_load_write_strip};
        init_side(bank, bank.write, "piemswdma", pie_wdma_get_driver(), bank.write_channels);
    }
}

void piems_dma_open_bank(std::uint8_t banknum)
{
    scanlog_print2("%s banknum=%d\n", __func__, banknum);
    piems_bank *bank = &piems_get_bank(banknum);
    DBG_ASSERT(!bank->is_open);
    DBG_ASSERT(bank->banknum == banknum);
    bank->is_open = true;
    // The first bank becomes current whichever was opened: after opening bank 1, bank 0 is current
    // until piems_dma_set_bank(1).
    curr_bank = &banks[0];
}

void piems_dma_close_bank(std::uint8_t banknum)
{
    scanlog_print2("%s banknum=%d\n", __func__, banknum);
    piems_bank *bank = &piems_get_bank(banknum);
    DBG_ASSERT(bank->is_open);
    // This clears the flag and frees nothing. The calls that act on open banks pass this one over
    // from now on, so its channels must be closed before.
    bank->is_open = false;
}

void piems_dma_set_bank(std::uint8_t banknum)
{
    curr_bank = &piems_get_bank(banknum);
}

// --- setting up

int piems_rdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                    std::uint32_t bytes_per_row, int strip_size)
{
    DBG_ASSERT(strip_size > 0 && strip_size <= PIE_RDMA_MAX_ROWS);
    // The block's channels are opened once for all banks; the loop below then gives each open bank
    // its own descriptors and states. If no bank is open, the result is 0, the same as a failure.
    if (pie_rdma_open_channels(channels, piems_rdma_completion) != 0)
        return 0;
    int opened = 0;
    for (piems_bank &bank : banks) {
        if (!bank.is_open)
            continue;
        opened = open_side(bank, bank.read, channels, num_empties, total_rows, bytes_per_row,
                           strip_size, ICEBUF_PIEMS_RDMA);
        if (opened <= 0)
            return opened;
        if (allocate_pads(bank.read, channels, strip_size, bytes_per_row) != 0) {
            piems_rdma_close();
            return -1;
        }
        stripdma_open_read(bank.strips, channels);
    }
    return opened;
}

int piems_wdma_open(std::span<const std::uint8_t> channels, int num_empties, int total_rows,
                    std::uint32_t bytes_per_row, int strip_size)
{
    DBG_ASSERT(strip_size > 0 && strip_size <= PIE_WDMA_MAX_ROWS);
    if (pie_wdma_open_channels(channels, piems_wdma_completion) != 0)
        return 0;
    int opened = 0;
    for (piems_bank &bank : banks) {
        if (!bank.is_open)
            continue;
        // The write side gets no pads. Rows that the final strip writes below the page go into the
        // client's buffers, and trim() takes them off the row counts afterwards.
        opened = open_side(bank, bank.write, channels, num_empties, total_rows, bytes_per_row,
                           strip_size, ICEBUF_PIEMS_WDMA);
        if (opened <= 0)
            return opened;
        // The setting is read here, so a later change of pieout doesn't reach channels that are
        // already open.
        bank.write_channels[0].dtype = pie_pieout_to_dtype(scanvar_current().pieout);
        stripdma_open_write(bank.strips, channels);
    }
    return opened;
}

void piems_rdma_run_forever()
{
    piems_for_open_banks([](piems_bank &bank) { run_forever(bank.read); });
}

void piems_wdma_run_forever()
{
    piems_for_open_banks([](piems_bank &bank) { run_forever(bank.write); });
}

// --- running

void piems_rdma_launch(std::uint8_t channel)
{
    fill(piems_get_bank(), piems_get_bank().read, channel);
}

void piems_wdma_launch(std::uint8_t channel)
{
    fill(piems_get_bank(), piems_get_bank().write, channel);
}

void piems_rdma_launch_all()
{
    launch_all(piems_get_bank(), piems_get_bank().read);
}

void piems_wdma_launch_all()
{
    launch_all(piems_get_bank(), piems_get_bank().write);
}

void piems_rdma_strip_done(std::uint8_t channel)
{
    // Only the channel is passed on, so the caller must first make the bank named in the message
    // the current one.
    strip_done(piems_get_bank(), piems_get_bank().read, channel);
}

void piems_wdma_strip_done(std::uint8_t channel)
{
    strip_done(piems_get_bank(), piems_get_bank().write, channel);
}

bool piems_rdma_is_idle()
{
    // Tests curr_bank directly, because piems_get_bank() asserts that it is set and this may be
    // asked before piems_rdma_init().
    if (curr_bank && has_strip_running(curr_bank->read))
        return false;
    return pie_rdma_block_is_idle();
}

bool piems_wdma_is_idle()
{
    if (curr_bank && has_strip_running(curr_bank->write))
        return false;
    return pie_wdma_block_is_idle();
}

bool piems_rdma_is_empty()
{
    return is_empty(piems_get_bank().read);
}

bool piems_wdma_is_empty()
{
    return is_empty(piems_get_bank().write);
}

bool piems_bank_has_rows(std::uint8_t banknum)
{
    // Looks at the read side alone, and at the given bank, which needn't be the current one.
    return !is_empty(piems_get_bank(banknum).read);
}

void piems_hold()
{
    stripdma_stall(piems_get_bank().strips);
}

void piems_release()
{
    // No launch is made here: channels that were held back get their next try from a launch call
    // or from a strip that ends.
    stripdma_unstall(piems_get_bank().strips);
}

// --- the end

void piems_rdma_cancel()
{
    piems_for_open_banks([](piems_bank &bank) { cancel(bank.read); });
}

void piems_wdma_cancel()
{
    piems_for_open_banks([](piems_bank &bank) { cancel(bank.write); });
}

void piems_rdma_close()
{
    // The block's channels are closed first, so that it has let go of the buffers before they are
    // freed.
    pie_rdma_close_channels();
    piems_for_open_banks([](piems_bank &bank) { close_side(bank, bank.read); });
}

void piems_wdma_close()
{
    pie_wdma_close_channels();
    piems_for_open_banks([](piems_bank &bank) { close_side(bank, bank.write); });
}

void piems_rdma_sanity()
{
    ice_dma_sanity(piems_get_bank().read.mm);
}

void piems_wdma_sanity()
{
    ice_dma_sanity(piems_get_bank().write.mm);
}

void piems_rdma_debug_log()
{
    ice_dma_debug_log(piems_get_bank().read.mm);
    // The strips belong to the bank and not to one side, so they are logged here and not again for
    // writing.
    stripdma_dump(piems_get_bank().strips);
}

void piems_wdma_debug_log()
{
    ice_dma_debug_log(piems_get_bank().write.mm);
}
