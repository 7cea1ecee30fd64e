/*
 * Turns text into PCL XL text operators and works out where it ends. Each character's advance is
 * computed here and sent along with the text, so the returned x matches what is printed and can be
 * the start of the next piece. Courier text goes through ipage_draw_text, and Chinese characters
 * go out as codes of the second font. Mixed text is cut into pieces that take one way or the
 * other. Each piece selects its own font, so no caller depends on the font left by an earlier
 * call.
 */
#include "common/print/reports/writer/text.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "common/print/reports/writer/chinese.h"
#include "common/print/reports/writer/writer.h"

namespace {

// Also the size of the local arrays below, so a piece handed to draw_piece must not be longer.
constexpr std::size_t longest_run = 64;  // characters of one Text operator

// Built-in fonts have names of 16 characters. The symbol set is 18N: Unicode, which begins with
// Latin-1.
constexpr std::string_view courier = "Courier         ";
// PCL's number for a symbol set is 32 times its number plus its letter's ASCII code less 64: 18 *
// 32 + 78 - 64 = 590.
constexpr std::uint16_t courier_symbol_set = 590;

// How far each character moves the cursor, in user units. The pages space Courier by these tables,
// not by its own pitch of 0.6 of the size.
struct advances_of_size {
    float size;
    std::uint8_t letter, digit;
};
constexpr advances_of_size sized_advances[] = {
    {ipage_7_point, 35, 35},  {ipage_8_point, 40, 40},      {ipage_9_point, 45, 45},
    {ipage_10_point, 50, 50}, {ipage_heading_size, 73, 66}, {ipage_series_size, 101, 91},
};
constexpr advances_of_size usual_advances = {ipage_item_size, 55, 50};

// These are the same at every size.
constexpr struct {
    std::string_view characters;
    std::uint8_t advance;
} fixed_advances[] = {{" ", 25}, {"%", 83}, {"-", 33}, {".", 50}, {"/:", 46}, {"[]*#+", 44}};
// For what no other rule covers, such as brackets, commas, "&" and the Latin-1 signs below 0xC0.
constexpr std::uint8_t other_advance = 55;

constexpr std::uint8_t heading_glyph_advance = 139, glyph_advance = 89;

std::uint8_t advance_of(char ch, float size)
{
    // Sizes are compared exactly, which works because the pages use the named constants. An
    // unlisted size gets the advances of ipage_item_size.
    const auto *found = std::ranges::find(sized_advances, size, &advances_of_size::size);
    const advances_of_size &sized = found != std::end(sized_advances) ? *found : usual_advances;
    // The cast is needed where char is signed: there an accented letter is negative and would fail
    // the comparison.
    const bool is_accented = static_cast<std::uint8_t>(ch) >= 0xC0;
    if ((ch >= 'A' && ch <= 'Z') || (ch >= 'a' && ch <= 'z') || is_accented)
        return sized.letter;
    if (ch >= '0' && ch <= '9')
        return sized.digit;
    for (const auto &fixed : fixed_advances) {
        if (fixed.characters.find(ch) != std::string_view::npos)
            return fixed.advance;
    }
    return other_advance;
}

// Draws in the current font, in as many runs as it takes.
template <typename Code>
int draw_runs(ipage_writer &writer, int x, int y, std::span<const Code> codes, auto get_advances)
{
    // Text of 150 characters goes out as runs of 64, 64 and 22. The body runs at least once, so
    // empty input would still send an operator; ipage_draw_text returns before that.
    do {
        std::span<const Code> run = codes.first(std::min(codes.size(), longest_run));
        std::uint8_t room[longest_run];
        std::span<std::uint8_t> advances{room, run.size()};
        get_advances(run, advances);
        ipage_set_cursor(writer, x, y);
        ipage_put_text_data(writer, xl_attr::TextData, run);
        ipage_put_xspacing(writer, advances);
        ipage_put_op(writer, xl_op::Text);
        // The sum starts from the int x, so it is made in int and doesn't wrap at 255. The next
        // run's cursor is set from it.
        x = std::accumulate(advances.begin(), advances.end(), x);
        codes = codes.subspan(run.size());
    } while (!codes.empty());
    return x;
}

template <typename Code>
int draw_in_second_font(ipage_writer &writer, float size, int x, int y, std::span<const Code> codes)
{
    using enum xl_attr;
    ipage_put_name(writer, FontName, ipage_second_font_name);
    // The attribute carries the bits of the float, not a rounded number: 133 is sent as
    // 0x43050000.
    ipage_put_attr_scalar(writer, std::bit_cast<std::uint32_t>(size), CharSize, xl_type::real32);
    ipage_put_attr_scalar(writer, ipage_second_font_symbol_set, SymbolSet, xl_type::uint16);
    ipage_put_op(writer, xl_op::SetFont);
    return draw_runs(writer, x, y, codes, [size](auto, std::span<std::uint8_t> advances) {
        std::ranges::fill(advances,
                          size == ipage_heading_size ? heading_glyph_advance : glyph_advance);
    });
}

// At most longest_run characters, which are all Latin or all Chinese.
int draw_piece(ipage_writer &writer, float size, int x, int y, std::u16string_view piece)
{
    // The piece must not be empty. Its first character stands for all of them, because
    // ipage_draw_chinese cuts wherever the kind changes.
    if (!ipage_is_chinese(piece.front())) {
        char latin[longest_run];
        std::ranges::copy(piece, latin);
        return ipage_draw_text(writer, size, x, y, {latin, piece.size()});
    }
    std::uint16_t room[longest_run];
    std::span<std::uint16_t> codes{room, piece.size()};
    std::ranges::transform(piece, room, ipage_glyph_code);
    // One code above 255 sends the whole piece as 16-bit codes. Otherwise a byte for each is
    // enough, and the copy below loses nothing.
    if (std::ranges::any_of(codes, [](std::uint16_t code) { return code > UINT8_MAX; }))
        return ipage_draw_text16_in_font(writer, size, x, y, codes);
    std::uint8_t narrow[longest_run];
    std::ranges::copy(codes, narrow);
    return ipage_draw_text_in_font(writer, size, x, y, {narrow, codes.size()});
}

}  // namespace

