/*
 * Turns the rows of a PCL XL raster image into ink and hands them on one at a time. BeginImage
 * checks the attributes, works out how sample values map to ink and opens the image; ReadImage
 * decodes a block and sends its rows through XLputgraph() with the converter that fits the data;
 * EndImage closes the image. The operators share one static image, so a single image is open at a
 * time, and ReadImage relies on what BeginImage stored.
 */
#include "interpreter/languages/pclxl/images.h"

#include <algorithm>
#include <array>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/image/image.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/jpeg.h"
#include "interpreter/languages/pclxl/paths.h"
#include "interpreter/languages/pclxl/reader.h"

namespace {

struct {
    PDIipoint size;
    int bits;                              // of a value
    bool is_rgb;                           // a pixel has three values, else one
    bool is_bilevel;                       // its bits are black and white
    bool is_plain_gray;                    // its bytes are gray levels
    std::array<std::uint8_t, 256> ink_of;  // for each value
    // Where the next ReadImage has to start. It moves on by the row count of each block.
    int next_line;
    // Kept for the whole image, since a delta row may build on a row from an earlier block.
    XLrowDecoder decoder;
    IMGimage XLimageInfo;
} image;

// DL_STOP passes without an error. Other failures are reported as lack of memory.
void check(DLresult result, const char *message)
{
    if (result == DL_SUCCESS || result == DL_STOP)
        return;
    DBGwarn(DBGPCLXL, "%s", message);
    PDI1waitForMemory();
    XLreportError(XLerror::InsufficientMemory);
}

// Reads image.bits and image.is_rgb, so both must be set before.
void fill_lookup_table(bool indexed)
{
    int highest = (1 << image.bits) - 1;
    image.is_plain_gray = image.bits == 8 && !image.is_rgb;
    for (int value = 0; value <= highest; ++value) {
        // Spreads direct values over 0 to 255: with 4 bits, 8 becomes 8 * 255 / 15 = 136. An index
        // without a palette colour becomes black.
        int gray = indexed ? XLgetCurrPalColor(value).value_or(0) : value * 255 / highest;
        image.ink_of[value] = INK_BLACK - gray;
        if (gray != value)
            image.is_plain_gray = false;
    }
    // Either order of black and white counts, because convert_row() copies or inverts the bits to
    // suit. Two other grays need a byte for each pixel.
    image.is_bilevel =
        image.bits == 1 && !image.is_rgb &&
        std::minmax(image.ink_of[0], image.ink_of[1]) == std::minmax(INK_WHITE, INK_BLACK);
}

void XLimagesetup(PDIipoint destination)
{
    // A size of 0 becomes one pixel, like any other that is too small to show.
    constexpr double least_size = 1e-3;
    // User units for each source pixel: 48 units for 3 pixels give 16. The lower limit of 1
    // prevents a division by zero.
    double across = std::max<double>(destination.x, least_size) / std::max(image.size.x, 1);
    double down = std::max<double>(destination.y, least_size) / std::max(image.size.y, 1);
    PDIdmatrix m = ctmGetDouble(pPDIstate);
    PDIpoint at = pathCurrentPoint(pPDIstate);
    // The matrix takes source pixels to the page, with the cursor as origin. The converters must
    // agree with srcFormat: packed bits for a bilevel image, else one byte for each pixel.
    IMGsetupParams setup{.swidth = image.size.x,
                         .sheight = image.size.y,
                         .srcFormat = image.is_bilevel ? IMGSrc1Bit : IMGSrc8Bit,
                         .Xform = {m.a * across, m.b * across, m.c * down, m.d * down, at.x, at.y}};
    check(image.XLimageInfo.begin(pPDIstate, setup),
          "XLimageBuffer(): Insufficient memory for raster scan lines.\n");
}

template <int bits>
void convert_values(const std::uint8_t *values, std::span<std::uint8_t> to)
{
    constexpr int highest = (1 << bits) - 1;
    auto value = [values](std::size_t i) { return XLrowValue(values, i, bits); };
    // Exact at each depth, as 1, 15 and 255 divide 255: the factors are 255, 17 and 1.
    auto level = [&](std::size_t i) { return value(i) * (255 / highest); };
    if (image.is_rgb)
        for (std::size_t x = 0; x < to.size(); ++x)
            to[x] = INK_BLACK - XLgrayOf(level(3 * x), level(3 * x + 1), level(3 * x + 2));
    else
        for (std::size_t x = 0; x < to.size(); ++x)
            to[x] = image.ink_of[value(x)];
}

void invert(byte_span row, std::span<std::uint8_t> to)
{
    std::ranges::transform(row, to.begin(), [](std::uint8_t byte) { return ~byte; });
}

void convert_row(byte_span row, std::span<std::uint8_t> to)
{
    // A set bit is already ink here, so the packed bytes can stay as they are.
    if (image.is_bilevel && image.ink_of[1] == INK_BLACK)
        std::ranges::copy(row, to.begin());
    else if (image.is_bilevel || image.is_plain_gray)
        invert(row, to);
    else if (image.bits == 8)
        convert_values<8>(row.data(), to);
    else if (image.bits == 4)
        convert_values<4>(row.data(), to);
    else
        convert_values<1>(row.data(), to);
}

// JPEG data is 8-bit gray, whatever the image was announced to be.
void convert_jpeg_row(byte_span row, std::span<std::uint8_t> to)
{
    if (!image.is_bilevel)
        return invert(row, to);
    std::ranges::fill(to, 0);
    // Gray below 128 becomes ink. A black pixel at x = 10 sets 0x80 >> 2 = 0x20 in byte 1.
    for (std::size_t x = 0; x < row.size(); ++x)
        to[x / 8] |= (~row[x] & 0x80) >> x % 8;
}

// A row that is not wanted is not converted, but putRow() is still called for it.
void XLputgraph(byte_span row, void (*convert)(byte_span row, std::span<std::uint8_t> to))
{
    if (image.XLimageInfo.wantsRow())
        convert(row, image.XLimageInfo.row());
    check(image.XLimageInfo.putRow(),
          "XLputgraph(): Insufficient memory for raster image lines.\n");
}

}  // namespace

