/*
 * Turns the big-endian framing of ZjStream into a chunk's type, its numeric items and the number
 * of data bytes still to come. A header is peeked at first and consumed only when it is sound; the
 * items are then taken off both the input and the chunk's remaining size. The caller has to read
 * or skip that remainder before it asks for the next chunk. The same header check, run on plain
 * bytes, recognises a document.
 */
#include "common/print/parsers/zjstream/zj_chunks.h"

#include "common/print/parsers/support/parser_job.h"

namespace {

constexpr std::string_view chunk_mark = "ZZ";

struct chunk_header {
    std::uint32_t size;
    zj_chunk_type type;
    std::uint32_t items;
    bool is_sound;
};

// Nothing when the data ends before.
std::optional<chunk_header> read_header(byte_reader in)
{
    // Braces evaluate their members from left to right, which keeps the three reads in stream
    // order.
    chunk_header header{in.be32(), zj_chunk_type{in.be32()}, in.be32(), false};
    in.skip(2);
    // A size below 16 would make the subtraction in zj_read_chunk() wrap around.
    header.is_sound =
        in.text(chunk_mark.size()) == chunk_mark && header.size >= zj_chunk_header_size;
    return in.failed() ? std::nullopt : std::optional{header};
}

bool read_item(parser_job &job, zj_chunk &chunk)
{
    if (chunk.data_size < zj_item_header_size)
        return job.fail(print_end_format_error, "a chunk is too short for its items");
    byte_reader header{job.input().take(zj_item_header_size)};
    std::uint32_t size = header.be32();
    std::uint16_t id = header.be16();
    std::uint8_t kind = header.u8();
    if (header.failed())
        return false;
    // Keeps both subtractions below from wrapping. A chunk of 40 bytes has 24 after its header; an
    // item of 12 leaves 12 and has a value of 4.
    if (size < zj_item_header_size || size > chunk.data_size)
        return job.fail(print_end_format_error, "an item has a wrong size");
    chunk.data_size -= size;

    std::uint32_t value_size = size - zj_item_header_size;
    // Other kinds and widths are stepped over, so they don't disturb the items that follow.
    if (kind != zj_kind_number || value_size != sizeof(std::uint32_t))
        return job.input().skip(value_size);
    byte_reader value{job.input().take(value_size)};
    chunk.items.set(id, value.be32());
    return !value.failed();
}

}  // namespace

void zj_items::update(const zj_items &other)
{
    for (std::size_t id = 0; id < values_.size(); ++id) {
        if (other.values_[id])
            values_[id] = other.values_[id];
    }
}

bool zj_begins_document(std::string_view data)
{
    // The signature is stepped over, not compared. The data must hold at least its four bytes, or
    // substr() throws.
    std::optional<chunk_header> header =
        read_header(byte_reader{as_byte_span(data.substr(zj_signature.size()))});
    return header && header->is_sound && header->type == zj_chunk_type::start_document;
}

std::optional<zj_chunk> zj_read_chunk(parser_job &job)
{
    std::optional<chunk_header> header =
        read_header(byte_reader{job.input().peek(zj_chunk_header_size)});
    if (!header)
        return std::nullopt;
    if (!header->is_sound) {
        job.fail(print_end_format_error, "a chunk header is damaged");
        return std::nullopt;
    }
    job.input().skip(zj_chunk_header_size);

    zj_chunk chunk{.type = header->type, .data_size = header->size - zj_chunk_header_size};
    for (std::uint32_t i = 0; i < header->items; ++i) {
        if (!read_item(job, chunk))
            return std::nullopt;
    }
    return chunk;
}
