// pixel_model.h: a context that says what each pixel must become, slowly and one pixel at a time.
//
// It shares no arithmetic with the renderers: it walks error terms and grids step by step, applies
// raster operations to light and not to ink, and knows nothing of words, tiles or bands.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <vector>

#include "interpreter/render/display_list/builder.h"
#include "interpreter/render/display_list/pattern.h"
#include "interpreter/render/screens/screen.h"

// Ink levels, one byte a pixel.
struct picture {
    picture(const DLbox &box) : box(box), levels(box.width() * box.height()) {}

    std::uint8_t &at(int x, int y) { return levels[(y - box.yMin) * box.width() + x - box.xMin]; }
    int at(int x, int y) const { return levels[(y - box.yMin) * box.width() + x - box.xMin]; }

    DLbox box;
    std::vector<std::uint8_t> levels;
};

inline int pixel_of(const void *row, int depth, int x)
{
    if (depth == 8)
        return static_cast<const std::uint8_t *>(row)[x];
    std::uint32_t word = static_cast<const std::uint32_t *>(row)[x * depth / 32];
    return word >> (32 - depth - x * depth % 32) & ((1 << depth) - 1);
}

inline picture picture_of(const DLbox &box, const void *data, int widthBytes, int depth)
{
    picture result(box);
    for (int y = 0; y < box.height(); ++y)
        for (int x = 0; x < box.width(); ++x)
            result.levels[y * box.width() + x] =
                pixel_of(static_cast<const char *>(data) + y * widthBytes, depth, x);
    return result;
}

inline picture picture_of(const DLsurfaceData &plane, int depth)
{
    return picture_of(DLbox::ofSize(0, 0, plane.width, plane.height), plane.data, plane.widthBytes,
                      depth);
}

class pixel_model : public DLcontext {
public:
    pixel_model(DLcolorFormat format, const DLbox &box)
        : DLcontext(DLKIND_NULL, format, &PMGlobalSpace), pixels(box), covered(box),
          depth(COLORFORMAT_BPC(format)), full((1 << depth) - 1)
    {
    }

    DLresult SetFillColor(DLcolor color) override
    {
        cell_mask.reset();
        return SetFillPatternColor(color);
    }
    DLresult SetFillPatternColor(DLcolor color) override
    {
        cell.reset();
        ramp = {.color = color};
        paints_ink = color[0] != 0;
        return DL_SUCCESS;
    }
    DLresult SetFillGradient(const DLgradient &gradient) override
    {
        SetFillColor({255});
        ramp = gradient;
        return DL_SUCCESS;
    }
    DLresult SetFillPattern(RefPtr<DLpatternDesc> given) override
    {
        SetFillColor({0});
        paints_ink = true;
        pattern = given;
        if (pattern->context) {
            pixel_model drawn(colorFormatK8, DLbox::ofSize(0, 0, pattern->width, pattern->height));
            static_cast<DLbuildContext &>(*pattern->context).DLReplay(drawn);
            cell = drawn.pixels;
            cell_mask = drawn.covered;
        }
        for (const DLsurfaceData &plane : pattern->patternSurface.planes()) {
            if (plane.plane == planeK)
                cell = picture_of(plane, 8);
            else
                cell_mask = picture_of(plane, 1);
        }
        return DL_SUCCESS;
    }
    DLresult SetFillPatternOrigin(int x, int y) override
    {
        origin_x = x;
        origin_y = y;
        return DL_SUCCESS;
    }
    DLresult SetScreen(DLscreens screens) override
    {
        screen = screens.empty() || depth == 8 ? nullptr : screens[0];
        return DL_SUCCESS;
    }
    DLresult ClipPush(RefPtr<DLclip> pushed) override
    {
        clips.push_back(pushed);
        return DL_SUCCESS;
    }
    DLresult ClipPop() override
    {
        clips.pop_back();
        return DL_SUCCESS;
    }

