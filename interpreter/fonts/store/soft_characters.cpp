// The characters that a job adds to its fonts, and deletes from them.
#include <algorithm>

#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/page/page_state.h"

namespace {

constexpr int quarter_dots_per_dot = 4;

FONT *soft_font(int id)
{
    FONT *font = PDIfontPtr(id);
    return font && font->isSoft() ? font : nullptr;
}

bool has_code(const FONT &font, int code)
{
    return code >= 0 && code < (font.twoByte ? 0x10000 : font.FirstChar + font.NumChars);
}

// Drops the cached images of a scalable character, and with `others` those of the whole font.
void PDIsfdiscardchar(FONT &font, int code, bool others)
{
    for (SFONT *instance = font.heads; instance; instance = instance->next)
        if (others)
            instance->chrheads.clear();
        else
            instance->chrheads.remove(code);
}

// Removes a bitmap character from the font, and from those that are derived from it.
void PDIcremove(FONT &font, int code)
{
    font.tbheads.remove(code);
    for (FONT *derived : PDIunnumberedFonts())
        if (derived->isDerivedFrom(font.ID))
            derived->tbheads.remove(code);
}

bool are_equal(const DLCharacter &one, const DLCharacter &other)
{
    return one.size() == other.size() && one.xOffset == other.xOffset &&
           one.yOffset == other.yOffset && one.advance_piu() == other.advance_piu() &&
           std::ranges::equal(one.words(), other.words());
}

// Drivers download the same font again and again under new IDs.
RefPtr<DLCharacter> shared_if_known(RefPtr<DLCharacter> character, int code)
{
    for (const FONT *font : PDIfonts{PDIfirstSoftID()})
        if (DLCharacter *known = font->Origin == OrgRamDLL ? font->tbheads.get(code) : nullptr;
            known && are_equal(*known, *character))
            return RefShare(known);
    return character;
}

}  // namespace

bool PDIcadd(int fontID, int code, PDIipoint size, PDIipoint offset, int deltaX,
             std::span<const std::uint32_t> rows)
{
    FONT *font = soft_font(fontID);
    RefPtr<DLCharacter> character =
        font && !font->scalable && has_code(*font, code) ? PDIcblank(size) : nullptr;
    if (!character)
        return false;
    std::ranges::copy(rows.first(std::min(rows.size(), character->words().size())),
                      character->words().begin());
    character->xOffset = offset.x;
    character->yOffset = offset.y;
    int advance = std::max(deltaX, 0) * PIU_PER_INCH / (quarter_dots_per_dot * font->xres);
    character->setWidth = advance / PIU_PER_SET_WIDTH;
    character->setWidthFine = advance % PIU_PER_SET_WIDTH;

    character = shared_if_known(std::move(character), code);
    PDIcremove(*font, code);
    return font->tbheads.store(code, std::move(character));
}

bool PDIscadd(int fontID, int code, byte_span data)
{
    FONT *font = soft_font(fontID);
    if (!font || !font->engineHandle.soft)
        return false;
    auto [result, affects_others] = PDIsclinsert(font->engineHandle, code, data);
    if (result == FRS_ILLEGALCODE)
        DBGwarn(DBGPDI1FONTS,
                "Soft scaly font \"%.16s\" already has %d chars - PDIscadd() gives up!\a\n",
                font->name.data(), PDIsclcount(font->engineHandle));
    else if (result == FRS_LIMCHEK)
        DBGwarn(DBGPDI1FONTS, "No memory for to add char. to \"%.16s\"\n", font->name.data());
    PDIsfdiscardchar(*font, code, affects_others);
    return result == FRS_OK;
}

void PDIcdelete(int fontID, int code)
{
    FONT *font = soft_font(fontID);
    if (!font) {
        DBGwarn(DBGPDI1FONTS, "Font %d not downloaded in PDIcdelete!\n", fontID);
        return;
    }
    FONT_TRACE(TABLE, "PDIcdelete(%d, %d)\n", fontID, code);
    if (!font->scalable)
        PDIcremove(*font, code);
    else if (PDIscldelete(font->engineHandle, code))
        PDIsfdiscardchar(*font, code, true);
}
