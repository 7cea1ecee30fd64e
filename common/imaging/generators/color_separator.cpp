/*
 * Runs each strip of packed colour that is large enough through the hardware pipeline, and gathers
 * shorter ones until they suffice. separate() counts the rows that come, lets gather() pass, store
 * or pad them, and has gen_process_pipp_strip() open the channels, run them and wait. The last
 * input buffer is held until the next run is over, since the pipeline may have left rows in it.
 * The count of owed rows decides the padding, and afterwards keeps it out of the planes.
 */
#include "common/imaging/generators/color_separator.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/pipp/stages.h"
#include "common/imaging/generators/generator.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t pixel_bytes = 3;
constexpr std::byte white{0xFF};

// Holds input channel 0 and the output channels.
class color_pipe {
public:
    color_pipe()
    {
        // A self-test may be running.
        while (pipp_idma_open(&input, 0) != 0)
            tx_thread_sleep(1);
        // Only the input is waited for. Whoever holds it is taken to hold the outputs too, so
        // these must open at once.
        for (std::uint32_t chan = 0; chan < NUM_PIPP_ODMA_CHANNELS; ++chan) {
            int result = pipp_odma_open(&outputs[chan], chan);
            DBG_ASSERT(result == 0);
        }
    }

    ~color_pipe()
    {
        // The outputs go first: the constructor waits for the input alone, so they must be free by
        // the time it is.
        std::ranges::for_each(outputs, pipp_odma_close);
        pipp_idma_close(input);
    }

    color_pipe(const color_pipe &) = delete;
    color_pipe &operator=(const color_pipe &) = delete;

    pipp_idma_handle_t *input = nullptr;
    pipp_odma_handle_t *outputs[NUM_PIPP_ODMA_CHANNELS] = {};
};

}  // namespace

bool color_pipe_has_four_planes(const color_pipe_cfg_t &cfg)
{
    return cfg.depogo_cfg->depogo_mode == depogo_four_planes;
}

bool color_separator::separate(buffer_owner buffer, strip rows, const color_pipe_cfg_t &cfg,
                               const std::uint32_t *color_table, separated_rows &result)
{
    std::ranges::fill(result.planes,
                      strip{.row_bytes = rows.row_bytes / pixel_bytes, .is_last = rows.is_last});
    rows_owed_ += rows.rows;
    if (rows_owed_ == 0)
        return true;

    std::uint32_t least_rows =
        pipp_row_lines + (cfg.idma_cfg_a->cre_mode ? 2 * pipp_cre_margin_lines : 0);
    if (!gather(buffer, rows, least_rows))
        return false;
    if (rows.rows == 0)
        return true;

    sc_csc_set_color_table(color_table);
    if (!gen_process_pipp_strip(rows, cfg, result))
        return false;
    // The run that has just ended may have read rows of the old buffer, which therefore goes only
    // now. On a failure it stays.
    held_input = std::move(buffer);
    return true;
}

// Unless the pipeline can take the strip as it is, replaces it with one that it can take, or with
// an empty one.
bool color_separator::gather(buffer_owner &buffer, strip &rows, std::uint32_t least_rows)
{
    std::uint32_t count = gathered_.rows().rows + rows.rows;
    std::uint32_t padding = 0;
    // Without the CRE margin, a last strip of 6 rows with nothing owed before gets 2 rows of
    // padding: 8 go in, and 6 stay owed.
    while (rows.is_last &&
           (count + padding < least_rows || (rows_owed_ + padding) % pipp_row_lines))
        ++padding;
    if (padding != 0)
        GEN_TRACE("%s WARNING: There are remainder rows on last strip\n", __func__);
    if (gathered_.is_empty() && padding == 0 && count >= least_rows)
        return true;

    if (!gathered_.reserve((rows.rows + padding) * rows.row_bytes) || !gathered_.append(rows) ||
        !gathered_.append_filled(rows.row_bytes, padding, white))
        return false;
    rows.rows = 0;
    if (count + padding >= least_rows) {
        // The address must be read before take() gives the store's buffer away.
        rows.data = gathered_.rows().data;
        rows.rows = count + padding;
        buffer = gathered_.take();
    }
    return true;
}

bool color_separator::gen_process_pipp_strip(strip rows, const color_pipe_cfg_t &cfg,
                                             separated_rows &result)
{
    color_pipe pipe;
    color_pipe_set_config(&cfg);
    bool is_first = !held_input;
    // Rows left from the run before count too: 2 of them and 64 new ones make 66.
    std::uint32_t total = rows.rows + (is_first ? 0 : pipp_idma_get_remainder_lines(pipe.input));
    std::uint32_t lines = pipp_idma_get_output_lines(pipe.input, total, rows.is_last);
    std::uint32_t first_chan = color_pipe_has_four_planes(cfg) ? 0 : black_channel;

    for (std::uint32_t chan = first_chan; chan < NUM_PIPP_ODMA_CHANNELS; ++chan) {
        strip &plane = result.planes[chan];
        result.buffers[chan] = make_dma_buffer(lines * plane.row_bytes);
        if (!result.buffers[chan])
            return false;
        plane.data = static_cast<std::byte *>(result.buffers[chan]->data);
        // The buffer has room for all lines that come out, but the plane counts only the page's
        // own: of 8 lines with 6 owed, 6.
        plane.rows = std::min(lines, rows_owed_);
        pipp_odma_set_line_width_in_bytes(pipe.outputs[chan], plane.row_bytes);
        pipp_add_output_dma_buffer(pipe.outputs[chan], plane.data, lines * plane.row_bytes,
                                   nullptr);
        pipp_odma_start_xfer(pipe.outputs[chan]);
    }

    // DMA reads memory and not the cache, so what the processor wrote must be there before the
    // transfer starts.
    cpu_dcache_clean_range(rows.data, rows.size());
    pipp_idma_set_line_width_in_bytes(pipe.input, rows.row_bytes);
    pipp_idma_row_height_in_lines(pipe.input, pipp_row_lines);
    pipp_idma_add_input_buffer(pipe.input, total, rows.data, is_first, rows.is_last, nullptr);
    pipp_idma_start_xfer(pipe.input);
    for (std::uint32_t chan = first_chan; chan < NUM_PIPP_ODMA_CHANNELS; ++chan)
        pipp_odma_wait_for_desc_done(chan);
    rows_owed_ -= std::min(lines, rows_owed_);
    return true;
}
