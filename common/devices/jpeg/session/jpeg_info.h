// jpeg_info.h: what the header of a JPEG image says, in the form that the codec takes. Names that
// end in _m1 hold their value minus 1.
#pragma once

#include <array>
#include <cstdint>

#include "common/base/bytes/byte_reader.h"

struct jpeg_req_t;

constexpr int jpeg_most_planes = 4;
constexpr int jpeg_block_side = 8;
constexpr int jpeg_block_size = 64;
constexpr int jpeg_code_lengths = 16;

// The room for the symbols of a DC and of an AC table.
constexpr std::size_t jpeg_dc_symbols = 12, jpeg_ac_symbols = 162;
constexpr int jpeg_symbol_count = 2 * (jpeg_dc_symbols + jpeg_ac_symbols);

// Images of so many planes are coded as YCbCr. All others pass the colour converter unchanged.
constexpr int jpeg_color_planes = 3;
constexpr std::uint32_t jpeg_white_in_ycc = 0xFF8080;

struct jpeg_component_t {
    std::uint32_t h_m1, v_m1;     // sampling factors
    std::uint32_t dequant_q_map;  // the number of its quantisation table
};

// The four tables stand in the order DC 0, AC 0, DC 1, AC 1, with an entry for each code length.
struct jpeg_huffman_t {
    std::array<std::uint32_t, 2> dc_code_en, ac_code_en;  // bit L - 1: there are codes of length L
    std::array<std::uint32_t, 4 * jpeg_code_lengths> first_codes, last_codes;
    std::array<std::uint32_t, 4 * jpeg_code_lengths> positions;  // of the first code's symbol
    std::array<std::uint32_t, jpeg_symbol_count> symbols;
};

struct jpeg_info_t {
    int image_height, image_width;
    int mcu_height, mcu_width;
    jpeg_req_t *req;
    int mcu_aligned_image_height, mcu_aligned_image_width;
    int line_width;  // of the output, in pixels
    int ecs_offset;  // of the first entropy-coded byte in the file
    int planes;
    int num_planes_m1() const { return planes - 1; }
    int num_mcu_m1;
    bool auto_header;  // the codec writes or reads the header itself
    std::array<jpeg_component_t, jpeg_most_planes> components;
    std::uint32_t restart_enable, restart_interval_m1;
    std::uint32_t huff_dc_table_sel, huff_ac_table_sel;  // bit i: the table of component i
    jpeg_huffman_t huffman;
    std::array<std::uint32_t, 4 * jpeg_block_size> quantisation;  // each table row by row
    bool valid;          // the last header had a size, and at most four components
    bool codec_open;     // from the encoder's opening until jpeg_release_codec()
    bool update_needed;  // asks _init_image_info() for the defaults
};

constexpr int jpeg_round_up(int value, int unit)
{
    return (value + unit - 1) / unit * unit;
}

// The place in a block, row by row, of the n-th coefficient in zig-zag order.
int calc_zz(int n);

// Stores table `number` (0 or 1) as a DHT segment gives it: for each length the number of codes,
// and the symbols of all codes. Returns false when the codes don't fit their lengths, or the
// symbols their room.
bool jpeg_set_huffman_table(jpeg_huffman_t &huffman, bool is_ac, int number, byte_span counts,
                            byte_span symbols);

// The typical Huffman tables of ITU-T T.81, Annex K. The second and third component use Huffman
// and quantisation tables 1, others 0. There are no restart markers.
void jpeg_use_standard_tables(jpeg_info_t &info);
// Fills in the standard quantisation for the nearest of the qualities 80, 90, 95, 98 and 99 that
// isn't lower, and for 100 that of 99. Returns 0.
int jpeg_update_info_quality(jpeg_info_t *info, int quality);

// Resets the record to the encoder's defaults, if it or its request asks for an update.
void _init_image_info(jpeg_info_t *info);
