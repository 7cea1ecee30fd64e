// random_program.h: random drawings and changes of state, the same for one seed on every context.
#pragma once

#include <algorithm>
#include <random>
#include <vector>

#include "interpreter/render/blit/rop.h"
#include "interpreter/render/display_list/builder.h"
#include "interpreter/render/display_list/pattern.h"
#include "interpreter/render/screens/screen.h"

// Drives a context with a sequence that depends on the seed, so two contexts can be given the same
// program and their pixels compared. run() mixes changes of state with drawings, and both take
// their choices from one generator, so adding, removing or reordering a random call changes
// everything after it. `clips` follows the clips held by the target, and it decides which choices
// come next; it must therefore develop alike on contexts that answer a hiding clip differently.
class random_program {
public:
    // Objects lie in `area` and a little beyond it.
    random_program(DLcontext &target, const DLbox &area, unsigned seed)
        : target(target), area(area), random(seed)
    {
    }

    // Stops at the first failure, and answers it.
    DLresult run(int steps)
    {
        DLresult result = DL_SUCCESS;
        // Any answer but DL_SUCCESS ends the run, even one that is no error in itself, such as
        // DL_COMPLEX_BUILDCONTEXT.
        for (int i = 0; i < steps && result == DL_SUCCESS; ++i)
            result = one_in(2) ? change_state() : draw();
        return result;
    }

    DLresult draw()
    {
        // Drawn before the choice, so it uses up its random numbers even when the drawing ignores
        // it.
        DLbox box = some_box();
        switch (between(0, 7)) {
        case 0:
            return target.DrawRectangle(box.xMin, box.yMin, box.xMax, box.yMax);
        case 1:
            return target.DrawXLine(box.yMin, box.xMin, box.xMax);
        case 2:
            return draw_trapezon(box);
        case 3:
        case 4:
            return draw_glyph(box);
        case 5:
        case 6:
            return draw_patch(box);
        }
        // Only the value 7 arrives here, so about one drawing in 96 is an Erase(), which can wipe
        // out all that came before.
        return one_in(12) ? target.Erase() : draw_overlapping_shapes();
    }

private:
    int between(int least, int most)
    {
        // Both ends are included: between(-3, 2) takes the remainder by 6, 0 to 5, and adds it to
        // -3. `least` must not exceed `most`. The C++ standard fixes the numbers of mt19937 but
        // not those of its distributions, so the plain remainder gives the same values with every
        // library.
        return least + static_cast<int>(random() % (most - least + 1));
    }
    bool one_in(int count) { return between(1, count) == 1; }

    template <class T>
    T one_of(std::initializer_list<T> values)
    {
        // Each entry has the same chance, so listing a value twice doubles its share. The list
        // must not be empty.
        return values.begin()[between(0, static_cast<int>(values.size()) - 1)];
    }

    // Half of the greys are plain white or full ink, the levels that halftoning leaves solid;
    // evenly spread values would seldom hit them.
    std::uint8_t some_grey() { return one_in(2) ? one_of({0, 255}) : between(0, 255); }

    // The default is listed twice, so that it comes more often.
    std::uint8_t some_usual_rop()
    {
        constexpr std::uint8_t all_zeros = 0;
        return one_of<std::uint8_t>({DL_DEFAULT_ROP, DL_DEFAULT_ROP, ROP_PATTERN,
                                     ROP_SOURCE | ROP_PATTERN, ROP_DESTINATION & ROP_PATTERN,
                                     ROP_SOURCE, all_zeros});
    }

    // The box is never empty but may lie partly or wholly outside the area. With xMin 0, a left of
    // -20 and a width of 15 it ends at -6.
    DLbox some_box()
    {
        int left = between(area.xMin - 20, area.xMax);
        int top = between(area.yMin - 10, area.yMax);
        int width = between(1, one_in(3) ? area.width() : 40);
        return DLbox::ofSize(left, top, width, between(1, one_in(3) ? area.height() : 20));
    }

    // Some data comes in runs, so that it can be compressed.
    void scribble(void *data, int size)
    {
        // With 1 each byte is chosen anew; with 40 the runs are about 20 bytes long on average.
        int longest = one_of({1, 40});
        for (int at = 0; at < size;) {
            // The last run is cut so that it ends with the data.
            int count = std::min(size - at, between(1, longest));
            std::fill_n(static_cast<std::uint8_t *>(data) + at, count, some_grey());
            at += count;
        }
    }

