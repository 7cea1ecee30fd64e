// The operations of the font files that the built-in fonts don't use, and damaged files.
#include "interpreter/languages/hpgl/labels/stick_fonts.h"

#include <gtest/gtest.h>

#include <vector>

#include "interpreter/alone/fixture.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/runtime/files/fs_rom.h"

namespace {

using bytes = std::vector<std::uint8_t>;

// The programs are those of the codes from 0. PORIGIN drops by 5.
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
        static ROMfile files[1];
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
        PDIpoint center;  // in design units
    } cases[] = {
        {{0, 0, 129, 20, 0, 64}, {10, 5}},
        {{0, 0, 129, 20, 0, 192}, {10, -5}},
        {{0, 0, 129, 0, 20, 0}, {0, 10}},
        {{4, 0, 130, 0, 6}, {4, 6}},
        {{8, 9, 125, 2, 0, 0, 1}, {4, 2}},
        {{126, 0, 1}, {10, 0}},
        {{126, 6, 6}, {0, 0}},  // itself
    };
    std::vector<bytes> programs;
    for (auto &each : cases)
        programs.push_back(each.program);
    with_font("pstkfnt.fnt", proportional_font(programs), [&] {
        for (int code = 0; auto &each : cases) {
            PDIpoint center = GLstickCenter({true, SYMSET_ROMAN8, code++});
            EXPECT_NEAR(center.x * 36, each.center.x, 0.01) << code;
            EXPECT_NEAR(center.y * 36, each.center.y, 0.01) << code;
        }
    });
}

TEST(StickFonts, refuse_another_version)
{
    for (std::uint8_t version : {3, 4})
        with_font("stkfont.fnt", {version, 0, 0, 0}, [&] {
            EXPECT_EQ(GLstickFontIsOpen(false), version == 4);
            EXPECT_FALSE(GLstickFontIsOpen(true));
            EXPECT_EQ(GLstickCenter({false, SYMSET_ROMAN8, 'A'}), PDIpoint{});
        });
}
