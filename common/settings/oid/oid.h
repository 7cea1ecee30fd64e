// oid.h: settings and status under numbers. The web pages, the network protocols, the panel and the
// report pages read and write what other modules own, without knowing them.
//
// An OID names its namespace, module, item and type of value, a byte each. Some have several
// values, with indexes from 0 on.
//
// Calls are serialised by one lock. An observer must not call them: its subject's list is locked
// then, and a setter in another thread may hold this lock and wait for that list.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

using oid_t = std::uint32_t;

enum oid_type_t : std::uint8_t { OID_TYPE_STRING, OID_TYPE_UINT32, OID_TYPE_BYTEARRAY };
constexpr oid_type_t oid_get_type(oid_t oid)
{
    return static_cast<oid_type_t>(oid & 0xFF);
}

// What the calls below return beside 0. Owners may have results of their own.
constexpr int OID_ERROR = -1;      // no such OID, another type, or it can't be read or written
constexpr int OID_TOO_LONG = -12;  // for the buffer, or for what the owner can keep
constexpr int OID_EMPTY = -13;     // the value to be set may not be empty
constexpr int OID_NO_MORE = -17;   // the index is behind the last value
constexpr int OID_SKIP = -20;      // no value here, but there may be some at later indexes

// --- reading and writing

// The size is 1 to 16384 bytes, the ending zero included. On failure the buffer is as it was.
int oid_get_string(oid_t oid, std::uint32_t index, char *buffer, std::uint32_t size);
int oid_get_uint32(oid_t oid, std::uint32_t index, std::uint32_t *value);
// `length` is the buffer's size, and then the value's.
int oid_get_bytearray(oid_t oid, std::uint32_t index, void *buffer, std::uint32_t *length);

// For callers that only display a value: an empty text, or 0, when it can't be read.
std::string oid_text(oid_t oid, std::uint32_t index = 0);
std::uint32_t oid_number(oid_t oid, std::uint32_t index = 0);

int oid_set_string(oid_t oid, std::uint32_t index, const char *text);
int oid_set_uint32(oid_t oid, std::uint32_t index, std::uint32_t value);
int oid_set_bytearray(oid_t oid, std::uint32_t index, const void *data, std::uint32_t length);

// Return 0 when the owner would accept the value, or else what the set would return. Nothing is
// set.
int oid_test_string(oid_t oid, std::uint32_t index, const char *text);
int oid_test_uint32(oid_t oid, std::uint32_t index, std::uint32_t value);
int oid_test_bytearray(oid_t oid, std::uint32_t index, const void *data, std::uint32_t length);

// --- for the owners of values

// Takes the value that is asked for. Each owner puts the type that its OID names.
class oid_reply {
public:
    explicit oid_reply(std::span<std::byte> room) : room_{room} {}

    // Return 0, or OID_TOO_LONG.
    int put(std::uint32_t number);
    int put(std::string_view text);
    int put(std::span<const std::byte> bytes);

    std::size_t length() const { return length_; }

private:
    std::span<std::byte> room_;
    std::size_t length_ = 0;
};

// The value that is to be set: the member that the OID's type names.
struct oid_value {
    std::uint32_t number = 0;
    const char *text = nullptr;
    std::span<const std::byte> bytes;
};

// As `values` below: only the callbacks know where the list ends.
constexpr std::uint32_t any_number_of_values = 0;

// Called one at a time. A missing `get` or `set` means that the value can't be read or written. The
// test is asked before each set; without one every value is fine.
struct oid_callback_entry_t {
    oid_t oid;
    int (*get)(oid_t oid, std::uint32_t index, oid_reply &reply) = nullptr;
    int (*set)(oid_t oid, std::uint32_t index, const oid_value &value) = nullptr;
    int (*test)(oid_t oid, std::uint32_t index, const oid_value &value) = nullptr;
    std::uint32_t values = 1;  // indexes behind them are refused
};

// The entries are not copied. Each OID has one owner. May be called before oid_controller_init().
void oid_register(std::span<const oid_callback_entry_t> entries);

// From here on OIDs can be read and written.
void oid_controller_init();
