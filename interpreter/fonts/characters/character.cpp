#include "interpreter/fonts/characters/character.h"

#include <algorithm>

#include "interpreter/graphics/text/characters.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

void DLCharacterRelease(RefCountObject *object, const char *file, int line)
{
    PDI1fontFree(object, file, line);
}

RefPtr<DLCharacter> create(PDIipoint size, std::size_t words)
{
    if (std::min(size.x, size.y) < 0 || std::max(size.x, size.y) > MAX_CHARACTER_SIZE)
        return nullptr;
    void *block = PDI1fontAlloc(sizeof(DLCharacter) + words * sizeof(std::uint32_t));
    if (!block)
        return nullptr;
    auto *character = new (block) DLCharacter{};
    character->refCount = 1;
    character->release = DLCharacterRelease;
    character->bits = reinterpret_cast<std::uint32_t *>(character + 1);
    character->width = size.x;
    character->height = size.y;
    character->widthBytes = DLrowBytes(size.x, 1);
    character->wordCount = words;
    std::ranges::fill(character->words(), 0);
    return RefAdopt(character);
}

void clear_beyond_width(DLCharacter &character)
{
    if (int used = character.width % 32)
        for (int y = 0; y < character.height; ++y)
            character.row(y)[character.width / 32] &= ~(UINT32_MAX >> used);
}

}  // namespace

PDIglyph DLCharacter::glyph() const
{
    PDIglyphKind kind = FRSdata ? GLYPH_FLOAT_OUTLINE : hasInk() ? GLYPH_BITMAP : GLYPH_BLANK;
    return {{xOffset, -yOffset}, size(), kind, words()};
}

RefPtr<DLCharacter> PDIcblank(PDIipoint size)
{
    std::size_t row_words = DLrowBytes(std::clamp(size.x, 0, MAX_CHARACTER_SIZE), 1) / 4;
    return create(size, row_words * size.y);
}

RefPtr<DLCharacter> PDIcoutline(PDIipoint size, std::size_t words)
{
    RefPtr<DLCharacter> character = create(size, words);
    if (character)
        character->FRSdata = true;
    return character;
}

RefPtr<DLCharacter> PDIcmake(PDIipoint size, PDIipoint offset, int setWidth, byte_span rows,
                             std::size_t rowBytes)
{
    RefPtr<DLCharacter> character = PDIcblank(size);
    if (!character)
        return nullptr;
    character->xOffset = offset.x;
    character->yOffset = offset.y;
    character->setWidth = std::clamp(setWidth, 0, UINT16_MAX);
    for (int y = 0; y < size.y && y * rowBytes < rows.size(); ++y) {
        byte_span row = rows.subspan(y * rowBytes);
        std::size_t count = std::min({row.size(), rowBytes, std::size_t(size.x + 7) / 8});
        for (std::size_t i = 0; i < count; ++i)
            character->row(y)[i / 4] |= std::uint32_t{row[i]} << (24 - i % 4 * 8);
    }
    clear_beyond_width(*character);
    return character;
}

DLresult PDIcdraw(DLCharacter *character, PDIipoint corner)
{
    if (!character->hasInk())
        return DL_UNCHANGED;
    if (!character->FRSdata)
        return CDLPutClippedCharacterOnDL(character, corner);
    return PDI1char2page(corner, character->glyph()) == PDI_LIMCHEK ? DL_ALLOCFAIL : DL_SUCCESS;
}
