/*
 * Checks the band renderer in two ways. Parameterized tests run the same random drawings through
 * the renderer and through a pixel model, at each supported depth, and compare all pixels after
 * every step. The other tests fix single results by hand: refused surfaces, the mask bitmap,
 * checksums, lending of the plane, exact pattern grids and failures. Their expected words show the
 * pixel order, with the leftmost pixel in the highest bits.
 */
#include "interpreter/render/bands/renderer.h"

#include "interpreter/render/testing/random_program.h"
#include "interpreter/render/testing/render_fixture.h"

namespace {

// The band and the model take each step together, so that no later drawing hides a fault.
class RendererAndModel : public render_test, public testing::WithParamInterface<DLcolorFormat> {
protected:
    // Both programs get the same seed and box, so they produce the same steps as long as each is
    // advanced equally often. A step must therefore draw its random choices only from the program
    // it is given. The ASSERT macros leave just this function, which is why the calling loops also
    // test HasFailure().
    template <class Step>
    void compare(const DLbox &box, unsigned seed, int steps, Step step)
    {
        test_surface surface(GetParam(), box);
        RefPtr<DLcontext> renderer = DLRenderCreateContext(space, surface, false);
        pixel_model model(GetParam(), box);
        random_program fast(*renderer, box, seed), slow(model, box, seed);
        for (int i = 0; i < steps; ++i) {
            ASSERT_EQ(step(*renderer, fast, i), DL_SUCCESS);
            ASSERT_EQ(step(model, slow, i), DL_SUCCESS);
            ASSERT_TRUE(same_pixels(surface.pixels(), model.pixels))
                << "seed " << seed << ", step " << i << ", rop " << +model.rop << ", transparency "
                << +model.transparency;
        }
    }
};

TEST_P(RendererAndModel, agree_on_random_programs)
{
    // Neither width fills whole words at 1 bit: 150 pixels are four words and 22 bits. The second
    // box begins at negative coordinates, and odd and even seeds take turns between the two.
    const DLbox boxes[] = {DLbox::ofSize(0, 64, 150, 32), DLbox::ofSize(-13, -7, 75, 20)};
    for (int seed = 0; seed < rounds(12) && !HasFailure(); ++seed)
        compare(boxes[seed % 2], seed, 200,
                [](DLcontext &, random_program &program, int) { return program.run(1); });
}

TEST_P(RendererAndModel, agree_on_every_operation_in_every_transparency)
{
    // One run covers all pairs. The remainder of the step number is the operation and the quotient
    // the transparency, so step 300 tests operation 44 with transparency 1.
    constexpr int operations = 256, transparencies = TransparentMask + 1;
    for (int seed = 0; seed < rounds(1) && !HasFailure(); ++seed)
        compare(DLbox::ofSize(0, 0, 70, 12), seed, operations * transparencies,
                [](DLcontext &context, random_program &program, int step) {
                    // The random step comes first because it may change the operation or the
                    // transparency itself. Set after it, the pair under test is sure to hold for
                    // the drawing.
                    program.run(1);
                    context.SetRop(step % operations);
                    context.SetTransparency(static_cast<DLtransparency>(step / operations));
                    return program.draw();
                });
}

// A screen's rows are repeated in advance until they have some 1024 pixels: see screen.cpp.
TEST_P(RendererAndModel, agree_on_rows_longer_than_a_screen_is_widened)
{
    // At 2600 pixels a row is more than twice as long as a widened screen row, so the screen has
    // to start over within it.
    for (int seed = 0; seed < rounds(1) && !HasFailure(); ++seed)
        compare(DLbox::ofSize(0, 5, 2600, 4), seed, 200,
                [](DLcontext &, random_program &program, int) { return program.run(1); });
}

INSTANTIATE_TEST_SUITE_P(, RendererAndModel,
                         testing::Values(colorFormatK1, colorFormatK2, colorFormatK8),
                         [](const auto &info) { return DLcolorFormatName(info.param); });

// For tests that work out the expected pixels by hand, with one fixed depth each.
class Renderer : public render_test {
protected:
    RefPtr<DLcontext> renderer_for(const DLsurface &surface)
    {
        RefPtr<DLcontext> renderer = DLRenderCreateContext(space, surface, false);
        // A new context has a white fill, which would leave a blank plane as it is. 255 is full
        // black, so drawings show up as set bits.
        renderer->SetFillColor({255});
        return renderer;
    }
};

TEST_F(Renderer, needs_a_plain_black_plane_of_a_known_depth)
{
    // Four bits a pixel is the one depth here that the renderer doesn't know.
    test_surface four_bits(colorFormat(1, 4), {0, 0, 7, 7});
    EXPECT_FALSE(DLRenderCreateContext(space, four_bits, false));
    DLsurface without_data = DLBandSurface(colorFormatK1, 8, 0, 8);
    EXPECT_FALSE(DLRenderCreateContext(space, without_data, false));

    CMPRCompressor any{};
    test_surface compressed(colorFormatK1, {0, 0, 7, 7});
    // Any address will do, as the context is refused for having a compressor at all and never
    // calls it.
    compressed.surfaceData[0].compressor = &any;
    EXPECT_FALSE(DLRenderCreateContext(space, compressed, false));
}

TEST_F(Renderer, as_a_mask_clears_its_bitmap_and_sets_what_is_drawn_in_any_colour)
{
    // The words start out nonzero to show the clearing. A row of 40 pixels takes two words, of
    // which the second uses just its first 8 bits.
    std::uint32_t bits[] = {1, 2, 3, 4};  // two rows
    RefPtr<DLcontext> mask = DLMaskContextCreate(space, 70, 9, 40, 2, bits);
    mask->SetFillColor({0});
    // Column 74 is four pixels into a bitmap that starts at 70, hence 0x0fffffff. The right edge
    // is cut off at column 109, which leaves 0xff000000.
    mask->DrawRectangle(74, 10, 500, 500);  // in the second row from its fifth pixel on
    EXPECT_THAT(bits, testing::ElementsAre(0, 0, 0x0fffffff, 0xff000000));
}

TEST_F(Renderer, sums_the_pixels_within_its_width)
{
    test_surface surface(colorFormatK1, DLbox::ofSize(0, 7, 40, 1));
    surface.width = 40;  // which was rounded up to whole words
    RefPtr<DLcontext> renderer = renderer_for(surface);
    EXPECT_EQ(renderer->Checksum(nullptr), 0u);
    // Erasing with a solid fill also sets the padding bits behind pixel 40, so this shows that the
    // checksum leaves them out.
    renderer->Erase();
    // Each word is combined with its row, 7, and its offset in bytes, 0 or 4.
    EXPECT_EQ(renderer->Checksum(nullptr), (0xffffffff ^ 7 ^ 0) + (0xff000000 ^ 7 ^ 4));
    EXPECT_EQ(renderer->Checksum(&surface), renderer->Checksum(nullptr));
}

TEST_F(Renderer, hands_its_plane_only_to_a_surface_of_its_size)
{
    // Sixteen pixels of 2 bits make one word a row. The line sets the first pixel of the second
    // row, hence 0xc0000000.
    test_surface band(colorFormatK2, {0, 0, 15, 1}), copy(colorFormatK2, band.box);
    test_surface taller(colorFormatK2, {0, 0, 15, 2});
    RefPtr<DLcontext> renderer = renderer_for(band);
    renderer->DrawXLine(1, 0, 0);
    EXPECT_EQ(renderer->DLRender(&taller), DL_INVALIDPLANE);
    EXPECT_EQ(renderer->DLRender(&copy), DL_SUCCESS);
    EXPECT_THAT(copy.words, testing::ElementsAre(0, 0xc0000000));
    // Without data of its own, the record is given the address of the band's plane instead of a
    // copy.
    copy.surfaceData[0].data = nullptr;
    EXPECT_EQ(renderer->DLRender(&copy), DL_SUCCESS);
    EXPECT_EQ(copy.surfaceData[0].data, band.words.data());
}

TEST_F(Renderer, takes_each_copy_of_an_exact_grid_from_the_variant_of_its_size)
{
    std::uint8_t cells[4][9];
    DLsurfaceData variants[4];
    RefPtr<DLpatternDesc> pattern = DLPatternCreate(space);
    DLPatternAllocate(pattern.get(), 2, 2, DLPATTERN_COLOR);
    constexpr std::int32_t one_pixel = 1 << 16;
    // The grid is in 16.16 fixed point, and a step of 163840 is 2.5 pixels. Columns 1, 3.5, 6 and
    // 8.5 are rounded down, so the copies are 2 and 3 pixels wide by turns.
    pattern->grid = {.originX = one_pixel,
                     .originY = 0,
                     .stepX = one_pixel * 5 / 2,
                     .stepY = -one_pixel * 5 / 2,
                     .tilingMode = DLTILING_EXACT};
    for (int i = 0; i < 4; ++i) {
        std::ranges::fill(cells[i], i + 1);  // 1 for 2 by 2 pixels, to 4 for 3 by 3
        // The lowest bit of the index adds a column and the next one adds a row. All variants have
        // rows of 3 bytes, so nine bytes are enough for the largest.
        variants[i] = DLSurfaceDataMake(planeK, 2 + i % 2, 2 + i / 2, 3, cells[i]);
        pattern->tileVariants[i] = &variants[i];
    }
    // Row 1 is the last row of a copy two rows high and row 2 the first of one three rows high, so
    // all four variants appear. Column 0 lies before the first copy and stays 0.
    test_surface surface(colorFormatK8, {0, 1, 7, 2});
    RefPtr<DLcontext> renderer = renderer_for(surface);
    renderer->SetFillPattern(pattern);
    renderer->Erase();
    // The copies begin in the columns 1, 3, 6 and 8, and in the rows 0, 2 and 5.
    EXPECT_THAT(surface.pixels().levels,
                testing::ElementsAre(0, 1, 1, 2, 2, 2, 1, 1, 0, 3, 3, 4, 4, 4, 3, 3));
}

TEST_F(Renderer, reports_a_glyph_or_a_patch_that_it_cannot_read)
{
    test_surface surface(colorFormatK1, {0, 0, 31, 7});
    RefPtr<DLcontext> renderer = renderer_for(surface);
    RefPtr<DLchar> glyph = DLCharCreate(space, 8, 8);
    // A result of 0 from the callback means that the bits could not be made; the decompressor
    // below fails in the same way.
    glyph->produceBits = [](const DLchar *, void *, std::uint32_t) { return 0; };
    EXPECT_EQ(renderer->DrawCharacter(glyph, 0, 0), DL_DECOMPRESSFAIL);

    CMPRCompressor broken{};
    broken.decompress = [](auto...) { return 0; };
    RefPtr<DLpatchSource> patch = DLPatchCreate(space);
    patch->surface = surface;
    patch->surface.surfaceData[0].compressor = &broken;
    EXPECT_EQ(renderer->DrawPatch(patch), DL_DECOMPRESSFAIL);

    // With memory short, the same two drawings report that instead, although their callbacks would
    // still fail.
    bitfieldFailRequests(0, 2);
    EXPECT_EQ(renderer->DrawCharacter(glyph, 0, 0), DL_ALLOCFAIL);
    EXPECT_EQ(renderer->DrawPatch(patch), DL_ALLOCFAIL);
    // None of the four failed drawings may have left a pixel behind.
    EXPECT_THAT(surface.words, testing::Each(0));
}

}  // namespace
