// Makes soft fonts from the headers of PCL 5 and PCL XL, and from files. High bytes come first.
//
//     PCL 5 descriptor   2 format   3 font type   4, 23 style, high and low   6 baseline
//                        13 spacing   14 symbol set   16 pitch   24 weight   25 typeface, low first
//                        27 serif style   36 first, last code   42 cap height   48 name   64 em
//                        66 underline position
//     segment            ID (2), size (4; in PCL 5's format 15, 2), data
//     file               2 type   8 size of a block; the block; the descriptor; a directory of
//                        IDs (2) and offsets (4), up to the ID 0xffff
//     its descriptor     2 spacing   3 weight   4 style   6 typeface   26 em   28 pitch
//                        34 font type   36 symbol set   38 first code - 1   40 last code
#include "interpreter/fonts/scaler/font_index.h"
#include "interpreter/fonts/trace.h"

namespace {

// The limit for fonts with two-byte codes. PDIsclinsert refuses a new code once a font holds as
// many characters as its limit.
constexpr int all_characters = 0xffff;

// Returns the error, so that a caller can trace and fail in one statement.
FRSresult noSpace(const char *caller, const char *what)
{
    DBGprint(DBGFONTFUSION, FRS_TRACE, "%s: not enough space for %s\n", caller, what);
    return FRS_LIMCHEK;
}

// Copies the header into a new font. The handle is overwritten even on failure, and then has no
// soft font.
FRSresult create(const char *caller, const scl_font_header &header, FRSfonthandle &handle)
{
    handle = {.soft = sclCreateFont(header)};
    return handle.soft ? FRS_OK : noSpace(caller, "new font list entry");
}

// --- PCL 5

constexpr int truetype_format = 15, universal_format = 16;  // the latter has 4-byte segment sizes

// Views into the data that was read, not copies. A segment that didn't occur stays empty.
struct PCLsegments {
    byte_span global, complement, enhancement, galley, verticalGlyphs;
};

// Collects the known segments up to the null segment or the end of the data. If an ID occurs
// twice, the later one wins.
PCLsegments readPCLsegments(byte_span data, bool longSizes)
{
    PCLsegments found;
    for (byte_reader in{data}; in.left() > 0;) {
        std::uint16_t segment = in.be16();
        // The body is taken before its ID is examined, so that an unknown segment is passed over
        // and the next one is read from the right place.
        byte_span body = in.bytes(longSizes ? in.be32() : in.be16());
        switch (segment) {
        case FRSsegmentID("GT"):
            found.global = body;
            break;
        case FRSsegmentID("CC"):
            found.complement = body;
            break;
        case FRSsegmentID("CE"):
            found.enhancement = body;
            break;
        case FRSsegmentID("GC"):
            found.galley = body;
            break;
        case FRSsegmentID("VT"):
            found.verticalGlyphs = body;
            break;
        case FRS_NULL_SEGMENT:
            return found;
        }
    }
    return found;
}

// Indexes the descriptor without checks, so the caller must have made sure of its 72 bytes.
FRSfontinfo describePCLfont(byte_span descriptor, const PCLsegments &segments)
{
    auto word = [&](int offset) { return readerAt(descriptor, offset).be16(); };
    // Typeface and style are each put together from two bytes: 218 at offset 25 and 64 at offset
    // 26 give 64 * 256 + 218 = 16602, which is FRS_ARIAL.
    FRSfontinfo info{.typeface = std::uint16_t(descriptor[26] << 8 | descriptor[25]),
                     .style = std::uint16_t(descriptor[4] << 8 | descriptor[23]),
                     .weight = std::int8_t(descriptor[24]),
                     .em = word(64),
                     .pitch = word(16),
                     .capHeight = word(42),
                     .baseline = std::int16_t(word(6)),
                     .underline = std::int16_t(word(66)),
                     .symbolSet = word(14),
                     .fontType = PDIfontType(descriptor[3]),
                     .firstCode = word(36),
                     .lastCode = word(38),
                     .monospaced = descriptor[13] == 0,
                     .serif = (descriptor[27] & 0x80) != 0,
                     .points72 = true};
    std::ranges::copy(byte_reader{segments.complement}.bytes(info.complement.size()),
                      info.complement.begin());
    // By default the font serves its own weight only. A two-byte font may widen this with its "CE"
    // segment.
    info.weightMask = FRSweightBit(info.weight);
    if (info.fontType == FONT_TWOBYTE && !segments.enhancement.empty()) {
        constexpr std::uint32_t can_be_slanted = 0x2;
        byte_reader enhancement{segments.enhancement};
        info.canOblique = enhancement.be32() & can_be_slanted;
        // The mask follows the 4 bytes of flags, so the flags must be read first.
        info.weightMask = enhancement.be16();
    }
    return info;
}

// --- PCL XL

FRSsegmentResult readXLsegments(scl_font_header &font)
{
    // Stays empty until a "GT" segment has been read, without which the null segment can't
    // complete the font.
    std::optional<TTtables> tables;
    // Only the returns end this loop: the null segment ends a good font, and data that runs out
    // before it makes the reader fail.
    for (byte_reader in{font.segments->bytes};;) {
        std::uint16_t segment = in.be16();
        std::uint32_t size = in.be32();
        if (segment == FRS_NULL_SEGMENT && size != 0)
            return FRSsegmentResult::badNullSegment;
        byte_span body = in.bytes(size);
        if (in.failed())
            return FRSsegmentResult::missingSegment;

        switch (segment) {
        case FRSsegmentID("GT"):
            tables = TTreadTables(body);
            if (!tables)
                return FRSsegmentResult::badGlobalData;
            font.tables = *tables;
            break;
        case FRSsegmentID("GC"):
            // A view into the block that the font owns, so it stays valid as long as the font
            // keeps its segments.
            font.galley = body;
            if (body.empty())
                return FRSsegmentResult::badGalley;
            break;
        case FRSsegmentID("VT"):
            font.verticalGlyphs = body;
            if (body.empty())
                return FRSsegmentResult::badVerticalTx;
            break;
        case FRSsegmentID("VE"):
            // The segment must not be empty, but its contents aren't kept.
            if (body.empty())
                return FRSsegmentResult::badVerticalExclude;
            break;
        case FRSsegmentID("VI"):
            break;
        case FRS_NULL_SEGMENT:
            return tables ? FRSsegmentResult::ok : FRSsegmentResult::missingSegment;
        default:
            // Stricter than readPCLsegments, which passes over the IDs that it doesn't know.
            return FRSsegmentResult::unknownSegment;
        }
    }
}

// --- files

constexpr int truetype_file_types[] = {0x012c, 0x0131};

// Fills in the font's tables and its way from codes to glyphs. It succeeds only with a "TT" entry
// and at least one of "CH" and "GH". The reader is a copy, so the caller's position doesn't move.
bool readDirectory(byte_reader directory, byte_span file, scl_font_header &font)
{
    std::optional<TTtables> tables;
    for (std::uint16_t entry; (entry = directory.be16()) != FRS_NULL_SEGMENT;) {
        // Offsets count from the start of the file, not from the directory.
        byte_reader data = readerAt(file, directory.be32());
        if (entry == FRSsegmentID("CH")) {
            // No length is read for this entry, so the view runs to the end of the file.
            // glyphOfFile stops at the code it seeks or at the end mark of the list.
            font.codeList = data.rest();
        } else if (entry == FRSsegmentID("GH")) {
            font.codeTable = data.rest();
        } else if (entry == FRSsegmentID("TT")) {
            // Here the data starts with its own size in 4 bytes.
            tables = TTreadTables(data.bytes(data.be32()));
        } else if (entry != FRSsegmentID("DC") && entry != FRSsegmentID("PA")) {
            DBGprint(DBGFONTFUSION, FRS_TRACE, "Mass storage font \"%.*s\" bad format 0x%X\n",
                     FONT_NAME(font), entry);
            return false;
        }
    }
    if (font.codeList.empty() && font.codeTable.empty()) {
        DBGprint(DBGFONTFUSION, FRS_TRACE, "Missing cmap table in the mass storage font: %.*s\n",
                 FONT_NAME(font));
        return false;
    }
    font.tables = tables.value_or(TTtables{});
    return tables.has_value();
}

// A file doesn't say which collections of characters the font lacks: the set bits of the
// complement. An unbound font is taken to have all those for Unicode (bits 31 to 22), and a bound
// one none, since it prints its own symbol set only. The last three bits say that the font is
// indexed by Unicode.
FRSfontinfo describeFile(byte_span descriptor, bool isBound)
{
    auto word = [&](int offset) { return readerAt(descriptor, offset).be16(); };
    // The pitch is converted from the file's own em to FRS_EM: 600 in an em of 1000 becomes 0.6 of
    // FRS_EM. An em of 0 counts as 1, to avoid dividing by zero.
    FRSfontinfo info{.typeface = word(6),
                     .style = word(4),
                     .weight = std::int8_t(descriptor[3]),
                     .em = FRS_EM,
                     .pitch = std::uint16_t(word(28) * FRS_EM / std::max<int>(word(26), 1)),
                     .fontType = FONT_UNBOUND_UNICODE,
                     .complement = {0xff, 0xff, 0xff, 0xff, 0x00, 0x3f, 0xff, 0xfe},
                     .monospaced = descriptor[2] == 0,
                     .points72 = true};
    info.weightMask = FRSweightBit(info.weight);
    if (isBound) {
        info.symbolSet = word(36);
        info.fontType = PDIfontType(descriptor[34]);
        // The file stores the code before the first one: 31 means that the font starts at 32.
        info.firstCode = word(38) + 1;
        info.lastCode = word(40);
        // These two bytes are bits 31 to 16. The values 0x00 and 0x3f had left bits 31 to 22
        // clear; now all are set.
        info.complement[4] = info.complement[5] = 0xff;
    }
    return info;
}

}  // namespace