void doBeginImage()
{
    XLimageRelease();
    if (!XLcheckCursor())
        return;
    image.bits = XLgetAttrDepth(XLattr::ColorDepth);
    bool indexed = XLisIndexedImage();
    PDIipoint destination = XLgetAttrUint16XY(XLattr::DestinationSize);
    image.size = {XLgetAttrUint16(XLattr::SourceWidth), XLgetAttrUint16(XLattr::SourceHeight)};
    if (XLfailed() || !XLcheckPageRotation())
        return;
    if (indexed && (!XLcheck(XLgs.palette && XLgs.palette->length > 0, XLerror::MissingPalette) ||
                    !XLcheck(XLpaletteCovers(image.bits), XLerror::ImagePaletteMismatch)))
        return;

    // Must come before fill_lookup_table(), which reads it. A pixel of an indexed image is one
    // value, even if the palette is in colour.
    image.is_rgb = !indexed && !XLisGrayColorSpace();
    fill_lookup_table(indexed);
    PDI1setObjectType(PDI_RASTER);
    if (XLenableBrush() && image.decoder.start(image.size.x * (image.is_rgb ? 3 : 1), image.bits))
        XLimagesetup(destination);
}

void doReadImage()
{
    XLrowBlock block = XLgetRowBlock(image.next_line, image.size.y);
    // The data behind a rejected operator must still be passed over, or it would be read as
    // operators.
    if (XLfailed())
        return XLskipEmbeddedData();

    XLdataBlock data(XLReadDataLength());
    if (data.left() == 0)
        return;
    // A block of JPEG has the whole image, whatever its row count says.
    if (block.mode == eJPEGCompression) {
        XLReadJPEGImage(data, image.size.x, image.size.y,
                        [](byte_span row) { XLputgraph(row, convert_jpeg_row); });
        return;
    }
    // Bytes left over after a good decode are an error, such as 3 bytes for one row of 2.
    if (image.decoder.decodeBlock(data, block, [](byte_span row) { XLputgraph(row, convert_row); }))
        XLcheck(data.left() == 0, XLerror::IllegalDataLength);
    image.next_line += block.count;
}

void doEndImage()
{
    check(image.XLimageInfo.end(), "XLputgraph: error in XLdoPatches()\n");
    XLimageRelease();
}

void XLimageRelease()
{
    image = {};
}
