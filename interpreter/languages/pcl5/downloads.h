// downloads.h: what the downloads of fonts, characters and symbol sets share.
#pragma once

#include <cstdint>
#include <numeric>

#include "common/base/bytes/byte_reader.h"

// A download that is refused is only reported in the trace.
#define HP_REFUSE(...) PCL_TRACE(DOWNLOADS, __VA_ARGS__)

// The formats of downloaded fonts and characters.
enum HPdownloadFormat {
    HP_BITMAP_FONT = 0,
    HP_BITMAP_CHARACTER = 4,
    HP_INTELLIFONT = 10,
    HP_INTELLIFONT_UNBOUND = 11,  // of fonts only
    HP_TRUETYPE = 15,
    HP_UNIVERSAL = 16,
    HP_BITMAP_WITH_RESOLUTION = 20,  // of fonts only
};

// Reads the command's data as the character with the current code, in the font with the current ID.
void HPDownloadCharacter();

// Forgets a bitmap character that waits for more rows.
void HPDropOpenCharacter();

// Scalable fonts and characters end with a reserved byte and a checksum.
constexpr std::size_t HP_TRAILER_SIZE = 2;

// 0 for intact data.
inline std::uint8_t HPChecksum(byte_span bytes)
{
    return std::accumulate(bytes.begin(), bytes.end(), 0u);
}