void ipage_text_advances(std::string_view text, std::span<std::uint8_t> advances, float size)
{
    // Stops at the shorter of the two. Entries beyond the end of the text keep their old values,
    // so the span shouldn't be longer than the text.
    std::ranges::transform(text.substr(0, advances.size()), advances.begin(),
                           [size](char ch) { return advance_of(ch, size); });
}

// Gives the distance that ipage_draw_text would move x, without drawing. "IPv4 Address" at
// ipage_item_size is 10 letters of 55, a digit of 50 and a space of 25: 625.
int ipage_text_width(std::string_view text, float size)
{
    int width = 0;
    for (char ch : text)
        width += advance_of(ch, size);
    return width;
}

int ipage_draw_text(ipage_writer &writer, float size, int x, int y, std::string_view text)
{
    if (text.empty())
        return x;
    ipage_set_font(writer, courier, size, courier_symbol_set);
    return draw_runs(writer, x, y, as_byte_span(text),
                     [size](byte_span run, std::span<std::uint8_t> advances) {
                         ipage_text_advances(as_text(run), advances, size);
                     });
}

int ipage_draw_text_in_font(ipage_writer &writer, float size, int x, int y,
                            std::span<const std::uint8_t> codes)
{
    return draw_in_second_font(writer, size, x, y, codes);
}

int ipage_draw_text16_in_font(ipage_writer &writer, float size, int x, int y,
                              std::span<const std::uint16_t> codes)
{
    return draw_in_second_font(writer, size, x, y, codes);
}

int ipage_draw_chinese(ipage_writer &writer, float size, int x, int y, std::u16string_view text)
{
    while (!text.empty()) {
        // Extends the piece while the kind of character stays the same, up to longest_run; a
        // longer stretch goes on in the next round. "IPv4 配置信息" at ipage_item_size becomes "IPv4
        // ", 240 wide, and four glyphs of 89, and so ends at x + 596. A line feed counts as Latin
        // and starts no new row here.
        std::size_t length = 1;
        while (length < std::min(text.size(), longest_run) &&
               ipage_is_chinese(text[length]) == ipage_is_chinese(text.front()))
            ++length;
        x = draw_piece(writer, size, x, y, text.substr(0, length));
        text.remove_prefix(length);
    }
    return x;
}

int ipage_draw_label(ipage_writer &writer, ipage_language language, float size, int x, int y,
                     std::string_view label)
{
    // An empty result covers both a page in another language and a label that the table lacks, so
    // either is drawn in English.
    std::u16string_view chinese = ipage_translate(label, language);
    return chinese.empty() ? ipage_draw_text(writer, size, x, y, label)
                           : ipage_draw_chinese(writer, size, x, y, chinese);
}