    DLresult change_state()
    {
        switch (between(0, 11)) {
        case 0:
            return target.SetRop(some_usual_rop());
        case 1:
            return target.SetRop(between(0, 255));
        case 2:
        case 3:
            return target.SetTransparency(static_cast<DLtransparency>(
                between(SourceTransparentPatternTransparent, TransparentMask)));
        case 4:
        case 5:
            return target.SetFillColor({some_grey()});
        case 6:
            return set_pattern();
        case 7:
            return one_in(2) ? target.SetFillPatternColor({some_grey()}) : set_gradient();
        case 8:
            return one_in(2) ? set_origin() : set_screen();
        }
        // The values 9 to 11 come here. With three clips in place it pops one; below that, pushing
        // and popping are equally likely.
        return clips.size() < 3 && one_in(2) ? push_clip() : pop_clip();
    }

    DLresult set_origin()
    {
        // Drawn in a statement of its own, because C++ does not fix the order in which the
        // arguments of a call are evaluated. Compilers could otherwise swap x and y.
        int x = between(-50, 50);
        return target.SetFillPatternOrigin(x, between(-50, 50));
    }

    DLresult set_gradient()
    {
        // Some three grey levels a pixel at most, with 16 fraction bits.
        auto step = [this] { return one_in(3) ? 0 : between(-200000, 200000); };
        auto origin = [this] { return static_cast<std::int16_t>(between(0, 60)); };
        // Braces, unlike the arguments of a call, are evaluated from left to right, so each number
        // lands in the same field everywhere.
        return target.SetFillGradient({origin(), origin(), {step()}, {step()}, {some_grey()}});
    }

    DLresult set_screen()
    {
        if (one_in(6))
            return target.SetScreen({});
        int width = one_of({1, 4, 5, 8, 16, 37});
        int height = one_of({1, 3, 4, 16});
        int shift = one_in(2) ? 0 : between(-7, 7);
        // Three bytes a pixel serve the multi-level screen, for which pixel_model reads three
        // thresholds at each place. For the other kinds it reads one.
        std::vector<std::uint8_t> cell(3 * width * height);
        std::ranges::generate(cell, [this] { return between(0, 255); });
        RefPtr<DLScreen> screen;
        // Two-bit targets get one of the two kinds that can yield levels between white and full
        // ink; a scaled screen only answers 0 or 1.
        if (target.colorFormat != colorFormatK2)
            screen = DLScreenScaledCreate(target.space, width, height, shift, cell.data());
        else if (one_in(2))
            screen = DLScreenMultiLevelCreate(target.space, width, height, shift, cell.data(), 3);
        else
            screen =
                DLScreenDiffLUTCreate(target.space, width, height, shift, cell.data(), 2, nullptr);
        return screen ? target.SetScreen({&screen, 1}) : DL_ALLOCFAIL;
    }

    // Records the cell as drawings instead of pixels. Only DL_ALLOCFAIL counts as failure here;
    // other answers are passed over.
    DLresult record_cell(DLpatternDesc &pattern)
    {
        constexpr int band_top = 0, band_height = 64;  // higher than all patterns
        pattern.context =
            BuildContextCreate(colorFormatK8, target.space, DL_NO_BUDGET, band_top, band_height);
        if (!pattern.context)
            return DL_ALLOCFAIL;
        // The inner program has its own generator and clips. It takes one number from the outer
        // sequence as its seed.
        random_program cell(*pattern.context, DLbox::ofSize(0, 0, pattern.width, pattern.height),
                            random());
        // Starts at 1 because a white fill under the default transparency draws nothing, which
        // would leave the cell empty.
        if (pattern.context->SetFillColor({static_cast<std::uint8_t>(between(1, 255))}) ==
                DL_ALLOCFAIL ||
            (one_in(2) && cell.push_clip() == DL_ALLOCFAIL))
            return DL_ALLOCFAIL;
        // Calls these drawings directly, not draw() or change_state(): pixel_model derives the
        // cell's mask from what was drawn, which is right only under the default operation and
        // transparency, and Erase() does not count as drawn there.
        for (auto draw : {&random_program::draw_glyph, &random_program::draw_trapezon,
                          &random_program::draw_patch})
            if ((cell.*draw)(cell.some_box()) == DL_ALLOCFAIL)
                return DL_ALLOCFAIL;
        return DL_SUCCESS;
    }

