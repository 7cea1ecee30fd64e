// Adds and deletes the characters of downloaded and copied fonts.
#include <algorithm>

#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/store/store.h"

namespace {

constexpr std::uint32_t trace_changes = 0x4, trace_calls = 0x8;
constexpr int name_length = std::tuple_size_v<FontName>;
constexpr int quarter_dots_at_300_dpi = SET_WIDTH_PER_INCH / 4;

FONT *soft_font(int fontID, int code)
{
    FONT *font = PDIfontPtr(fontID);
    bool is_soft = font && font->Status == StatUsed && font->isSoft();
    return is_soft && code >= 0 && code <= UINT16_MAX ? font : nullptr;
}

// Drops what was derived from the character or rendered of it, and its translation.
void forget_images(FONT *font, std::uint16_t code)
{
    for (SFONT *instance = font->heads; instance; instance = instance->next)
        instance->chrheads.remove(code);
    for (FONT *other : PDIfonts{PDIfirstSoftID()})
        if (other->Status == StatDerived && other->parent == font->ID)
            other->tbheads.remove(code);
    if (PDIf && PDIfbase(PDIf) == font)
        PDIcharactersetRefresh();
}

bool is_same(const DLCharacter &a, const DLCharacter &b)
{
    return a.size() == b.size() && a.xOffset == b.xOffset && a.yOffset == b.yOffset &&
           a.advance_piu() == b.advance_piu() && std::ranges::equal(a.words(), b.words());
}

// Drivers download the same characters under one font ID after another.
RefPtr<DLCharacter> Check_for_dup_bitmap(RefPtr<DLCharacter> fresh, int fontID, std::uint16_t code)
{
    for (FONT *other : PDIfonts{PDIfirstSoftID()}) {
        DLCharacter *twin = other->Origin == OrgRamDLL ? other->tbheads.get(code) : nullptr;
        if (twin && is_same(*twin, *fresh)) {
            DBGprint(DBGPDI1FONTS, trace_calls, "Char %d in font %d is dup of font %d\n", code,
                     fontID, other->ID);
            return RefShare(twin);
        }
    }
    return fresh;
}

void trace_addition(const FONT &font, int code)
{
    DBGprint(DBGPDI1FONTS, trace_changes, "  font \"%.*s\" (#%d) gets char. %d\n", name_length,
             font.name.data(), font.ID, code);
}

}  // namespace

bool PDIcadd(int fontID, int code, PDIipoint size, PDIipoint offset, int deltaX,
             std::span<const std::uint32_t> rows)
{
    DBGprint(DBGPDI1FONTS, trace_calls, "PDIcadd(%d, %u, %u, %u, %d, %d, %d)\n", fontID, code,
             size.x, size.y, offset.x, offset.y, deltaX);
    FONT *font = soft_font(fontID, code);
    if (!font || font->scalable ||
        (!font->twoByte && (code < font->FirstChar || code >= font->FirstChar + font->NumChars)))
        return false;

    int setWidth = std::int64_t{deltaX} * quarter_dots_at_300_dpi / std::max<int>(font->xres, 1);
    RefPtr<DLCharacter> character = PDIcmake(size, offset, setWidth, {}, 0);
    if (!character) {
        FONT_TRACE(FAILURES, "No room for new character+header in PDIcadd!\n");
        return false;
    }
    std::copy_n(rows.begin(), std::min<std::size_t>(rows.size(), character->wordCount),
                character->bits);
    PDIctrim(*character);
    if (!font->tbheads.store(code, Check_for_dup_bitmap(std::move(character), fontID, code)))
        return false;
    forget_images(font, code);
    trace_addition(*font, code);
    return true;
}

bool PDIscadd(int fontID, int code, byte_span data)
{
    DBGprint(DBGPDI1FONTS, trace_calls, "PDIscadd(%d, %u, %p, %u)\n", fontID, code,
             static_cast<const void *>(data.data()), unsigned(data.size()));
    FONT *font = soft_font(fontID, code);
    if (!font || !font->scalable || !font->engineHandle.soft)
        return false;
    FRSresult result = PDIsclinsert(font->engineHandle, code, data);
    if (result == FRS_LIMCHEK)
        DBGwarn(DBGPDI1FONTS, "No memory for to add char. to \"%.*s\"\n", name_length,
                font->name.data());
    if (result == FRS_ILLEGALCODE)
        DBGwarn(DBGPDI1FONTS,
                "Soft scaly font \"%.*s\" already has %d chars - PDIscadd() gives up!\a\n",
                name_length, font->name.data(), PDIsclcount(font->engineHandle));
    if (result != FRS_OK)
        return false;
    forget_images(font, code);
    trace_addition(*font, code);
    return true;
}

void PDIcdelete(int fontID, int code)
{
    DBGprint(DBGPDI1FONTS, trace_calls, "PDIcdelete(%d, %d)\n", fontID, code);
    FONT *font = soft_font(fontID, code);
    if (!font) {
        DBGwarn(DBGPDI1FONTS, "Font %d not downloaded in PDIcdelete!\n", fontID);
        return;
    }
    bool existed = font->scalable ? font->engineHandle.soft && PDIscldelete(font->engineHandle, code)
                                  : font->tbheads.get(code) != nullptr;
    if (!existed) {
        FONT_TRACE(FAILURES, "PDIcdelete says char. %d not in font \"%.*s\"\n", code, name_length,
                   font->name.data());
        return;
    }
    DBGprint(DBGPDI1FONTS, trace_changes, "PDIcdelete removes char. %d from %s font \"%.*s\"\n",
             code, font->scalable ? "scalable" : "bitmap", name_length, font->name.data());
    font->tbheads.remove(code);
    forget_images(font, code);
}
