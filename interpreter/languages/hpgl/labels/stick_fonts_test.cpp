// The operations of the font files that the built-in fonts don't use, and damaged files.
#include "interpreter/languages/hpgl/labels/stick_fonts.h"

#include <gtest/gtest.h>

#include <vector>

#include "interpreter/alone/fixture.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/runtime/files/fs_rom.h"

namespace {

using bytes = std::vector<std::uint8_t>;

constexpr int design_units = 36;  // in a cell

// Operations of the programs. Other bytes are pairs, of which the first one is a move.
constexpr std::uint8_t porigin = 125, compound = 126, arc = 129, circle = 130;

// A font with the programs of the codes from 0 on: the layout is in stick_fonts.cpp. The tables
// before the programs' offsets are full of fives, so PORIGIN drops by 5.
bytes proportional_font(const std::vector<bytes> &programs)
{
    bytes file(768, 5), body;
    for (std::size_t code = 0; code <= 256; ++code) {
        file.insert(file.end(), {std::uint8_t(body.size()), 0});
        if (code < programs.size())
            body.insert(body.end(), programs[code].begin(), programs[code].end());
    }
    file.insert(file.end(), body.begin(), body.end());
    return file;
}

void with_font(const char *name, const bytes &file, std::function<void()> test)
{
    auto open_and_test = [&] {
        static ROMfile files[1];  // read until the interpreter has shut down
        files[0] = {name, file.data(), std::uint32_t(file.size())};
        ROMsetFiles(files);
        GLopenStickFonts();
        test();
        GLcloseStickFonts();
    };
    interpreter_run_jobs({}, {.on_start = open_and_test});
}

}  // namespace

TEST(StickFonts, run_arcs_circles_and_compounds)
{
    const struct {
        bytes program;
        PDIpoint center;  // of the box around the glyph, in design units
    } cases[] = {
        {{0, 0, arc, 20, 0, 64}, {10, 5}},  // a semicircle: 64/256 turn from chord to arc
        {{0, 0, arc, 20, 0, 192}, {10, -5}},
        {{0, 0, arc, 0, 20, 0}, {0, 10}},  // straight
        {{4, 0, circle, 0, 6}, {4, 6}},
        {{8, 9, porigin, 2, 0, 0, 1}, {4, 2}},  // by (8, 9), (0, -5), (2, -5) and (2, -4)
        {{compound, 0, 1}, {10, 0}},            // both semicircles
        {{compound, 6, 6}, {0, 0}},             // itself, which draws nothing
    };
    std::vector<bytes> programs;
    for (auto &each : cases)
        programs.push_back(each.program);
    with_font("pstkfnt.fnt", proportional_font(programs), [&] {
        for (int code = 0; auto &each : cases) {
            PDIpoint center =
                GLstickCenter({.proportional = true, .symbolSet = SYMSET_ROMAN8, .code = code});
            EXPECT_NEAR(center.x * design_units, each.center.x, 0.01) << code;
            EXPECT_NEAR(center.y * design_units, each.center.y, 0.01) << code;
            ++code;
        }
    });
}

TEST(StickFonts, refuse_another_version)
{
    for (std::uint8_t version : {3, 4})
        with_font("stkfont.fnt", {version, 0, 0, 0}, [&] {
            EXPECT_EQ(GLstickFontIsOpen(false), version == 4);
            EXPECT_FALSE(GLstickFontIsOpen(true));
            // The file ends behind its version, so that it has no characters.
            EXPECT_EQ(
                GLstickCenter({.proportional = false, .symbolSet = SYMSET_ROMAN8, .code = 'A'}),
                PDIpoint{});
        });
}
