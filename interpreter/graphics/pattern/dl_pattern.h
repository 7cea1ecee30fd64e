// dl_pattern.h: makes the display list's pattern objects from the pixels of a fill pattern.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/render/display_list/pattern.h"
#include "interpreter/render/surface/pixel_layout.h"

// An empty pattern of the size, with a mask and, unless `maskOnly`, grays. Null without memory.
RefPtr<DLpatternDesc> CreatePatternXL(PDIipoint size, bool maskOnly);

// A pattern whose pixel p has `inkAt(p)` of ink. White pixels are left out of its mask, so they are
// transparent while patterns are. With `maskOnly`, the others take the colour that is set with it.
RefPtr<DLpatternDesc> PDI1ApplyPattern(PDIipoint size, bool maskOnly, auto inkAt)
{
    RefPtr<DLpatternDesc> pattern = CreatePatternXL(size, maskOnly);
    for (int y = 0; pattern && y < size.y; ++y) {
        std::uint8_t *grays = maskOnly ? nullptr : pattern->colorRow(y);
        std::uint32_t *mask = pattern->maskRow(y);
        for (int x = 0; x < size.x; ++x) {
            std::uint8_t ink = inkAt(PDIipoint{x, y});
            if (ink != INK_WHITE)
                DLsetBit(mask, x);
            if (grays)
                grays[x] = ink;
        }
    }
    return pattern;
}

// The settings that a pattern object was built with. It is reused as long as they are the same.
struct PDIpatternLook {
    std::uint8_t ink;
    bool maskOnly;
    PDIrotation rotation;
    std::uint8_t penMode;
    std::uint32_t colorGeneration;

    bool operator==(const PDIpatternLook &) const = default;
};

// Whether a 1-bit pattern in the current colour needs no more than a mask.
bool PDI1maskSuffices();

// Tells downloaded patterns apart quickly. Bit 15 is always set.
std::uint16_t PDI1patternChecksum(std::span<const std::uint8_t> bytes);
