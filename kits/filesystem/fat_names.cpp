/*
 * Translates between names in UTF-8 and the records of a FAT directory. For reading, fat_long_name
 * collects pieces through take() and counts them down; text_for() then gives the name only if the
 * count is complete and the checksum fits the entry's own record. For writing, fat_long_text()
 * converts the name, fat_make_short() makes the short one, and fat_fill_piece() stores pieces with
 * a checksum of that short name, which must therefore be final by then.
 */
#include "kits/filesystem/fat_names.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "kits/filesystem/little_endian.h"

namespace {

constexpr unsigned base_size = 8;  // of a short name; the rest is its extension

// The record of a piece: its number in the first byte, the short name's checksum, and characters.
constexpr std::uint8_t last_piece_flag = 0x40;  // in the number
constexpr unsigned most_pieces = 20;
constexpr unsigned piece_checksum = 13;
// The gaps leave room for the attributes, the checksum and the cluster field, which keep their
// places in such a record.
constexpr unsigned piece_places[fat_piece_size] = {1, 3, 5, 7, 9, 14, 16, 18, 20, 22, 24, 28, 30};

// Bits of record_lower_case.
constexpr std::uint8_t lower_case_name = 0x08;
constexpr std::uint8_t lower_case_extension = 0x10;

std::uint8_t checksum(const std::uint8_t *short_name)
{
    std::uint8_t sum = 0;
    // Rotates the sum right by one bit before each addition, so 0x01 becomes 0x80; the cast drops
    // what exceeds 8 bits. The order of the characters therefore matters, not just their total.
    for (unsigned i = 0; i < fat_short_size; ++i)
        sum = static_cast<std::uint8_t>((sum << 7 | sum >> 1) + short_name[i]);
    return sum;
}

char upper(char ch)
{
    return ch >= 'a' && ch <= 'z' ? static_cast<char>(ch - 'a' + 'A') : ch;
}

char lower(char ch)
{
    return ch >= 'A' && ch <= 'Z' ? static_cast<char>(ch - 'A' + 'a') : ch;
}

bool is_forbidden(char32_t ch)
{
    // Zero counts as forbidden, which is how callers notice a failed take_utf8(). Without the test
    // against 0x80 the cast would cut U+012F down to 0x2F, a slash.
    return ch < ' ' || (ch < 0x80 && std::strchr("\"*/:<>?\\|", static_cast<char>(ch)));
}

// What may stand in a short name, but for blanks.
bool is_short_character(char ch)
{
    // std::strchr also finds the terminating zero of its list, hence the extra test. Lower case
    // letters don't pass, so callers that accept them convert first.
    return (ch >= 'A' && ch <= 'Z') || (ch >= '0' && ch <= '9') ||
           (ch != '\0' && std::strchr("!#$%&'()-@^_`{}~", ch));
}

void append_utf8(std::string &text, char32_t ch)
{
    unsigned more = ch >= 0x10000 ? 3 : ch >= 0x800 ? 2 : ch >= 0x80 ? 1 : 0;
    constexpr unsigned marks[] = {0, 0xC0, 0xE0, 0xF0};
    // U+00E4 has one further byte: 0xC0 | 3 gives 0xC3, then 0x80 | 0x24 gives 0xA4.
    text += static_cast<char>(marks[more] | ch >> (6 * more));
    while (more-- > 0)
        text += static_cast<char>(0x80 | (ch >> (6 * more) & 0x3F));
}

// Takes a character off the text; 0 when it isn't UTF-8.
char32_t take_utf8(std::string_view &text)
{
    auto first = static_cast<std::uint8_t>(text.front());
    text.remove_prefix(1);
    if (first < 0x80)
        return first;
    unsigned more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    // Bytes below 0xC2 are continuations or would begin an overlong form of two bytes; those above
    // 0xF4 lie beyond Unicode.
    if (first < 0xC2 || first > 0xF4 || text.size() < more)
        return 0;
    char32_t ch = first & (0x3F >> more);
    for (unsigned i = 0; i < more; ++i) {
        auto next = static_cast<std::uint8_t>(text[i]);
        if ((next & 0xC0) != 0x80)
            return 0;
        ch = ch << 6 | (next & 0x3F);
    }
    text.remove_prefix(more);
    return ch;
}

}  // namespace

void fat_long_name::take(const std::uint8_t *record)
{
    // Three pieces arrive as 0x43, 0x02 and 0x01: the flag starts a new name and expects 3, and
    // each accepted piece lowers that by one until 0 means complete.
    unsigned number = record[0] & ~last_piece_flag;
    if (record[0] & last_piece_flag) {
        text_.clear();
        expected_ = number;
        checksum_ = record[piece_checksum];
    }
    // Zero needs its own test: after a complete name it would equal expected_, and the decrement
    // below would wrap round.
    if (number != expected_ || number == 0 || number > most_pieces ||
        record[piece_checksum] != checksum_) {
        clear();
        return;
    }
    std::u16string piece;
    for (unsigned place : piece_places) {
        auto ch = static_cast<char16_t>(get16(record + place));
        if (ch == 0)
            break;
        piece += ch;
    }
    text_ = piece + text_;
    --expected_;
}

