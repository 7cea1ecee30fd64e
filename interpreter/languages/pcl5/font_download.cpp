// A font header is a descriptor, and for some formats more data. High bytes come first.
//
//      0  size of the descriptor       14  symbol set            30  underline position, thickness
//      2  format                       16  pitch, in 1/4 dots    40  pitch and height: 1/1024 dots
//      3  font type                    18  height, the same      48  name, 16 characters
//      4  style, high byte             23  style, low byte       64  format 20: resolution x, y
//      6  baseline                     24  weight                70  format 16: scaling technology
//     12  orientation, spacing         25  typeface, low first
//
// Formats 15 and 16 go on with segments, a reserved byte and a checksum over all from byte 64 on.
#include <algorithm>
#include <array>
#include <cstdio>
#include <string_view>

#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/downloads.h"
#include "interpreter/languages/pcl5/soft_fonts.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

// Turns a downloaded font header into a font in the store and gives it the current ID. The old
// font is deleted before the data is collected, so that happens even when the new header is
// refused. The format then decides the path: plain bitmap formats and format 16 with a "BR"
// segment end in HPFontHeaderBitmap, and outlines in HPStoreScalFont. All of them read the
// descriptor through font_header, whose copy of the first bytes is padded with zeros.
constexpr std::size_t name_offset = 48, common_size = 64, segmented_size = 72;
constexpr std::size_t least_bitmap_size = 24, least_resolution_size = 68;
constexpr std::size_t prefix_size = 4;  // up to the font type
constexpr int bitmap_technology = 254;

// Holds a view of the collected block, so the block has to outlive it. The block needs at least
// prefix_size bytes, which download_header checks.
struct font_header {
    // The size that the descriptor states is cut to what arrived: a stated 64 in a block of 40
    // bytes gives 40. Bytes after the descriptor aren't copied to fields, so they can't be taken
    // for its fields.
    explicit font_header(byte_span bytes)
        : all(bytes), size(std::min<std::size_t>(byte_reader(bytes).be16(), bytes.size()))
    {
        std::copy_n(bytes.begin(), std::min(size, fields.size()), fields.begin());
    }

    // Read from the block and not from fields, so that a stated size below 3 doesn't turn the
    // format into 0.
    int format() const { return all[2]; }
    // High byte first: bytes 1 and 44 give 300.
    int word(int offset) const { return fields[offset] << 8 | fields[offset + 1]; }
    byte_span segments() const { return all.subspan(size); }

    std::string_view name() const
    {
        // The name ends at its first zero byte or else fills the whole field. The result points
        // into fields and is not terminated.
        std::string_view text = as_text(fields).substr(name_offset, sizeof(PDIfontName));
        return text.substr(0, text.find('\0'));
    }

    byte_span all;
    std::size_t size;                                   // of the descriptor
    std::array<std::uint8_t, segmented_size> fields{};  // its beginning; zeros where it is short
};

using made_name = std::array<char, 24>;

made_name unused_name()
{
    // Counts up from 0 until no font has the name. The number is padded with blanks to four
    // places.
    made_name name;
    int number = 0;
    do
        std::snprintf(name.data(), name.size(), "DL FONT %-4d", number++);
    while (PDIfnameSearch(name.data()) != NO_FONT);
    PCL_TRACE(DOWNLOADS, "PCL: Created font name \"%s\".\n", name.data());
    return name;
}

PDIbitmapHeader describe(const font_header &header, PDIipoint resolution)
{
    const auto &field = header.fields;
    // Pitch and height join two fields: a quarter dot is 256/1024 dot, so the word moves up 8 bits
    // and the extension byte fills the gap. A word of 40 with an extension of 128 gives 10368,
    // which is 10.125 dots. Font types above FONT_TWOBYTE are lowered to it, and fields beyond a
    // short descriptor read as zero.
    return {.name = header.name(),
            .fontType = PDIfontType(std::min<int>(field[3], FONT_TWOBYTE)),
            .proportional = field[13] != 0,
            .derivable = true,
            .symbolSet = std::uint16_t(header.word(14)),
            .typeface = std::uint16_t(field[26] << 8 | field[25]),
            .style = std::uint16_t(field[4] << 8 | field[23]),
            .weight = std::int8_t(field[24]),
            .orientation = field[12],
            .resolution = resolution,
            .pitch = header.word(16) << 8 | field[40],
            .height = header.word(18) << 8 | field[41],
            .baseline = std::int16_t(header.word(6)),
            .underlinePosition = std::int8_t(field[30])};
}

// Adds a bitmap font.
void HPFontHeaderBitmap(const font_header &header, PDIipoint resolution)
{
    PDIbitmapHeader font = describe(header, resolution);
    if (font.orientation > 3)
        return HP_REFUSE("PCL: Bad font orientation %d\n", font.orientation);
    if (auto [x, y] = resolution; x != y || (x != 300 && x != 600 && x != 1200))
        return HP_REFUSE("PCL: Bad bitmap font header resolution x:%d and y:%d\n", x, y);
    // Declared outside the branch so that the characters still exist when PDIfadd reads font.name.
    made_name name;
    if (header.size <= name_offset) {
        name = unused_name();
        font.name = name.data();
    }

    int index = PDIfadd(font, HPNumericFontID());
    if (index == NO_FONT) {
        PCL_TRACE(DOWNLOADS, "PCL: Got a -1 back from PDIadd().\n");
        PDI1waitForMemory();
    }
    HPAssignFontID(index);
}

