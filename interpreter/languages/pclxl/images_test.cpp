/*
 * Checks raster images by running whole PCL XL jobs and looking at the printed page or at the
 * error that comes back. Small builders assemble BeginImage and ReadImage operators as strings,
 * and two tables of cases feed them to parameterized tests: one compares pictures, the other error
 * names. Two further tests cover a pattern made from blocks of several compression modes, and
 * one-row images that must meet without gaps.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

// After <cstdio>, on which it depends.
#include <jpeglib.h>

#include "interpreter/graphics/image/picture_fixture.h"
#include "interpreter/languages/pclxl/job_fixture.h"
#include "interpreter/languages/pclxl/row_decoder.h"

namespace {

using namespace xl;

constexpr int cell = 16;                 // dots for each pixel of the source
constexpr PDIipoint corner{1108, 1108};  // of the image, in dots from that of the paper

// Sets no cursor, so a test can place the image itself or leave the cursor undefined on purpose.
string begin_at_cursor(int width, int height, XLdepth bits, XLcolorMapping mapping = eDirectPixel,
                       int scale = cell)
{
    return op(BeginImage, u8(ColorMapping, mapping) + u8(ColorDepth, bits) +
                              u16(SourceWidth, width) + u16(SourceHeight, height) +
                              size(DestinationSize, width * scale, height * scale));
}

string begin(int width, int height, XLdepth bits, XLcolorMapping mapping = eDirectPixel,
             int scale = cell)
{
    return move(corner.x, corner.y) + begin_at_cursor(width, height, bits, mapping, scale);
}

// With the default padding of 1, rows follow each other without fill bytes.
string block(int first, int count, XLcompressMode mode, const string &data, int padding = 1)
{
    return op(ReadImage, u16(StartLine, first) + u16(BlockHeight, count) + u8(CompressMode, mode) +
                             u8(PadBytesMultiple, padding)) +
           embedded(data);
}

string one_row(int width, XLdepth bits, std::initializer_list<int> data,
               XLcolorMapping mapping = eDirectPixel)
{
    return begin(width, 1, bits, mapping) + block(0, 1, eNoCompression, bytes(data));
}

string palette(XLcolorSpace space, const string &entries)
{
    return op(SetColorSpace,
              u8(ColorSpace, space) + u8(PaletteDepth, e8Bit) + text(PaletteData, entries));
}

// 32 by 32 pixels in colour: white, with the top left and the bottom right quarter black.
string jpeg(bool progressive = false)
{
    // Each quarter is 16 by 16 pixels, which fills whole JPEG blocks, so the edges between black
    // and white stay sharp.
    constexpr int side = 32;
    jpeg_compress_struct coder;
    jpeg_error_mgr errors;
    coder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&coder);
    unsigned char *memory = nullptr;
    unsigned long length = 0;
    // With a null pointer, libjpeg allocates the buffer itself. jpeg_destroy_compress() does not
    // release it, hence the free() below.
    jpeg_mem_dest(&coder, &memory, &length);
    coder.image_width = coder.image_height = side;
    coder.input_components = 3;
    coder.in_color_space = JCS_RGB;
    jpeg_set_defaults(&coder);
    jpeg_set_quality(&coder, 100, TRUE);
    if (progressive)
        jpeg_simple_progression(&coder);
    jpeg_start_compress(&coder, TRUE);
    for (int y = 0; y < side; ++y) {
        JSAMPLE row[3 * side], *rows[] = {row};
        // The row has 96 samples, so i < 48 is the left half. A sample is black where left meets
        // top or right meets bottom, that is, where both comparisons agree.
        for (int i = 0; i < 3 * side; ++i)
            row[i] = (i < 3 * side / 2) == (y < side / 2) ? 0 : 255;
        jpeg_write_scanlines(&coder, rows, 1);
    }
    jpeg_finish_compress(&coder);
    jpeg_destroy_compress(&coder);
    string result(memory, memory + length);
    std::free(memory);
    return result;
}

// At a scale of 1 the 32 dots make two cells each way, one for each quarter of the picture.
// Another height makes the announced size differ from that in the JPEG data.
string jpeg_image(const string &data, XLdepth bits = e8Bit, int height = 32)
{
    return begin(32, height, bits, eDirectPixel, 1) + block(0, height, eJPEGCompression, data);
}

// Taking 2 bytes from a JPEG removes just its end marker; taking more cuts into the coded image.
string without_last(std::size_t count, const string &data)
{
    return data.substr(0, data.size() - count);
}

// In a picture, spaces separate the rows, # is full ink, a dot is none and a digit gives tenths of
// ink: gray 51 leaves 80% ink, so 8. White at the end of a row is not drawn, so black then white
// reads "#".
struct image_case {
    const char *name;
    string operators;
    const char *outcome;  // a picture, as picture_of() draws it, or an error
};

// GoogleTest finds this by its name and shows the case's name instead of the binary operators.
void PrintTo(const image_case &each, std::ostream *out)
{
    *out << each.name;
}

// Must stand above pictures[], which copies it while the file's globals are initialized in order.
// It is one cell wider than the images printed over it, so its last cell stays visible.
const string black_bar = rectangle(corner.x, corner.y, corner.x + 3 * cell, corner.y + cell);

// In rgb_1 the bits 000 111 100 are black, white and red. In runs_cross_rows, 128 does nothing,
// then come one 255, four zeros (257 - 253) and the literals 255, 0, 9; cut into rows of 3 plus 1
// pad byte, these give 255 0 0 and 0 255 0. In delta_rows_outlast_other_blocks the last row
// changes only its second byte, to 128. Its first stays 255 from the delta rows, not 0 from the
// uncompressed row between them, hence ".5".
const image_case pictures[] = {
    {"gray_1", gray_space + one_row(3, e1Bit, {0x40}), "#.#"},
    {"gray_4", gray_space + one_row(3, e4Bit, {0x0f, 0x80}), "#.5"},
    {"gray_8", gray_space + one_row(3, e8Bit, {0, 255, 51}), "#.8"},
    {"rgb_1", one_row(3, e1Bit, {0x1e, 0}), "#.7"},
    {"rgb_4", one_row(2, e4Bit, {0xff, 0xf0, 0xf0}), ".4"},
    {"rgb_8", one_row(2, e8Bit, {255, 255, 255, 0, 0, 255}), ".9"},
    {"white_and_black", palette(eGray, bytes({255, 0})) + one_row(3, e1Bit, {0x40}, eIndexedPixel),
     ".#"},
    {"two_grays", palette(eGray, bytes({128, 0})) + one_row(2, e1Bit, {0x40}, eIndexedPixel), "5#"},
    {"rgb_palette",
     palette(eRGB, bytes({255, 0, 0}) + string(45, 0)) + one_row(2, e4Bit, {0x10}, eIndexedPixel),
     "#7"},
    {"padded_blocks",
     gray_space + begin(2, 3, e8Bit) +
         block(0, 2, eNoCompression, bytes({0, 255, 9, 9, 255, 0, 9, 9}), 4) +
         block(2, 1, eNoCompression, bytes({0, 0}), 0),
     "# .# ##"},
    {"runs_cross_rows",
     gray_space + begin(3, 2, e8Bit) +
         block(0, 2, eRLECompression, bytes({128, 0, 255, 253, 0, 2, 255, 0, 9}), 4),
     ".## #.#"},
    {"delta_rows_outlast_other_blocks",
     gray_space + begin(2, 4, e8Bit) +
         block(0, 2, eDeltaRowCompression, bytes({2, 0, 0, 255, 0, 0})) +
         block(2, 1, eNoCompression, bytes({0, 255})) +
         block(3, 1, eDeltaRowCompression, bytes({2, 0, 1, 128})),
     ".# .# # .5"},
    {"ended_early", gray_space + begin(1, 200, e8Bit) + block(0, 2, eNoCompression, bytes({0, 0})),
     "# #"},
    {"opaque", no_pen + black_bar + gray_space + one_row(2, e8Bit, {0, 255}), "#.#"},
    {"transparent",
     no_pen + black_bar + gray_space + op(SetSourceTxMode, u8(TxMode, eTransparent)) +
         one_row(2, e8Bit, {0, 255}),
     "###"},
    {"mask_in_the_brush",
     gray_brush(128) + op(SetSourceTxMode, u8(TxMode, eTransparent)) + one_row(3, e1Bit, {0x40}),
     "5.5"},
    {"jpeg", jpeg_image(jpeg()), "# .#"},
    {"jpeg_without_end_marker", jpeg_image(without_last(2, jpeg())), "# .#"},
    {"jpeg_with_bytes_behind", jpeg_image(jpeg() + string(9000, 1)), "# .#"},
    {"jpeg_progressive", jpeg_image(jpeg(true)), "# .#"},
    {"jpeg_announced_as_bits", gray_space + jpeg_image(jpeg(), e1Bit), "# .#"},
};

string picture_after(const string &operators)
{
    interpreter_run run = interpreter_run_job(job(page(operators)));
    EXPECT_EQ(run.replies, "");
    const PageOutputDescription &description = run.pages.at(0).description;
    // The page's pixels start at its margins, while corner counts from the edge of the paper.
    PDIipoint at = corner - PDIipoint{int(description.leftMargin), int(description.topMargin)};
    return picture_of({run.pages[0]}, at, cell);
}

class XLImage : public testing::TestWithParam<image_case> {};

TEST_P(XLImage, prints)
{
    EXPECT_EQ(picture_after(GetParam().operators + op(EndImage)), GetParam().outcome);
}

INSTANTIATE_TEST_SUITE_P(, XLImage, testing::ValuesIn(pictures));

// One row is 2 bytes, which the lengths in the block faults below rely on.
const string two_rows = gray_space + begin(2, 2, e8Bit);

// A delta command holds the byte count less one in its top 3 bits and the offset in the low 5. So
// in delta_offset, 3 means one byte at offset 3, and in delta_count, 0x21 means two bytes from
// offset 1; both run past a row of 2 bytes. In small_palette, 2 entries cannot serve the 16 values
// of 4 bits.
const image_case faults[] = {
    {"no_cursor", begin_at_cursor(1, 1, e8Bit), "CurrentCursorUndefined"},
    {"slanted", op(SetPageRotation, s16(PageAngle, 45)) + begin(1, 1, e8Bit), "InternalError 0x16"},
    {"no_palette", begin(1, 1, e8Bit, eIndexedPixel), "MissingPalette"},
    {"small_palette", palette(eGray, bytes({0, 255})) + begin(1, 1, e4Bit, eIndexedPixel),
     "ImagePaletteMismatch"},
    {"start_line_repeats",
     two_rows + block(0, 1, eNoCompression, "ab") + block(0, 1, eNoCompression, "ab"),
     "IllegalAttributeValue"},
    {"too_many_rows", two_rows + block(0, 3, eNoCompression, "ababab"), "IllegalAttributeValue"},
    {"surplus", two_rows + block(0, 1, eNoCompression, "abc"), "IllegalDataLength"},
    {"short_block", two_rows + block(0, 2, eNoCompression, "abc"), "MissingData"},
    {"delta_offset", two_rows + block(0, 1, eDeltaRowCompression, bytes({2, 0, 3, 0})),
     "ExtraData"},
    {"delta_count", two_rows + block(0, 1, eDeltaRowCompression, bytes({3, 0, 0x21, 0, 0})),
     "ExtraData"},
    {"jpeg_short", jpeg_image(without_last(20, jpeg())), "MissingData"},
    {"jpeg_of_another_size", jpeg_image(jpeg(), e8Bit, 33), "InternalError"},
    {"no_jpeg", jpeg_image("something else"), "InternalError"},
};

// A separate fixture, because an instantiation feeds its cases to each TEST_P of its fixture.
class XLImageFault : public testing::TestWithParam<image_case> {};

TEST_P(XLImageFault, is_reported)
{
    interpreter_run run = interpreter_run_job(job(page(GetParam().operators + op(EndImage))));
    EXPECT_THAT(run.replies, testing::HasSubstr(string("Error:      ") + GetParam().outcome));
}

INSTANTIATE_TEST_SUITE_P(, XLImageFault, testing::ValuesIn(faults));

TEST(XLImages, make_a_pattern_from_blocks_of_several_modes)
{
    auto rows = [](int first, int count, XLcompressMode mode, const string &data) {
        return op(ReadRastPattern,
                  u16(StartLine, first) + u16(BlockHeight, count) + u8(CompressMode, mode)) +
               embedded(data);
    };
    // A row is 32 bits, so 4 bytes. The run of 64 zeros makes 16 black rows. The JPEG then fills
    // 32 rows. In the last block, 0x22 sets two bytes from offset 2 to white, which leaves the
    // left half black, and the 30 zeros are 15 empty deltas that repeat this row.
    string pattern =
        op(BeginRastPattern, u8(ColorMapping, eDirectPixel) + u8(ColorDepth, e1Bit) +
                                 u16(SourceWidth, 32) + u16(SourceHeight, 64) +
                                 size(DestinationSize, 32, 64) + s16(PatternDefineID, 1) +
                                 u8(PatternPersistence, eTempPattern)) +
        rows(0, 16, eRLECompression, bytes({257 - 64, 0})) +
        rows(16, 32, eJPEGCompression, jpeg()) +
        rows(48, 16, eDeltaRowCompression, bytes({3, 0, 0x22, 255, 255}) + string(30, 0)) +
        op(EndRastPattern);
    string brush =
        op(SetBrushSource, s16(PatternSelectID, 1) + xy(PatternOrigin, corner.x, corner.y));
    EXPECT_EQ(picture_after(gray_space + no_pen + pattern + brush +
                            rectangle(corner.x, corner.y, corner.x + 32, corner.y + 64)),
              "## # .# #");
}

TEST(XLImages, of_one_row_each_join_without_seams)
{
    // Rows 600 to 699 of user space lie on dots 822 to 958.
    string rows = gray_space + op(SetPageScale, reals(PageScale, 1, 1.37f));
    // Each image is 1.37 dots high, so most edges fall between dots. Rounding that left a dot out
    // would show as a coverage below 1.
    for (int y = 0; y < 100; ++y)
        rows += move(600, 600 + y) + begin_at_cursor(1, 1, e8Bit, eDirectPixel, 1) +
                block(0, 1, eNoCompression, bytes({0})) + op(EndImage);
    interpreter_run run = interpreter_run_job(job(page(rows)));
    // 600 * 1.37 is 822 and 700 * 1.37 is 959, the exclusive end.
    EXPECT_EQ(ink_box(run.pages.at(0)), (PDIibox{600, 822, 601, 959}));
    EXPECT_EQ(coverage(run.pages[0], {600, 822, 601, 959}), 1);
}

}  // namespace
