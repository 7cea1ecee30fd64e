#include "common/print/parsers/zjstream/zj_chunks.h"

#include "common/print/parsers/support/parser_job.h"

namespace {

constexpr std::uint32_t chunk_header_size = 16;
constexpr std::string_view chunk_mark = "ZZ";
constexpr std::uint32_t item_header_size = 8;
constexpr std::uint8_t kind_number = 1;

bool read_item(parser_job &job, zj_chunk &chunk)
{
    if (chunk.data_size < item_header_size)
        return job.fail(print_end_format_error, "a chunk is too short for its items");
    byte_reader header{job.input().take(item_header_size)};
    std::uint32_t size = header.be32();
    std::uint16_t id = header.be16();
    std::uint8_t kind = header.u8();
    if (header.failed())
        return false;
    if (size < item_header_size || size > chunk.data_size)
        return job.fail(print_end_format_error, "an item has a wrong size");
    chunk.data_size -= size;

    std::uint32_t value_size = size - item_header_size;
    if (kind != kind_number || value_size != sizeof(std::uint32_t))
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

std::optional<zj_chunk> zj_read_chunk(parser_job &job)
{
    byte_reader header{job.input().peek(chunk_header_size)};
    std::uint32_t size = header.be32();
    zj_chunk_type type{header.be32()};
    std::uint32_t items = header.be32();
    header.skip(2);
    std::string_view mark = header.text(chunk_mark.size());
    if (header.failed())
        return std::nullopt;
    if (mark != chunk_mark || size < chunk_header_size) {
        job.fail(print_end_format_error, "a chunk header is damaged");
        return std::nullopt;
    }
    job.input().skip(chunk_header_size);

    zj_chunk chunk{.type = type, .data_size = size - chunk_header_size};
    for (; items > 0; --items) {
        if (!read_item(job, chunk))
            return std::nullopt;
    }
    return chunk;
}
