#include "common/network/dns/dns_message.h"

#include <algorithm>
#include <map>

#include "common/base/text/str.h"

namespace {

// A pointer has 16 bits: the mark in the upper two, and the offset of a name in the message.
constexpr std::uint8_t pointer_mark = 0xC0;
constexpr std::size_t farthest_pointer = 0x3FFF;
constexpr int most_pointers = 32;            // in one name, which could lead round in circles
constexpr std::size_t srv_numbers_size = 6;  // priority, weight, port

dns_record read_record(byte_reader &in, byte_span message)
{
    dns_record record{dns_name::read(in, message), in.be16(), in.be16(), in.be32()};
    byte_reader data = in.nested(in.be16());
    if (record.type == dns_srv)
        record.data = data.text(srv_numbers_size);
    if (record.type == dns_srv || record.type == dns_ptr)
        record.data += dns_name::read(data, message).wire();
    else
        record.data = data.text(data.left());
    if (data.failed())
        in.fail();
    return record;
}

class message_writer {
public:
    void be16(std::size_t value)
    {
        bytes_.insert(bytes_.end(), {std::uint8_t(value >> 8), std::uint8_t(value)});
    }

    void put(const dns_question &question)
    {
        put_name(question.name.wire());
        be16(question.type);
        be16(question.dns_class);
    }

    void put(const dns_record &record)
    {
        put(dns_question{record.name, record.type, record.dns_class});  // both begin alike
        be16(record.ttl >> 16);
        be16(record.ttl);
        be16(0);  // the data's length, which is set below
        std::size_t start = bytes_.size();
        if (record.type == dns_ptr)
            put_name(record.data);
        else
            put_text(record.data);
        std::size_t length = bytes_.size() - start;
        bytes_[start - 2] = static_cast<std::uint8_t>(length >> 8);
        bytes_[start - 1] = static_cast<std::uint8_t>(length);
    }

    std::vector<std::uint8_t> take() { return std::move(bytes_); }

private:
    void put_text(std::string_view text) { bytes_.insert(bytes_.end(), text.begin(), text.end()); }

    void put_name(std::string_view wire)
    {
        while (wire.size() > 1) {
            if (auto known = offsets_.find(wire); known != offsets_.end())
                return be16(pointer_mark << 8 | known->second);
            if (bytes_.size() <= farthest_pointer)
                offsets_.emplace(wire, bytes_.size());
            std::size_t length = 1 + static_cast<std::uint8_t>(wire[0]);
            put_text(wire.substr(0, length));
            wire.remove_prefix(length);
        }
        bytes_.push_back(0);
    }

    std::vector<std::uint8_t> bytes_;
    std::map<std::string, std::size_t, std::less<>> offsets_;  // of the names written so far
};

}  // namespace

dns_name::dns_name(std::string_view dotted)
{
    while (!dotted.empty()) {
        std::size_t start = dotted.rfind('.') + 1;  // 0 without a dot
        *this = dns_name{dotted.substr(start), *this};
        dotted = dotted.substr(0, start == 0 ? 0 : start - 1);
    }
}

dns_name::dns_name(std::string_view label, const dns_name &parent) : wire_{parent.wire_}
{
    label = label.substr(0, dns_longest_label);
    if (!label.empty())
        wire_.insert(0, static_cast<char>(label.size()) + std::string{label});
}

dns_name dns_name::read(byte_reader &in, byte_span message)
{
    std::string wire;
    byte_reader elsewhere{message};
    byte_reader *at = &in;
    for (int pointers = 0; pointers <= most_pointers && wire.size() < dns_longest_name;) {
        std::uint8_t length = at->u8();
        if ((length & pointer_mark) == pointer_mark) {
            std::size_t target = (length & ~pointer_mark) << 8 | at->u8();
            if (at->failed())
                break;
            elsewhere = byte_reader{message};
            elsewhere.skip(target);
            at = &elsewhere;
            ++pointers;
            continue;
        }
        wire += static_cast<char>(length);
        wire += at->text(length);
        if (length > dns_longest_label || at->failed())
            break;
        if (length == 0) {
            dns_name name;
            name.wire_ = std::move(wire);
            return name;
        }
    }
    in.fail();
    return {};
}

bool dns_name::operator==(const dns_name &other) const
{
    // The length bytes are below 64, so none is taken for a letter.
    return str_equal_nocase(wire_, other.wire_);
}

std::optional<dns_message> dns_read_message(byte_span data)
{
    byte_reader in{data};
    dns_message message{in.be16(), in.be16()};
    const std::uint16_t questions = in.be16(), answers = in.be16(), authorities = in.be16(),
                        additionals = in.be16();
    while (message.questions.size() < questions && !in.failed())
        message.questions.push_back({dns_name::read(in, data), in.be16(), in.be16()});
    auto read_section = [&](std::vector<dns_record> &section, std::uint16_t count) {
        while (section.size() < count && !in.failed())
            section.push_back(read_record(in, data));
    };
    read_section(message.answers, answers);
    read_section(message.authorities, authorities);
    read_section(message.additionals, additionals);
    if (in.failed())
        return std::nullopt;
    return message;
}

std::vector<std::uint8_t> dns_write_message(const dns_message &message)
{
    auto sections = {&message.answers, &message.authorities, &message.additionals};
    message_writer out;
    out.be16(message.id);
    out.be16(message.flags);
    out.be16(message.questions.size());
    for (auto *section : sections)
        out.be16(section->size());
    for (const dns_question &question : message.questions)
        out.put(question);
    for (auto *section : sections) {
        for (const dns_record &record : *section)
            out.put(record);
    }
    return out.take();
}
