/*
 * Finds a glyph's metrics and data in a TrueType font by way of its table directory.
 * TTreadTables() looks the tables up once and keeps spans into the caller's data, which must
 * outlive them. An absent table is an empty span, and what is read from it counts as 0.
 */
#include "interpreter/fonts/scaler/truetype.h"

#include <algorithm>

namespace {

byte_span findTable(byte_span data, std::string_view tag)
{
    // The count follows the 4-byte version; the 6 bytes skipped after it only serve binary
    // searches.
    byte_reader directory = readerAt(data, 4);
    int count = directory.be16();
    directory.skip(6);
    for (; count > 0 && !directory.failed(); --count) {
        std::string_view name = directory.text(4);
        directory.skip(4);  // the checksum
        std::uint32_t offset = directory.be32(), length = directory.be32();
        if (name == tag)
            return readerAt(data, offset).bytes(length);
    }
    return {};
}

}  // namespace

std::optional<TTtables> TTreadTables(byte_span data)
{
    byte_span head = findTable(data, "head"), hhea = findTable(data, "hhea");
    TTtables tables{.unitsPerEm = readerAt(head, 18).be16(),
                    .descender = std::int16_t(readerAt(hhea, 6).be16()),
                    .longMetrics = readerAt(hhea, 34).be16(),
                    .longOffsets = readerAt(head, 50).be16() != 0,
                    .hmtx = findTable(data, "hmtx"),
                    .loca = findTable(data, "loca"),
                    .glyf = findTable(data, "glyf")};
    return tables.unitsPerEm != 0 ? std::optional{tables} : std::nullopt;
}

// Glyphs behind the long metrics have only a bearing, and share the last advance.
TTmetrics TTtables::metrics(std::uint16_t glyph) const
{
    if (longMetrics == 0)
        return {};
    // With 3 long metrics, glyph 5 has its bearing at 2 * (3 + 5) = 16, behind 12 bytes of long
    // metrics and two bearings.
    int bearingOffset = glyph < longMetrics ? 4 * glyph + 2 : 2 * (longMetrics + glyph);
    int advanceOffset = 4 * std::min<int>(glyph, longMetrics - 1);
    return {std::int16_t(readerAt(hmtx, bearingOffset).be16()),
            readerAt(hmtx, advanceOffset).be16()};
}

byte_span TTtables::outline(std::uint16_t glyph) const
{
    byte_reader offsets = readerAt(loca, glyph * (longOffsets ? 4 : 2));
    // Short offsets are stored halved.
    auto next = [&] { return longOffsets ? offsets.be32() : offsets.be16() * 2u; };
    std::uint32_t start = next(), end = next();
    // Equal offsets mark a glyph without an outline, such as the space.
    return start < end ? readerAt(glyf, start).bytes(end - start) : byte_span{};
}
