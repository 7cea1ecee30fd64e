// message_fixture.h: IPP messages for tests, written and read without the server's own codec.
#pragma once

#include <map>
#include <ostream>
#include <string>
#include <vector>

#include "common/base/bytes/byte_reader.h"
#include "common/services/ipp/message/ipp_const.h"
#include "testing/big_endian.h"

inline std::string delimiter(ipp_tag tag)
{
    return {static_cast<char>(tag)};
}

// A text behind its length, as names and values are sent.
inline std::string counted(const std::string &text)
{
    return big_endian(text.size(), 2) + text;
}

// Without a name, a further value of the attribute before it.
inline std::string attribute(ipp_tag tag, const std::string &name, const std::string &data = {})
{
    return delimiter(tag) + counted(name) + counted(data);
}

inline std::string keyword(const std::string &name, const std::string &text)
{
    return attribute(ipp_tag::KEYWORD, name, text);
}

inline std::string integer(const std::string &name, std::uint32_t number)
{
    return attribute(ipp_tag::INTEGER, name, big_endian(number, 4));
}

inline std::string boolean(const std::string &name, bool value)
{
    return attribute(ipp_tag::BOOLEAN, name, big_endian(value, 1));
}

inline std::string member(const std::string &name, const std::string &unnamed_value)
{
    return attribute(ipp_tag::MEMBER_ATTR_NAME, "", name) + unnamed_value;
}

inline std::string collection(const std::string &name, const std::string &members)
{
    return attribute(ipp_tag::BEG_COLLECTION, name) + members +
           attribute(ipp_tag::END_COLLECTION, "");
}

const std::string job_group = delimiter(ipp_tag::JOB_ATTRIBUTES);

// `more` follows the three operation attributes that every request begins with.
inline std::string ipp_message(ipp_operation operation, const std::string &more = {},
                               const std::string &uri = "ipp://printer/ipp/print")
{
    constexpr unsigned version_2_0 = 0x0200, request_id = 1;
    return big_endian(version_2_0, 2) + big_endian(static_cast<unsigned>(operation), 2) +
           big_endian(request_id, 4) + delimiter(ipp_tag::OPERATION_ATTRIBUTES) +
           attribute(ipp_tag::CHARSET, "attributes-charset", "utf-8") +
           attribute(ipp_tag::NATURAL_LANGUAGE, "attributes-natural-language", "en") +
           (uri.empty() ? "" : attribute(ipp_tag::URI, "printer-uri", uri)) + more +
           delimiter(ipp_tag::END_OF_ATTRIBUTES);
}

// Writes a status into the message of a failed test.
inline std::ostream &operator<<(std::ostream &out, ipp_status status)
{
    return out << "IPP status 0x" << std::hex << static_cast<int>(status) << std::dec;
}

// The values of each attribute as one text, with blanks between them and braces around collections.
// Attributes with one name are joined, and those of the unsupported group get a "!" before theirs.
struct ipp_answer {
    ipp_answer() = default;
    explicit ipp_answer(std::string_view body)
    {
        byte_reader in{as_byte_span(body)};
        in.be16();  // the version
        status = ipp_status{in.be16()};
        in.be32();  // the request's id
        std::string prefix, name;
        for (ipp_tag tag{in.u8()}; tag != ipp_tag::END_OF_ATTRIBUTES && !in.failed();
             tag = ipp_tag{in.u8()}) {
            if (ipp_is_delimiter(tag)) {
                prefix = tag == ipp_tag::UNSUPPORTED_ATTRIBUTES ? "!" : "";
                continue;
            }
            if (std::string_view next = in.text(in.be16()); !next.empty())
                name = prefix + std::string{next};
            std::string &text = values[name];
            if (!text.empty())
                text += ' ';
            text += to_text(tag, in.nested(in.be16()));
        }
        if (in.failed() || in.left() > 0)
            status = none;
    }

    std::string operator[](const std::string &name) const
    {
        return values.contains(name) ? values.at(name) : "absent";
    }

    static constexpr ipp_status none{0xFFFF};
    ipp_status status = none;
    std::map<std::string, std::string> values;

private:
    static std::string to_text(ipp_tag tag, byte_reader value)
    {
        switch (tag) {
        case ipp_tag::INTEGER:
        case ipp_tag::ENUM:
            return std::to_string(value.be32());
        case ipp_tag::BOOLEAN:
            return value.u8() ? "true" : "false";
        case ipp_tag::RANGE_OF_INTEGER:
        case ipp_tag::RESOLUTION: {
            std::string first = std::to_string(value.be32());
            return first + (tag == ipp_tag::RESOLUTION ? "x" : "-") + std::to_string(value.be32());
        }
        case ipp_tag::BEG_COLLECTION:
            return "{";
        case ipp_tag::END_COLLECTION:
            return "}";
        default:
            return std::string{as_text(value.rest())};
        }
    }
};
