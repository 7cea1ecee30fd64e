// icefile_stream.h: the pictures that a host sends in place of the sensor's lines, as packets of
// words in big-endian order. Each begins with a header:
//
//     magic, opcode, 0, 0, bytes of the packet with this header
//
// Behind it stands, from the host:
//
//     open       number of channels (1 or 3), and six words that don't count
//     data       channel, 0, bytes per line, number of bytes; then the bytes, in any pieces
//     close      nothing
//
// and from the printer:
//
//     ack        to open: the rows that the scan takes, the pixels of each, and the most lines that
//                it is given at once; to close: nothing
//     error      a text with its terminator
#pragma once

#include <cstdint>
#include <string_view>

#include "common/scan/support/scan_errors.h"

struct IOReg;

constexpr std::uint32_t icefile_magic_number = 0x1B5B356D;
enum icefile_opcode : std::uint32_t {
    icefile_open = 1,
    icefile_close = 2,
    icefile_data = 3,
    icefile_error = 4,
    icefile_ack = 5,
};

// What a stream begins with: the magic number, and three bytes of the first opcode. The number
// alone may be text for a terminal, which blinks by it.
constexpr std::string_view icefile_magic{"\x1B\x5B\x35\x6D\0\0\0", 7};

// Serves the stream to its end, or a single packet while no scan waits for a picture. After a
// failure the scan should be cancelled.
SCANERR icefile_run_stream(IOReg *pipe);
