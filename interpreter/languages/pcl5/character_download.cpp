// A character begins with its format, a continuation flag, the size of its descriptor and its
// class. High bytes come first.
//
// Format 4, a bitmap, goes on with orientation, a reserved byte, left and top offset, width, height
// and advance. The rows follow, if need be in further blocks that have the continuation flag:
//
//     class 1   each row in whole bytes
//     class 2   how often the row is repeated, then the lengths of its runs, the first one white
//
// Format 15, TrueType, goes on with the glyph, a reserved byte and a checksum.
#include <algorithm>
#include <array>
#include <optional>

#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/pcl5/commands.h"
#include "interpreter/languages/pcl5/downloads.h"
#include "interpreter/languages/pcl5/soft_fonts.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr int class_plain = 1, class_runs = 2, class_truetype = 15;
// Size, class, orientation and reserved byte, then five values of two bytes: 4 + 10 = 14. The size
// byte counts itself.
constexpr int bitmap_descriptor_size = 14;
constexpr int largest_side = 16384;
constexpr int pool_reserve = 500;        // bytes
constexpr std::size_t prefix_size = 4;   // format, continuation flag, size and class
constexpr int unnumbered_glyph = 65535;  // a part of composite glyphs

// A character is added with the rows that have come, and again after each further block. Only one
// of class 2, up to this size, waits until it is complete.
constexpr std::size_t small_character_words = 100;

struct bitmap_descriptor {
    int size, character_class, orientation;
    PDIipoint offset, extent;
    int deltaX;
};

// Decodes one bitmap from any number of blocks. x and y are the next pixel to fill, and together
// with is_black and repeats they let a block end in the middle of a row. Rows are made of 32-bit
// words with the leftmost pixel in the top bit. The decoders only set black bits, so the words
// must start as zero.
class bitmap_character {
public:
    // Rows are rounded up to whole words: a width of 33 gives (33 + 31) / 32 = 2.
    explicit bitmap_character(const bitmap_descriptor &descriptor)
        : descriptor(descriptor), row_words((descriptor.extent.x + 31) / 32),
          memory(PDInewArray<std::uint32_t>(word_count(), PDI_MEM_TEMPORARY))
    {
    }

    bool has_memory() const { return memory != nullptr; }
    bool is_complete() const { return y == descriptor.extent.y; }

    // HPDataTake() may give less than the whole block, so it is asked again until it gives
    // nothing. Bytes behind the last row are ignored.
    void read_rows()
    {
        while (!is_complete()) {
            byte_span bytes = HPDataTake(HPDataLeft());
            if (bytes.empty())
                return;
            for (std::uint8_t byte : bytes) {
                if (is_complete())
                    return;
                if (descriptor.character_class == class_plain)
                    take_pixels(byte);
                else
                    take_run(byte);
            }
        }
    }

    void HPAddBitmapChar() const
    {
        // For example, a class 2 character of 64x50 takes 2 * 50 = 100 words and waits for its
        // last row, while one of 64x51 takes 102 and is added after every block.
        if (!is_complete() && descriptor.character_class == class_runs &&
            word_count() <= small_character_words)
            return;
        // The font is looked up by its ID each time instead of keeping a pointer, since it may
        // have gone between two blocks.
        const FONT *font = HPFindFontByID(options.fontID);
        if (!font)
            return HP_REFUSE("PCL: The FONT DISAPPEARED!\n");
        if (font->isSoft() &&
            !PDIcadd(font->ID, options.charCode, descriptor.extent, descriptor.offset,
                     descriptor.deltaX, {memory.get(), word_count()}))
            PCL_TRACE(DOWNLOADS, "PCL: Error return from PDIcadd().\n");
    }

private:
    std::size_t word_count() const { return row_words * descriptor.extent.y; }
    // Only valid while the bitmap is incomplete; after the last row it would point behind the
    // memory.
    std::uint32_t *row() const { return &memory[y * row_words]; }

    // Bits beyond the width don't count.
    void take_pixels(std::uint8_t byte)
    {
        // With a width of 12, the second byte 0xab comes at x = 8: count is 4, the mask keeps
        // 0xa0, and the shift by 16 puts it at 0x00a00000. Only the last byte of a row can count
        // fewer than 8 pixels, so x is a multiple of 8 here and a byte never spans two words.
        int count = std::min(8, descriptor.extent.x - x);
        row()[x / 32] |= std::uint32_t(byte & ~(0xff >> count)) << (24 - x % 32);
        advance(count);
    }

