// raster_row.h: one row of raster data in its planes, as the job sends it, and its conversion to
// ink.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "interpreter/graphics/image/image.h"
#include "interpreter/languages/pcl5/raster/palette.h"

class RASTER {
public:
    // Takes the pixel encoding and the colours that the palette has now. Without one, a set bit is
    // black. The planes are 0. False without memory.
    bool create(int width, PALETTE *palette);

    int planes() const { return NumPlanes; }
    std::span<std::uint8_t> plane(int index) const { return {&pBuf[index * BufLen], BufLen}; }
    void clearPlanes(int first = 0);

    // Tells how many bytes of the longest plane the job has sent. The row ends after eight pixels
    // for each of them, and is white from there on. Only RGB in several planes is never cut.
    void setDataLen(std::size_t bytes)
    {
        DataLen = bytes;
        is_skipped = false;
    }

    // Clears the planes for a row that the job leaves out: it is white, whatever index 0 is.
    void skipRow();

    // One bit a pixel where the colours are just black and white, else a byte.
    IMGsourceMode mode() const { return is_bilevel ? IMGSrc1Bit : IMGSrc8Bit; }
    void convert(std::span<std::uint8_t> ink) const;

private:
    void take_colors(PALETTE &palette);

    // convert() for each way in which a row can hold its pixels.
    void RASCONV_GrayBits(std::span<std::uint8_t> ink) const;          // black and white bits
    void RASCONV_PlaneIndexToMono(std::span<std::uint8_t> ink) const;  // a plane for each bit
    void RASCONV_PixelIndexToMono(std::span<std::uint8_t> ink) const;  // indexes side by side
    void RASCONV_8ABCto8D(std::span<std::uint8_t> ink) const;          // colours of three bytes

    PALformat format;
    int NumPlanes = 0;
    int BitsPerPP = 0;  // bits that a plane has for each pixel
    std::size_t BufLen = 0, DataLen = 0;
    bool is_skipped = false;
    PDIowned<std::uint8_t[]> pBuf;

    // The ink for what a pixel holds: an index, the bits of the three primaries, or the gray level
    // of a direct colour.
    std::array<std::uint8_t, PALETTE_MAX_ENTRIES> ink_of{};
    bool is_bilevel = false;
};
