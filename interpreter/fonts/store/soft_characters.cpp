// The characters that a job adds to its fonts, and deletes from them.
#include <algorithm>

#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/page/page_state.h"

namespace {

// Adds and deletes single characters of soft fonts. Bitmap characters are kept in the font's own
// table, where equal ones are shared between downloads by reference count. Scalable characters go
// to the scaler through the font's handle, and what is cached here are their images in the font's
// instances. So each change to a scalable character must also drop images, and each removal of a
// bitmap character must reach the fonts derived from that font.
constexpr int quarter_dots_per_dot = 4;

// Null for resident as well as unknown IDs, which keeps the functions below from changing resident
// fonts.
FONT *soft_font(int id)
{
    FONT *font = PDIfontPtr(id);
    return font && font->isSoft() ? font : nullptr;
}

bool has_code(const FONT &font, int code)
{
    // With FirstChar 32 and NumChars 96 the codes end at 127. Those below FirstChar are accepted
    // as well.
    return code >= 0 && code < (font.twoByte ? 0x10000 : font.FirstChar + font.NumChars);
}

// Drops the cached images of a scalable character, and with `others` those of the whole font.
void PDIsfdiscardchar(FONT &font, int code, bool others)
{
    // Each size and direction has images of its own, so all instances are visited.
    for (SFONT *instance = font.heads; instance; instance = instance->next)
        if (others)
            instance->chrheads.clear();
        else
            instance->chrheads.remove(code);
}

// Removes a bitmap character from the font, and from those that are derived from it.
void PDIcremove(FONT &font, int code)
{
    // Derived fonts have their own tables, which would go on showing the old character. They are
    // recognized by this font's ID.
    font.tbheads.remove(code);
    for (FONT *derived : PDIunnumberedFonts())
        if (derived->isDerivedFrom(font.ID))
            derived->tbheads.remove(code);
}

// The cheap comparisons come first, so the pixels are read only when size, offsets and advance
// agree.
bool are_equal(const DLCharacter &one, const DLCharacter &other)
{
    return one.size() == other.size() && one.xOffset == other.xOffset &&
           one.yOffset == other.yOffset && one.advance_piu() == other.advance_piu() &&
           std::ranges::equal(one.words(), other.words());
}

// Drivers download the same font again and again under new IDs.
RefPtr<DLCharacter> shared_if_known(RefPtr<DLCharacter> character, int fontID, int code)
{
    // Looks only at the same code in downloaded fonts. The font being loaded is among them, so a
    // character that is sent twice can match its own earlier copy.
    for (const FONT *font : PDIfonts{PDIfirstSoftID()}) {
        DLCharacter *known = font->Origin == OrgRamDLL ? font->tbheads.get(code) : nullptr;
        if (known && are_equal(*known, *character)) {
            FONT_TRACE(DOWNLOADS, "Char %d in font %d is dup of font %d\n", code, fontID, font->ID);
            // The new copy is freed when the parameter goes. As several fonts may now hold this
            // character, it must not be modified after it is stored.
            return RefShare(known);
        }
    }
    return character;
}

// A code that the font can't have gives a warning; one that is merely absent is only traced.
void delete_bitmap_character(FONT &font, int code)
{
    if (!has_code(font, code)) {
        DBGwarn(DBGPDI1FONTS, "Bad character code %d for font %d in PDIcdelete!\n", code, font.ID);
    } else if (!font.tbheads.get(code)) {
        FONT_TRACE(FAILURES, "PDIcdelete says char. %d not in font \"%.*s\"\n", code,
                   FONT_NAME(font));
    } else {
        FONT_TRACE(CHARACTERS, "PDIcdelete removes char. %d from bitmap font \"%.*s\"\n", code,
                   FONT_NAME(font));
        PDIcremove(font, code);
    }
}

void delete_scalable_character(FONT &font, int code)
{
    const char *kind = font.Origin == OrgRamCart ? "clone" : "download";
    // When the scaler has no such character, the cached images are still right and are kept.
    if (!PDIscldelete(font.engineHandle, code)) {
        DBGwarn(DBGPDI1FONTS, "PDIcdelete says char. %d not in scalable %s font \"%.*s\"\n", code,
                kind, FONT_NAME(font));
        return;
    }
    FONT_TRACE(CHARACTERS, "PDIcdelete removes char. %d from scalable %s font \"%.*s\", %d left\n",
               code, kind, FONT_NAME(font), PDIsclcount(font.engineHandle));
    // A deletion drops the images of the whole font, whereas PDIscadd() learns from the scaler
    // whether other characters are affected.
    PDIsfdiscardchar(font, code, true);
}

}  // namespace

