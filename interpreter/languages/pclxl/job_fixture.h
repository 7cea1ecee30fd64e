// job_fixture.h: writes PCL XL for tests, and looks at the pages.
//
//     using namespace xl;
//     interpreter_run run = interpreter_run_job(job(page(op(Rectangle, box(0, 0, 600, 600)))));
//     EXPECT_EQ(ink_box(run.pages[0]), ...);
//
// A session counts in dots, has its data source open, and reports on the back channel.
#pragma once

#include <gtest/gtest.h>

#include <bit>
#include <ostream>
#include <string>
#include <vector>

#include "interpreter/alone/fixture.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/operators.h"

inline void PrintTo(const PDIibox &box, std::ostream *out)
{
    *out << box.x0 << "," << box.y0 << " to " << box.x1 << "," << box.y1;
}

namespace xl {

using enum XLattr;
using enum XLop;
using std::string;

inline const string uel = "\x1b%-12345X";
inline const string header = ") HP-PCL XL;3;0;\n";

inline string bytes(std::initializer_list<int> values)
{
    return {values.begin(), values.end()};
}

inline string words(const std::vector<int> &values)
{
    string result;
    for (int value : values)
        result += bytes({value, value >> 8});
    return result;
}

inline string long_word(std::uint32_t value)
{
    return words({int(value & 0xffff), int(value >> 16)});
}

inline string real_bits(float value)
{
    return long_word(std::bit_cast<std::uint32_t>(value));
}

// The bytes of an attribute (attributes.h).
inline string attribute(XLattr id, XLdataType type, const string &value)
{
    return bytes({type}) + value + bytes({XL_SHORT_ID, static_cast<int>(id)});
}

inline string array(XLattr id, XLdataType type, std::size_t count, const string &elements)
{
    return attribute(id, type, bytes({XL_UINT16}) + words({int(count)}) + elements);
}

// Attributes by their types. Pairs are signed in xy(), unsigned in size(), and reals in reals().
// clang-format off
inline string u8(XLattr id, int value) { return attribute(id, XL_UBYTE, bytes({value})); }
inline string u16(XLattr id, int value) { return attribute(id, XL_UINT16, words({value})); }
inline string s16(XLattr id, int value) { return attribute(id, XL_SINT16, words({value})); }
inline string u32(XLattr id, std::uint32_t value) { return attribute(id, XL_UINT32, long_word(value)); }
inline string real(XLattr id, float value) { return attribute(id, XL_REAL32, real_bits(value)); }
inline string xy(XLattr id, int x, int y) { return attribute(id, XL_SINT16_XY, words({x, y})); }
inline string size(XLattr id, int x, int y) { return attribute(id, XL_UINT16_XY, words({x, y})); }
inline string reals(XLattr id, float x, float y) { return attribute(id, XL_REAL32_XY, real_bits(x) + real_bits(y)); }
inline string text(XLattr id, const string &value) { return array(id, XL_UBYTE_ARRAY, value.size(), value); }
inline string list(XLattr id, const std::vector<int> &values) { return array(id, XL_SINT16_ARRAY, values.size(), words(values)); }
inline string box(int x0, int y0, int x1, int y1) { return attribute(BoundingBox, XL_SINT16_BOX, words({x0, y0, x1, y1})); }

// An operator behind its attributes, and the data that may follow it, with its length.
inline string op(XLop tag, const string &attributes = "") { return attributes + static_cast<char>(tag); }
inline string embedded(const string &contents) { return bytes({XL_LONG_LENGTH}) + long_word(contents.size()) + contents; }

inline string move(int x, int y) { return op(SetCursor, xy(Point, x, y)); }
inline string line(int x, int y) { return op(LinePath, xy(EndPoint, x, y)); }
inline string rectangle(int x0, int y0, int x1, int y1) { return op(Rectangle, box(x0, y0, x1, y1)); }
inline string pcl(const string &commands) { return op(PassThrough) + embedded(commands); }
inline string run_stream(const string &name) { return op(ExecStream, text(StreamName, name)); }
// clang-format on

inline const string no_pen = op(SetPenSource, u8(NullPen, 0));
inline const string no_brush = op(SetBrushSource, u8(NullBrush, 0));
inline const string gray_space = op(SetColorSpace, u8(ColorSpace, eGray));

inline string gray_brush(int level)
{
    return gray_space + op(SetBrushSource, u8(GrayLevel, level));
}

inline string font(string name, float dots, int symbol_set = SYMSET_ROMAN8)
{
    name.resize(16, ' ');
    return op(SetFont, text(FontName, name) + real(CharSize, dots) + u16(SymbolSet, symbol_set));
}

// Each character moves the cursor by `step` dots to the right.
inline string print(const string &characters, int step)
{
    return op(Text, text(TextData, characters) +
                        list(XSpacingData, std::vector(characters.size(), step)));
}

// Defines a stream, which run_stream() runs.
inline string stream(const string &name, const string &contents, const string &first_line = header)
{
    string whole = first_line + contents;
    return op(BeginStream, text(StreamName, name)) +
           op(ReadStream, u32(StreamDataLength, whole.size())) + embedded(whole) + op(EndStream);
}

constexpr int a4_width = 4960, a4_height = 7014;  // dots

// A4 unless the attributes say otherwise.
inline string page(const string &contents, const string &attributes = u8(MediaSize, eA4Paper))
{
    return op(BeginPage, attributes) + contents + op(EndPage);
}

inline string session(const string &contents, int error_report = eBackChannel)
{
    return op(BeginSession, u8(Measure, eInch) + size(UnitsPerMeasure, 600, 600) +
                                u8(ErrorReport, error_report)) +
           op(OpenDataSource,
              u8(SourceType, eDefaultDataSource) + u8(DataOrg, eBinaryLowByteFirst)) +
           contents + op(EndSession);
}

// Puts PCL XL between universal exits, behind lines of PJL.
inline string wrapped(const string &contents, const string &pjl = "")
{
    return uel + pjl + "@PJL ENTER LANGUAGE=PCLXL\n" + contents + uel;
}

// A job of one session.
inline string job(const string &contents, int error_report = eBackChannel)
{
    return wrapped(header + session(contents, error_report));
}

// Prints a job of one session, in which nothing may fail.
inline std::vector<interpreter_page> pages_of(const string &contents)
{
    interpreter_run run = interpreter_run_job(job(contents));
    EXPECT_EQ(run.replies, "");
    EXPECT_FALSE(run.has_leaked()) << run.console;
    return run.pages;
}

// Whether there is ink on a page of one bit, in dots from the corner of the paper.
inline bool has_ink(const interpreter_page &page, int x, int y)
{
    const PageOutputDescription &description = page.description;
    x -= description.leftMargin;
    y -= description.topMargin;
    return page.pixels.at(y * (description.pixelsPerLine / 8) + x / 8) >> (7 - x % 8) & 1;
}

// The share of the area that has ink, from 0 to 1. Right and bottom are exclusive, here and below.
inline double coverage(const interpreter_page &page, PDIibox area)
{
    double inked = 0;
    for (int y = area.y0; y < area.y1; ++y)
        for (int x = area.x0; x < area.x1; ++x)
            if (has_ink(page, x, y))
                ++inked;
    return inked / (area.x1 - area.x0) / (area.y1 - area.y0);
}

// The box around all ink. All zero for a blank page.
inline PDIibox ink_box(const interpreter_page &page)
{
    const PageOutputDescription &description = page.description;
    int row_bytes = description.pixelsPerLine / 8;
    PDIibox box{};
    const std::uint8_t *first = page.pixels.data(), *end = first + page.pixels.size();
    for (const std::uint8_t *byte = first; byte != end; ++byte) {
        if (*byte == 0)
            continue;
        int x = (byte - first) % row_bytes * 8 + description.leftMargin;
        int y = (byte - first) / row_bytes + description.topMargin;
        int left = x + std::countl_zero(*byte), right = x + 8 - std::countr_zero(*byte);
        if (box == PDIibox{})
            box = {left, y, left, y};
        box.extend({left, y});
        box.extend({right, y + 1});
    }
    return box;
}

}  // namespace xl
