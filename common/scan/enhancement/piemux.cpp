/*
 * Shares PIE between two sensors by letting only the active one feed it. The active sensor's
 * buffers go straight to the read DMA through feed(), while the other's queue in its `readies`
 * until swap_channels() hands them on. While the multiplexer is open, new buffers and finished
 * strips lead to piemux_schedule(), which decides whether the turn is over. A swap needs PIE to be
 * idle, so it may take several calls. While `mux.active_ch` is null, buffers and strip messages go
 * directly to the DMA code. piemux_onetime_init() must run before piemux_open(), as opening
 * inspects the lists.
 */
#include "common/scan/enhancement/piemux.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/support/scanlog.h"

namespace {

struct piemux_channel {
    bool is_open;
    std::uint8_t channel;  // the sensor that it serves
    ATLISTENTRY readies;   // wait for PIE
    // Equals the length of `readies`, so that has_work() needn't walk the list.
    std::int32_t num_readies;
    std::int32_t use_count;  // read strips since it got PIE
    // Where the scaler stood when this sensor last gave PIE up, or at piemux_start().
    pie_xy_context context;
    // For piemux_dump() alone.
    std::int32_t idle_add, active_add, stalls;
};

constexpr std::int32_t time_slice = 10;  // in read strips

struct {
    piemux_channel channels[2];
    piemux_channel *active_ch;  // null: the multiplexer is closed
    // For piemux_dump() alone.
    std::int32_t swaps, swap_fails, scheds, add_readies, tsexpire;
} mux;

void piemux_chan_reset(piemux_channel *ch, std::uint8_t channel)
{
    *ch = {.channel = channel};
    // The assignment above overwrites the list head too, so the list is set up after it. Buffers
    // still queued would be lost, which is why opening and closing assert that there are none.
    ATInitList(&ch->readies);
}

void piemux_channel_open(piemux_channel *ch, std::uint8_t channel)
{
    DBG_ASSERT(!ch->is_open);
    DBG_ASSERT(ch->num_readies == 0);
    DBG_ASSERT_TEXT("ATIsListEmpty( &ch->readies )", ATIsListEmpty(&ch->readies));
    piemux_chan_reset(ch, channel);
    ch->is_open = true;
    scanlog_print2("%s ch=%d\n", __func__, channel);
}

void piemux_channel_close(piemux_channel *ch)
{
    DBG_ASSERT(ch->is_open);
    DBG_ASSERT(ch->num_readies == 0);
    DBG_ASSERT_TEXT("ATIsListEmpty( &ch->readies )", ATIsListEmpty(&ch->readies));
    scanlog_print2("%s ch=%d\n", __func__, ch->channel);
    ch->is_open = false;
}

void feed(icebuf *&buffer)
{
    // Keeps PIE's interrupt out between queueing the buffer and launching the DMA.
    pie_interrupt_guard guard;
    std::uint8_t channel = buffer->channel;
    piems_rdma_add_ready(channel, buffer);
    piems_rdma_launch(channel);
}

icebuf *take_ready(piemux_channel &ch)
{
    icebuf *buffer = icebuf_pop(ch.readies);
    // An empty list gives null, and then the count must stay as it is.
    if (buffer)
        --ch.num_readies;
    DBG_ASSERT_TEXT("ch->num_readies>=0", ch.num_readies >= 0);
    return buffer;
}

piemux_channel &other_channel()
{
    return mux.active_ch == &mux.channels[0] ? mux.channels[1] : mux.channels[0];
}

bool has_work(const piemux_channel &ch)
{
    // Rows can be left in the sensor's bank from its last turn, so it may need PIE with no buffer
    // waiting.
    return ch.num_readies > 0 || piems_bank_has_rows(ch.channel);
}

// Gives PIE to the other sensor. While PIE still has strips, only keeps it from beginning new ones.
void swap_channels()
{
    DBG_ASSERT_TEXT("mm->active_ch", mux.active_ch);
    piemux_channel *next_ch = &other_channel();
    DBG_ASSERT(next_ch->is_open);
    // PIE may still be working with the active sensor's bank and context, so nothing is switched
    // yet. The use count stays as it is, and the next strip message or buffer tries again.
    if (!piems_rdma_is_idle() || !piems_wdma_is_idle()) {
        piems_hold();
        ++mux.active_ch->stalls;
        ++mux.swap_fails;
        return;
    }
    mux.active_ch->use_count = next_ch->use_count = 0;
    // Must be saved before `active_ch` moves on, or the old sensor would lose its place in the
    // page.
    pie_xy_save_context(&mux.active_ch->context);
    mux.active_ch = next_ch;
    pie_xy_restore_context(&next_ch->context);
    piems_dma_set_bank(next_ch->channel);
    piems_release();
    piems_wdma_launch_all();
    while (icebuf *buffer = take_ready(*next_ch))
        feed(buffer);
    // feed() launches only the channels of the buffers it is given. This also starts those whose
    // rows were in the bank already.
    pie_interrupt_guard guard;
    piems_rdma_launch_all();
    ++mux.swaps;
}

SCANERR strip_done(std::uint8_t sensor_num, std::uint8_t channel,
                   void (*tell_dma)(std::uint8_t channel))
{
    if (const piemux_channel *ch = mux.active_ch) {
        DBG_ASSERT(ch->channel == sensor_num);
    }
    {
        pie_interrupt_guard guard;
        // Must come before piemux_schedule(), which may ask whether the DMAs are idle: the last
        // strip's message lets a pending swap go ahead.
        tell_dma(channel);
    }
    return piemux_schedule();
}

}  // namespace

