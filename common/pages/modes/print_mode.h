// print_mode.h: how the image generators turn a page's pixels into dots: which pipe configuration,
// which scale, which tone curve.
#pragma once

#include <cstdint>

#include "common/pages/media/media.h"

struct PAGE_DATA;

// The ids that pages get here. The generators know more.
enum print_mode_id : std::uint32_t {
    print_mode_copy = 1,        // error diffusion to 1 bit
    print_mode_document = 14,   // threshold halftone to 2 bits
    print_mode_halftoned = 41,  // dots that a host or the interpreter has made
};

constexpr std::uint32_t tone_curve_size = 256;
constexpr std::uint32_t color_table_nodes = 17;
constexpr std::uint32_t color_table_size =
    color_table_nodes * color_table_nodes * color_table_nodes;

constexpr std::uint32_t color_space_srgb = 1;

struct print_mode_t {
    std::uint32_t id = 0;
    std::uint32_t res_x = 0;  // in dpi, as it is printed
    std::uint32_t res_y = 0;
    std::uint32_t in_res_x = 0;        // in dpi, as the page comes
    std::uint32_t out_res_x = 0;       // the same as res_x
    std::uint32_t image_width = 0;     // pixels of an input row
    std::uint32_t lines_per_page = 0;  // input rows
    std::uint32_t input_bpp = 0;
    std::uint32_t output_bpp = 0;
    std::uint32_t vertical_numerator = 1;
    std::uint32_t vertical_denominator = 1;
    std::uint32_t horizontal_factor = 1;  // 1, or 2 when pixels are doubled
    std::uint32_t output_planes = 1;
    bool strip_groups = false;  // `vertical_denominator` strips go through the hardware together
    media_type_t media_code = media_type_default;
    bool ignore_halftone_alternatives = false;  // see th_halftone_set_config()

    // Red, green, blue to toner, blue fastest. All four bytes of an entry hold the amount of black.
    const std::uint32_t *color_table = nullptr;
    const char *color_space_name = nullptr;
    std::uint32_t color_space_id = 0;  // such as color_space_srgb
    // One curve for each of the four colours, from the amount of toner that is asked for to that
    // which is halftoned; 0 is white.
    const std::uint8_t *tone_curves = nullptr;
};

// The bytes that a page's print mode may take at most. No module of this product asks for it.
constexpr std::uint32_t print_config_fixed_144()
{
    constexpr std::uint32_t size = 144;
    static_assert(sizeof(print_mode_t) <= size);
    return size;
}

// Fills the page's print mode from the page.
void print_mode_update(PAGE_DATA *page);

std::uint32_t print_mode_get_input_bpp(const print_mode_t *print_mode);
std::uint32_t print_mode_get_in_res_x(const print_mode_t *print_mode);
std::uint32_t print_mode_get_out_res_x(const print_mode_t *print_mode);
// The length of an output row, in pixels and in bytes.
std::uint32_t print_mode_get_plane_width(const print_mode_t *print_mode);
std::uint32_t print_mode_get_output_line_bytes(const print_mode_t *print_mode);
