// piems_write.cpp: puts the strips that PIE writes into the client's buffers.
#include "common/base/debug/assert.h"
#include "common/scan/enhancement/piems_bank.h"
#include "common/scan/settings/scanvar.h"

namespace {

// The rows below the page are taken back from these: see trim().
constexpr int buffers_kept = 3;

// The buffer for the strip's rows, or null when none is ready.
icebuf *find_room(piems_side &side, std::uint8_t channel)
{
    ice_dma_channel &ch = side.mm.channels[channel];
    const auto &strip = side.states[channel].dma_strip;
    icebuf *buffer = piems_newest_running(ch);
    // A strip is never split between two buffers here. With room for 100 rows from row 0 and
    // strips of 16, rows 80 to 95 still fit, but 96 to 111 go to the next buffer and this one
    // stays at 96 rows.
    if (buffer && strip[STRIP_WRITE_FIRST] >= buffer->base_row &&
        strip[STRIP_WRITE_LAST] < buffer->base_row + static_cast<std::int32_t>(buffer->max_rows))
        return buffer;
    buffer = piems_take_ready(side, channel);
    if (buffer) {
        // num_rows counts up from zero as strips are loaded, while max_rows remains the measure of
        // the room.
        buffer->num_rows = 0;
        piems_run(ch, buffer);
    }
    return buffer;
}

bool store_strip(piems_side &side, std::uint8_t channel)
{
    ice_dma_channel &ch = side.mm.channels[channel];
    piems_strip_state *ms = &side.states[channel];
    icebuf *buffer = find_room(side, channel);
    if (!buffer)
        return false;
    const std::int32_t first = ms->dma_strip[STRIP_WRITE_FIRST];
    const auto rows = static_cast<std::uint32_t>(ms->dma_strip[STRIP_WRITE_LAST] - first + 1);
    // The strip's place follows from its distance to the buffer's first row: row 32 in a buffer
    // that begins at row 16, with 1024 bytes a row, lies 16384 bytes in.
    pie_wdma_channel_load(channel,
                          buffer->dma_handle +
                              static_cast<std::uint32_t>(first - buffer->base_row) *
                                  buffer->bytes_per_row,
                          rows, buffer->bytes_per_row);
    pie_wdma_channel_start(channel);
    ++ch.loads;
    ++piems_running_strips(ch);
    // Counted when the strip is loaded, so num_rows may include rows that PIE is still writing.
    buffer->num_rows += rows;
    DBG_ASSERT_TEXT("icebuf->num_rows <= icebuf->max_rows", buffer->num_rows <= buffer->max_rows);
    // Strips must follow each other without a gap, since a buffer's row count says nothing about
    // holes.
    DBG_ASSERT(ms->next_row == ms->dma_strip[STRIP_WRITE_FIRST]);
    ms->next_row += static_cast<std::int32_t>(rows);
    piems_retire(side, channel, buffers_kept);
    return true;
}

// How many rows of the final strip lie below the page.
std::int32_t rows_too_many(const piems_strip_state &ms, std::int32_t expected_rows)
{
    const scanvar &sv = scanvar_current();
    // Without the predictor, a page of 100 rows in strips of 16 ends with rows 96 to 111: 112 are
    // produced, 12 too many. With it, the expected rows are first converted to rows after scaling.
    std::int32_t produced = ms.dma_strip[STRIP_WRITE_LAST] + 1;
    std::int32_t expected = expected_rows;
    if (ms.use_predictor)
        pie_xy_calc_expected_rows(expected_rows, static_cast<std::uint32_t>(ms.predictor.step),
                                  sv.xy_scaler_mode, &expected);
    if (sv.pie_max_rows != 0 && sv.pie_max_rows < produced)
        expected = sv.pie_max_rows;
    return produced - expected;
}

// Takes the rows below the page off the last buffers. A buffer that has no other rows becomes ready
// again.
void trim(piems_side &side, std::uint8_t channel)
{
    ice_dma_channel &ch = side.mm.channels[channel];
    const piems_strip_state *ms = &side.states[channel];
    DBG_ASSERT(ms->is_final_strip);
    // Once the buffers have been retired, later launches still come through here. This return
    // keeps them from trimming again.
    if (ch.num_running == 0)
        return;
    std::int32_t total_pad = rows_too_many(*ms, ch.expected_rows);
    DBG_ASSERT(total_pad >= 0);
    while (total_pad > 0) {
        icebuf *buffer = piems_newest_running(ch);
        DBG_ASSERT_TEXT("entry!=NULL", buffer);
        auto rows = static_cast<std::int32_t>(buffer->num_rows);
        // With 12 rows too many and 8 in the newest buffer, that one is emptied and the one before
        // loses 4. A buffer with exactly the surplus is emptied as well, so none goes out without
        // rows.
        if (rows > total_pad) {
            buffer->num_rows -= static_cast<std::uint32_t>(total_pad);
            break;
        }
        total_pad -= rows;
        ATRemoveTailList(&ch.running);
        --ch.num_running;
        buffer->num_rows = 0;
        icebuf_append(ch.readies, buffer);
        ++ch.num_readies;
    }
}

}  // namespace

bool piems_load_write_strip(piems_bank &bank, std::uint8_t channel)
{
    ice_dma_channel &ch = bank.write_channels[channel];
    piems_strip_state *ms = &bank.write_channel_strip_state[channel];
    if (ms->final_loaded) {
        // The launch that follows the last strip's end comes here. Trimming has to wait for it, or
        // a buffer that PIE still writes could become ready again. Then all that remain are handed
        // back.
        if (piems_running_strips(ch) == 0) {
            trim(bank.write, channel);
            piems_retire(bank.write, channel, 0);
        }
        return false;
    }
    if (SCANERR_NONE != stripdma_try_push(bank.strips, stripdma_write(channel)))
        return false;
    DBG_ASSERT(ms->dma_strip_size > 0 && ms->dma_strip_size <= PIE_WDMA_MAX_ROWS);
    piems_next_strip(bank.write, channel);
    // A strip may be shorter than dma_strip_size here, as the scaler can give fewer rows; reading
    // demands the exact size.
    DBG_ASSERT(ms->dma_strip[STRIP_WRITE_LAST] - ms->dma_strip[STRIP_WRITE_FIRST] + 1 <=
               ms->dma_strip_size);
    // On failure strip_ready stays set, so the next try takes the same rows.
    if (!store_strip(bank.write, channel))
        return false;
    ms->strip_ready = false;
    // is_final_strip is set as soon as the rows are worked out, perhaps long before a buffer
    // comes, so final_loaded follows it only after the load.
    ms->final_loaded = ms->is_final_strip;
    SCANERR scerr = stripdma_done(bank.strips, stripdma_write(channel));
    DBG_ASSERT_TEXT("scerr==SCANERR_NONE", scerr == SCANERR_NONE);
    return true;
}
