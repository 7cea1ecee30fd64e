// Where text stands and how its characters are shaped, measured by the ink.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "interpreter/languages/pclxl/job_fixture.h"

namespace {

using namespace xl;
using testing::HasSubstr;

// Runs a job of one page and returns the box around its ink, where x1 and y1 lie one past the last
// dot. Any reply fails the test, so a warning about a substituted font can't go unnoticed.
PDIibox ink_of(const string &contents, const string &definitions = "")
{
    interpreter_run run = interpreter_run_job(job(definitions + page(no_pen + contents)));
    EXPECT_EQ(run.replies, "");
    return ink_box(run.pages.at(0));
}

// Allows each edge a few dots, because a turned or stretched outline is rasterised anew and rounds
// differently.
void expect_near(PDIibox box, PDIibox expected, int dots)
{
    for (auto edge : {&PDIibox::x0, &PDIibox::y0, &PDIibox::x1, &PDIibox::y1})
        EXPECT_NEAR(box.*edge, expected.*edge, dots);
}

// Downloads a font whose "A" is a block of 10 x 20 dots that stands on the baseline. The layout is
// that of fonts/pclxl/downloads.cpp.
string block_font(const string &name = "Blocks          ")
{
    // The pair 1, 21 is 256 + 21 = 277, which is 8 * 32 + 21 for 8U. The pair 2, 88 is 2 * 256 +
    // 88 = 600.
    string font_header = bytes({0, 0, 1, 21, 254, 0, 0, 1}) +        // 8U, and bitmaps
                         "BR" + bytes({0, 0, 0, 4, 2, 88, 2, 88}) +  // 600 by 600 dpi
                         bytes({255, 255, 0, 0, 0, 0});              // no further segments
    // A row of 10 dots takes 2 bytes, the last 6 bits being padding, so 20 rows take 40 bytes.
    string character = bytes({0, 0, 0, 0, 0, 20, 0, 10, 0, 20}) +    // 20 up; 10 by 20 dots
                       string(40, '\xff');
    auto read_header = [](const string &part) {
        return op(ReadFontHeader, u16(FontHeaderLength, part.size())) + embedded(part);
    };
    // The header is sent in two parts, cut within its first 8 bytes, so the reader has to join
    // them before it can use them.
    return op(BeginFontHeader, text(FontName, name) + u8(FontFormat, 0)) +
           read_header(font_header.substr(0, 5)) + read_header(font_header.substr(5)) +
           op(EndFontHeader) + op(BeginChar, text(FontName, name)) +
           op(ReadChar, u8(CharCode, 'A') + u16(CharDataSize, character.size())) +
           embedded(character) + op(EndChar);
}

TEST(XLtext, advances_only_by_the_steps_that_are_given)
{
    string start = font("Blocks", 20) + move(500, 500);
    // The steps add up to 30 + 5 = 35, so the A printed afterwards covers 535 to 545. The raised
    // letters reach up to 492 - 20 = 472.
    string stairs =
        text(TextData, "AA") + list(XSpacingData, {30, 5}) + list(YSpacingData, {-8, 0});
    // Without steps the three letters lie on top of each other, and the ink is one block wide.
    EXPECT_EQ(ink_of(start + op(Text, text(TextData, "AAA")), block_font()),
              (PDIibox{500, 480, 510, 500}));
    // These stand at (500, 500), (530, 492) and (535, 492).
    EXPECT_EQ(ink_of(start + op(Text, stairs) + print("A", 0), block_font()),
              (PDIibox{500, 472, 545, 500}));
    // Only the third one is visible, 100 dots further.
    EXPECT_EQ(ink_of(start + op(PushGS) + no_brush + print("A", 50) + print("A", 50) +
                         gray_brush(0) + print("A", 0),
                     block_font()),
              (PDIibox{600, 480, 610, 500}));
}

TEST(XLtext, of_a_bitmap_font_turns_and_grows_with_the_page)
{
    for (int angle : {0, 90, 180, 270}) {
        // The rectangle covers the same 10 by 20 dots above the baseline and goes through the same
        // matrix, so both boxes must agree to the dot. At 180 degrees the width is also tripled,
        // to 30.
        string start = op(SetPageOrigin, xy(PageOrigin, 1000, 1000)) +
                       op(SetPageRotation, s16(PageAngle, angle)) +
                       op(SetPageScale, reals(PageScale, angle == 180 ? 3 : 1, 1));
        EXPECT_EQ(ink_of(start + font("Blocks", 20) + move(0, 0) + print("A", 0), block_font()),
                  ink_of(start + rectangle(0, -20, 10, 0)))
            << angle;
    }
}

TEST(XLtext, follows_the_transforms_of_characters_and_of_the_page)
{
    string start = font("Arial", 400) + op(SetPageOrigin, xy(PageOrigin, 1000, 1000));
    string letter = move(0, 0) + print("H", 0);
    PDIibox plain = ink_of(start + letter);
    // Distances from the page origin at (1000, 1000), with the height counted upwards from the
    // baseline.
    int left = plain.x0 - 1000, right = plain.x1 - 1000, height = 1000 - plain.y0;
    EXPECT_NEAR(height, 290, 10);  // capitals of Arial have 0.72 of its size

    // A quarter turn takes a point x to the right and h above the origin to (1000 - h, 1000 - x).
    // With left 30, right 260 and height 290 the box would be 710, 740, 1000, 970.
    PDIibox turned{1000 - height, 1000 - right, 1000, 1000 - left};
    PDIibox wide{1000 + 2 * left, plain.y0, 1000 + 2 * right, 1000};
    string stretch = op(SetCharScale, reals(CharScale, 2, 1));
    expect_near(ink_of(start + op(SetCharAngle, s16(CharAngle, 90)) + letter), turned, 2);
    expect_near(ink_of(start + op(SetPageRotation, s16(PageAngle, 90)) + letter), turned, 2);
    expect_near(ink_of(start + stretch + letter), wide, 2);
    expect_near(ink_of(start + op(SetPageScale, reals(PageScale, 2, 1)) + letter), wide, 2);
    // Printing the blank derives the stretched font. PopGS has to invalidate it, or the H would
    // come out wide.
    EXPECT_EQ(
        ink_of(start + op(PushGS) + stretch + move(0, 0) + print(" ", 0) + op(PopGS) + letter),
        plain);
    expect_near(ink_of(start + move(0, 0) + op(TextPath, text(TextData, "H")) + op(PaintPath)),
                plain, 2);
}

TEST(XLtext, comes_out_whole_when_its_glyphs_fill_the_memory)
{
    // Ten letters at 360 angles ask for 3600 glyphs. The lines stand in 8 columns and 45 rows.
    string lines = font("Arial", 60);
    // Characters at another angle are other glyphs.
    for (int i = 0; i < 360; ++i)
        lines += op(SetCharAngle, s16(CharAngle, i)) + move(200 + i % 8 * 550, 200 + i / 8 * 40) +
                 print("ABCDEFGHIJ", 20);
    string whole = job(page(lines));
    interpreter_run easy = interpreter_run_job(whole);
    // The pool has 2 MiB here. Running short must show neither in the replies nor in the pixels.
    interpreter_run hard = interpreter_run_job(whole, {.pool_size = 2 << 20});
    EXPECT_EQ(hard.replies, "");
    EXPECT_TRUE(hard.pages.at(0).pixels == easy.pages.at(0).pixels);
}

TEST(XLtext, reports_name_the_font)
{
    string remove = op(RemoveFont, text(FontName, "Blocks          "));
    struct {
        string contents, expected;
    } cases[] = {
        {page(font("Unheard", 50)), "Warning:    Courier         substituted for Unheard"},
        {remove, "Warning:    UndefinedFontNotRemoved - Blocks"},
        {block_font() + block_font(), "FontNameAlreadyExists - Blocks"},
        // A name that is too long for the line is left out.
        {block_font(string(900, 'x')) + block_font(string(900, 'x')), "FontNameAlreadyExists - \n"},
        {op(BeginChar, array(FontName, XL_UINT16_ARRAY, 2, words({1, 0x1234}))),
         "FontUndefined - 0x1 0x1234 \n"},
        {block_font() + page(font("Blocks", 20) + op(PushGS) + remove + block_font("Other") +
                             op(PopGS) + move(0, 0) + print("A", 0)),
         "NoCurrentFont"},
    };
    // In the last case the font is removed while PushGS holds it saved. After PopGS the state
    // refers to a font that is gone, and "Other", downloaded since, must not be printed in its
    // place.
    for (const auto &[contents, expected] : cases)
        EXPECT_THAT(interpreter_run_job(job(contents)).replies, HasSubstr(expected));
}

}  // namespace