    // The first byte of a row is its repeat count, the others are runs. With a width of 10, the
    // bytes 2, 3, 4, 3 give 3 white, 4 black and 3 white pixels, and that row appears three times
    // in all.
    void take_run(std::uint8_t byte)
    {
        if (!repeats) {
            repeats = byte;
            return;
        }
        // A run that is too long is cut at the width. One of length 0 only changes the colour,
        // which lets a row begin with black or a run exceed 255: 255, 0, 45 gives 300 pixels of
        // one colour.
        int count = std::min<int>(byte, descriptor.extent.x - x);
        for (int i = x; is_black && i < x + count; ++i)
            row()[i / 32] |= 0x80000000 >> i % 32;
        is_black = !is_black;
        advance(count);
    }

    // Callers cut `pixels` at the width, so x ends a row by reaching it exactly.
    void advance(int pixels)
    {
        x += pixels;
        if (x < descriptor.extent.x)
            return;
        const std::uint32_t *finished = row();
        ++y;
        // Class 1 has no count and copies nothing. A count that goes beyond the last row stops
        // there, so y never exceeds the height.
        for (int left = repeats.value_or(0); left > 0 && !is_complete(); --left, ++y)
            std::copy_n(finished, row_words, row());
        x = 0;
        is_black = false;
        // Without a count, take_run() treats the next byte as the count of a new row.
        repeats.reset();
    }

    // The order of these three matters: memory is allocated with word_count(), which needs the two
    // before it.
    bitmap_descriptor descriptor;
    std::size_t row_words;
    PDIowned<std::uint32_t[]> memory;
    int x = 0, y = 0;
    bool is_black = false;
    std::optional<int> repeats;  // of the row that is being read
};

// Outlives the command, because continuation blocks come in commands of their own. It is empty
// when no bitmap is waiting for more rows.
std::optional<bitmap_character> open_character;

std::optional<bitmap_descriptor> read_descriptor()
{
    std::array<std::uint8_t, bitmap_descriptor_size> bytes;
    if (!HPDataRead(bytes))
        return {};
    byte_reader in(bytes);
    // Braces make the reads happen from left to right, as the byte order needs; the two points
    // below rely on this too.
    bitmap_descriptor descriptor{
        .size = in.u8(), .character_class = in.u8(), .orientation = in.u8()};
    in.u8();  // reserved
    // Offsets and advance are signed, so 0xfffe means -2. Width and height are not, and can be up
    // to 65535 until has_valid_shape() limits them.
    descriptor.offset = {std::int16_t(in.be16()), std::int16_t(in.be16())};
    descriptor.extent = {in.be16(), in.be16()};
    descriptor.deltaX = std::int16_t(in.be16());
    return descriptor;
}

// The sides are tested before the pool, so that width * height is at most 16384 * 16384 = 2^28 and
// fits an int. A character of 800x800 needs 80000 + 500 bytes of pool.
bool has_valid_shape(const bitmap_descriptor &character)
{
    auto [width, height] = character.extent;
    if (character.size != bitmap_descriptor_size ||
        (character.character_class != class_plain && character.character_class != class_runs))
        HP_REFUSE("PCL: Bad char header: format %d  size %d  class %d\n", HP_BITMAP_CHARACTER,
                  character.size, character.character_class);
    else if (width < 1 || width > largest_side)
        HP_REFUSE("PCL: Bad downloaded bitmap character width: %d\n", width);
    else if (height < 1 || height > largest_side)
        HP_REFUSE("PCL: Bad downloaded bitmap character height: %d\n", height);
    else if (std::size_t(width * height / 8 + pool_reserve) > bitfieldPoolSize())
        HP_REFUSE("PCL: %dx%d bitmap char. too big for memory pool.\n", width, height);
    else
        return true;
    return false;
}

// 128 codes for a 7-bit font, even if twoByte is set, otherwise 65536 or 256.
int code_count(const FONT &font)
{
    return 1 << (font.fontType == FONT_7BIT ? 7 : font.twoByte ? 16 : 8);
}

bool suits_font(const bitmap_descriptor &character)
{
    const FONT *font = HPFindFontByID(options.fontID);
    if (!font)
        HP_REFUSE("PCL: Font does not exist for downloaded char.\n");
    else if (font->scalable)
        HP_REFUSE("PCL: scalable font, bitmap char.\n");
    else if (character.orientation != PDIturns(-font->Rot))
        HP_REFUSE("PCL: Font orientation mismatch.\n");
    else if (options.charCode >= code_count(*font))
        HP_REFUSE("PCL: Char out of range: type %d  charid %d\n", font->fontType, options.charCode);
    else
        return true;
    return false;
}