// Creates the font only after all checks have passed. `info` may already be filled in when
// FRS_BADFONT is returned, so it counts only with FRS_OK.
FRSresult FRSsetdlfont(byte_span descriptor, byte_span data, FRSfonthandle &handle,
                       FRSfontinfo &info)
{
    constexpr std::size_t descriptor_size = 72;
    if (descriptor.size() < descriptor_size)
        return FRS_BADFONT;
    int format = descriptor[FRS_FORMAT_OFFSET];
    if (format != truetype_format && format != universal_format) {
        DBGwarn(DBGPDI1FONTS, "Unknown downloaded font format %d\n", format);
        return FRS_BADFONT;
    }
    // The segments are copied first and then read from the copy, because the font keeps views into
    // them after the caller's data may be gone.
    scl_font_header font{.kind = FRSfontKind::pcl, .segments = sclCopyBlock<scl_block>(data)};
    if (!font.segments)
        return noSpace("FFPCLsetdlfont", "new font header");

    PCLsegments segments = readPCLsegments(font.segments->bytes, format == universal_format);
    std::optional<TTtables> tables = TTreadTables(segments.global);
    info = describePCLfont(descriptor, segments);
    // An unbound font must bring a "CC" segment, which says what characters it lacks.
    if (!tables || info.em == 0 ||
        (info.fontType == FONT_UNBOUND_UNICODE && segments.complement.empty()))
        return FRS_BADFONT;

    std::copy_n(&descriptor[FRS_NAME_OFFSET], font.name.size(), font.name.begin());
    font.em = info.em;
    // PDIsclinsert compares the number of characters with this, so a font can't hold more codes
    // than its range has.
    font.limit = info.codeCount();
    font.searchFont = &FRSsubstituteFont(info.monospaced, info.weight, info.serif);
    font.tables = *tables;
    font.galley = segments.galley;
    font.verticalGlyphs = segments.verticalGlyphs;
    if (FRSresult error = create("FFPCLsetdlfont", font, handle))
        return error;
    // The name must be taken from the new font, since `font` is gone on return. The view lasts
    // until that font is deleted.
    info.name = {handle.soft->name.data(), font.name.size()};
    return FRS_OK;
}

