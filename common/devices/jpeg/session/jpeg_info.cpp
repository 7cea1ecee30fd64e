/*
 * Fills a jpeg_info_t with the defaults of an image: standard Huffman tables, quantisation tables
 * scaled to a quality, and the sampling. When an update is due, _init_image_info() resets the
 * record and then calls jpeg_use_standard_tables() and jpeg_update_info_quality() to fill it.
 * jpeg_set_huffman_table() does the main work, turning counts and symbols into ranges of codes.
 */
#include "common/devices/jpeg/session/jpeg_info.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "common/devices/jpeg/session/jpeg_session.h"

namespace {

// The index is the place in zig-zag order and the value is the place row by row: entry 2 is 8, the
// first column of the second row.
constexpr std::uint8_t zig_zag[jpeg_block_size] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// --- ITU-T T.81, Annex K: luminance first, then chrominance

// clang-format off
constexpr std::uint8_t standard_quantisation[2 * jpeg_block_size] = {
    16, 11, 10, 16,  24,  40,  51,  61,    12, 12, 14, 19,  26,  58,  60,  55,
    14, 13, 16, 24,  40,  57,  69,  56,    14, 17, 22, 29,  51,  87,  80,  62,
    18, 22, 37, 56,  68, 109, 103,  77,    24, 35, 55, 64,  81, 104, 113,  92,
    49, 64, 78, 87, 103, 121, 120, 101,    72, 92, 95, 98, 112, 100, 103,  99,

    17, 18, 24, 47,  99,  99,  99,  99,    18, 21, 26, 66,  99,  99,  99,  99,
    24, 26, 56, 99,  99,  99,  99,  99,    47, 66, 99, 99,  99,  99,  99,  99,
    99, 99, 99, 99,  99,  99,  99,  99,    99, 99, 99, 99,  99,  99,  99,  99,
    99, 99, 99, 99,  99,  99,  99,  99,    99, 99, 99, 99,  99,  99,  99,  99,
};
// clang-format on
constexpr int qualities[] = {80, 90, 95, 98, 99};

// Element i counts the codes of i + 1 bits. The first row has one code of 2 bits, five of 3 and
// one each of 4 to 9, which makes 12 symbols. Lengths that aren't listed are 0.
constexpr std::uint8_t dc_counts[2][jpeg_code_lengths] = {{0, 1, 5, 1, 1, 1, 1, 1, 1},
                                                          {0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1}};
constexpr std::uint8_t dc_symbols[jpeg_dc_symbols] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
constexpr std::uint8_t ac_counts[2][jpeg_code_lengths] = {
    {0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125},
    {0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 119}};

// A symbol is run << 4 | size. All that aren't listed have codes of 16 bits, in rising order.
constexpr auto ac_symbols_from(std::initializer_list<std::uint8_t> shorter)
{
    std::array<std::uint8_t, jpeg_ac_symbols> symbols{};
    auto next = std::ranges::copy(shorter, symbols.begin()).out;
    for (int run = 0; run < 16; ++run) {
        // Sizes begin at 1, so 0x00 and 0xF0 aren't generated here and must stand in `shorter`.
        // The 160 symbols of the loops and these two make 162, the sum of each row of ac_counts.
        for (int size = 1; size <= 10; ++size) {
            if (std::ranges::count(shorter, run << 4 | size) == 0)
                *next++ = static_cast<std::uint8_t>(run << 4 | size);
        }
    }
    return symbols;
}

constexpr std::array<std::uint8_t, jpeg_ac_symbols> ac_symbols[2] = {
    ac_symbols_from({0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13,
                     0x51, 0x61, 0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42,
                     0xB1, 0xC1, 0x15, 0x52, 0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82}),
    ac_symbols_from({0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12,
                     0x41, 0x51, 0x07, 0x61, 0x71, 0x13, 0x22, 0x32, 0x81, 0x08, 0x14,
                     0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23, 0x33, 0x52, 0xF0, 0x15,
                     0x62, 0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1})};

constexpr std::uint32_t chrominance_components = 0b0110;

}  // namespace

int calc_zz(int n)
{
    if (n >= 0 && n < jpeg_block_size)
        return zig_zag[n];
    JPEG_ERROR("jpeg.hdr: ERROR in %s : Can't calc_zz on value %d.\n", __func__, n);
    return 0;
}