void piemux_onetime_init()
{
    for (std::uint8_t i = 0; i < std::size(mux.channels); ++i)
        piemux_chan_reset(&mux.channels[i], i);
}

void piemux_open()
{
    scanlog_print2("%s\n", __func__);
    DBG_ASSERT_TEXT("mm->active_ch==NULL", !mux.active_ch);
    for (std::uint8_t i = 0; i < std::size(mux.channels); ++i)
        piemux_channel_open(&mux.channels[i], i);
    mux.active_ch = &mux.channels[0];
    mux.swaps = mux.swap_fails = mux.scheds = mux.add_readies = mux.tsexpire = 0;
}

// Buffers that still wait must go through piemux_flush() first, since closing a channel asserts
// that its list is empty. A second call finds no open channel and only resets the records.
void piemux_close()
{
    scanlog_print2("%s\n", __func__);
    mux.active_ch = nullptr;
    for (piemux_channel &ch : mux.channels) {
        if (ch.is_open)
            piemux_channel_close(&ch);
        piemux_chan_reset(&ch, ch.channel);
    }
}

void piemux_start()
{
    if (!mux.active_ch)
        return;
    // The idle sensor's first turn starts from its copy. The active sensor's copy is overwritten
    // at the first swap, before it is read.
    for (piemux_channel &ch : mux.channels)
        pie_xy_save_context(&ch.context);
}

void piemux_add_ready(std::uint8_t source_channel, icebuf *&addme)
{
    if (!mux.active_ch)
        return feed(addme);
    ++mux.add_readies;
    // For example, channel 2 belongs to sensor 0 and channel 3 to sensor 1.
    piemux_channel *ch = &mux.channels[source_channel & 1];
    DBG_ASSERT(ch->is_open);
    if (ch == mux.active_ch) {
        feed(addme);
        ++ch->active_add;
    } else {
        // Clears the caller's pointer, as the list holds the buffer now.
        icebuf_append(ch->readies, std::exchange(addme, nullptr));
        ++ch->num_readies;
        ++ch->idle_add;
    }
    // A buffer for the waiting sensor can end the turn at once, if the active one has run out of
    // rows.
    piemux_schedule();
}

SCANERR piemux_rdma_strip_done(std::uint8_t sensor_num, std::uint8_t channel)
{
    // Counted before strip_done() schedules, so that the decision includes this strip.
    if (mux.active_ch)
        ++mux.active_ch->use_count;
    return strip_done(sensor_num, channel, piems_rdma_strip_done);
}

SCANERR piemux_wdma_strip_done(std::uint8_t sensor_num, std::uint8_t channel)
{
    // Doesn't count towards the turn, but still schedules, as PIE may become idle only with its
    // last write.
    return strip_done(sensor_num, channel, piems_wdma_strip_done);
}

SCANERR piemux_schedule()
{
    if (!mux.active_ch)
        return SCANERR_NONE;
    ++mux.scheds;
    // A count of 10 keeps the turn, and 11 ends it. If the other sensor has no work, the active
    // one goes on, however high its count.
    const bool turn_is_over = mux.active_ch->use_count > time_slice || !has_work(*mux.active_ch);
    if (!turn_is_over || !has_work(other_channel()))
        return SCANERR_NO_ENTRY;
    swap_channels();
    // Counts failed swaps too, so it equals swaps + swap_fails.
    ++mux.tsexpire;
    return SCANERR_NONE;
}

void piemux_flush()
{
    pic_interrupt_guard guard;
    for (piemux_channel &ch : mux.channels) {
        while (icebuf *buffer = take_ready(ch))
            pic_wdma_add_icebuf(buffer->channel, buffer);
    }
}

void piemux_dump()
{
    if (!mux.active_ch)
        return;
    dbg_printf("piemux active=%p active_ch=%d\n", mux.active_ch, mux.active_ch->channel);
    dbg_printf("piemux rdma_is_idle=%d wdma_is_idle=%d\n", piems_rdma_is_idle(),
               piems_wdma_is_idle());
    dbg_printf("piemux scheds=%d swaps=%d swap_fails=%d add_readies=%d tsexpire=%d\n", mux.scheds,
               mux.swaps, mux.swap_fails, mux.add_readies, mux.tsexpire);
    for (const piemux_channel &ch : mux.channels)
        dbg_printf("piemux ch=%d num_readies=%d use_count=%d idle_add=%d active_add=%d stalls=%d\n",
                   ch.channel, ch.num_readies, ch.use_count, ch.idle_add, ch.active_add, ch.stalls);
}
