// jobs_fixture.h: prints PCL 5 jobs in tests, and measures what they put on the paper.
//
// In the text of a job, "^" stands for ESC.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <initializer_list>
#include <ostream>
#include <string>
#include <string_view>

#include "interpreter/alone/fixture.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/languages/pcl5/soft_fonts.h"

namespace pcl5_testing {

// On Letter paper, in dots: the left edge of the logical page, and the baseline of the first line.
constexpr int page_left = 150, first_line = 375;

// The bytes of a job, or of a piece of one.
struct job {
    job(const char *text) : bytes(text) { std::ranges::replace(bytes, '^', '\033'); }
    job(const std::string &text) : job(text.c_str()) {}
    job(std::initializer_list<int> data) : bytes(data.begin(), data.end()) {}

    friend job operator+(job first, const job &second)
    {
        first.bytes += second.bytes;
        return first;
    }

    std::string bytes;
};

// A command that has the length of its data as value, and the data: ESC * b 2 W and two bytes, say.
inline job with_data(const char *start, const job &data, char letter = 'W')
{
    return job(start + std::to_string(data.bytes.size()) + letter) + data;
}

inline job repeated(int count, const job &piece)
{
    job all = "";
    while (count-- > 0)
        all.bytes += piece.bytes;
    return all;
}

// Defines the macro.
inline job macro(int id, const job &body)
{
    return job("^&f" + std::to_string(id) + "y0X") + body + "^&f1X";
}

// The alphanumeric ID command.
inline job named(HPstringOperation operation, const job &name)
{
    return with_data("^&n", job{operation} + name);
}

constexpr int in_pixels = 1, in_runs = 2;  // classes of downloaded characters

// The layouts are those of font_download.cpp and character_download.cpp.
struct bitmap_font {
    int id = 1;
    double pitch = 10, points = 12;
    int weight = 0, typeface = 200, resolution = 600, orientation = 0;
    bool proportional = false;
    int symbolSet = 277;  // 8U

    job download() const { return job("^*c" + std::to_string(id) + "D") + header() + bar(); }

    // Makes the font, under the ID that was set last.
    job header() const
    {
        int width = resolution * 1024 / pitch, height = resolution * 1024 * points / 72;
        constexpr int size = 68, with_resolution = 20, eight_bits = 1;
        job header = "";
        header.bytes.resize(size);
        auto put = [&](int offset, std::initializer_list<int> fields) {
            std::ranges::copy(fields, header.bytes.begin() + offset);
        };
        put(0, {0, size, with_resolution, eight_bits});
        put(12, {orientation, proportional, symbolSet >> 8, symbolSet});
        put(16, {width >> 16, width >> 8, height >> 16, height >> 8});
        put(24, {weight, typeface, typeface >> 8});
        put(40, {width, height});
        put(64, {resolution >> 8, resolution, resolution >> 8, resolution});
        return with_data("^)s", header);
    }

    // An "A" that is as long as the font's ID, so that the page shows which font was chosen.
    job bar() const { return character(in_runs, id, 1, {0, 0, id}); }

    // An "A" that advances by 50 dots.
    job character(int character_class, int width, int height, const job &rows) const
    {
        constexpr int format = 4, continuation = 0, size = 14, reserved = 0;
        job start{format, continuation, size, character_class, orientation, reserved};
        job metrics{0, 0, 0, 0, 0, width, 0, height, 0, 4 * 50};  // offset, size, advance
        return job("^*c65E") + with_data("^(s", start + metrics + rows);
    }
};

// Makes the symbol set 100Q, which has the codes from "A" to `last`. The characters are two bytes
// of Unicode each. The layout is that of symbol_set_download.cpp.
constexpr int set_100q = 3217;
inline job download_100q(char last, const job &characters)
{
    constexpr int size = 18;
    const job header{0, size, set_100q >> 8, set_100q, SSFORMUNI, FONT_8BIT, 0, 'A', 0, last};
    const job needs_unicode{0, 0, 0, 0, 0, 0, 0, 1};
    return job("^*c" + std::to_string(set_100q) + "R") +
           with_data("^(f", header + needs_unicode + characters);
}

// A whole job on Letter paper. `pjl` is further lines for its start.
inline job framed(const job &body, const std::string &pjl = "")
{
    return job("^%-12345X@PJL SET PAPER=LETTER\n" + pjl + "@PJL ENTER LANGUAGE=PCL\n") + body +
           "^%-12345X";
}

// Prints the job, in which nothing may fail.
inline interpreter_run print(const job &body, const std::string &pjl = "",
                             const interpreter_settings &settings = {})
{
    interpreter_run run = interpreter_run_job(framed(body, pjl).bytes, settings);
    EXPECT_EQ(run.exit_code, 0) << run.console;
    EXPECT_EQ(run.messages, "");
    EXPECT_FALSE(run.has_leaked()) << run.console;
    return run;
}

// The smallest box around all marks of a page, in dots of 1/600 inch from the corner of the paper.
struct ink {
    int x, y, width, height;
    long dots;  // that are black

    bool operator==(const ink &) const = default;
    friend std::ostream &operator<<(std::ostream &out, const ink &box)
    {
        return out << box.width << "x" << box.height << " at " << box.x << "," << box.y << " with "
                   << box.dots << " dots";
    }
};

inline ink ink_of(const interpreter_page &page)
{
    const int row_bytes = page.description.pixelsPerLine / 8;
    const std::string white(row_bytes, 0);
    int left = 1 << 30, top = -1, right = 0, bottom = 0;
    long dots = 0;
    for (int y = 0; y < page.description.lines; ++y) {
        std::string_view row(reinterpret_cast<const char *>(&page.pixels[y * row_bytes]),
                             row_bytes);
        if (row == white)
            continue;
        top = top < 0 ? y : top;
        bottom = y + 1;
        for (int x = 0; std::uint8_t byte : row) {
            if (byte) {
                left = std::min(left, x + std::countl_zero(byte));
                right = std::max(right, x + 8 - std::countr_zero(byte));
                dots += std::popcount(byte);
            }
            x += 8;
        }
    }
    if (dots == 0)
        return {};
    return {left + page.description.leftMargin, top + page.description.topMargin, right - left,
            bottom - top, dots};
}

// The marks of a job that prints one page.
inline ink ink_of(const job &body, const std::string &pjl = "")
{
    interpreter_run run = print(body, pjl);
    EXPECT_EQ(run.pages.size(), 1u);
    return run.pages.empty() ? ink{} : ink_of(run.pages.back());
}

// A job, and a plainer one that must give the same pages, not all of them blank.
struct twins {
    const char *name;
    job tested, plain;
};

inline void expect_same_pages(const interpreter_run &tested, const interpreter_run &plain)
{
    ASSERT_EQ(tested.pages.size(), plain.pages.size());
    ASSERT_TRUE(std::ranges::any_of(plain.pages, [](auto &page) { return ink_of(page).dots > 0; }));
    for (std::size_t i = 0; i < plain.pages.size(); ++i)
        EXPECT_TRUE(tested.pages[i].pixels == plain.pages[i].pixels)
            << "page " << i << ": " << ink_of(tested.pages[i]) << ", not "
            << ink_of(plain.pages[i]);
}

inline void expect_same_pages(std::initializer_list<twins> cases)
{
    for (const twins &each : cases) {
        SCOPED_TRACE(each.name);
        expect_same_pages(print(each.tested), print(each.plain));
    }
}

}  // namespace pcl5_testing