    DLresult set_pattern()
    {
        RefPtr<DLpatternDesc> pattern = DLPatternCreate(target.space);
        if (!pattern)
            return DL_ALLOCFAIL;
        pattern->width = one_of({1, 3, 8, 16, 33, 50});
        pattern->height = one_of({1, 2, 5, 8, 20});
        pattern->rowShift = one_in(2) ? 0 : between(-9, 9);
        if (one_in(5)) {
            // All with 16 fraction bits. The steps are some pixels long, so that large copies
            // overlap.
            auto step = [this] { return one_of({1, -1}) * (6 << 16) + between(0, 200000); };
            // A step is 6 to 9 pixels forwards or about 3 to 6 backwards, and never 0: the
            // smallest is 393216 - 200000 = 193216, some 2.9 pixels. pixel_model::copies()
            // advances by the step and would not end with 0.
            pattern->grid = {between(-900000, 900000), between(-900000, 900000), step(), step(),
                             one_of({DLTILING_OPAQUE, DLTILING_MASKED})};
        }
        DLresult result =
            one_in(6) ? record_cell(*pattern)
                      : DLPatternAllocate(
                            pattern.get(), pattern->width, pattern->height,
                            one_of({DLPATTERN_COLOR, DLPATTERN_MASK, DLPATTERN_COLOR_AND_MASK}));
        for (DLsurfaceData &plane : pattern->patternSurface.planes())
            scribble(plane.data, plane.currentSize);
        return result == DL_SUCCESS ? target.SetFillPattern(pattern) : result;
    }

    DLresult push_clip()
    {
        DLbox box = some_box();
        // Widens the box so that more clips leave something visible: a width of 1 becomes 61.
        box = {box.xMin - 30, box.yMin - 20, box.xMax + 30, box.yMax + 20};
        RefPtr<DLclip> clip =
            one_in(2) ? DLClipCreate(target.space, box) : DLClipCreateMasked(target.space, box);
        if (!clip)
            return DL_ALLOCFAIL;
        if (clip->mask)
            scribble(clip->mask, box.height() * clip->widthBytes);
        // The last entry is already the intersection of all clips below it, so one more
        // intersection is enough. Only boxes count; a mask may hide more.
        DLbox visible = box & (clips.empty() ? area : clips.back());
        DLresult result = target.ClipPush(clip);
        // The clip was recorded all the same, so it must be counted like any other.
        if (result == DL_COMPLEX_BUILDCONTEXT)
            result = DL_SUCCESS;
        if (!visible.empty()) {
            // Only a clip that the target took is noted, which keeps both stacks equally deep.
            if (result == DL_SUCCESS)
                clips.push_back(visible);
            return result;
        }
        // A page refuses a clip that hides everything. The other contexts must obey it.
        if (result == DL_NO_CLIP)
            return DL_SUCCESS;
        if (result != DL_SUCCESS)
            return result;
        // Covers the whole area under the hiding clip, so any pixel that changes shows up as a
        // difference. The clip is popped at once and never enters `clips`, just as on a target
        // that refused it.
        result = target.DrawRectangle(area.xMin, area.yMin, area.xMax, area.yMax);
        return result != DL_ALLOCFAIL ? target.ClipPop() : result;
    }

    DLresult pop_clip()
    {
        // A context may rely on having a clip to pop: pixel_model removes the last one without
        // looking.
        if (clips.empty())
            return DL_SUCCESS;
        clips.pop_back();
        return target.ClipPop();
    }

    DLresult draw_trapezon(const DLbox &box)
    {
        // A step bit adds 0 or 1 to dx in each row, so steps of -3 to 2 move an edge by -3 to 3
        // pixels. The edges may cross, and pixel_model draws nothing in such rows.
        DLtrapezon shape{box.yMin,     box.xMin,       box.xMax,
                         box.height(), between(-3, 2), between(-3, 2)};
        std::vector<std::uint8_t> left(shape.stepBytes()), right(shape.stepBytes());
        scribble(left.data(), shape.stepBytes());
        scribble(right.data(), shape.stepBytes());
        // Without bits an edge moves by its dx alone. The vectors must live until DrawTrapezon()
        // has returned.
        shape.leftBits = one_in(3) ? nullptr : left.data();
        shape.rightBits = one_in(3) ? nullptr : right.data();
        return target.DrawTrapezon(shape);
    }

