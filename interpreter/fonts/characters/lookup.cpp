// The characters of the current font: from its caches, or rendered or derived for them.
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

// Negative codes stand for characters of another font.
PDIcharTable &cache_for(std::int32_t mapped)
{
    return mapped < 0 ? PDIsf->borrowed : PDIsf->chrheads;
}

// A character that can't be cached is printed all the same.
void cache(PDIcharTable &table, std::uint16_t key, const RefPtr<DLCharacter> &character)
{
    if (character && !character->FRSdata && !table.store(key, character))
        FONT_TRACE(FAILURES, "Can't allocate char head for \"%.*s\"\n", FONT_NAME(*PDIf));
}

// Draws the character as text; of a large one, only the top left corner.
void print_picture(int code, const DLCharacter &character, PDIpoint advance)
{
    constexpr int most_rows = 32, most_columns = 40;
    BIOSprintf("char %d\n", code);
    BIOSprintf("orig = %d, %d\n", character.xOffset, character.yOffset);
    BIOSprintf("dim = %d, %d\n", character.width, character.height);
    BIOSprintf("setwidth = %f, %f\n", advance.x, advance.y);
    for (int y = 0; y < std::min<int>(character.height, most_rows); ++y) {
        char line[most_columns + 1]{};
        for (int x = 0; x < std::min<int>(character.width, most_columns); ++x)
            line[x] = DLbitAt(character.row(y), x) ? '*' : '-';
        BIOSprintf("%s\n", line);
    }
    if (character.height > most_rows)
        BIOSprintf(". . .\n");
}

void trace_image(int code, const DLCharacter &character, PDIpoint advance)
{
    if (character.FRSdata) {
        BIOSprintf("  font \"%.*s\" gets an outline!\n", FONT_NAME(*PDIsf));
        return;
    }
    print_picture(code, character, advance);
    constexpr double set_widths_per_unit = SET_WIDTH_PER_INCH / 300.0;  // traced in 1/300 inch
    BIOSprintf("  font \"%.*s\" gets char. %d at %p:  %d x %d, set width %.4g, bitmap at %p\n",
               FONT_NAME(*PDIsf), code, &character, character.width, character.height,
               character.setWidth / set_widths_per_unit, character.bits);
}

RefPtr<DLCharacter> PDIsfchar(int code, std::int32_t mapped)
{
    FONT_TRACE(CHARACTERS, "PDIsfchar(%d) in font %d at %.3g point, RIP code %d\n", code, PDIf->ID,
               PDI1.pointSize / SIZE_UNITS_PER_POINT, mapped);
    FRSchar rendered;
    FRSresult result = FRSripchar(PDIsf->setting, mapped, rendered);
    if (result == FRS_LIMCHEK) {
        PDI1waitForMemory();
        result = FRSripchar(PDIsf->setting, mapped, rendered);
    }
    if (result != FRS_OK) {
        DBGwarn(DBGPDI1FONTS, "Font \"%.*s\" character %d - error %d from FRSripchar(%d)!\n",
                FONT_NAME(*PDIf), mapped, result, mapped);
        return nullptr;
    }
    RefPtr<DLCharacter> character = PDIsfbuildchar(rendered, PDIsf->rot);
    if (character && FONT_IS_TRACED(IMAGES))
        trace_image(code, *character, rendered.advance);
    cache(cache_for(mapped), std::abs(mapped), character);
    return character;
}

RefPtr<DLCharacter> derive(std::uint16_t key)
{
    FONT *base = PDIfbase(PDIf);
    RefPtr<DLCharacter> source = RefShare(PDIcget(base, key));
    if (!source) {
        FONT_TRACE(CHARACTERS, "  can't derive %d in \"%.*s\"\n", key, FONT_NAME(*PDIf));
        return nullptr;
    }
    RefPtr<DLCharacter> character = PDIfderivechar(source.get(), base->layout(), PDIf->layout());
    if (!character) {
        DBGwarn(DBGPDI1FONTS, "Failed for font \"%.*s\", character %d\n", FONT_NAME(*PDIf), key);
        PDI1waitForMemory();
    }
    cache(PDIf->tbheads, key, character);
    return character;
}

RefPtr<DLCharacter> find(int code, std::int32_t mapped)
{
    if (PDIisMarker(std::abs(mapped)))
        return nullptr;
    if (PDIf->scalable) {
        if (!PDIsf)
            return nullptr;
        DLCharacter *cached = cache_for(mapped).get(std::abs(mapped));
        return cached ? RefShare(cached) : PDIsfchar(code, mapped);
    }
    if (mapped < 0)
        return nullptr;
    DLCharacter *stored = PDIcget(PDIf, mapped);
    return stored || PDIf->Status != StatDerived ? RefShare(stored) : derive(mapped);
}

}  // namespace

PDIfontChar PDIfchar(int code)
{
    std::int32_t mapped = PDI1xlat(code);
    return {find(code, mapped), mapped};
}

// The reference point is that corner of the cursor's pixel which is its top left in the text.
PDIipoint PDIcharCorner(const DLCharacter &character)
{
    constexpr PDIipoint corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    return corners[PDIsf ? PDIsf->rot : PDIf->Rot] +
           PDIipoint{character.xOffset, -character.yOffset};
}

std::optional<PDIfoundChar> PDI1findchar(int code)
{
    auto [record, mapped] = PDIfchar(code);
    if (!record && mapped != CHAR_BLANK)
        return std::nullopt;
    if (!record)
        return PDIfoundChar{.glyph = {.kind = GLYPH_BLANK}};
    PDIglyph glyph = record->glyph();
    glyph.offset = PDIcharCorner(*record);
    return PDIfoundChar{std::move(record), glyph};
}

RefPtr<DLCharacter> PDIsfbuildchar(FRSchar character, PDIrotation direction)
{
    // Float rounding leaves a whole width slightly too small, which truncation would make worse.
    constexpr double margin = 0.01;
    PDIipoint along = PDIdirectionVector(direction);
    double piu = PIU_PER_INCH * (double{character.advance.x} * along.x / PDI1res.x +
                                 double{character.advance.y} * along.y / PDI1res.y);
    int total = std::max(PDItoInt(piu + margin), 0);
    if (total > DEVCOORD_MAX * PIU_PER_SET_WIDTH) {
        DBGwarn(DBGPDI1FONTS, "Font width too large (%f > MAXDEVCOORD)!\n",
                piu / PIU_PER_SET_WIDTH);
        return nullptr;
    }
    RefPtr<DLCharacter> record = character.image ? std::move(character.image) : PDIcblank({});
    if (!record) {
        FONT_TRACE(FAILURES, "no room for blank char!\n");
        return nullptr;
    }
    record->set_advance_piu(total);

    // The row of the cursor is the last one above the baseline.
    record->xOffset -= along.y;
    record->yOffset -= along.x;
    return record;
}