    DLresult DrawRectangle(int x1, int y1, int x2, int y2) override
    {
        if (!is_white_and_transparent())
            for_pixels({x1, y1, x2, y2},
                       [&](int x, int y) { paint(x, y, full, pattern_lets_through(x, y), true); });
        return DL_SUCCESS;
    }
    DLresult DrawTrapezon(const DLtrapezon &shape) override
    {
        int left = shape.xLeft, right = shape.xRight;
        for (int y = shape.y; y < shape.y + shape.height; ++y) {
            if (y > shape.y) {
                int byte = ((y - 1) >> 3) - (shape.y >> 3), bit = (y - 1) & 7;
                left += shape.dxLeft + (shape.leftBits ? shape.leftBits[byte] >> bit & 1 : 0);
                right += shape.dxRight + (shape.rightBits ? shape.rightBits[byte] >> bit & 1 : 0);
            }
            DrawRectangle(left, y, right, y);
        }
        return DL_SUCCESS;
    }
    DLresult DrawCharacter(RefPtr<DLchar> glyph, int left, int top) override
    {
        DLbox box = DLbox::ofSize(left, top, glyph->width, glyph->height);
        picture bits = picture_of(box, glyph->bits, glyph->widthBytes, 1);
        for_pixels(box, [&](int x, int y) {
            bool ink = bits.at(x, y);
            bool shows = ink ? !is_white_and_transparent() && pattern_lets_through(x, y)
                             : is_source_opaque();
            paint(x, y, ink ? full : 0, shows, ink);
        });
        return DL_SUCCESS;
    }
    DLresult DrawPatch(RefPtr<DLpatchSource> patch) override;

    DLresult Erase() override
    {
        std::optional<int> solid = solid_fill();
        if (changes_nothing())
            return DL_SUCCESS;
        for_pixels(pixels.box, [&](int x, int y) {
            auto has_pixel = [&](auto &each) { return !(each->box & DLbox{x, y, x, y}).empty(); };
            if (solid)  // whatever the operation and the clip
                pixels.at(x, y) = *solid;
            else if (std::ranges::all_of(clips, has_pixel))
                pixels.at(x, y) = combine(pixels.at(x, y), full, fill_at(x, y));
        });
        return DL_SUCCESS;
    }

    picture pixels;
    // 1 where something was drawn: the mask of a pattern whose cell this context draws. Right under
    // the default operation and transparency.
    picture covered;

private:
    static int mod(int value, int period) { return (value % period + period) % period; }

    template <class Visitor>
    void for_pixels(const DLbox &wanted, Visitor visit)
    {
        DLbox box = wanted & pixels.box;
        for (int y = box.yMin; y <= box.yMax; ++y)
            for (int x = box.xMin; x <= box.xMax; ++x)
                visit(x, y);
    }

    bool is_source_opaque() const
    {
        return transparency == SourceOpaquePatternTransparent ||
               transparency == SourceOpaquePatternOpaque;
    }
    bool is_pattern_opaque() const
    {
        return transparency == SourceTransparentPatternOpaque ||
               transparency == SourceOpaquePatternOpaque;
    }

    // A plain white fill that lets everything through. Operation 0 makes black of any fill.
    bool is_white_and_transparent() const
    {
        return !is_pattern_opaque() && transparency != TransparentMask && !cell_mask &&
               !paints_ink && rop != 0;
    }

    // Destination, source and pattern hold ink, but `rop` is stated in light.
    int combine(int d, int s, int p) const
    {
        int result = 0;
        for (int bit = 0; bit < depth; ++bit) {
            int entry = (~p >> bit & 1) * 4 + (~s >> bit & 1) * 2 + (~d >> bit & 1);
            result |= (~rop >> entry & 1) << bit;
        }
        return result;
    }