    // What a page's optimisations look for: tall shapes that share an edge, and colours between.
    DLresult draw_overlapping_shapes()
    {
        enum { rectangles, slanted_left_edges, slanted_right_edges };
        int kind = between(rectangles, slanted_right_edges);
        // The shapes are 31 pixels wide, as both ends count, so the area must be at least that
        // wide for the range to hold a value.
        int left = between(area.xMin, area.xMax - 30);
        DLresult result = one_in(2) ? target.SetRop(DL_DEFAULT_ROP) : DL_SUCCESS;
        for (int i = 0; i < 3 && result == DL_SUCCESS; ++i) {
            // One shape in three keeps the current colour, so neighbours of equal colour occur
            // too.
            if (!one_in(3))
                result = target.SetFillColor({some_grey()});
            DLtrapezon shape{area.yMin, left, left + 30, area.height(), 0, 0};
            std::vector<std::uint8_t> bits(shape.stepBytes());
            scribble(bits.data(), shape.stepBytes());
            if (kind == slanted_left_edges) {
                // Only the left edge moves, by -1 to 1 pixel a row; the right one stays upright at
                // left + 30 and is shared by all three shapes.
                shape.xLeft += between(-40, 40);
                shape.dxLeft = between(-1, 0);
                shape.leftBits = bits.data();
            } else {
                // Rectangles pass here too, but are drawn from `left` alone, so the changed shape
                // does not affect them.
                shape.xRight += between(-40, 40);
                shape.dxRight = between(-1, 0);
                shape.rightBits = bits.data();
            }
            // Keeps a failed change of colour from being overwritten by the answer of the drawing.
            if (result == DL_SUCCESS)
                result = kind == rectangles
                             ? target.DrawRectangle(left, area.yMin, left + 30, area.yMax)
                             : target.DrawTrapezon(shape);
        }
        return result;
    }

    DLresult draw_glyph(const DLbox &box)
    {
        RefPtr<DLchar> glyph = DLCharCreate(target.space, box.width(), box.height());
        if (!glyph)
            return DL_ALLOCFAIL;
        scribble(glyph->bits, glyph->height * glyph->widthBytes);
        // One glyph in eight also offers its bits through a callback. It copies the same bits, so
        // the pixels must not depend on which way a renderer takes.
        if (one_in(8))
            glyph->produceBits = [](const DLchar *self, void *buffer, std::uint32_t size) {
                std::memcpy(buffer, self->bits, size);
                return 1;
            };
        return target.DrawCharacter(glyph, box.xMin, box.yMin);
    }

    // Planes are as large as their place, a part of it, or any size between.
    bool add_plane(DLsurface &surface, DLplane code, int depth, bool is_sideways)
    {
        auto size = [this](int full) {
            // The lower limit matters for small places: 5 / 11 is 0, but a plane needs at least
            // one pixel.
            return one_in(3) ? between(1, full) : std::max(full / one_of({1, 1, 2, 3, 11}), 1);
        };
        // After an odd number of quarter turns the plane's width runs along the height of its
        // place.
        int width = size(is_sideways ? surface.height : surface.width);
        int height = size(is_sideways ? surface.width : surface.height);
        // Rows of 8-bit planes get up to 3 spare bytes and so need not end on a word. Shallower
        // planes are padded to words, because pixel_of() reads them word by word.
        DLsurfaceData plane = DLSurfaceDataMake(
            code, width, height, depth == 8 ? width + between(0, 3) : DLrowBytes(width, depth));
        if (!DLAllocatePlane(&DLflatAllocator, &plane))
            return false;
        scribble(plane.data, plane.currentSize);
        DLSurfaceAddPlane(&surface, plane);
        return true;
    }

    DLresult draw_patch(const DLbox &box)
    {
        RefPtr<DLpatchSource> patch = DLPatchCreate(target.space);
        if (!patch)
            return DL_ALLOCFAIL;
        // Half of the patches have 8 bits a pixel, a quarter each has 1 or 2.
        int depth = one_of({1, 2, 8, 8});
        int quarter_turns = one_in(2) ? 0 : between(0, 3);
        bool is_sideways = quarter_turns % 2 != 0;
        patch->flags = quarter_turns;  // the orientation
        DLsurface &surface = patch->surface;
        surface.left = box.xMin;
        surface.top = box.yMin;
        surface.width = box.width();
        surface.height = box.height();
        surface.colorFormat = colorFormat(1, depth);
        // Colour and mask are chosen apart, so one patch in eight has neither; pixel_model accepts
        // it and draws nothing.
        if (!one_in(4)) {
            // The renderers look only at whether there is a planeC plane.
            DLplane color = one_in(8) ? planeC : planeK;
            if (!add_plane(surface, color, depth, is_sideways))
                return DL_ALLOCFAIL;
        }
        // The mask is never laid sideways: pixel_model stretches it to the place without regard to
        // the orientation, which applies to the colour plane.
        if (one_in(2) && !add_plane(surface, planeMask, 1, false))
            return DL_ALLOCFAIL;
        return target.DrawPatch(patch);
    }

    DLcontext &target;
    const DLbox area;
    std::mt19937 random;
    // The newest is last, and its size is the number of clips that this program may still pop.
    std::vector<DLbox> clips;  // what each leaves visible
};
