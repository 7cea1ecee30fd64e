// dns_message.h: reads and writes messages in DNS's format, which mDNS, LLMNR and the NetBIOS name
// service share.
//
//     message:  id, flags, four counts (16 bits each), questions, answers, authorities, additionals
//
//     question: name, type, class
//
//     record:   name, type, class, ttl (32 bits), length, data
//
// A name is a row of labels, each behind its length, up to an empty one or a pointer to an earlier
// name.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/base/bytes/byte_reader.h"

constexpr std::size_t dns_longest_name = 255;  // in bytes, as it is sent
constexpr std::size_t dns_longest_label = 63;

enum dns_type : std::uint16_t {
    dns_a = 1,
    dns_ptr = 12,
    dns_txt = 16,
    dns_aaaa = 28,
    dns_srv = 33,
    dns_nsec = 47,
    dns_any = 255,
};

constexpr std::uint16_t dns_class_internet = 1;
constexpr std::uint16_t dns_class_any = 255;

constexpr std::uint16_t dns_flag_response = 0x8000;
constexpr std::uint16_t dns_opcode_mask = 0x7800;
constexpr std::uint16_t dns_flag_authoritative = 0x0400;
constexpr std::uint16_t dns_flag_truncated = 0x0200;
constexpr std::uint16_t dns_flag_recursion_desired = 0x0100;
constexpr std::uint16_t dns_flag_recursion_available = 0x0080;
constexpr std::uint16_t dns_rcode_mask = 0x000F;

// A name without pointers. Names are equal without regard to case.
class dns_name {
public:
    dns_name() = default;
    // From a text such as "_ipp._tcp.local".
    explicit dns_name(std::string_view dotted);
    // Any label, dots included, in front of another name. It is cut to the longest that DNS allows.
    dns_name(std::string_view label, const dns_name &parent);

    // Reads a name at the cursor, which is somewhere in `message`. The cursor fails on a bad one.
    static dns_name read(byte_reader &in, byte_span message);

    // The labels as they are sent, up to the empty one.
    const std::string &wire() const { return wire_; }
    bool operator==(const dns_name &other) const;

private:
    std::string wire_{'\0'};
};

struct dns_question {
    dns_name name;
    std::uint16_t type;
    std::uint16_t dns_class = dns_class_internet;
};

struct dns_record {
    dns_name name;
    std::uint16_t type;
    std::uint16_t dns_class = dns_class_internet;
    std::uint32_t ttl = 0;
    std::string data;  // as it is sent, but names in PTR and SRV records are uncompressed
};

struct dns_message {
    std::uint16_t id = 0;
    std::uint16_t flags = 0;
    std::vector<dns_question> questions;
    std::vector<dns_record> answers, authorities, additionals;

    bool is_response() const { return flags & dns_flag_response; }
};

// Nothing when the message is damaged.
std::optional<dns_message> dns_read_message(byte_span data);
// Compresses the names, except the one in an SRV record's data, where RFC 2782 forbids it.
std::vector<std::uint8_t> dns_write_message(const dns_message &message);

// The bytes of an address, as a record's data.
template <typename Address>
std::string dns_address_data(const Address &address)
{
    return {reinterpret_cast<const char *>(&address), sizeof address};
}
