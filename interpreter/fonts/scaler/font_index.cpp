#include "interpreter/fonts/scaler/font_index.h"

#include "interpreter/fonts/trace.h"

namespace {

constexpr std::uint16_t end_of_list = 0xffff;

// The data has its format, continuation, descriptor size and class; then the size from here on, the
// glyph ID and the outline.
std::optional<scl_glyph> readPCLcharacter(byte_span descriptor)
{
    byte_reader in = readerAt(descriptor, 2 + readerAt(descriptor, 2).u8());
    constexpr std::size_t counted_before_outline = 4;  // the size itself and the glyph ID
    std::size_t size = std::max<std::size_t>(in.be16(), counted_before_outline);
    scl_glyph glyph{.glyph_id = in.be16()};
    glyph.outline = in.bytes(std::min(size - counted_before_outline, in.left()));
    return in.failed() ? std::nullopt : std::optional{glyph};
}

// The data has its format, class and size. Classes 1 and 2 bring their metrics, and class 2 a top
// bearing too. The glyph ID and the outline follow.
std::optional<scl_glyph> readXLcharacter(byte_span descriptor)
{
    byte_reader in = readerAt(descriptor, 1);
    int characterClass = in.u8();
    in.skip(2);
    scl_glyph glyph{};
    if (characterClass >= 1)
        glyph.metrics = {std::int16_t(in.be16()), in.be16()};
    if (characterClass == 2)
        in.skip(2);
    glyph.glyph_id = in.be16();
    glyph.outline = in.rest();
    return in.failed() || characterClass > 2 ? std::nullopt : std::optional{glyph};
}

// The galley character of a code. The segment has its format, the default and the number of ranges;
// then the first code, the last code and the character of each.
std::optional<std::uint16_t> FFPCLrangeLookup(byte_span galley, std::uint16_t code)
{
    byte_reader in = readerAt(galley, 2);
    std::uint16_t defaultCharacter = in.be16();
    for (int ranges = in.be16(); ranges > 0 && !in.failed(); --ranges) {
        std::uint16_t first = in.be16(), last = in.be16(), character = in.be16();
        if (code >= first && code <= last && !in.failed())
            return character;
    }
    return galley.empty() ? std::nullopt : std::optional{defaultCharacter};
}

struct glyph_pair {
    std::uint16_t horizontal, vertical;
};

// The first pair of a "VT" segment that has the glyph on the given side.
std::optional<glyph_pair> findPair(byte_span pairs, std::uint16_t glyph_pair::*side,
                                   std::uint16_t glyph)
{
    for (byte_reader in{pairs}; in.left() >= 4;) {
        glyph_pair pair{in.be16(), in.be16()};
        if (pair.horizontal == end_of_list)
            break;
        if (pair.*side == glyph)
            return pair;
    }
    return std::nullopt;
}

std::uint16_t FFPCLvertSubst(byte_span pairs, std::uint16_t glyph)
{
    std::optional<glyph_pair> pair = findPair(pairs, &glyph_pair::horizontal, glyph);
    return pair ? pair->vertical : glyph;
}

// 0, the font's sign for a missing character, when the file doesn't have the code. A code list has
// each code less 1 (2 bytes) with its glyph (4 bytes), a code table only the glyphs (4 bytes).
std::uint16_t glyphOfFile(const scl_font_header &font, std::uint16_t code)
{
    if (code >= font.firstCode && code <= font.lastCode && font.codeList.empty())
        return readerAt(font.codeTable, 4 * (code - font.firstCode) + 2).be16();
    for (byte_reader in{font.codeList}; in.left() >= 6;) {
        std::uint16_t listed = in.be16() + 1, glyph = in.be32();
        if (listed == code)
            return glyph;
        if (listed == end_of_list)
            break;
    }
    return 0;
}

// Takes the glyph from another character that has it, since composite glyphs may need it.
void replacePart(scl_font_idx &font, std::uint16_t id)
{
    font.glyphs.remove(id);
    font.characters.forEach([&](std::uint16_t, scl_chr_type *character) {
        if (character->glyph.glyph_id == id && !font.glyphs.get(id))
            (void)font.glyphs.store(id, RefShare(character));
    });
}

}  // namespace

std::optional<scl_glyph> scl_font_idx::byGlyphID(std::uint16_t id) const
{
    if (kind == FRSfontKind::massStorage)
        return scl_glyph{id, tables.outline(id)};
    const scl_chr_type *character = glyphs.get(id);
    return character ? std::optional{character->glyph} : std::nullopt;
}

