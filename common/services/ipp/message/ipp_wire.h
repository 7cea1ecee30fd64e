// ipp_wire.h: IPP messages on the wire (RFC 8010). Numbers are big-endian.
//
//   message = version (2), operation or status (2), request id (4), group..., 0x03, document
//   group   = delimiter tag (1, below 0x10), value...
//   value   = tag (1), name length (2), name, data length (2), data
//
// A value with a name starts an attribute; one without belongs to the attribute before it.
#pragma once

#include <cstdint>

#include "common/base/bytes/byte_writer.h"
#include "common/services/ipp/message/ipp_message.h"

constexpr std::uint32_t ipp_header_size = 8;
constexpr std::uint32_t ipp_largest_attr_section = 64 * 1024;
constexpr int ipp_deepest_collection = 16;

struct ipp_header {
    std::uint16_t version = 0;  // major in the upper byte
    std::uint16_t code = 0;     // an ipp_operation or an ipp_status
    std::uint32_t request_id = 0;
};

// Gives up to `length` bytes. Returns their number, 0 at the end, or a negative value on an error.
struct ipp_reader {
    int (*read)(void *context, void *buffer, std::uint32_t length);
    void *context;
};

enum class ipp_read_result : std::uint8_t { ok, cut_short, malformed, too_large, no_memory };

// False when the reader ends or fails first.
bool ipp_read_header(const ipp_reader &reader, ipp_header *header);
// Adds the groups to an empty message. Reads nothing beyond the end tag, so that the document stays
// with the reader.
ipp_read_result ipp_read_attr_section(const ipp_reader &reader, ipp_attr_grps *message);

void ipp_encode_header(const ipp_header &header, byte_writer &out);
// With the end tag. An attribute without values takes no bytes.
std::uint32_t ipp_encoded_len(const ipp_attr_grps &message);
void ipp_encode_grps(const ipp_attr_grps &message, byte_writer &out);
