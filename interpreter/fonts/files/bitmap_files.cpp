// A built-in file has low bytes first: a header of 60 bytes, 12 bytes for each character, and the
// bitmaps, whose rows are padded to four bytes.
//
//     header     0 "PFNT"   4 flags   6 type   7 name   28 characters   30 symbol set   32 typeface
//                34 weight   35 orientation   36 style   38 resolution y, x
//                42 pitch, its extension   46 height, its extension   50 baseline
//                52 underline position
//     character  0 left, top, width, height   4 advance in 1/600 inch
//                8 place of its bitmap, in words of four bytes
//
// A file on mass storage has high bytes first, a table with the offset of each code's character,
// and rows that are padded to two bytes.
//
//     header     2 format 20   8 offset of the table   14 first, last code   22 baseline
//                32 orientation, spacing   34 symbol set   36 pitch   40 height   46 style
//                48 weight   49 typeface, low byte first   70 resolution x, y
//     character  0 left, top   6 height, width   10 advance in 1/1200 inch   12 rows
#include "interpreter/fonts/files/bitmap_files.h"

#include <algorithm>

#include "interpreter/fonts/files/built_in_format.h"
#include "interpreter/fonts/files/reader_at.h"
#include "interpreter/render/surface/pixel_layout.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

constexpr std::size_t built_in_header_size = 60, entry_size = 12, name_size = 16;
constexpr std::size_t built_in_bitmaps = built_in_header_size + CsetSize * entry_size;

constexpr std::size_t mass_header_size = 74;
constexpr int mass_bitmap_format = 20;
constexpr int least_resolution = 75, greatest_resolution = 2400;

// Null without memory, and for a damaged character.
RefPtr<DLCharacter> PDIfmassChar(byte_reader in, bool &damaged)
{
    PDIipoint offset{std::int16_t(in.be16()), std::int16_t(in.be16())};
    in.skip(2);
    int height = in.be16(), width = in.be16(), advance = in.be16();
    std::size_t row_bytes = (width + 15) / 16 * 2;
    byte_span rows = in.bytes(row_bytes * height);
    damaged = in.failed() || std::max(width, height) > MAX_CHARACTER_SIZE;
    return damaged ? nullptr : PDIcmake({width, height}, offset, advance, rows, row_bytes);
}

}  // namespace

PDIbitmapHeader PDIfbuiltInHeader(byte_span file)
{
    if (file.size() < built_in_bitmaps || !as_text(file).starts_with("PFNT")) {
        BIOSprintf("Invalid built-in bitmap fonts!\n");
        DBGstop();
    }
    auto word = [&](std::size_t offset) { return readerAt(file, offset).le16(); };
    std::string_view name = as_text(file.subspan(7, name_size));
    if (file[6] != BUILT_IN_FONT_TYPE) {
        BIOSprintf("Font \"%.*s\" has wrong header type!\n", int(name.size()), name.data());
        DBGstop();
    }
    DBGassert(word(28) == CsetSize);
    return {.name = name,
            .fontType = FONT_INTERNAL,
            .proportional = bool(file[4] & BUILT_IN_PROPORTIONAL),
            .derivable = bool(file[4] & BUILT_IN_DERIVABLE),
            .symbolSet = word(30),
            .typeface = word(32),
            .style = word(36),
            .weight = std::int8_t(file[34]),
            .orientation = file[35],
            .resolution = {word(40), word(38)},
            .pitch = word(42) << 8 | file[44],
            .height = word(46) << 8 | file[48],
            .baseline = std::int16_t(word(50)),
            .underlinePosition = std::int8_t(file[52]),
            .lastCode = CsetSize - 1};
}

DLCharacter *PDIfbuiltInChar(byte_span file, PDIcharTable &table, std::uint16_t index)
{
    if (table.get(index) || index >= CsetSize)
        return table.get(index);
    byte_reader entry = readerAt(file, built_in_header_size + index * entry_size);
    PDIipoint offset{std::int8_t(entry.u8()), std::int8_t(entry.u8())};
    PDIipoint size{entry.u8(), entry.u8()};
    int advance = entry.le16();
    entry.skip(2);

    std::size_t row_bytes = DLrowBytes(size.x, 1);
    std::size_t bitmap = built_in_bitmaps + 4 * entry.le16();
    byte_span rows = readerAt(file, bitmap).bytes(row_bytes * size.y);
    RefPtr<DLCharacter> character = PDIcmake(size, offset, 2 * advance, rows, row_bytes);
    return character && table.store(index, std::move(character)) ? table.get(index) : nullptr;
}

std::optional<PDIbitmapHeader> PDIfmassHeader(byte_span file)
{
    auto word = [&](std::size_t offset) { return readerAt(file, offset).be16(); };
    if (file.size() < mass_header_size || word(2) != mass_bitmap_format)
        return {};
    std::uint16_t first = word(14), last = word(16);
    auto [least, greatest] = std::minmax({word(70), word(72)});
    if (first > last || file[32] > 3 || least < least_resolution || greatest > greatest_resolution)
        return {};
    return PDIbitmapHeader{.fontType = first < ' '  ? FONT_PC
                                       : last < 128 ? FONT_7BIT
                                                    : FONT_8BIT,
                           .proportional = file[33] != 0,
                           .symbolSet = word(34),
                           .typeface = readerAt(file, 49).le16(),
                           .style = word(46),
                           .weight = std::int8_t(file[48]),
                           .orientation = file[32],
                           .resolution = {word(70), word(72)},
                           .pitch = word(36) << 8,
                           .height = word(40) << 8,
                           .baseline = std::int16_t(word(22)),
                           .firstCode = first,
                           .lastCode = last};
}

bool PDIfmassChars(byte_span file, const PDIbitmapHeader &header, PDIcharTable &table)
{
    byte_reader offsets = readerAt(file, readerAt(file, 8).be16());
    for (int code = header.firstCode; code <= header.lastCode; ++code) {
        std::uint32_t offset = offsets.be32();
        if (offset == 0)
            continue;
        bool damaged;
        RefPtr<DLCharacter> character = PDIfmassChar(readerAt(file, offset), damaged);
        if (!damaged && (!character || !table.store(code, std::move(character))))
            return false;
    }
    return true;
}
