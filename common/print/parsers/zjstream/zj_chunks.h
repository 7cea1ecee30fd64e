// zj_chunks.h: the framing of ZjStream. "JZJZ" is followed by chunks; all numbers are big-endian.
//
//     chunk   size including this header (4), type (4), number of items (4), ignored (2), "ZZ",
//             the items, then data up to the chunk's size
//     item    size including this header (4), id (2), kind (1), ignored (1), the value
//
// A document is
//
//     start_document
//         start_page  [start_plane]  jbig_header  jbig_data...  jbig_end  [end_plane]  end_page
//         [pause]     the pages that follow are the backs of manual duplex
//     end_document
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

class parser_job;

constexpr std::string_view zj_signature = "JZJZ";
constexpr std::uint32_t zj_chunk_header_size = 16;
constexpr std::uint32_t zj_item_header_size = 8;
constexpr std::uint8_t zj_kind_number = 1;  // an item whose value is a number of 32 bits

enum class zj_chunk_type : std::uint32_t {
    start_document = 0,
    end_document = 1,
    start_page = 2,
    end_page = 3,
    jbig_header = 4,
    jbig_data = 5,
    jbig_end = 6,
    start_plane = 9,
    end_plane = 10,
    pause = 11,
};

// Those that mean something to this printer.
enum class zj_item : std::uint16_t {
    collate = 0x01,
    duplex = 0x02,  // 1: one-sided, more: both sides
    paper = 0x03,   // a media_size_t, or a code that only the driver knows
    copies = 0x04,
    media_type = 0x06,
    planes = 0x07,
    resolution_x = 0x08,
    resolution_y = 0x09,
    offset_x = 0x0A,
    offset_y = 0x0B,
    raster_bits = 0x0C,
    raster_rows = 0x0D,
    quantity = 0x0F,  // collated copies
    bits_per_dot = 0x10,
    video_dots = 0x11,
    video_rows = 0x12,
    plane = 0x14,  // 4: black
    smoothing = 0x16,
    toner_save = 0x17,
};

// The items that are numbers.
class zj_items {
public:
    std::uint32_t get(zj_item id, std::uint32_t otherwise = 0) const
    {
        return values_[static_cast<std::size_t>(id)].value_or(otherwise);
    }
    // An unknown id is ignored.
    void set(std::uint16_t id, std::uint32_t value)
    {
        if (id < values_.size())
            values_[id] = value;
    }
    // Takes over the items that the other has.
    void update(const zj_items &other);

private:
    std::array<std::optional<std::uint32_t>, static_cast<std::size_t>(zj_item::toner_save) + 1>
        values_;
};

struct zj_chunk {
    zj_chunk_type type;
    zj_items items;
    std::uint32_t data_size;  // still to be read
};

// Whether the signature is followed by the first chunk's header.
bool zj_begins_document(std::string_view data);

// Reads a chunk up to its data. Nothing when the data ends before, or the chunk is damaged. What is
// no chunk stays unread.
std::optional<zj_chunk> zj_read_chunk(parser_job &job);