void add_plain_bitmap_font(const font_header &header)
{
    bool has_resolution = header.format() == HP_BITMAP_WITH_RESOLUTION;
    // Format 20 needs 68 bytes because its resolution is the two words at 64 and 66. For the other
    // format 24 bytes reach the low byte of the style; the weight right after it may be missing
    // and is then 0.
    if (header.size < (has_resolution ? least_resolution_size : least_bitmap_size))
        return HP_REFUSE("PCL: Bad format font header %d with size %d\n", header.format(),
                         int(header.size));
    HPFontHeaderBitmap(header, has_resolution ? PDIipoint{header.word(64), header.word(66)}
                                              : PDIipoint{300, 300});
}

void HPStoreScalFont(const font_header &header)
{
    // The segments have to hold at least the trailer, which is cut off again before the font is
    // stored.
    byte_span segments = header.segments();
    if (segments.size() < HP_TRAILER_SIZE)
        return HP_REFUSE("PCL: Too few bytes for Global Intellifont Data.\n");
    // The sum has to come out as 0. A sum of 250 is reported as 6 too low. The range from byte 64
    // on exists because download_header has demanded 72 bytes of descriptor.
    if (int checksum = HPChecksum(header.all.subspan(common_size)))
        return HP_REFUSE("PCL: Bad checksum %d (0x%02x) from scalable font.\n"
                         "     (Checksum for %.*s is 0x%02x too low.)\n",
                         checksum, checksum, int(header.name().size()), header.name().data(),
                         256 - checksum);
    int index = PDIssfadd(header.all.first(header.size),
                          segments.first(segments.size() - HP_TRAILER_SIZE), HPNumericFontID());
    if (index == NO_FONT)
        PCL_TRACE(DOWNLOADS, "PCL: Get a -1 from PDIssfadd().\n");
    else if (!HPAssignFontID(index))
        PCL_TRACE(DOWNLOADS, "PCL: out of memory in HPStoreScalFont().\n");
}

// Adds a font of format 16. The first segment says whether the font has bitmaps or outlines.
void HPFontHeaderUniversal(const font_header &header)
{
    constexpr std::string_view known[] = {"GC", "CC", "TF", "VT", "VR", "CE",
                                          "GT", "VI", "VE", "CP", "PA", "BR"};
    byte_reader in(header.segments());
    std::string_view first = in.text(2);
    in.be32();  // the segment's size
    // Braces fix the order of evaluation, so x is read before y.
    PDIipoint resolution{in.be16(), in.be16()};
    // A header with an unknown first segment is dropped without a message.
    if (std::ranges::count(known, first) == 0)
        return;
    // Each known segment but "BR" leads to outlines. A "BR" header that ends before its resolution
    // goes the same way.
    if (first != "BR" || in.failed())
        return HPStoreScalFont(header);

    if (int type = header.fields[3]; type != FONT_TWOBYTE)
        return HP_REFUSE("PCL: Bad font type %d for bitmap font with font header %d\n", type,
                         HP_UNIVERSAL);
    if (int technology = header.fields[70]; technology != bitmap_technology)
        return HP_REFUSE("PCL: Bad bitmap font header %d with scaling technolgy %d\n", HP_UNIVERSAL,
                         technology);
    HPFontHeaderBitmap(header, resolution);
}

void download_header()
{
    HPDeleteFont();
    HPValidateBothFonts();
    HPdataBlock block = HPDataCollect();
    // Shorter data can't give a size and a format, which font_header reads without further checks.
    if (block.bytes.size() < prefix_size)
        return;
    font_header header(block.bytes);
    switch (header.format()) {
    case HP_BITMAP_FONT:
    case HP_BITMAP_WITH_RESOLUTION:
        return add_plain_bitmap_font(header);
    case HP_TRUETYPE:
    case HP_UNIVERSAL:
        // Both formats need the full 72 bytes: the scaling technology is at 70, and the checksum
        // starts at 64.
        if (header.size < segmented_size)
            return HP_REFUSE("PCL: Font header size %d is too small\n", int(header.size));
        return header.format() == HP_TRUETYPE ? HPStoreScalFont(header)
                                              : HPFontHeaderUniversal(header);
    case HP_INTELLIFONT:
    case HP_INTELLIFONT_UNBOUND:
        return HP_REFUSE("PCL: Intellifont outlines are not supported.\n");
    default:
        return HP_REFUSE("PCL: Got an unknown font type %d.\n", header.format());
    }
}

// "(s#W" brings a character, and ")s#W" the header of a font.
void download(const HPcommand &command)
{
    if (command.value == 0)
        return;
    if (command.primary())
        return HPDownloadCharacter();
    // A new header ends a character still open from an earlier command.
    HPDropOpenCharacter();
    download_header();
}

// The entry is written with "(", yet serves ")" too; download tells them apart by
// command.primary().
constexpr HPcommandEntry commands[] = {{"(sW", download}};

}  // namespace

constinit const HPcommandTable HPfontDownloadCommands = commands;
