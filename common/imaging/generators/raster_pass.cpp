#include "common/imaging/generators/raster_pass.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/pipr_idma.h"
#include "common/devices/pipr/raster_odma.h"
#include "common/imaging/generators/generator.h"

constexpr std::uint8_t output_channel = 0;  // there is only one

raster_pipe::raster_pipe()
{
    int status = pipr_open(&pipr_handle);
    DBG_ASSERT_TEXT("status != FAIL", status == 0);
    // The debug command may hold an input channel without the pipeline.
    for (std::uint32_t chan = 0; chan < NUM_PIPR_IDMA_CHANNELS; ++chan) {
        while (pipr_idma_open(&inputs_[chan], chan) != 0)
            tx_thread_sleep(1);
    }
    status = raster_odma_open(&output_, output_channel);
    DBG_ASSERT_TEXT("status != FAIL", status == 0);
}

raster_pipe::~raster_pipe()
{
    std::ranges::for_each(inputs_, pipr_idma_close);
    raster_odma_close(output_);
    pipr_close(pipr_handle);
}

void raster_pipe::run(const raster_pass &pass, pipr_idma_selector idma, strip output)
{
    DBG_ASSERT((idma == IDMA_CONTONE) || (idma == IDMA_OBJECT_TYPE));
    const strip &input = pass.input;
    const std::uint32_t chan = pipr_input_channel(idma);
    pipr_idma_handle_t *channel = inputs_[chan];
    GEN_TRACE("%s idma %d chan %d SOI %d, EOI %d\n", __func__, idma, chan, pass.is_first,
              input.is_last);
    GEN_TRACE("%s output_line_width %d output_num_lines %d\n", __func__, output.row_bytes,
              pass.lines);

    cpu_dcache_clean_range(input.data, input.size());
    pipr_idma_set_line_width_in_bytes(channel, input.row_bytes);
    pipr_idma_add_input_buffer(channel, input.data, input.size(), pass.is_first, input.is_last,
                               nullptr);
    raster_odma_set_line_width_in_bytes(output_, output.row_bytes);
    int result = raster_odma_add_input_buffer(output_, output.data, output.size(),
                                              static_cast<std::uint16_t>(pass.lines), pass.is_first,
                                              input.is_last, nullptr);
    DBG_ASSERT(result == 0);
    raster_odma_start_xfer(output_);
    pipr_idma_start_xfer(channel);
    raster_odma_wait_for_desc_done(output_channel);
}

bool pass_planner::plan(strip rows, const line_rules &rules, raster_pass &pass)
{
    acc_in_lines += rows.rows * rules.copies;
    std::uint32_t lines_due = acc_in_lines * rules.numerator / rules.denominator;
    if (!rows.is_last)
        lines_due -= std::min(lines_due, rules.held_lines);
    else if (lines_due != 0)
        lines_due += rules.extra_lines;

    const bool gives_lines = lines_due > acc_out_lines;
    if (gives_lines)
        ++group_strips;
    bool is_ready = gives_lines && (rows.is_last || group_strips >= rules.group);
    bool is_in_place =
        is_ready && temp_input_buffer.is_empty() && rules.copies == 1 && rows.rows != 0;
    if (!is_in_place && !temp_input_buffer.append(rows, rules.copies))
        return false;
    if (!is_ready)
        return true;
    // The end of the image needs a buffer to travel with, so a white row is made up.
    if (!is_in_place && temp_input_buffer.is_empty() &&
        !temp_input_buffer.append_filled(rows.row_bytes, 1, rules.white))
        return false;

    pass.input = is_in_place ? rows : temp_input_buffer.rows();
    pass.input.is_last = rows.is_last;
    pass.is_first = is_at_start();
    pass.lines = lines_due - acc_out_lines;
    pass.gathered = temp_input_buffer.take();
    group_strips = 0;
    acc_out_lines = lines_due;
    GEN_TRACE("%s input %d output %d retain %d\n", __func__, acc_in_lines, acc_out_lines,
              rules.held_lines);
    return true;
}

bool mip_owner::open(mip_cfg_t *cfg, std::uint16_t media_code)
{
    if (mip_handle)
        return true;
    if (mip_open(&mip_handle) != 0)
        return false;
    mip_select_tecm_config(mip_handle, cfg, media_code);
    GEN_TRACE("%s mip has been opened\n", __func__);
    return true;
}

void mip_owner::close()
{
    mip_close(&mip_handle);
}
