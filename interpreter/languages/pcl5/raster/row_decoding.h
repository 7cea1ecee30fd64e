// row_decoding.h: PCL 5's compression methods for one plane of a raster row.
//
//     0  the bytes as they are
//     1  pairs of count - 1 and a byte
//     2  PackBits: 0 to 127 before 1 to 128 bytes; 129 to 255 before a run of 128 to 2
//     3  changes to the row before: cccooooo, then c + 1 bytes that go o bytes further on
//     9  the same with runs: 0ooooccc and c + 1 bytes, or 1ooccccc and a byte for c + 2 places
//
// An offset, and in method 9 then a count, that has all its bits set goes on in further bytes,
// which are added up to the first that isn't 255.
#pragma once

#include <cstdint>
#include <span>

enum HPcompression : int {
    RAS_UNENCODED,
    RAS_RUN_LENGTH,
    RAS_PACKBITS,
    RAS_DELTA_ROW,
    RAS_ADAPTIVE = 5,  // blocks of rows, each with a method of its own
    RAS_REPLACEMENT_DELTA = 9
};

// Blocks of RAS_ADAPTIVE have a method up to RAS_DELTA_ROW, or one of these for rows without data:
// white ones, or repetitions of the last.
enum HPadaptiveRows : int { RAS_EMPTY_ROWS = 4, RAS_DUPLICATE_ROWS = 5 };

constexpr bool HPusesSeedRow(int method)
{
    return method == RAS_DELTA_ROW || method == RAS_REPLACEMENT_DELTA;
}

struct HPdecodedRow {
    std::size_t length;  // the bytes of the row that hold data: all, with a seed row
    bool usedAllInput;   // false when the row was full first
};

// Decodes `count` bytes of the running command's data into the plane. What they don't reach of it
// becomes 0, or stays with a seed row.
HPdecodedRow HPdecodeRow(int method, std::size_t count, std::span<std::uint8_t> plane);
