#include "common/services/ipp/message/ipp_wire.h"

#include "common/base/memory/memory.h"

namespace {

using enum ipp_read_result;

constexpr std::uint32_t tag_size = 1;
constexpr std::uint32_t length_size = 2;

bool ipp_read_bytes(const ipp_reader &reader, std::span<std::uint8_t> room)
{
    while (!room.empty()) {
        int got = reader.read(reader.context, room.data(), room.size());
        if (got <= 0)
            return false;
        room = room.subspan(got);
    }
    return true;
}

// Reads the fields of an attribute section. After the first failure every field is empty.
class section_reader {
public:
    explicit section_reader(const ipp_reader &reader) : reader_{reader} {}

    ipp_tag tag() { return ipp_tag{byte_reader{bytes(tag_size)}.u8()}; }
    // A length and as many bytes, which stay valid until the next call.
    byte_span counted_bytes() { return bytes(byte_reader{bytes(length_size)}.be16()); }

    ipp_read_result result() const { return result_; }
    // The first failure counts.
    void fail(ipp_read_result why)
    {
        if (result_ == ok)
            result_ = why;
    }

private:
    byte_span bytes(std::uint32_t count)
    {
        total_ += count;
        if (total_ > ipp_largest_attr_section)
            fail(too_large);
        std::span<std::uint8_t> room = room_for(count);
        if (result_ == ok && !ipp_read_bytes(reader_, room))
            fail(cut_short);
        return result_ == ok ? room : byte_span{};
    }

    std::span<std::uint8_t> room_for(std::uint32_t count)
    {
        if (count <= sizeof short_field_)
            return {short_field_, count};
        long_field_.reset(static_cast<std::uint8_t *>(mem_malloc(count)));
        if (!long_field_) {
            fail(no_memory);
            return {};
        }
        return {long_field_.get(), count};
    }

    const ipp_reader &reader_;
    ipp_read_result result_ = ok;
    std::uint32_t total_ = 0;
    std::uint8_t short_field_[256];
    mem_owner<std::uint8_t> long_field_;
};

// `depth` counts the collections that are open.
void ipp_parse_attr(section_reader &in, ipp_tag tag, int &depth, ipp_attr_grps &message)
{
    const ipp_attr_grp *group = message.groups().last;
    std::string_view name = as_text(in.counted_bytes());
    bool has_a_place = group && (name.empty() ? group->attr.last != nullptr : depth == 0);
    if (tag == ipp_tag::BEG_COLLECTION)
        ++depth;
    else if (tag == ipp_tag::END_COLLECTION)
        --depth;
    if (!has_a_place || depth < 0)
        return in.fail(malformed);
    if (depth > ipp_deepest_collection)
        return in.fail(too_large);
    if (!name.empty())
        message.add_attr(name);
    message.add_value(tag, in.counted_bytes());
}

// Counts what a byte_writer would write.
struct byte_counter {
    void u8(std::uint8_t) { size += sizeof(std::uint8_t); }
    void be16(std::uint16_t) { size += sizeof(std::uint16_t); }
    void bytes(byte_span data) { size += data.size(); }

    std::uint32_t size = 0;
};

void encode_attr(const ipp_attr &attribute, auto &out)
{
    byte_span name = as_byte_span(attribute.name);
    for (const ipp_attr_value &value : attribute.val) {
        out.u8(static_cast<std::uint8_t>(value.tag));
        out.be16(name.size());
        out.bytes(name);
        out.be16(value.data.size());
        out.bytes(value.data);
        name = {};
    }
}

void encode_groups(const ipp_attr_grps &message, auto &out)
{
    for (const ipp_attr_grp &group : message.groups()) {
        out.u8(static_cast<std::uint8_t>(group.tag));
        for (const ipp_attr &attribute : group.attr)
            encode_attr(attribute, out);
    }
    out.u8(static_cast<std::uint8_t>(ipp_tag::END_OF_ATTRIBUTES));
}

}  // namespace

bool ipp_read_header(const ipp_reader &reader, ipp_header *header)
{
    std::uint8_t bytes[ipp_header_size];
    if (!ipp_read_bytes(reader, bytes))
        return false;
    byte_reader in{bytes};
    *header = {.version = in.be16(), .code = in.be16(), .request_id = in.be32()};
    return true;
}

ipp_read_result ipp_read_attr_section(const ipp_reader &reader, ipp_attr_grps *message)
{
    section_reader in{reader};
    int depth = 0;
    for (ipp_tag tag = in.tag(); in.result() == ok; tag = in.tag()) {
        if (!ipp_is_delimiter(tag))
            ipp_parse_attr(in, tag, depth, *message);
        else if (depth != 0)
            return malformed;
        else if (tag == ipp_tag::END_OF_ATTRIBUTES)
            return ok;
        else
            message->add_group(tag);
        if (message->failed())
            return no_memory;
    }
    return in.result();
}

void ipp_encode_header(const ipp_header &header, byte_writer &out)
{
    out.be16(header.version);
    out.be16(header.code);
    out.be32(header.request_id);
}

std::uint32_t ipp_encoded_len(const ipp_attr_grps &message)
{
    byte_counter counter;
    encode_groups(message, counter);
    return counter.size;
}

void ipp_encode_grps(const ipp_attr_grps &message, byte_writer &out)
{
    encode_groups(message, out);
}
