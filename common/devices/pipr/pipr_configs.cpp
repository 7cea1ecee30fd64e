// pipr_configs.cpp: the tables of the pipeline's configurations, and the settings of its stages
// that they share.
#include "common/devices/config/th_halftone_config.h"
#include "common/devices/config/ued_config.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/pipr.h"
#include "common/devices/pipr/pipr_idma.h"
#include "common/devices/pipr/raster_odma.h"
#include "common/devices/pipr/stages.h"

namespace {

// The kind, the MIP's input, whether error diffusion is selected, and what is fed in. Why dots
// select error diffusion, though their kind is another, isn't known.
constexpr pipr_cfg_t diffusion_top{{pipr_kind_diffusion, mip_input_none}, true, IDMA_CONTONE};
constexpr pipr_cfg_t threshold_top{{pipr_kind_threshold, mip_input_threshold}, false, IDMA_CONTONE};
constexpr pipr_cfg_t dots_top{{pipr_kind_threshold, mip_input_text_pad}, true, IDMA_OBJECT_TYPE};
constexpr pipr_mip_cfg_t mip_top{pipr_kind_mip, mip_input_text_pad};

constexpr pipr_idma_cfg_t plain_input{};
constexpr pipr_idma_cfg_t serpentine_input{.icr_bit6 = true};
constexpr pipr_idma_cfg_t dots_input{.chan = 1};

constexpr fhs_cfg_t fhs;
constexpr contone_pad_cfg_t contone_pad{.bpp = 8};
template <std::uint32_t bpp>
constexpr text_pad_cfg_t text_pad{{.bpp = bpp}};
constexpr yipi_cfg_t yipi;

constexpr edger_cfg_t edger_scale_0{.bits8_9 = 1, .strength_enable = true};
constexpr edger_cfg_t edger_off{.bypass = true};
constexpr edger_cfg_t edger_scale_1{.strength_enable = true, .strength_scale = 1};

constexpr const th_halftone_cfg_t *small_cell = &th_halftone_small_cell_cfg;
constexpr const th_halftone_cfg_t *mono_600_dpi = &th_halftone_cfgs[th_mono_600_dpi];
constexpr const th_halftone_cfg_t *mono_400_dpi = &th_halftone_cfgs[th_mono_400_dpi];

constexpr raster_odma_cfg_t one_bit{.data_width = odma_1_bit};
constexpr raster_odma_cfg_t two_bits{.data_width = odma_2_bits};
constexpr raster_odma_cfg_t four_bits{.bit18 = true, .data_width = odma_4_bits};
constexpr raster_odma_cfg_t one_bit_serpentine{.bit21 = true, .data_width = odma_1_bit};
constexpr raster_odma_cfg_t two_bits_serpentine{.bit21 = true, .data_width = odma_2_bits};

constexpr accum_cfg_t count_channel_0{
    {{.enable = true, .bit0 = true, .bit1 = true, .bits16_23 = 1}, {.bit1 = true}}};
constexpr accum_cfg_t count_both{{{.enable = true, .bit1 = true}, {.enable = true, .bit1 = true}}};

constexpr pipr_pipe_cfg_t threshold_pipe(std::uint32_t mode, const edger_cfg_t &edger,
                                         const th_halftone_cfg_t *threshold, mip_cfg_t &mip,
                                         const raster_odma_cfg_t &output, const accum_cfg_t &accum)
{
    return {.cfg_mode = mode,
            .top = &threshold_top,
            .idma = {&plain_input, &dots_input},
            .fhs = &fhs,
            .contone_pad = &contone_pad,
            .text_pad = &text_pad<8>,
            .edger = &edger,
            .odma = &output,
            .threshold = threshold,
            .ued = nullptr,
            .mip = &mip,
            .yipi = &yipi,
            .accum = &accum};
}

constexpr pipr_pipe_cfg_t diffusion_pipe(std::uint32_t mode, const pipr_idma_cfg_t &input,
                                         const ued_cfg_t &ued, const raster_odma_cfg_t &output,
                                         const accum_cfg_t &accum)
{
    pipr_pipe_cfg_t cfg =
        threshold_pipe(mode, edger_off, nullptr, mip_settings_bypass, output, accum);
    cfg.top = &diffusion_top;
    cfg.idma[0] = &input;
    cfg.ued = &ued;
    return cfg;
}

// For input that is halftoned already.
constexpr pipr_pipe_cfg_t dots_pipe(std::uint32_t mode, const text_pad_cfg_t &pad, mip_cfg_t &mip,
                                    const raster_odma_cfg_t &output)
{
    pipr_pipe_cfg_t cfg =
        threshold_pipe(mode, edger_off, mono_600_dpi, mip, output, count_channel_0);
    cfg.top = &dots_top;
    cfg.text_pad = &pad;
    return cfg;
}

constexpr pipr_mip_pipe_cfg_t mip_pipe(std::uint32_t mode, mip_cfg_t &mip,
                                       const raster_odma_cfg_t &output)
{
    return {.mode = mode,
            .top = &mip_top,
            .idma = &dots_input,
            .text_pad = &text_pad<2>,
            .mip = &mip,
            .odma = &output,
            .edger = &edger_off,
            .yipi = &yipi};
}

}  // namespace

