// testing_jobs.h: prints PCL 5 jobs in tests, and measures what they put on the paper.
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
