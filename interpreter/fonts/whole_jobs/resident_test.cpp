// The resident fonts, from the job to the page.
#include <gtest/gtest.h>

#include <algorithm>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/whole_jobs/pages_fixture.h"

namespace {

using namespace font_jobs;

// Each font prints into a cell of its own.
constexpr int columns = 5, cell_width = 900, cell_height = 200, margin = 200;

// Cells are counted along a row of five first, then downwards. Index 7 is column 2 of row 1, so
// its corner is at x = 200 + 2 * 900 = 2000 and y = 200 + 1 * 200 = 400.
PDIibox cell(int index)
{
    int x = margin + index % columns * cell_width, y = margin + index / columns * cell_height;
    return {x, y, x + cell_width, y + cell_height};
}

TEST(ResidentFonts, each_prints_under_its_name_in_pcl_xl)
{
    string contents;
    for (int i = 0; const FRSresidentFont &font : FRSresidentFonts) {
        PDIibox box = cell(i++);
        // A font whose symbolSet is 0 is selected with roman8. The text stands 50 dots above the
        // bottom of its cell, so that 100-dot letters don't reach into the next row.
        contents += xl::font(font.xlName, 100, font.symbolSet ? font.symbolSet : roman8) +
                    xl::move(box.x0 + 50, box.y1 - 50) + xl::print("Aa1", 150);
    }
    interpreter_run run = interpreter_run_job(xl::job(xl::page(contents)));
    EXPECT_EQ(run.replies, "");
    EXPECT_FALSE(run.has_leaked()) << run.console;
    // The fonts come in the same order as above, so the counter leads each one back to its cell.
    // Of 900 * 200 dots, 0.003 is 540: enough to tell letters from a blank cell, whatever the
    // typeface.
    for (int i = 0; const FRSresidentFont &font : FRSresidentFonts)
        EXPECT_GT(xl::coverage(run.pages.at(0), cell(i++)), 0.003) << font.xlName;
}

TEST(ResidentFonts, both_languages_draw_the_same_glyph)
{
    const struct {
        const char *name, *selection;  // the latter by style, weight and typeface
    } cases[] = {
        {"Arial", "0s0b16602T"},
        {"TimesNewRmn BdIt", "1s3b16901T"},
        {"Palatino      It", "1s0b24591T"},
    };
    for (auto [name, selection] : cases) {
        // The sizes agree: 36 points are 36 * 600 / 72 = 300 dots, which is em_dots.
        interpreter_run pcl5 = interpreter_run_job(
            pcl::job(string("\033(8U\033(s1p36v") + selection + "\033*p500x500Y\xc5"));
        interpreter_run pclxl = interpreter_run_job(xl::job(xl::page(
            xl::font(name, em_dots) + xl::move(origin.x, origin.y) + xl::print("\xc5", 0))));
        PDIibox box = xl::ink_box(pcl5.pages.at(0));
        // Without a minimum height, two pages that both lack the glyph could pass as equal.
        EXPECT_GT(box.y1 - box.y0, 150) << name;

        // In PCL 5 the glyph stands on the row of the cursor, in PCL XL on the edge above it.
        EXPECT_EQ((PDIibox{box.x0, box.y0 - 1, box.x1, box.y1 - 1}), xl::ink_box(pclxl.pages.at(0)))
            << name;
    }
}

TEST(ResidentFonts, caches_give_way_when_the_pool_is_small)
{
    const string letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    string pcl5, pclxl;
    for (int page = 0; page < 8; ++page) {
        string lines;
        for (int line = 0; line < 5; ++line) {
            // The index runs from 0 to 39, so no entry is used twice, and the size changes from
            // line to line as well. That leaves the caches little to reuse.
            const FRSresidentFont &font = FRSresidentFonts[5 * page + line];
            const int points = 30 + page + line;
            // The carriage return and 600 decipoints downwards, which are 500 dots, give the same
            // line spacing as the PCL XL job.
            pcl5 += "\033(s1p" + std::to_string(points) + "v" + std::to_string(font.typeface) +
                    "T\r\033&a+600V" + letters;
            lines += xl::font(font.xlName, points * 600 / 72) + xl::move(200, 600 + 500 * line) +
                     xl::print(letters, 170);
        }
        pcl5 += "\f";
        pclxl += xl::page(lines);
    }
    for (const string &job : {pcl::job(pcl5), xl::job(pclxl)}) {
        interpreter_run roomy = interpreter_run_job(job);
        // The pool has 2500 * 1024 bytes here. Only the speed may suffer from that, not the pixels
        // or the replies.
        interpreter_run tight = interpreter_run_job(job, {.pool_size = 2500 << 10});
        EXPECT_EQ(tight.replies + tight.messages, "");
        EXPECT_FALSE(tight.has_leaked()) << tight.console;
        // Two empty lists of pages would count as equal below.
        EXPECT_FALSE(roomy.pages.empty());
        EXPECT_TRUE(std::ranges::equal(tight.pages, roomy.pages, {}, &interpreter_page::pixels,
                                       &interpreter_page::pixels));
    }
}

}  // namespace