std::optional<scl_glyph> scl_font_idx::byCode(std::uint16_t code, bool vertical) const
{
    if (kind == FRSfontKind::massStorage)
        return byGlyphID(glyphOfFile(*this, code));
    const scl_chr_type *character = characters.get(code);
    if (!character)
        if (std::optional<std::uint16_t> galleyCode = FFPCLrangeLookup(galley, code))
            character = characters.get(*galleyCode);
    if (!character)
        return std::nullopt;
    const scl_glyph &own = character->glyph;
    std::uint16_t twin = vertical ? FFPCLvertSubst(verticalGlyphs, own.glyph_id) : own.glyph_id;
    return twin == own.glyph_id ? own : byGlyphID(twin).value_or(own);
}

scl_font_idx *sclCreateFont(const scl_font_header &header)
{
    void *memory = PDI1fontAlloc(sizeof(scl_font_idx));
    return memory ? new (memory) scl_font_idx{header} : nullptr;
}

FRSresult FRScopydlfont(FRSfonthandle original, FRSfonthandle &copy)
{
    copy = {.resident = original.resident};
    if (!original.soft)
        return FRS_OK;
    scl_font_idx *font = sclCreateFont(*original.soft);
    if (!font || !font->characters.share(original.soft->characters) ||
        !font->glyphs.share(original.soft->glyphs)) {
        FRSdeldlfont({.soft = font});
        return FRS_LIMCHEK;
    }
    font->num_chr = original.soft->num_chr;
    copy.soft = font;
    return FRS_OK;
}

void FRSdeldlfont(FRSfonthandle handle)
{
    if (!handle.soft)
        return;
    std::destroy_at(handle.soft);
    PDI1fontFree(handle.soft);
}

FRSinsertion PDIsclinsert(FRSfonthandle handle, std::uint16_t code, byte_span descriptor)
{
    scl_font_idx *font = handle.soft;
    if (!font || font->kind == FRSfontKind::massStorage)
        return {FRS_BADFONT};
    bool encoded = code != FRS_UNENCODED;
    if (encoded && !font->characters.get(code) && font->num_chr >= font->limit)
        return {FRS_ILLEGALCODE};

    RefPtr<scl_chr_type> character = sclCopyBlock<scl_chr_type>(descriptor);
    if (!character)
        return {FRS_LIMCHEK};
    auto read = font->kind == FRSfontKind::pcl ? readPCLcharacter : readXLcharacter;
    std::optional<scl_glyph> glyph = read(character->bytes);
    if (!glyph)
        return {FRS_NOCHAR};
    character->glyph = *glyph;
    character->hasCode = encoded;
    if (!font->glyphs.reserve(glyph->glyph_id) || (encoded && !font->characters.reserve(code)))
        return {FRS_LIMCHEK};

    // A new glyph changes no character that needs it as a part, since that has failed so far. But
    // one that lacked its vertical form was drawn without it.
    bool affectsOthers = font->characters.get(code) || font->glyphs.get(glyph->glyph_id) ||
                         findPair(font->verticalGlyphs, &glyph_pair::vertical, glyph->glyph_id);
    if (encoded) {
        PDIscldelete(handle, code);
        if (font->characters.store(code, character))
            ++font->num_chr;
    }
    // A glyph that came without a code is there for the composite ones, and can't be deleted.
    const scl_chr_type *part = font->glyphs.get(glyph->glyph_id);
    bool keepsPart = encoded && part && !part->hasCode;
    bool stored = keepsPart || font->glyphs.store(glyph->glyph_id, std::move(character));
    return {stored ? FRS_OK : FRS_LIMCHEK, affectsOthers};
}

bool PDIscldelete(FRSfonthandle handle, std::uint16_t code)
{
    scl_font_idx *font = handle.soft;
    scl_chr_type *character = font ? font->characters.get(code) : nullptr;
    if (!character)
        return false;
    std::uint16_t id = character->glyph.glyph_id;
    bool was_part = font->glyphs.get(id) == character;
    font->characters.remove(code);
    --font->num_chr;
    if (was_part)
        replacePart(*font, id);
    return true;
}

bool PDIsclhas(FRSfonthandle handle, std::uint16_t code)
{
    const scl_font_idx *font = handle.soft;
    if (font && font->kind == FRSfontKind::massStorage)
        return glyphOfFile(*font, code) != 0;
    return font && font->characters.get(code);
}

int PDIsclcount(FRSfonthandle font)
{
    return font.soft ? font.soft->num_chr : 0;
}

void PDIsclDumpIndex(FRSfonthandle handle)
{
    const scl_font_idx *font = handle.soft;
    if (!font)
        return;
    BIOSprintf("Downloaded FRS FID %p: font \"%.*s\", %d chars:\n", font, FONT_NAME(*font),
               font->num_chr);
    int position = 0;
    font->characters.forEach([&](int code, const scl_chr_type *character) {
        BIOSprintf("%4d)  #%d, %d bytes at %p, glyph %d\n", position++, code,
                   int(character->bytes.size()), character->bytes.data(),
                   character->glyph.glyph_id);
    });
}
