/*
 * Holds one row of raster data, its planes end to end in one buffer, and turns it into ink.
 * create() works out the ink for each possible pixel value in advance, so that converting a row is
 * mostly a table lookup. The caller then fills the planes and calls setDataLen(), or calls
 * skipRow() for a white row, before convert(). As convert() changes nothing in the object, the
 * same row can be printed many times.
 */
#include "interpreter/languages/pcl5/raster/raster_row.h"

#include <algorithm>
#include <bit>

namespace {

// Gives each bit a byte of its own: the lowest to bit 7, the highest to bit 0. The product has
// eight copies of the byte, each shifted by nine bits more than the one before.
constexpr std::uint64_t spread_bits(std::uint8_t byte)
{
    // Copies of eight bits that lie nine apart don't overlap, so nothing carries. 0xa0 gives
    // 0x10001: pixels 0 and 2, counted from the left.
    return byte * std::uint64_t{0x8040201008040201} >> 7 & 0x0101010101010101;
}

}  // namespace

bool RASTER::create(int width, PALETTE *palette)
{
    *this = {};
    ink_of[1] = INK_BLACK;
    if (palette)
        take_colors(*palette);
    NumPlanes = PALETTE_NumPlanes(format);
    // An index of 3 bits takes 4, so that a byte holds whole pixels.
    BitsPerPP = format.PixelEncoding == PAL_DIRECT_BY_PIXEL    ? 24
                : format.PixelEncoding == PAL_INDEXED_BY_PIXEL ? std::bit_ceil(format.BitsPerIndex)
                                                               : 1;
    // Either order of the two inks will do, but two entries of the same ink won't.
    is_bilevel = NumPlanes * BitsPerPP == 1 &&
                 std::minmax(ink_of[0], ink_of[1]) == std::minmax(INK_WHITE, INK_BLACK);
    // Rounds up to whole groups of eight pixels: 10 pixels of 24 bits get 2 * 24 = 48 bytes.
    BufLen = (width + 7) / 8 * BitsPerPP;
    pBuf = PDInewArray<std::uint8_t>(BufLen * NumPlanes, PDI_MEM_RASTER);
    return pBuf != nullptr;
}

void RASTER::take_colors(PALETTE &palette)
{
    format = palette;
    if (format.PixelEncoding == PAL_DIRECT_BY_PIXEL) {
        for (int level = 0; level < std::ssize(ink_of); ++level) {
            std::uint8_t gray = level;
            ink_of[level] = PALETTE_ConvertColor(format.SrcSpace, {gray, gray, gray});
        }
    } else if (format.PixelEncoding == PAL_DIRECT_BY_PLANE) {
        // Bit 0 stands for the first primary: 5 is the first and the third at full strength.
        for (int bits = 0; bits < 8; ++bits) {
            PALcomponents primaries{float(bits & 1), float(bits >> 1 & 1), float(bits >> 2)};
            ink_of[bits] =
                PALETTE_ConvertColor(format.SrcSpace, PALETTE_NormalizeColor(format, primaries));
        }
    } else {
        for (int index = 0; index < PALETTE_NumEntries(format); ++index)
            ink_of[index] = PALETTE_GetColor(palette, index);
    }
}

void RASTER::clearPlanes(int first)
{
    for (int index = first; index < NumPlanes; ++index)
        std::ranges::fill(plane(index), 0);
}

void RASTER::skipRow()
{
    clearPlanes();
    // Must come before the flag is set, because setDataLen() clears it.
    setDataLen(0);
    is_skipped = true;
}

void RASTER::convert(std::span<std::uint8_t> ink) const
{
    if (is_bilevel)
        RASCONV_GrayBits(ink);
    else if (format.PixelEncoding == PAL_DIRECT_BY_PIXEL)
        RASCONV_8ABCto8D(ink);
    else if (BitsPerPP == 1)
        RASCONV_PlaneIndexToMono(ink);
    else
        RASCONV_PixelIndexToMono(ink);

    // `ink` has eight pixels in each element when bilevel, else one: 2 bytes of data end the row
    // after 2 elements or after 16.
    std::size_t sent = is_bilevel ? DataLen : 8 * DataLen;
    if (sent < ink.size() && (is_skipped || NumPlanes == 1 || format.SrcSpace == Dev_CMY))
        std::ranges::fill(ink.subspan(sent), INK_WHITE);
}

void RASTER::RASCONV_GrayBits(std::span<std::uint8_t> ink) const
{
    // Writes the whole plane, so `ink` needs room for BufLen bytes.
    std::ranges::transform(plane(0), ink.begin(),
                           [inversion = ink_of[0]](std::uint8_t bits) { return bits ^ inversion; });
}

// Bit k of a pixel's index comes from plane k.
void RASTER::RASCONV_PlaneIndexToMono(std::span<std::uint8_t> ink) const
{
    for (std::size_t x = 0; x < ink.size(); x += 8) {
        std::uint64_t indexes = 0;
        // A pixel that is set in planes 0 and 2 gets the index 1 + 4 = 5.
        for (int k = 0; k < NumPlanes; ++k)
            indexes |= spread_bits(plane(k)[x / 8]) << k;
        for (std::size_t i = x; i < std::min(x + 8, ink.size()); ++i, indexes >>= 8)
            ink[i] = ink_of[indexes & 0xff];
    }
}

// No pixel crosses a byte. HP-GL/2 can give the palette 8 entries, which takes four bits a pixel.
void RASTER::RASCONV_PixelIndexToMono(std::span<std::uint8_t> ink) const
{
    const std::uint8_t *indexes = pBuf.get();
    // The mask needs a power of two as the number of entries. With 8 entries in four bits, 0xf
    // becomes 7.
    const std::size_t bits = BitsPerPP, index_mask = PALETTE_NumEntries(format) - 1;
    for (std::size_t x = 0, at = 0; x < ink.size(); ++x, at += bits)
        ink[x] = ink_of[indexes[at / 8] >> (8 - bits - at % 8) & index_mask];
}

void RASTER::RASCONV_8ABCto8D(std::span<std::uint8_t> ink) const
{
    const std::uint8_t *pixel = pBuf.get();
    if (!format.DeviceDependent())
        return PALETTE_ConvertPixels(format.SrcSpace, pixel, ink);
    // The luminance, rounded toward white.
    int toward_white = format.SrcSpace == PCL_RGB ? 255 : 0;
    // Adding 255 rounds up: 1000 gives 4 instead of 3. Even 255 * 256 + 255 still shifts down to
    // 255.
    for (std::size_t x = 0; x < ink.size(); ++x, pixel += 3)
        ink[x] = ink_of[(csLuminance256(pixel[0], pixel[1], pixel[2]) + toward_white) >> 8];
}
