// piems_strips.cpp: which rows of the page each strip takes, and how many more its stages need.
#include "common/base/debug/assert.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/piems_bank.h"
#include "common/scan/settings/scanvar.h"

namespace {

// Works out which rows each strip reads and writes, either from the predictor when there is a
// scaler or in steps of xy_strip_size. The loaders call piems_next_strip() before each load, and
// the result stays in the channel's state until they clear strip_ready. The setters change the
// states of open channels, so they belong between opening and the first strip.
constexpr std::int32_t filter_pad = pie_filter_rows / 2;  // above, and below

void set_scaler_strip(piems_side &side, int scaler_strip_size, int y_numer, int y_denom,
                      std::uint32_t y_scale)
{
    DBG_ASSERT(scaler_strip_size > 0 && scaler_strip_size <= PIE_RDMA_MAX_ROWS);
    piems_for_open_channels(side, [&](piems_strip_state &ms, ice_dma_channel &) {
        // Drops a strip worked out with the old steps, so that the next one comes from the new
        // predictor.
        ms.strip_ready = false;
        pie_strip_predictor_init(&ms.predictor, scaler_strip_size, y_numer, y_denom, y_scale,
                                 scanvar_current().xy_scaler_mode);
        ms.use_predictor = true;
    });
}

}  // namespace

void piems_next_strip(const piems_side &side, std::uint8_t channel)
{
    piems_strip_state *ms = &side.states[channel];
    // A load that finds no buffer is tried again later. Without this test each try would move on
    // by a strip and leave rows out.
    if (ms->strip_ready)
        return;
    auto &strip = ms->dma_strip;
    if (ms->use_predictor) {
        DBG_ASSERT(ms->predictor.strip_height > 0);
        pie_strip_predictor_next(&ms->predictor, strip);
    } else {
        DBG_ASSERT(ms->xy_strip_size > 0);
        // With xy_strip_size 16 and next_read_row 32, the strip reads rows 32 to 47 and the next
        // begins at 48.
        strip[STRIP_READ_FIRST] = ms->predictor.next_read_row;
        strip[STRIP_WRITE_FIRST] = ms->predictor.next_write_row;
        ms->predictor.next_read_row += ms->xy_strip_size;
        ms->predictor.next_write_row += ms->xy_strip_size;
        strip[STRIP_READ_LAST] = ms->predictor.next_read_row - 1;
        strip[STRIP_WRITE_LAST] = ms->predictor.next_write_row - 1;
    }
    const ice_dma_channel &ch = side.mm.channels[channel];
    DBG_ASSERT_TEXT("ch->expected_rows==mm->channels[0].expected_rows",
                    ch.expected_rows == side.mm.channels[0].expected_rows);
    // Tested before the padding is added, which would end the page too soon: of 100 rows, a strip
    // of 80 to 95 isn't the last, though 8 more rows would take it past row 99. Writing channels
    // are tested by the rows read, too. With expected_rows 0 no strip is final.
    if (ch.expected_rows != 0 && strip[STRIP_READ_LAST] >= ch.expected_rows - 1)
        ms->is_final_strip = true;
    if (ms->mf_pad) {
        // The page's first strip gets a negative first row here, which the reader meets with a top
        // pad or with buffers that begin above the page.
        strip[STRIP_READ_FIRST] -= filter_pad;
        strip[STRIP_READ_LAST] += filter_pad;
    }
    if (ms->cs_pad)
        strip[STRIP_READ_LAST] += pie_colorshift_rows;
    ms->strip_ready = true;
}

void piems_rdma_set_scaler_strip(int scaler_strip_size, int y_numer, int y_denom,
                                 std::uint32_t y_scale)
{
    piems_for_open_banks([&](piems_bank &bank) {
        set_scaler_strip(bank.read, scaler_strip_size, y_numer, y_denom, y_scale);
    });
}

void piems_wdma_set_scaler_strip(int scaler_strip_size, int y_numer, int y_denom,
                                 std::uint32_t y_scale)
{
    piems_for_open_banks([&](piems_bank &bank) {
        set_scaler_strip(bank.write, scaler_strip_size, y_numer, y_denom, y_scale);
    });
}

void piems_rdma_set_cs_pad()
{
    piems_for_open_read_channels([](piems_strip_state &ms, ice_dma_channel &) {
        // A second call must not shrink the step again: step and padding together have to make up
        // dma_strip_size, which the reader asserts.
        if (!ms.cs_pad)
            ms.xy_strip_size -= pie_colorshift_rows;
        ms.cs_pad = true;
    });
}

void piems_rdma_set_mf_pad()
{
    int cnt = 0;
    piems_for_open_read_channels([&](piems_strip_state &ms, ice_dma_channel &) {
        // This forgets the colour shift's rows. Scans use the predictor, which ignores the size.
        if (!ms.mf_pad)
            ms.xy_strip_size = ms.dma_strip_size - pie_filter_rows;
        ms.mf_pad = true;
        ++cnt;
    });
    DBG_ASSERT(cnt > 0);
}

void piems_rdma_set_first_rows(const std::int32_t *rows)
{
    // The array is indexed by channel number, not by the order of opening, so it must reach the
    // highest open channel.
    piems_for_open_read_channels(
        [&](piems_strip_state &ms, ice_dma_channel &ch) { ms.next_row = rows[ch.channel]; });
}
