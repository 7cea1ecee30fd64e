// Turns and scales the characters of bitmap fonts, about the top left corner of the pixel at their
// reference point.
#include <bit>

#include "interpreter/fonts/characters/character.h"
#include "interpreter/fonts/characters/smoothing.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

bool smooths = false;

void set_pixel(DLCharacter &character, PDIipoint p)
{
    character.row(p.y)[p.x / 32] |= 0x80000000u >> p.x % 32;
}

RefPtr<DLCharacter> blank_like(const DLCharacter &source, PDIipoint size, PDIipoint offset)
{
    RefPtr<DLCharacter> result = PDIcblank(size);
    if (!result) {
        DBGwarn(DBGPDI1FONTS, "Bitmap is %dx%d -- No room for character bitmap!\n", size.x, size.y);
        return nullptr;
    }
    result->xOffset = offset.x;
    result->yOffset = offset.y;
    result->setWidth = source.setWidth;
    result->setWidthFine = source.setWidthFine;
    return result;
}

RefPtr<DLCharacter> turned(RefPtr<DLCharacter> source, PDIrotation rotation)
{
    if (!source || rotation == RotNone)
        return source;
    PDIipoint size = source->size(), offset{source->xOffset, source->yOffset};
    for (int turn = 0; turn < rotation; ++turn) {
        offset = {offset.y - size.y, -offset.x};
        size = {size.y, size.x};
    }
    RefPtr<DLCharacter> result = blank_like(*source, size, offset);
    if (!result)
        return nullptr;
    for (int y = 0; y < source->height; ++y)
        for (int i = 0; i < source->widthBytes / 4; ++i)
            for (std::uint32_t word = source->row(y)[i]; word; word &= word - 1)
                if (int x = 32 * i + 31 - std::countr_zero(word); x < source->width)
                    set_pixel(*result, PDIturnPixel(PDIipoint{x, y}, rotation, size));
    return result;
}

void double_smoothly(const DLCharacter &source, DLCharacter &result)
{
    for (int y = 0; y < source.height; ++y) {
        std::array<const std::uint32_t *, 5> window{};
        for (int i = 0; i < 5; ++i)
            if (int row = y + i - 2; row >= 0 && row < source.height)
                window[i] = source.row(row);
        std::uint32_t *const rows[] = {result.row(2 * y), result.row(2 * y + 1)};
        BMsmoothRow(window, rows, source.width);
    }
}

// Each pixel takes the one under its centre.
void resample(const DLCharacter &source, DLCharacter &result)
{
    auto under = [](int at, int count, int source_count) {
        return int(std::int64_t{2 * at + 1} * source_count / (2 * count));
    };
    int last_row = -1;
    for (int y = 0; y < result.height; ++y) {
        int row = under(y, result.height, source.height);
        if (row == last_row) {
            std::copy_n(result.row(y - 1), result.widthBytes / 4, result.row(y));
            continue;
        }
        last_row = row;
        for (int x = 0; x < result.width; ++x)
            if (DLbitAt(source.row(row), under(x, result.width, source.width)))
                set_pixel(result, {x, y});
    }
}

RefPtr<DLCharacter> scaled(RefPtr<DLCharacter> source, PDIipoint from, PDIipoint to)
{
    if (!source || from == to)
        return source;
    auto scale = [&](PDIipoint p) {
        return PDIipoint{PDIscaleRounded(p.x, to.x, from.x), PDIscaleRounded(p.y, to.y, from.y)};
    };
    RefPtr<DLCharacter> result =
        blank_like(*source, scale(source->size()), scale({source->xOffset, source->yOffset}));
    if (result && smooths && to == from + from)
        double_smoothly(*source, *result);
    else if (result)
        resample(*source, *result);
    return result;
}

}  // namespace

RefPtr<DLCharacter> PDIfderivechar(DLCharacter *source, PDIbitmapLayout from, PDIbitmapLayout to)
{
    if (!source->hasInk() || std::min(from.resolution.x, from.resolution.y) <= 0)
        return blank_like(*source, {}, {});
    if (from.resolution == to.resolution)
        return turned(RefShare(source), PDIturns(to.rotation - from.rotation));
    RefPtr<DLCharacter> upright = turned(RefShare(source), PDIturns(-from.rotation));
    return turned(scaled(std::move(upright), from.resolution, to.resolution), to.rotation);
}

void PDI1fontSmoothing(bool on)
{
    smooths = on;
}