    // The level of a plain colour that is white or black wherever it lies.
    std::optional<int> solid_fill() const
    {
        if (cell || ramp.stepX[0] || ramp.stepY[0])
            return std::nullopt;
        int level = halftone(ramp.color[0], 0, 0);
        // Screens of two bits are taken to have no solid levels but white and full ink.
        if (screen && depth == 2 && ramp.color[0] % 255 != 0)
            return std::nullopt;
        for (int i = 0; screen && i < screen->width * screen->height; ++i)
            if (halftone(ramp.color[0], i % screen->width, i / screen->width) != level)
                return std::nullopt;
        return level == 0 || level == full ? std::optional(level) : std::nullopt;
    }

    bool changes_nothing() const
    {
        std::optional<int> solid = solid_fill();
        for (int d : {0, full})
            for (int s : {0, full})
                for (int p : {0, full})
                    if (combine(d, s, solid.value_or(p)) != d)
                        return false;
        return true;
    }

    int halftone(int grey, int x, int y) const
    {
        if (!screen || grey == 0 || grey == 255)
            return grey >> (8 - depth);
        int row = mod(y, screen->height);
        int at = row * screen->width +
                 mod(x + (y - row) / screen->height * screen->shift, screen->width);
        const std::uint8_t *t = screen->thresholds;
        if (screen->kind == screenScaled)
            return grey + t[at] >= 256;
        if (screen->kind == screenDiffLUT)
            return screen->diffTable[grey + t[at]];
        t += 3 * at;
        return t[1] < grey ? (t[2] < grey ? 3 : 2) : (t[0] < grey ? 1 : 0);
    }

    int tiled(const picture &plane, int x, int y) const
    {
        int row = mod(y - origin_y, pattern->height);
        int repetition = (y - origin_y - row) / pattern->height;
        return plane.at(mod(x - origin_x - repetition * pattern->rowShift, pattern->width), row);
    }

    // Where the copies lie that cover a pixel, in the order in which they are laid.
    static std::vector<int> copies(int origin, int step, int size, int pixel)
    {
        std::vector<int> places;
        for (int at = origin; at >> 16 <= pixel; at += std::abs(step))
            if (pixel < (at >> 16) + size)
                places.push_back(at >> 16);
        if (step < 0)
            std::ranges::reverse(places);
        return places;
    }

    int on_grid(const picture &plane, const picture *stencil, int x, int y) const
    {
        const DLpatternGrid &grid = pattern->grid;
        int value = 0;
        for (int top : copies(grid.originY, grid.stepY, pattern->height, y))
            for (int left : copies(grid.originX, grid.stepX, pattern->width, x))
                if (!stencil || stencil->at(x - left, y - top))
                    value = plane.at(x - left, y - top);
        return value;
    }

    int cell_at(int x, int y) const
    {
        if (!pattern->grid.isUsed())
            return tiled(*cell, x, y);
        bool is_masked = pattern->grid.tilingMode == DLTILING_MASKED && cell_mask;
        return on_grid(*cell, is_masked ? &*cell_mask : nullptr, x, y);
    }

    int fill_at(int x, int y) const
    {
        long long level = ramp.color[0] * 65536LL + 0x8000 +
                          1LL * ramp.stepX[0] * (x - ramp.originX) +
                          1LL * ramp.stepY[0] * (y - ramp.originY);
        return halftone(cell ? cell_at(x, y) : std::clamp(level >> 16, 0LL, 255LL), x, y);
    }

    bool pattern_lets_through(int x, int y) const
    {
        if (is_pattern_opaque() || !cell_mask)
            return true;
        return pattern->grid.isUsed() ? on_grid(*cell_mask, &*cell_mask, x, y)
                                      : tiled(*cell_mask, x, y);
    }

    void paint(int x, int y, int source, bool is_wanted, bool covers)
    {
        for (const RefPtr<DLclip> &each : clips)
            if ((each->box & DLbox{x, y, x, y}).empty() ||
                (each->mask && !pixel_of(each->maskRow(y), 1, x - each->maskLeft())))
                return;
        covered.at(x, y) |= covers;
        if (is_wanted)
            pixels.at(x, y) = combine(pixels.at(x, y), source, fill_at(x, y));
    }