// An entry's mode is its index, with three exceptions: entries 9 and 11 repeat modes 15 and 7, and
// entry 6 is mode 3 with dots of 2 bits.
constexpr pipr_pipe_cfg_t pipr_pipe_cfg_array[] = {
    diffusion_pipe(0, plain_input, ued_settings_1, two_bits, count_channel_0),
    threshold_pipe(1, edger_scale_1, mono_600_dpi, mip_settings_m1, two_bits, count_both),
    threshold_pipe(2, edger_scale_1, mono_600_dpi, mip_settings_m1, two_bits, count_channel_0),
    threshold_pipe(3, edger_off, mono_600_dpi, mip_settings_bypass, four_bits, count_channel_0),
    dots_pipe(4, text_pad<4>, mip_settings_bypass, two_bits),
    dots_pipe(5, text_pad<8>, mip_settings_bypass, two_bits),
    threshold_pipe(3, edger_off, mono_600_dpi, mip_settings_bypass, two_bits, count_channel_0),
    dots_pipe(7, text_pad<2>, mip_settings_m1, two_bits),
    dots_pipe(8, text_pad<1>, mip_settings_bypass, one_bit),
    diffusion_pipe(15, serpentine_input, ued_mono_cfg, two_bits_serpentine, count_both),
    threshold_pipe(10, edger_scale_0, mono_600_dpi, mip_settings_bypass, two_bits, count_both),
    dots_pipe(7, text_pad<2>, mip_settings_m1, two_bits),
    dots_pipe(12, text_pad<2>, mip_settings_m2, four_bits),
    dots_pipe(13, text_pad<2>, mip_settings_bypass, four_bits),
    diffusion_pipe(14, serpentine_input, ued_settings_7, one_bit_serpentine, count_both),
    diffusion_pipe(15, serpentine_input, ued_mono_cfg, two_bits_serpentine, count_both),
    threshold_pipe(16, edger_scale_1, mono_400_dpi, mip_settings_m2, four_bits, count_channel_0),
    threshold_pipe(17, edger_scale_1, mono_400_dpi, mip_settings_m2, four_bits, count_channel_0),
    threshold_pipe(18, edger_scale_1, small_cell, mip_settings_m1, two_bits, count_channel_0),
    threshold_pipe(19, edger_scale_1, mono_400_dpi, mip_settings_m3, four_bits, count_channel_0),
    dots_pipe(20, text_pad<2>, mip_settings_m4, two_bits),
    dots_pipe(21, text_pad<2>, mip_settings_m3, four_bits),
    threshold_pipe(22, edger_scale_1, mono_400_dpi, mip_settings_m3, four_bits, count_channel_0),
    threshold_pipe(23, edger_scale_0, mono_600_dpi, mip_settings_bypass, two_bits, count_both),
    threshold_pipe(24, edger_scale_0, nullptr, mip_settings_bypass, two_bits, count_both),
    threshold_pipe(25, edger_scale_0, nullptr, mip_settings_bypass, two_bits, count_both),
    diffusion_pipe(26, serpentine_input, ued_settings_1, two_bits_serpentine, count_channel_0),
    diffusion_pipe(27, serpentine_input, ued_settings_1, one_bit_serpentine, count_both),
    diffusion_pipe(28, serpentine_input, ued_settings_2, one_bit_serpentine, count_both),
    diffusion_pipe(29, serpentine_input, ued_settings_4, one_bit_serpentine, count_both),
    diffusion_pipe(30, serpentine_input, ued_settings_5, one_bit_serpentine, count_both),
    diffusion_pipe(31, serpentine_input, ued_settings_6, one_bit_serpentine, count_both),
};

constexpr pipr_mip_pipe_cfg_t pipr_mip_pipe_cfg_array[] = {
    mip_pipe(0, mip_settings_bypass, two_bits), mip_pipe(1, mip_settings_m5, two_bits),
    mip_pipe(2, mip_settings_m2, four_bits),    mip_pipe(3, mip_settings_m6, two_bits),
    mip_pipe(4, mip_settings_m4, two_bits),
};