bool jpeg_set_huffman_table(jpeg_huffman_t &huffman, bool is_ac, int number, byte_span counts,
                            byte_span symbols)
{
    if (symbols.size() > (is_ac ? jpeg_ac_symbols : jpeg_dc_symbols))
        return false;
    // Each number takes two runs of lengths, DC before AC. With 16 lengths, the AC table of number
    // 1 begins at entry 48.
    std::uint32_t entry = 2 * number * jpeg_code_lengths;
    std::uint32_t position = number * (jpeg_dc_symbols + jpeg_ac_symbols);
    if (is_ac) {  // the AC table follows the DC table
        entry += jpeg_code_lengths;
        position += jpeg_dc_symbols;
    }
    JPEG_LOG(LOG_DEBUG, "jpeg.hdr: DHT sram_i = %d\n", entry);
    JPEG_LOG(LOG_DEBUG, "jpeg.hdr: DHT ptr_base = %d\n", position);
    std::ranges::copy(symbols, huffman.symbols.begin() + position);

    std::uint32_t &lengths = (is_ac ? huffman.ac_code_en : huffman.dc_code_en)[number];
    lengths = 0;
    std::uint32_t code = 0;
    // Codes are canonical: they count up within a length, and the next length goes on from twice
    // the next code. For the luminance DC table, 2 bits get code 0, 3 bits get 2 to 6, and 4 bits
    // get 14.
    for (int length = 1; length <= jpeg_code_lengths; ++length, ++entry, code *= 2) {
        const std::uint32_t count = counts[length - 1];
        JPEG_LOG(LOG_DEBUG, "jpeg.hdr: DHT len[%d] = %d\n", length, count);
        huffman.first_codes[entry] = huffman.last_codes[entry] = huffman.positions[entry] = 0;
        if (count != 0) {
            huffman.first_codes[entry] = code;
            huffman.last_codes[entry] = code + count - 1;
            huffman.positions[entry] = position;
            // The mask tells an unused length from one whose sole code is 0, as both have 0 as
            // first and last code. The luminance DC table, with lengths 2 to 9, gives 0x1FE.
            lengths |= 1u << (length - 1);
        }
        for (std::uint32_t i = 0; i < count; ++i, ++code, ++position)
            JPEG_LOG(LOG_DEBUG,
                     "jpeg.hdr: DHT len %d  Entry %d = 0x%x  (table_i = %d, sram_i = %d)\n", length,
                     i, huffman.symbols[position], position, entry);
        // More codes than the length can hold, such as three of 1 bit, make the table invalid.
        // Reaching the limit exactly is accepted. By now the symbols and the earlier lengths have
        // been written, so a failure leaves the table half changed.
        if (code > 1u << length)
            return false;
    }
    return true;
}

void jpeg_use_standard_tables(jpeg_info_t &info)
{
    for (int number : {0, 1}) {
        jpeg_set_huffman_table(info.huffman, false, number, dc_counts[number], dc_symbols);
        jpeg_set_huffman_table(info.huffman, true, number, ac_counts[number], ac_symbols[number]);
    }
    info.huff_dc_table_sel = info.huff_ac_table_sel = chrominance_components;
    // Components 0, 1 and 2 get the tables 0, 1 and 1.
    for (int i = 0; i < jpeg_most_planes; ++i)
        info.components[i].dequant_q_map = chrominance_components >> i & 1;
    info.restart_enable = info.restart_interval_m1 = 0;
    info.ecs_offset = 0;
}

int jpeg_update_info_quality(jpeg_info_t *info, int quality)
{
    JPEG_NOTE("jpeg.hdr: %s() info %#x quality %d\n", __func__, info, quality);
    // The quality is rounded up to a listed one. The search leaves out the last element, so
    // anything above 98 ends on 99 and the pointer is always valid.
    const int set = *std::lower_bound(std::begin(qualities), std::end(qualities) - 1, quality);
    const int percent = 200 - 2 * set;  // as libjpeg scales the tables
    info->quantisation = {};
    // Quality 85 becomes 90, so percent is 20 and an entry of 16 becomes (320 + 50) / 100 = 3. The
    // lower bound of 1 matters at 99, where 16 would become 0, which can't serve as a divisor.
    std::ranges::transform(standard_quantisation, info->quantisation.begin(),
                           [&](int value) { return std::max((value * percent + 50) / 100, 1); });
    return 0;
}

void _init_image_info(jpeg_info_t *info)
{
    DBG_ASSERT(info->req);
    // Saved because the assignment below resets the whole record, and the request must survive it.
    // The tables are filled in after that for the same reason.
    jpeg_req_t *req = info->req;
    JPEG_NOTE("jpeg.hdr: %s() info %#x req %#x\n", __func__, info, req);
    if (info->update_needed || req->update) {
        JPEG_NOTE("jpeg.hdr: %s() info update needed (%d %d)\n", __func__, info->update_needed,
                  req->update);
        *info = {.mcu_height = 1, .mcu_width = 1, .req = req};
        // The fields hold the factor minus 1, so component 0 is sampled 2 by 2 and the others,
        // left at 0, 1 by 1.
        info->components[0] = {.h_m1 = 1, .v_m1 = 1};
        jpeg_use_standard_tables(*info);
        JPEG_NOTE("jpeg.hdr: %s() info->req %#x quality %d\n", __func__, req, req->quality);
        jpeg_update_info_quality(info, req->quality);
    }
    // `req->update` isn't cleared here, so while it stays set, each call resets the record again.
    info->update_needed = false;
}