std::string fat_long_name::text_for(const std::uint8_t *record) const
{
    if (expected_ != complete || checksum_ != checksum(record))
        return {};
    std::string text;
    for (std::size_t i = 0; i < text_.size(); ++i) {
        char32_t ch = text_[i];
        // 0xD83D followed by 0xDE00 joins to U+1F600. A half without its partner is refused below,
        // as UTF-8 has no form for it.
        bool is_pair = ch >= 0xD800 && ch < 0xDC00 && i + 1 < text_.size() &&
                       text_[i + 1] >= 0xDC00 && text_[i + 1] < 0xE000;
        if (is_pair) {
            ++i;
            ch = 0x10000 + ((ch - 0xD800) << 10) + (text_[i] - 0xDC00u);
        }
        if (is_forbidden(ch) || (ch >= 0xD800 && ch < 0xE000))
            return {};
        append_utf8(text, ch);
    }
    // These two would be taken for the directory itself and its parent.
    return text == "." || text == ".." ? std::string{} : text;
}

std::string fat_short_text(const std::uint8_t *record)
{
    std::string text;
    auto append = [&](unsigned from, unsigned to, bool is_lower) {
        while (to > from && record[to - 1] == ' ')
            --to;
        if (from == base_size && to > from)
            text += '.';
        for (unsigned i = from; i < to; ++i) {
            auto ch = static_cast<char>(record[i]);
            // Bytes from 0x80 on depend on a code page, so they become "_" and the text stays
            // ASCII.
            ch = is_forbidden(record[i]) || record[i] >= 0x80 ? '_' : ch;
            text += is_lower ? lower(ch) : ch;
        }
    };
    append(0, base_size, record[record_lower_case] & lower_case_name);
    append(base_size, fat_short_size, record[record_lower_case] & lower_case_extension);
    return text;
}

bool fat_same_name(std::string_view a, std::string_view b)
{
    return std::ranges::equal(a, b, {}, upper, upper);
}

std::u16string fat_long_text(std::string_view name)
{
    if (name.ends_with('.') || name.ends_with(' '))
        return {};
    std::u16string text;
    while (!name.empty()) {
        char32_t ch = take_utf8(name);
        if (is_forbidden(ch))
            return {};
        if (ch >= 0x10000) {
            text += static_cast<char16_t>(0xD800 + ((ch - 0x10000) >> 10));
            ch = 0xDC00 + ((ch - 0x10000) & 0x3FF);
        }
        text += static_cast<char16_t>(ch);
    }
    return text;
}

bool fat_is_short(std::string_view name)
{
    // Without a dot the whole name is the base and the extension is empty. A second dot ends up in
    // the extension, where is_short_character() refuses it.
    std::size_t dot = std::min(name.find('.'), name.size());
    std::string_view extension = name.substr(std::min(dot + 1, name.size()));
    return dot >= 1 && dot <= base_size && extension.size() <= fat_short_size - base_size &&
           std::ranges::all_of(name.substr(0, dot), is_short_character) &&
           std::ranges::all_of(extension, is_short_character);
}

void fat_make_short(std::string_view name, unsigned attempt, std::uint8_t *short_name)
{
    std::memset(short_name, ' ', fat_short_size);
    auto put = [&](std::string_view text, unsigned from, unsigned to) {
        for (char ch : text) {
            if (from == to)
                break;
            if (is_short_character(upper(ch)))
                short_name[from++] = static_cast<std::uint8_t>(upper(ch));
        }
        return from;
    };
    // Splits at the last dot and skips what a short name can't hold: "a.tar.gz" gives base ATAR
    // and extension GZ.
    std::size_t dot = std::min(name.rfind('.'), name.size());
    unsigned base_end = put(name.substr(0, dot), 0, base_size);
    put(name.substr(std::min(dot + 1, name.size())), base_size, fat_short_size);
    if (attempt == 0)
        return;
    char tail[9];  // "~" and up to seven digits
    auto length =
        static_cast<unsigned>(std::snprintf(tail, sizeof(tail), "~%u", attempt % 10000000));
    // The tail follows a short base directly and overwrites the end of a long one: ALONGNAM
    // becomes ALONGN~1. At most seven digits keep the length within 8, so the subtraction can't
    // wrap.
    put(tail, std::min(base_end, base_size - length), base_size);
}

void fat_fill_piece(const std::u16string &name, unsigned number, const std::uint8_t *short_name,
                    std::uint8_t *record)
{
    std::memset(record, 0, fat_record_size);
    record[0] =
        static_cast<std::uint8_t>(number | (number == fat_pieces(name) ? last_piece_flag : 0));
    record[record_attributes] = fat_piece_of_name;
    record[piece_checksum] = checksum(short_name);
    // Piece 2 of a name with 20 characters takes those from 13 to 19, then one zero and five
    // fillers. A name of exactly 13 characters gets no zero.
    std::size_t i = (number - 1) * fat_piece_size;
    for (unsigned place : piece_places) {
        // One zero ends the name, and the rest is filled up.
        put16(record + place, i < name.size() ? name[i] : i == name.size() ? 0 : 0xFFFF);
        ++i;
    }
}