bool HPCheckBitmapChar(const bitmap_descriptor &character)
{
    return has_valid_shape(character) && suits_font(character);
}

// Serves the first block as well as the later ones, and needs an open character. A complete one is
// released at once, so that a further continuation is refused.
void continue_bitmap()
{
    open_character->read_rows();
    open_character->HPAddBitmapChar();
    if (open_character->is_complete())
        open_character.reset();
}

void download_bitmap()
{
    std::optional<bitmap_descriptor> descriptor = read_descriptor();
    if (!descriptor)
        return HP_REFUSE("PCL: Bad downloaded character header size.\n");
    if (!HPCheckBitmapChar(*descriptor))
        return;
    if (open_character.emplace(*descriptor).has_memory())
        return continue_bitmap();
    PCL_TRACE(DOWNLOADS, "PCL: Not enough memory for downloaded bitmap character.\n");
    // Emptied before the wait, so that the continuation blocks of this character find nothing open
    // and are refused.
    open_character.reset();
    PDI1waitForMemory();
}

// Returns the font, or null after a trace line. The prefix must have at least four bytes, which
// the caller checks. The code range counts only for font types up to FONT_PC: with FirstChar 32
// and NumChars 96, codes 32 to 127 pass, and so does 65535.
const FONT *HPCheckScalableChar(byte_span prefix)
{
    const FONT *font = HPFindFontByID(options.fontID);
    int code = options.charCode;
    if (prefix[0] != HP_TRUETYPE || prefix[3] != class_truetype)
        HP_REFUSE("PCL: Bad sc char header: format %d  size %d  class %d\n", prefix[0], prefix[2],
                  prefix[3]);
    else if (!font)
        HP_REFUSE("PCL: Current font does not exist in char download.\n");
    else if (!font->scalable)
        HP_REFUSE("PCL: Scalable char downloaded for bitmap font.\n");
    else if (font->fontType <= FONT_PC && code != unnumbered_glyph &&
             (code < font->FirstChar || code >= font->FirstChar + font->NumChars))
        HP_REFUSE("PCL: Downloaded scalable char out of range.\n");
    else
        return font;
    return nullptr;
}

void HPAddScalableChar(std::uint8_t format)
{
    std::array<std::uint8_t, 2> start{format, 0};  // these two have been read already
    HPdataBlock block = HPDataCollect(start);
    if (block.bytes.size() <= prefix_size)
        return HP_REFUSE("PCL: Bad downloaded character header size.\n");
    const FONT *font = HPCheckScalableChar(block.bytes);
    if (!font || !font->isSoft())
        return;
    // The checksum runs over everything behind the prefix, trailer included, and must come to 0.
    // The font then gets the prefix and the glyph without the trailer.
    if (block.bytes.size() < prefix_size + HP_TRAILER_SIZE ||
        HPChecksum(block.bytes.subspan(prefix_size)))
        return HP_REFUSE("PCL: Bad char checksum or incomplete char.\n");
    if (!PDIscadd(font->ID, options.charCode,
                  block.bytes.first(block.bytes.size() - HP_TRAILER_SIZE)))
        PCL_TRACE(DOWNLOADS, "PCL: Error return from PDIscadd().\n");
}

}  // namespace

void HPDownloadCharacter()
{
    int format = HPDataByte(), continues = HPDataByte();
    // This covers an empty block too: if the format is missing, so is the flag.
    if (continues < 0)
        return HP_REFUSE("PCL: Bad downloaded character header size.\n");
    if (continues && format != HP_BITMAP_CHARACTER)
        return PCL_TRACE(SYNTAX, "PCL: Scalable continuation character ignored!\n");
    if (continues)
        return open_character ? continue_bitmap()
                              : HP_REFUSE("PCL: Illegal continuation character.\n");

    // Any new character ends the open one, even if it is refused itself. Continuations have
    // returned above, so an ignored scalable one leaves an open bitmap as it was.
    open_character.reset();
    if (format == HP_BITMAP_CHARACTER)
        download_bitmap();
    else if (format == HP_TRUETYPE || format == HP_INTELLIFONT || format == HP_UNIVERSAL)
        HPAddScalableChar(format);  // refuses all but TrueType, with a trace line of its own
    else
        HP_REFUSE("PCL: Bad downloaded character format.\n");
}

// Frees the rows collected so far. Continuation blocks are then refused until a new bitmap begins.
// Does nothing when none is open.
void HPDropOpenCharacter()
{
    open_character.reset();
}
