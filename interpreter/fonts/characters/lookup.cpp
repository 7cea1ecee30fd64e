// The characters of the current font: from its caches, or rendered or derived for them.
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

constexpr std::uint32_t trace_images = 0x2, trace_characters = 0x4;
constexpr int name_length = std::tuple_size_v<FontName>;

// Negative codes stand for characters of another font.
PDIcharTable &cache_for(std::int32_t mapped)
{
    return mapped < 0 ? PDIsf->borrowed : PDIsf->chrheads;
}

// A character that can't be cached is printed all the same.
void cache(PDIcharTable &table, std::uint16_t key, const RefPtr<DLCharacter> &character)
{
    if (character && !character->FRSdata && !table.store(key, character))
        FONT_TRACE(FAILURES, "Can't allocate char head for \"%.*s\"\n", name_length,
                   PDIf->name.data());
}

// Of a large character, only the top left corner.
void print_picture(int code, const DLCharacter &character)
{
    constexpr int most_rows = 32, most_columns = 40;
    BIOSprintf("char %d\n", code);
    BIOSprintf("orig = %d, %d\n", character.xOffset, character.yOffset);
    BIOSprintf("dim = %d, %d\n", character.width, character.height);
    for (int y = 0; y < std::min<int>(character.height, most_rows); ++y) {
        char line[most_columns + 1]{};
        for (int x = 0; x < std::min<int>(character.width, most_columns); ++x)
            line[x] = DLbitAt(character.row(y), x) ? '*' : '-';
        BIOSprintf("%s\n", line);
    }
    if (character.height > most_rows)
        BIOSprintf(". . .\n");
}

RefPtr<DLCharacter> PDIsfchar(int code, std::int32_t mapped)
{
    DBGprint(DBGPDI1FONTS, trace_characters,
             "PDIsfchar(%d) in font %d at %.3g point, RIP code %d\n", code, PDIf->ID,
             PDI1.pointSize / SIZE_UNITS_PER_POINT, mapped);
    FRSchar rendered;
    FRSresult result = FRSripchar(PDIsf->setting, mapped, rendered);
    if (result == FRS_LIMCHEK) {
        PDI1waitForMemory();
        result = FRSripchar(PDIsf->setting, mapped, rendered);
    }
    if (result != FRS_OK) {
        DBGwarn(DBGPDI1FONTS, "Font \"%.*s\" character %d - error %d from FRSripchar(%d)!\n",
                name_length, PDIf->name.data(), mapped, result, mapped);
        return nullptr;
    }
    RefPtr<DLCharacter> character = PDIsfbuildchar(std::move(rendered), PDIsf->rot);
    if (character && character->FRSdata)
        DBGprint(DBGPDI1FONTS, trace_images, "  font \"%.*s\" gets an outline!\n", name_length,
                 PDIf->name.data());
    else if (character && (DBGmask(DBGPDI1FONTS) & trace_images))
        print_picture(code, *character);
    cache(cache_for(mapped), std::abs(mapped), character);
    return character;
}

RefPtr<DLCharacter> derive(std::uint16_t key)
{
    FONT *mommy = PDIfbase(PDIf);
    RefPtr<DLCharacter> source = RefShare(PDIcget(mommy, key));
    if (!source) {
        DBGprint(DBGPDI1FONTS, trace_characters, "  can't derive %d in \"%.*s\"\n", key,
                 name_length, PDIf->name.data());
        return nullptr;
    }
    RefPtr<DLCharacter> character = PDIfderivechar(source.get(), mommy->layout(), PDIf->layout());
    if (!character) {
        DBGwarn(DBGPDI1FONTS, "Failed for font \"%.*s\", character %d\n", name_length,
                PDIf->name.data(), key);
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
        DLCharacter *cached = PDIsf ? cache_for(mapped).get(std::abs(mapped)) : nullptr;
        return cached || !PDIsf ? RefShare(cached) : PDIsfchar(code, mapped);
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
    // The product is a hair too small for a width that is whole.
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
    record->setWidth = total / PIU_PER_SET_WIDTH;
    record->setWidthFine = total % PIU_PER_SET_WIDTH;

    // The row of the cursor is the last one above the baseline.
    record->xOffset -= along.y;
    record->yOffset -= along.x;
    return record;
}
