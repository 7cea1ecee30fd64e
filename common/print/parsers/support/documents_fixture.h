// documents_fixture.h: small documents made by hand, for tests of what no driver sends.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "common/pages/media/media.h"
#include "common/print/parsers/raster/raster_headers.h"
#include "common/print/parsers/zjstream/zj_chunks.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/big_endian.h"

// --- ZjStream, as zj_chunks.h describes it

using zj_item_list = std::map<zj_item, std::uint32_t>;

inline std::string zj_chunk_bytes(zj_chunk_type type, const zj_item_list &items = {},
                                  const std::string &data = {})
{
    constexpr std::uint32_t item_size = zj_item_header_size + sizeof(std::uint32_t);
    std::string body;
    for (auto [id, value] : items)
        body += big_endian(item_size) + big_endian(static_cast<std::uint32_t>(id), 2) +
                big_endian(zj_kind_number, 1) + big_endian(0, 1) + big_endian(value);
    body += data;
    return big_endian(zj_chunk_header_size + body.size()) +
           big_endian(static_cast<std::uint32_t>(type)) + big_endian(items.size()) +
           big_endian(0, 2) + "ZZ" + body;
}

// JBIG data that is nothing but a marker: the end of a stripe, so that all of it is white, and one
// by which the encoder gives up.
inline constexpr char white_stripe[] = "\xFF\x02", aborted_stripe[] = "\xFF\x04";

// One stripe whose coded data is `data`.
inline std::string zj_image(std::uint32_t bits, std::uint32_t rows,
                            const std::string &data = white_stripe)
{
    constexpr std::uint32_t one_layer_and_plane = 0x100, no_options = 0;
    const std::uint32_t stripe_rows = rows;
    std::string header = big_endian(one_layer_and_plane) + big_endian(bits) + big_endian(rows) +
                         big_endian(stripe_rows) + big_endian(no_options);
    return zj_chunk_bytes(zj_chunk_type::jbig_header, {}, header) +
           zj_chunk_bytes(zj_chunk_type::jbig_data, {}, data) +
           zj_chunk_bytes(zj_chunk_type::jbig_end);
}

// 64 by 8 dots on A6, unless the items say otherwise.
inline std::string zj_page(zj_item_list items = {}, const std::string &images = zj_image(64, 8))
{
    items.insert(
        {{zj_item::raster_bits, 64}, {zj_item::raster_rows, 8}, {zj_item::paper, media_a6}});
    return zj_chunk_bytes(zj_chunk_type::start_page, items) + images +
           zj_chunk_bytes(zj_chunk_type::end_page);
}

inline std::string zj_document_bytes(const std::string &pages, const zj_item_list &items = {})
{
    return std::string{zj_signature} + zj_chunk_bytes(zj_chunk_type::start_document, items) +
           pages + zj_chunk_bytes(zj_chunk_type::end_document);
}

// --- URF. Headers: see raster_headers.h, rows: raster_rows.h.

inline std::string urf_start(std::uint32_t pages = 0)
{
    return std::string{"UNIRAST", 8} + big_endian(pages);
}

// Grey, or RGB with 24 bits.
inline std::string urf_header(std::uint32_t width, std::uint32_t height, std::uint32_t dpi = 600,
                              std::uint32_t bits = 8)
{
    const urf_color_space color_space = bits == 24 ? urf_srgb : urf_sgray;
    return big_endian(bits, 1) + big_endian(color_space, 1) + std::string(10, '\0') +
           big_endian(width) + big_endian(height) + big_endian(dpi) + std::string(8, '\0');
}

// 4 by 4 black pixels: one row and three repeats, which is one pixel and three repeats.
inline std::string urf_small_page()
{
    return urf_header(4, 4) + std::string{"\3\3\0", 3};
}