bool PDIcadd(int fontID, int code, PDIipoint size, PDIipoint offset, int deltaX,
             std::span<const std::uint32_t> rows)
{
    FONT_TRACE(DOWNLOADS, "PDIcadd(%d, %u, %u, %u, %d, %d, %d, %p)\n", fontID, code, size.x, size.y,
               offset.x, offset.y, deltaX, rows.data());
    FONT *font = soft_font(fontID);
    // Scalable fonts are turned away, since their characters come as outline data through
    // PDIscadd().
    if (!font || font->scalable || !has_code(*font, code))
        return false;
    RefPtr<DLCharacter> character = PDIcblank(size);
    if (!character) {
        FONT_TRACE(FAILURES, "No room for new character+header in PDIcadd!\n");
        return false;
    }
    // Copies no more than both sides hold. A character of 40 by 10 pixels takes two words a row,
    // 20 in all: with 16 words given the last two rows stay white, and with 24 the last four are
    // ignored.
    std::ranges::copy(rows.first(std::min(rows.size(), character->words().size())),
                      character->words().begin());
    character->xOffset = offset.x;
    character->yOffset = offset.y;
    // A deltaX of 200 is 50 dots, which at 300 dpi is a sixth of an inch, so the advance is
    // PIU_PER_INCH / 6. Multiplying first keeps the fraction from being lost early. A negative
    // advance counts as 0.
    character->set_advance_piu(std::max(deltaX, 0) * PIU_PER_INCH /
                               (quarter_dots_per_dot * font->xres));

    // Must come before the old character is removed: if that is the match, the new reference keeps
    // it alive.
    character = shared_if_known(std::move(character), fontID, code);
    if (const DLCharacter *old = font->tbheads.get(code)) {
        FONT_TRACE(DOWNLOADS, "...replaces existing character at %p\n", old);
        PDIcremove(*font, code);
    }
    // Traced before the store, which moves the character away.
    FONT_TRACE(CHARACTERS, "  font \"%.*s\" (#%d) gets char. %d:  %d x %d, set width %.4g, at %p\n",
               FONT_NAME(*font), fontID, code, size.x, size.y,
               double(deltaX) / quarter_dots_per_dot, character->bits);
    return font->tbheads.store(code, std::move(character));
}

bool PDIscadd(int fontID, int code, byte_span data)
{
    FONT_TRACE(DOWNLOADS, "PDIscadd(%d, %u, %p, %u)\n", fontID, code, data.data(),
               unsigned(data.size()));
    FONT *font = soft_font(fontID);
    // Without a soft handle there is nothing in the scaler to add to, as with bitmap fonts.
    if (!font || !font->engineHandle.soft)
        return false;
    auto [result, affects_others] = PDIsclinsert(font->engineHandle, code, data);
    if (result == FRS_ILLEGALCODE)
        DBGwarn(DBGPDI1FONTS,
                "Soft scaly font \"%.*s\" already has %d chars - PDIscadd() gives up!\a\n",
                FONT_NAME(*font), PDIsclcount(font->engineHandle));
    else if (result == FRS_LIMCHEK)
        DBGwarn(DBGPDI1FONTS, "No memory for to add char. to \"%.*s\"\n", FONT_NAME(*font));
    // A failed insertion leaves the cached images alone.
    if (result != FRS_OK)
        return false;

    // Images made from an earlier character with this code would otherwise still be printed.
    PDIsfdiscardchar(*font, code, affects_others);
    FONT_TRACE(CHARACTERS, "  font \"%.*s\" gets char. %d\n", FONT_NAME(*font), code);
    if (FONT_IS_TRACED(INDEX))
        PDIsclDumpIndex(font->engineHandle);
    return true;
}

// Picks the table or the scaler by the kind of font; a resident font gets the same warning as an
// unknown one.
void PDIcdelete(int fontID, int code)
{
    FONT_TRACE(DOWNLOADS, "PDIcdelete(%d, %d)\n", fontID, code);
    FONT *font = soft_font(fontID);
    if (!font)
        DBGwarn(DBGPDI1FONTS, "Font %d not downloaded in PDIcdelete!\n", fontID);
    else if (font->scalable)
        delete_scalable_character(*font, code);
    else
        delete_bitmap_character(*font, code);
}
