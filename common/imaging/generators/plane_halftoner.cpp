#include "common/imaging/generators/plane_halftoner.h"

#include "common/devices/config/accumulator_config.h"
#include "common/devices/config/th_halftone_config.h"
#include "common/devices/config/ued_config.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/stages.h"
#include "common/imaging/generators/generator.h"
#include "common/imaging/generators/pipe_modes.h"

namespace {

constexpr unsigned toner_channel = 1;                       // of the accumulator
constexpr std::uint8_t highest_tone = tone_curve_size - 1;  // black in toner, white in luminance

}  // namespace

void gen_set_image_pipe_mode(raster_pipe &pipe, const print_mode_t &mode)
{
    const pipr_pipe_cfg_t &cfg = pipe_mode_of(mode.id).pipr;
    pipr_pipe_set_config(pipe.handle(), &cfg);
    if (cfg.top->idma == IDMA_OBJECT_TYPE)
        text_pad_set_bpp(static_cast<std::uint8_t>(print_mode_get_input_bpp(&mode)));
    auto width = static_cast<std::uint16_t>(print_mode_get_plane_width(&mode));
    if (mode.horizontal_factor == 1 || fhs_set_widths(width / 2, width) != 0)
        fhs_set_bypass(true);
}

bool plane_halftoner::gen_process_mono_strip(raster_pipe &pipe, strip rows, bool is_luminance,
                                             halftoned_rows &result)
{
    const pipr_cfg_t &top = *cfg().top;
    if (!mip_.open(cfg().mip, mode().media_code))
        return false;
    mip_set_config(mip_.get(), cfg().mip, top.kind);

    raster_pass pass;
    if (!planner_.plan(rows, rules_for(is_luminance), pass))
        return false;

    GEN_TRACE("last buffer %d, adjusted output size %d edger line adjust %d\n", rows.is_last,
              pass.lines, !cfg().edger->bypass);
    result.rows = {.row_bytes = print_mode_get_output_line_bytes(&mode()),
                   .rows = pass.lines,
                   .is_last = rows.is_last};
    if (pass.lines != 0) {
        result.buffer = make_buffer_(result.rows.size());
        if (!result.buffer)
            return false;
        result.rows.data = static_cast<std::byte *>(result.buffer->data);
        if (pass.is_first)
            edger_clear_slot(odma_chan);
        pipr_restore_state(odma_chan, color(), top.kind, mip_.get());
        load_screen_and_tones(is_luminance);
        pipe.run(pass, top.idma, result.rows);
        pipr_save_state(odma_chan, color(), top.kind, mip_.get());
    }
    if (rows.is_last)
        record_totals();
    return true;
}

// The MIP and the edger both lag behind their input. How many lines they add at a plane's end
// depends on whether that is the plane's only pass. A whole scale factor, which no configuration of
// the MIP has, is made by copying rows.
line_rules plane_halftoner::rules_for(bool is_luminance) const
{
    bool copies_rows = mode().vertical_denominator == 1;
    std::uint32_t mip_lag = mip_get_line_delay(mip_.get(), false);
    std::uint32_t mip_tail = mip_get_line_delay(mip_.get(), true) - mip_lag;
    std::uint32_t edger_lag = cfg().edger->bypass || mode().strip_groups ? 0 : 1;
    return {.copies = copies_rows ? mode().vertical_numerator : 1,
            .numerator = copies_rows ? 1 : mode().vertical_numerator,
            .denominator = mode().vertical_denominator,
            .group = mode().strip_groups ? mode().vertical_denominator : 1,
            .held_lines = mip_lag + edger_lag,
            .extra_lines = planner_.is_at_start() ? edger_lag : mip_tail,
            .white = std::byte{is_luminance ? highest_tone : std::uint8_t{0}}};
}

void plane_halftoner::load_screen_and_tones(bool is_luminance) const
{
    const std::uint8_t *curve = mode().tone_curves;
    // Each plane of a page in colour has its own screen and curve. The screen of any other page
    // comes with the pipe's configuration.
    if (page_.page_output_color_mode == e_Color) {
        curve += tone_curve_size * odma_chan;
        if (pipr_uses_threshold(cfg().top->kind))
            th_halftone_set_config(&th_halftone_cfgs[odma_chan],
                                   mode().ignore_halftone_alternatives);
        else
            ued_set_config(&ued_cfg_of_plane(odma_chan));
    }
    // The curve is over amounts of toner, and the table is inverted behind it. Mirrored on both
    // axes, it has the same effect on luminance: white stays white when toner is saved.
    std::uint8_t mirrored[tone_curve_size];
    for (std::uint32_t i = 0; i < tone_curve_size; ++i)
        mirrored[i] = highest_tone - curve[highest_tone - i];
    one_d_lut_load(is_luminance ? mirrored : curve,
                   accumulator_config_get_lut(toner_channel, color()), is_luminance);
}

// A bypassed MIP counts nothing. Then the accumulator's count stands in.
void plane_halftoner::record_totals() const
{
    if (page_.VIDEO_Y != planner_.lines_out())
        GEN_TRACE("%s page length discrepancy detected - MODIFY PAGE DATA LENGTH\n", __func__);
    page_.VIDEO_Y = planner_.lines_out();

    std::uint32_t dots = mip_get_pixel_count(mip_.get());
    page_.mip_pixel_count[color()] = dots;
    if (dots == 0) {
        dots = static_cast<std::uint32_t>(accum_get_total(toner_channel, color()));
        page_.accumulator_pixel_count[color()] = dots;
    }
    GEN_TRACE("%s mip close plane %d pix count = %d i = %d\n", __func__, color(), dots, odma_chan);
}

const pipr_pipe_cfg_t &plane_halftoner::cfg() const
{
    return pipe_mode_of(mode().id).pipr;
}
