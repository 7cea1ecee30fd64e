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

// Forgets all that was made from the character.
void drop_images(FONT &font, int code)
{
    for (SFONT *instance = font.heads; instance; instance = instance->next)
        instance->chrheads.clear();  // it may be a part of composite glyphs too
    for (FONT *derived : PDIfonts{PDIfirstSoftID()}) {
        if (font.scalable || derived->ID >= NUMERIC_BASE_ID)
            break;
        if (derived->Origin == OrgDerived && derived->parent == font.ID)
            derived->tbheads.remove(code);
    }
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

    if (!font->tbheads.store(code, shared_if_known(std::move(character), code)))
        return false;
    drop_images(*font, code);
    return true;
}

bool PDIscadd(int fontID, int code, byte_span data)
{
    FONT *font = soft_font(fontID);
    if (!font || !font->engineHandle.soft)
        return false;
    FRSresult result = PDIsclinsert(font->engineHandle, code, data);
    if (result == FRS_ILLEGALCODE)
        DBGwarn(DBGPDI1FONTS,
                "Soft scaly font \"%.16s\" already has %d chars - PDIscadd() gives up!\a\n",
                font->name.data(), PDIsclcount(font->engineHandle));
    else if (result == FRS_LIMCHEK)
        DBGwarn(DBGPDI1FONTS, "No memory for to add char. to \"%.16s\"\n", font->name.data());
    drop_images(*font, code);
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
    if (font->engineHandle.soft)
        PDIscldelete(font->engineHandle, code);
    font->tbheads.remove(code);
    drop_images(*font, code);
}