// Unlike the PCL 5 function, this reports no traits, and a failure is told as the result of
// reading the segments.
FRSsegmentResult FRSsetdlxlfont(byte_span segments, int characters, FRSfonthandle &handle)
{
    // The number limits fonts with single-byte codes only.
    scl_font_header font{.kind = FRSfontKind::pclxl,
                         .limit = characters > 256 ? all_characters : characters,
                         .segments = sclCopyBlock<scl_block>(segments)};
    // Without its own copy of the segments there is nothing to read, so a failed copy ends up as
    // the same error as a failed creation below.
    FRSsegmentResult result = font.segments ? readXLsegments(font) : FRSsegmentResult::noMemory;
    if (result == FRSsegmentResult::ok && create("FFPCLsetdlxlfont", font, handle) != FRS_OK)
        return FRSsegmentResult::noMemory;
    return result;
}

// The file isn't copied: the font's code list and code table are views into it, so its bytes must
// stay in place as long as the font or a copy of it lives.
FRSresult FRSaddMassStorageFont(std::string_view name, byte_span file, FRSfonthandle &handle,
                                FRSfontinfo &info)
{
    constexpr std::size_t descriptor_size = 44;
    if (int type = readerAt(file, 2).be16(); !std::ranges::count(truetype_file_types, type))
        return FRS_BADFONT;
    scl_font_header font{.kind = FRSfontKind::massStorage};
    // Short names are padded with blanks and long ones are cut. This comes before the directory is
    // read, since the traces there print the name.
    font.name.fill(' ');
    name.copy(font.name.data(), font.name.size());

    byte_reader in = readerAt(file, 8);
    // The size doesn't count its own two bytes. With a block of 6 bytes, the descriptor starts at
    // 8 + 2 + 6 = 16 and the directory at 16 + 44 = 60.
    in.skip(in.be16());
    byte_span descriptor = in.bytes(descriptor_size);
    if (in.failed() || !readDirectory(in, file, font))
        return FRS_BADFONT;

    // A code list makes the font unbound. With only a code table, its glyphs are indexed from the
    // first code, so it is bound to its symbol set.
    bool isBound = font.codeList.empty();
    info = describeFile(descriptor, isBound);
    // glyphOfFile needs this range to index the code table: if the first code is 32, code 65 has
    // entry 33.
    font.firstCode = info.firstCode;
    font.lastCode = info.lastCode;
    if (FRSresult error = create("FFPCLaddMassStorageFont", font, handle))
        return error;
    info.name = {handle.soft->name.data(), font.name.size()};
    return FRS_OK;
}
