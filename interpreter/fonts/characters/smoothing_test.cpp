/*
 * Checks the blocks that single windows give at both factors, and the placing of blocks in a row
 * of several words.
 */
#include "interpreter/fonts/characters/smoothing.h"

#include <gtest/gtest.h>

namespace {

TEST(Smoothing, cuts_steps_and_keeps_edges_corners_and_dots)
{
    struct {
        const char *name;
        std::array<std::uint8_t, 5> window;
        std::uint16_t doubled, quadrupled;  // the blocks: a cut corner lacks one or three pixels
    } cases[] = {
        {"white", {}, 0, 0},
        {"dot", {0, 0, 0b00100, 0, 0}, 0xf, 0xffff},
        {"edge", {0, 0, 0b11111, 0b11111, 0b11111}, 0xf, 0xffff},
        {"corner", {0, 0, 0b00111, 0b00111, 0b00111}, 0xf, 0xffff},
        {"black step", {0b00001, 0b00011, 0b00111, 0b01111, 0b11111}, 0x7, 0x37ff},
        {"its mirror image", {0b10000, 0b11000, 0b11100, 0b11110, 0b11111}, 0xb, 0xceff},
        {"white step", {0, 0b00001, 0b00011, 0b00111, 0b01111}, 0x1, 0x0013},
    };
    // In the black step, the pixels to the left and above are white, those to the right and below
    // black. The one above right is black too, so the edge doesn't run straight and the top left
    // corner goes: 0xf ^ 0x8 = 0x7.
    for (const auto &entry : cases) {
        EXPECT_EQ(BMsmoothWindow(entry.window, 2), entry.doubled) << entry.name;
        EXPECT_EQ(BMsmoothWindow(entry.window, 4), entry.quadrupled) << entry.name;
    }
}

TEST(Smoothing, writes_rows_across_words)
{
    const std::uint32_t line[] = {0x8001c000, 0x80000000};  // pixels 0, 15 to 17, and 32
    std::uint32_t top[3] = {}, bottom[3] = {};
    const std::uint32_t *rows[5] = {nullptr, nullptr, line};
    std::uint32_t *to[] = {top, bottom};
    // 33 pixels double to 66, hence three words. Null rows are white, so no corner counts as a
    // step.
    BMsmoothRow(rows, to, 33);
    EXPECT_EQ(std::vector(top, top + 3), (std::vector{0xc0000003, 0xf0000000, 0xc0000000}));
    EXPECT_TRUE(std::equal(top, top + 3, bottom));
}

}  // namespace
