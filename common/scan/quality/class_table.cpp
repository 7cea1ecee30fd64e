/*
 * Holds the settings of the scan qualities as constant rows, and hands out a row by its quality.
 * Named base rows come first; variant copies one and changes a few fields, sometimes in several
 * steps, and what a row doesn't name keeps the default of quality_class. The classes array
 * collects the rows in the order of scan_quality, since quality_get_class uses the enumerator as
 * the index. A change to a base row therefore reaches the rows derived from it, except where they
 * set the field again.
 */
#include "common/scan/quality/class_table.h"

#include "common/base/debug/assert.h"
#include "common/scan/quality/curves.h"

namespace {

using enum scan_quality;
using enum quality_class::conversion;
using enum quality_class::curve_source;
using enum quality_class::tone_table;
using enum quality_class::filter_mode;
using enum quality_class::filter_radius;
using enum quality_class::hook_set;

// Swaps red and blue: the first output takes only the third input, the third takes only the first,
// and green stays, each with the factor 16384, which is 1.
constexpr scan_matrix blue_first_matrix{0, 0, 16384, 0, 16384, 0, 16384, 0, 0};
// Only the brightness. gray_from_color bypasses the stage that takes it, until a host's
// image-quality file switches that on. The factors add up to 4491, and those of rgb_to_ycc to 4096,
// which is 1. Whether that is on purpose isn't known, so they are kept.
constexpr scan_matrix rgb_to_y{1425, 2404, 662, 0, 0, 0, 0, 0, 0};

// Kernels a to f average 3 x 3 pixels, and subtract some of those around them, which keeps edges.
// Kernel z is the pixel itself. In grey scans the kernels for chroma have no effect.
constexpr scan_matrix set_a{-42, -36, 12, -36, 64, 64, 12, 64, 64};
// Mirrored to 5 x 5, the four values at the upper left count four times, those on the middle row
// or column twice, and the last one once. Here that is 4 x (-77 - 70 - 70 + 102) + 2 x (19 + 102 +
// 19 + 102) + 104 = 128.
constexpr scan_matrix set_b{-77, -70, 19, -70, 102, 102, 19, 102, 104};
constexpr scan_matrix set_c{-50, -44, 14, -44, 65, 66, 14, 66, 68};
constexpr scan_matrix set_d{-44, -40, 20, -40, 64, 64, 20, 64, 64};
constexpr scan_matrix set_e{-44, -40, 12, -40, 64, 64, 12, 64, 64};
constexpr scan_matrix set_f{-4, -4, -4, -4, 8, 8, -4, 8, 16};
// The whole kernel of set_a adds up to 168, and 168 / 256 x 3121 / 2048 is 1.00, so greys keep
// their level. Whoever changes a coefficient has to work out the scale factor again.
constexpr quality_kernel kernel_a{set_a, 8, 3121};
// The sum of 128 is already 1 after a shift by 7, and 2060 / 2048 makes it 1.006.
constexpr quality_kernel kernel_b{set_b, 7, 2060};
// The sum is 96: the shift makes it 96 / 128 = 0.75, and 2730 / 2048 brings it back to 1.00.
constexpr quality_kernel kernel_c{set_c, 7, 2730};
constexpr quality_kernel kernel_d{set_d, 8, 3350};
// The sum is 128, so 1 after the shift; the factor 2350 / 2048 then makes it 1.15, which raises
// the level of greys.
constexpr quality_kernel kernel_e{set_e, 7, 2350};
constexpr quality_kernel kernel_z{{0, 0, 0, 0, 0, 0, 0, 0, 64}, 6, 2048};
constexpr quality_kernel fax_chroma{{}, 9, 2621};
// Fax kernels share the coefficients and the shift, and differ in the scale factor alone.
constexpr quality_kernel fax_kernel(std::int32_t scale_factor)
{
    return {set_f, 7, scale_factor};
}

constexpr quality_color_shift no_shift{false, {0, 0, 0}, {0, 0, 0}};
constexpr quality_color_shift shift_on{true, {0, 0, 0}, {0, 0, 0}};

constexpr scan_cmode grey = SCAN_CMODE_MONO;
constexpr scan_cmode colored = SCAN_CMODE_COLOR;

// A class that differs from another in a few settings.
constexpr quality_class variant(quality_class base, scan_quality quality, auto change)
{
    // The base comes by value, so the change works on a copy. The new quality is set here because
    // quality_get_class compares it with the index; the id stays that of the base unless the
    // change sets it.
    base.quality = quality;
    change(base);
    return base;
}

constexpr quality_class mixed_copy{.quality = mono_copy_mixed,
                                   .id = SCAN_CLASS_MONO_COPY_MIXED,
                                   .cmode = grey,
                                   .curve = curve_copy_mixed,
                                   .white = 235,
                                   .black = 20,
                                   .gamma = 22,
                                   .filter_use = kernel_filter,
                                   .y = kernel_d,
                                   .chroma = {{}, kernel_d.shift, kernel_d.scale_factor}};
constexpr quality_class sharp_mixed_copy =
    variant(mixed_copy, mono_copy_mixed_sharp, [](quality_class &c) {
        c.curve = curve_copy_mixed_sharp;
        c.white = 255;
        c.black = 3;
        c.gamma = 20;
        c.y = c.chroma = kernel_e;
    });

constexpr quality_class extra_copy{.quality = extra_copy_a,
                                   .id = SCAN_CLASS_COPY_EXTRA,
                                   .cmode = grey,
                                   .curve = curve_extra_copy_a,
                                   .clips_valid = false,
                                   .white = 235,
                                   .black = 30,
                                   .gamma = 22,
                                   .tones = mono_tones,
                                   .filter_use = plain_filter,
                                   .sharpness = 400};

constexpr quality_class mono_host{.quality = mono_scan_host,
                                  .id = SCAN_CLASS_MONO_SCAN_HOST,
                                  .cmode = grey,
                                  .curve = curve_mono_host,
                                  .gamma = 12,
                                  .shift = no_shift,
                                  .filter_use = kernel_filter,
                                  .y = kernel_a,
                                  .chroma = kernel_a};
// Whatever isn't set here comes from mono_host, such as the filter with kernel_a and the colour
// shift that is off.
constexpr quality_class mono_true = variant(mono_host, mono_scan_true, [](quality_class &c) {
    c.curve = curve_mono_true;
    c.gamma = 20;
    c.tones = mono_tones;
    c.sharpness = 80;
});

// The clip levels 73 and 72 are neighbours, so the curve that is computed from them has
// practically no greys between black and white.
constexpr quality_class text_scan{.quality = mono_text,
                                  .id = SCAN_CLASS_MONO_SCAN_HOST,
                                  .cmode = grey,
                                  .curves = computed,
                                  .white = 73,
                                  .black = 72,
                                  .gamma = 10,
                                  .tones = mono_tones,
                                  .brightness = 25,
                                  .shift = no_shift,
                                  .filter_use = plain_filter,
                                  .sharpness = 110};
// The clip levels of text_scan remain. They no longer shape the curve, which now comes from
// curves.h, but the PIC's tone table is still made from them.
constexpr quality_class threshold = variant(text_scan, mono_threshold, [](quality_class &c) {
    c.is_black_and_white = true;
    c.curves = one_curve;
    c.curve = curve_mono_host;
    c.gamma = 14;
    c.brightness = 100;
    // text_scan has replaced the default with no_shift, so it has to be put back by name. Both are
    // disabled, but this one carries row modes and factors.
    c.shift = quality_class::usual_shift;
    c.filter_use = no_filter;
    c.sharpness = 80;
});

constexpr quality_class fax{.quality = fax_normal,
                            .id = SCAN_CLASS_MONO_SCAN_HOST,
                            .cmode = grey,
                            .curve = curve_fax_normal,
                            .clips_valid = false,
                            .white = 190,
                            .black = 50,
                            .gamma = 12,
                            .tones = fax_tones,
                            .shift = no_shift,
                            .filter_use = kernel_filter,
                            .y_radius = radius_2_0,
                            .y = fax_kernel(3197),
                            .chroma = fax_chroma,
                            .sharpness = 180,
                            .hooks = fax_hooks};

// With calibrated_curves, the curve named here is the first of three: build_curves takes it for
// red and the next two numbers for green and blue. A row derived from this one that sets another
// curve must name the first of three as well.
constexpr quality_class color_to_host{.quality = color_host,
                                      .id = SCAN_CLASS_COLOR_SCAN_HOST,
                                      .cmode = colored,
                                      .stages = all_stages,
                                      .curves = calibrated_curves,
                                      .curve = curve_color_host,
                                      .gamma = 18,
                                      .shift = shift_on,
                                      .filter_use = kernel_filter,
                                      .y = kernel_a,
                                      .chroma = kernel_z,
                                      .hooks = color_hooks};
// The base has no tone table, so its tone stage is off; naming one here also switches the stage
// on.
constexpr quality_class calibrated_color =
    variant(color_to_host, color_calibrated, [](quality_class &c) { c.tones = color_tones; });
constexpr quality_class color_true =
    variant(calibrated_color, color_scan_true, [](quality_class &c) {
        // Takes three curves in the same way as calibrated_curves, but without loading the
        // technician's file first.
        c.curves = three_curves;
        c.curve = curve_color_true;
        c.gamma = 20;
    });

// This change and the two below are functions with names because two rows each apply them, to
// different bases.
constexpr void with_blue_first(quality_class &c)
{
    c.rgb_matrix = blue_first_matrix;
}
constexpr quality_class calibrated_blue_first =
    variant(calibrated_color, color_calibrated_blue_first, with_blue_first);
// Gamma is in tenths, so this is 1.5. It is set after the base was copied, and so replaces the 18
// of color_to_host.
constexpr void with_gamma_15(quality_class &c)
{
    c.gamma = 15;
}
constexpr void with_sharpness_110(quality_class &c)
{
    c.sharpness = 110;
}

// Only its id and colour mode: no enhancement at all.
constexpr quality_class bare_copy(scan_quality quality, scan_class id)
{
    // The defaults of quality_class have the curves, the PIC's tones and the mono hooks on, so
    // each of these has to be turned off by name. The tone table and the filter are off by
    // default.
    return {.quality = quality,
            .id = id,
            .cmode = colored,
            .stages = no_conversion,
            .curves = no_curve,
            .pic_tones = false,
            .shift = no_shift,
            .hooks = no_hooks};
}

// There is no curve here to take the gamma of 1.0, but the PIC's tone table stays on by default
// and is made from it. That is why this row has draft_hooks, which build that table again when the
// gamma changes.
constexpr quality_class draft_copy{.quality = mono_copy_draft,
                                   .id = SCAN_CLASS_MONO_COPY_DRAFT,
                                   .cmode = grey,
                                   .stages = no_conversion,
                                   .curves = no_curve,
                                   .gamma = 10,
                                   .shift = no_shift,
                                   .light_copy = true,
                                   .hooks = draft_hooks};

// A row that is put in, moved or left out shifts the ones after it, so scan_quality has to change
// along with it. Ids repeat, as in the mono host rows, so only the quality tells the rows apart. A
// table may also be there without being used: extra_copy_color names color_tones but has
// tones_enabled off, so set_fields marks the table as valid and leaves the stage off.
constexpr quality_class classes[] = {
    draft_copy,
    {.quality = mono_copy_text,
     .id = SCAN_CLASS_MONO_COPY_TEXT,
     .cmode = grey,
     .curve = curve_copy_text,
     .white = 225,
     .black = 70,
     .gamma = 20,
     .tones = mono_tones,
     .filter_use = plain_filter,
     .sharpness = 400},
    {.quality = mono_copy_picture,
     .id = SCAN_CLASS_MONO_COPY_PICTURE,
     .cmode = grey,
     .curve = curve_copy_picture,
     .white = 240,
     .black = 5,
     .gamma = 26,
     .filter_use = kernel_filter,
     .y = kernel_a,
     .chroma = kernel_a,
     .hooks = color_hooks},
    variant(draft_copy, mono_copy_film, [](quality_class &c) { c.id = SCAN_CLASS_MONO_COPY_FILM; }),
    mixed_copy,
    sharp_mixed_copy,
    variant(sharp_mixed_copy, mono_copy_mixed_light, [](quality_class &c) { c.gamma = 18; }),
    extra_copy,
    variant(extra_copy, extra_copy_b, [](quality_class &c) { c.curve = curve_extra_copy_b; }),
    {.quality = extra_copy_color,
     .id = SCAN_CLASS_COPY_EXTRA,
     .cmode = colored,
     .rgb_matrix = blue_first_matrix,
     .curves = three_curves,
     .curve = curve_extra_copy_color,
     .white = 250,
     .gamma = 15,
     .tones = color_tones,
     .tones_enabled = false,
     .filter_use = kernel_filter,
     .y = kernel_b,
     .chroma = kernel_b,
     .hooks = color_hooks},

    bare_copy(color_copy_draft, SCAN_CLASS_COLOR_COPY_DRAFT),
    {.quality = color_copy_text,
     .id = SCAN_CLASS_COLOR_COPY_TEXT,
     .cmode = colored,
     .curves = computed,
     .gamma = 24,
     .tones = color_tones,
     .pic_tones = false,
     .shift = no_shift,
     .hooks = no_hooks},
    bare_copy(color_copy_picture, SCAN_CLASS_COLOR_COPY_PICTURE),
    bare_copy(color_copy_film, SCAN_CLASS_COLOR_COPY_FILM),
    bare_copy(color_copy_mixed, SCAN_CLASS_COLOR_COPY_MIXED),

    mono_host,
    variant(mono_host, mono_scan_host_14,
            [](quality_class &c) {
                c.gamma = 14;
                // A fixed curve doesn't follow from the gamma, so a class that needs another one
                // has to name it.
                c.curve = curve_mono_host_14;
            }),
    variant(mono_host, mono_scan_host_15,
            [](quality_class &c) {
                // This class and the next keep the curve of mono_host. Their gamma acts through
                // the PIC's tone table, which is made from it.
                c.gamma = 15;
                c.tones = mono_tones;
            }),
    variant(mono_host, mono_scan_host_16,
            [](quality_class &c) {
                c.gamma = 16;
                c.tones = mono_tones;
            }),
    mono_true,
    variant(mono_true, mono_scan_true_2, [](quality_class &c) { c.curve = curve_mono_true_2; }),
    text_scan,
    threshold,
    variant(threshold, mono_threshold_sharp,
            [](quality_class &c) {
                // Derived in two steps, so the clip levels 73 and 72 of text_scan still hold here.
                c.gamma = 12;
                c.sharpness = 100;
            }),
    fax,
    variant(fax, fax_better,
            [](quality_class &c) {
                // The black level of 50 remains from fax, while fax_best lowers it to 25.
                c.white = 255;
                c.curve = curve_fax_better;
                c.fax_tones_of = fax_quality::better;
                // With the same coefficients and shift, 2548 in place of 3197 scales the filter's
                // result to about 80 percent of that in fax.
                c.y = fax_kernel(2548);
                c.sharpness = 380;
            }),
    variant(fax, fax_best,
            [](quality_class &c) {
                c.white = 255;
                c.black = 25;
                c.curve = curve_fax_best;
                c.fax_tones_of = fax_quality::best;
                c.y = fax_kernel(3050);
                c.sharpness = 380;
            }),

    {.quality = gray_from_color,
     .id = SCAN_CLASS_COLOR_SCAN_HOST,
     .cmode = colored,
     .stages = all_bypassed,
     .ycc_matrix = rgb_to_y,
     .curves = calibrated_curves,
     .curve = curve_gray_from_color,
     .white = 215,
     .gamma = 12,
     .filter_use = kernel_filter,
     .y = kernel_c,
     .chroma = kernel_c,
     .hooks = color_hooks},
    variant(color_to_host, color_host_light, [](quality_class &c) { c.curve = curve_color_light; }),
    color_to_host,
    variant(color_to_host, color_plain,
            [](quality_class &c) {
                // The same curve number as in color_true, but the source is still
                // calibrated_curves, so the technician's file is loaded first.
                c.curve = curve_color_true;
                c.gamma = 20;
                // The kernels of color_to_host stay in the row without effect, since only
                // kernel_filter uses them.
                c.filter_use = no_filter;
                c.sharpness = 100;
            }),
    variant(color_to_host, color_scan_host,
            [](quality_class &c) {
                // Red and blue are swapped in the RGB matrix, so the ways to YCC and back stay as
                // in color_to_host.
                c.rgb_matrix = blue_first_matrix;
                c.gamma = 13;
            }),
    variant(color_to_host, color_factory_test,
            [](quality_class &c) {
                c.rgb_matrix = blue_first_matrix;
                c.curve = curve_factory_test;
                c.gamma = 10;
                c.pic_tones = false;
                c.filter_use = no_filter;
                c.sharpness = 100;
            }),
    calibrated_color,
    variant(calibrated_color, color_calibrated_15, with_gamma_15),
    variant(calibrated_color, color_calibrated_sharp, with_sharpness_110),
    calibrated_blue_first,
    variant(calibrated_blue_first, color_calibrated_blue_first_15, with_gamma_15),
    variant(calibrated_blue_first, color_calibrated_blue_first_sharp, with_sharpness_110),
    color_true,
    variant(color_true, color_scan_blue_first, with_blue_first),
};

}  // namespace

const quality_class &quality_get_class(scan_quality quality)
{
    // The index isn't checked against the size, so the quality must be an enumerator that has a
    // row. The reference is to a constant array, and stays valid as long as the program runs.
    const quality_class &found = classes[static_cast<std::size_t>(quality)];
    // Notices when the order of the rows and that of scan_quality have drifted apart.
    DBG_ASSERT(found.quality == quality);
    return found;
}