    // A patch's mask, scaled to its place on the page. An error term says when the next column or
    // row is due; its start decides which pixels of the mask are repeated or left out.
    static picture stretched_mask(const picture &mask, const DLbox &box);

    // The pixel of a patch's colour plane that lies at (x, y) of the page.
    static int sample(const picture &plane, const DLpatchSource &patch, int x, int y);

    const int depth;
    const int full;
    DLgradient ramp{};        // a plain colour has no steps
    bool paints_ink = false;  // not for a plain white fill
    RefPtr<DLpatternDesc> pattern;
    std::optional<picture> cell;       // the pattern's ink levels; without them `ramp` fills
    std::optional<picture> cell_mask;  // 1 where the pattern is opaque; without it, everywhere
    int origin_x = 0;
    int origin_y = 0;
    RefPtr<DLScreen> screen;
    std::vector<RefPtr<DLclip>> clips;
};

inline picture pixel_model::stretched_mask(const picture &mask, const DLbox &box)
{
    picture result(box);
    int row = -1;
    int row_error = mask.box.height() / 2;
    for (int y = box.yMin; y <= box.yMax; ++y) {
        row_error -= mask.box.height();
        if (row_error < 0) {
            row_error += box.height();
            ++row;
        }
        int column = 0;
        int column_error = box.width() - mask.box.width() / 2;
        for (int x = box.xMin; x <= box.xMax; ++x) {
            result.at(x, y) = mask.at(column, row);
            column_error -= mask.box.width();
            if (column_error < 0) {
                column_error += box.width();
                ++column;
            }
        }
    }
    return result;
}

inline int pixel_model::sample(const picture &plane, const DLpatchSource &patch, int x, int y)
{
    int w = plane.box.width(), h = plane.box.height();
    int orientation = patch.flags & DLPATCH_ORIENTATION;
    int sx = (x - patch.surface.left) * (orientation % 2 ? h : w) / patch.surface.width;
    int sy = (y - patch.surface.top) * (orientation % 2 ? w : h) / patch.surface.height;
    // By orientation: the number of quarter turns, counterclockwise.
    const int columns[] = {sx, w - 1 - sy, w - 1 - sx, sy};
    const int rows[] = {sy, sx, h - 1 - sy, h - 1 - sx};
    return plane.at(columns[orientation], rows[orientation]);
}

inline DLresult pixel_model::DrawPatch(RefPtr<DLpatchSource> patch)
{
    const DLsurface &surface = patch->surface;
    if (surface.numSurfaceData == 0)
        return DL_SUCCESS;
    DLbox box = DLbox::ofSize(surface.left, surface.top, surface.width, surface.height);
    int bits = COLORFORMAT_BPC(surface.colorFormat);
    std::optional<picture> color, mask;
    if (const DLsurfaceData *plane = DLSurfaceFindPlane(&surface, planeK))
        color = picture_of(*plane, bits);
    if (const DLsurfaceData *plane = DLSurfaceFindPlane(&surface, planeMask))
        mask = stretched_mask(picture_of(*plane, 1), box);

    for_pixels(box, [&](int x, int y) {
        bool inside = !mask || mask->at(x, y);
        // A mask alone is the source. Beside a plane of another colour it is the source inverted.
        int source = mask && inside == (surface.numSurfaceData == 1) ? full : 0;
        if (color) {
            int grey = sample(*color, *patch, x, y) * 255 / ((1 << bits) - 1);
            source = bits > depth ? halftone(grey, x, y) : grey >> (8 - depth);
        }
        bool is_wanted = inside && !is_white_and_transparent() && pattern_lets_through(x, y);
        // Under a transparent pattern, and only there, an opaque source also paints outside its
        // mask. Inside, it paints where the pattern has ink.
        if (mask && transparency == SourceOpaquePatternTransparent)
            is_wanted = !inside || (cell_mask ? pattern_lets_through(x, y) : paints_ink);
        paint(x, y, source, is_wanted, inside);
    });
    return DL_SUCCESS;
}
