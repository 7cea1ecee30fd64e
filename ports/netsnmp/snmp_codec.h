// snmp_codec.h: reads and writes SNMP messages of versions 1 and 2c. Only the codec of Net-SNMP's
// library is used: none of its sessions, files or sockets.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/base/bytes/byte_reader.h"

using snmp_oid = std::vector<std::uint32_t>;

// The enumerators are the tags on the wire.
enum class snmp_type : std::uint8_t {
    integer = 0x02,
    octets = 0x04,
    null = 0x05,
    object_id = 0x06,
    ip_address = 0x40,
    counter = 0x41,
    gauge = 0x42,
    time_ticks = 0x43,
    no_such_object = 0x80,
    no_such_instance = 0x81,
    end_of_mib = 0x82,
};

struct snmp_value {
    snmp_type type = snmp_type::null;
    std::int64_t number = 0;  // of an integer, a counter, a gauge and time ticks
    std::string octets = {};  // also of an address
    snmp_oid object_id = {};
};

struct snmp_binding {
    snmp_oid name;
    snmp_value value = {};
};

enum class snmp_operation : std::uint8_t {
    get = 0xA0,
    get_next = 0xA1,
    response = 0xA2,
    set = 0xA3,
    get_bulk = 0xA5
};

enum class snmp_version : std::uint8_t { v1, v2c };

enum snmp_error : std::int32_t {
    snmp_no_error = 0,
    snmp_too_big = 1,
    snmp_no_such_name = 2,
    snmp_not_writable = 17,
};

struct snmp_message {
    snmp_version version;
    std::string community;
    snmp_operation operation;
    std::int32_t request_id;
    std::int32_t error_status = snmp_no_error;  // of get_bulk: the non-repeaters
    std::int32_t error_index = 0;               // of get_bulk: the repetitions
    std::vector<snmp_binding> bindings = {};
};

// Nothing when the data is no such message. The values of the bindings aren't read: they are all
// null.
std::optional<snmp_message> snmp_decode(byte_span data);
// Empty when the message is longer than `limit`.
std::vector<std::uint8_t> snmp_encode(const snmp_message &message, std::size_t limit);
