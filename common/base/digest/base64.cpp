/*
 * Turns bytes into base64 text and back along two paths. The stream functions pull from a source
 * and push into a sink, one byte at a time, and the functions for buffers and strings mostly wrap
 * them with memory at both ends. base64_decode_alloc() has a loop of its own instead, which is
 * stricter about blanks and looser about pads and the length. Both decoders look characters up in
 * one table, made from the alphabet at compile time.
 */
#include "common/base/digest/base64.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "common/base/memory/memory.h"

namespace {

constexpr std::string_view alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr char pad = '=';
constexpr int invalid = -1;

constexpr auto values = [] {
    std::array<std::int8_t, 256> table;
    table.fill(invalid);
    for (std::size_t i = 0; i < alphabet.size(); ++i)
        table[static_cast<unsigned char>(alphabet[i])] = static_cast<std::int8_t>(i);
    return table;
}();

// The first test keeps the index below 48, and the caller has ruled out negative values. "=" comes
// after "0" in ASCII, so pads aren't skipped and reach group::add().
bool is_skipped(int ch)
{
    return ch < '0' && values[static_cast<std::size_t>(ch)] == invalid;
}

// The next significant character, or -1 at the end.
int next_character(base64_source source, void *context)
{
    int ch;
    do
        ch = source(context);
    while (ch >= 0 && is_skipped(ch));
    return ch;
}

// Collects four characters, which decode to three bytes.
struct group {
    std::uint32_t bits = 0;
    int characters = 0;
    int pads = 0;

    // Returns false for a character that is invalid at this position.
    bool add(int ch)
    {
        int value = values[static_cast<std::uint8_t>(ch)];
        // A pad adds six zero bits, so the group fills up as usual and byte() finds each byte in
        // its usual place. Once there is a pad, only further pads may follow in the group.
        if (ch == pad) {
            value = 0;
            ++pads;
        } else if (value == invalid || pads > 0) {
            return false;
        }
        bits = bits << 6 | static_cast<std::uint32_t>(value);
        ++characters;
        return true;
    }
    std::uint8_t byte(int index) const
    {
        return static_cast<std::uint8_t>(bits >> (16 - 8 * index));
    }
};

constexpr std::size_t encoded_size(std::size_t length)
{
    return (length + 2) / 3 * 4;
}

// Room for a text and its NUL, or null.
char *new_text(std::size_t length)
{
    // The NUL must fit as well: UINT32_MAX + 1 would become 0 in 32 bits.
    return static_cast<char *>(
        length < UINT32_MAX ? mem_malloc(static_cast<std::uint32_t>(length + 1)) : nullptr);
}

}  // namespace

int base64_encode_stream(base64_source source, void *source_context, base64_sink sink,
                         void *sink_context)
{
    int made = 0;
    for (;;) {
        int first = source(source_context);
        if (first < 0)
            return made;
        int second = source(source_context);
        // A source that has reported its end isn't asked again for this group.
        int third = second < 0 ? -1 : source(source_context);
        // Missing bytes count as zero. A lone "f" gives 0x660000, thus the digits 25, 32, 0 and 0,
        // or "ZgAA"; the pads then replace the last two, which makes "Zg==".
        auto bits =
            static_cast<std::uint32_t>(first << 16 | std::max(second, 0) << 8 | std::max(third, 0));
        char text[4];
        for (int i = 0; i < 4; ++i)
            text[i] = alphabet[bits >> (18 - 6 * i) & 63];
        if (second < 0)
            text[2] = pad;
        if (third < 0)
            text[3] = pad;
        for (char ch : text)
            sink(static_cast<std::uint8_t>(ch), sink_context);
        made += 4;
    }
}

int base64_decode_stream(base64_source source, void *source_context, base64_sink sink,
                         void *sink_context)
{
    int made = 0;
    group four;
    for (;;) {
        int ch = next_character(source, source_context);
        if (ch < 0)
            return made;
        if (!four.add(ch))
            return -1;
        if (four.characters < 4)
            continue;
        // Each pad takes one byte away: "Zg==" gives one. With three or four pads the loop doesn't
        // run at all.
        for (int i = 0; i < 3 - four.pads; ++i) {
            sink(four.byte(i), sink_context);
            ++made;
        }
        four = {};
    }
}

int base64_read_memory(void *input)
{
    auto &from = *static_cast<base64_input *>(input);
    if (from.left == 0)
        return -1;
    --from.left;
    return *from.next++;
}

void base64_write_memory(std::uint8_t byte, void *output)
{
    auto &to = *static_cast<base64_output *>(output);
    if (to.room == 0)
        return;
    // A negative room isn't counted down, so it stays unlimited.
    if (to.room > 0)
        --to.room;
    *to.next++ = byte;
}

int base64_encode_to(char *output, const void *data, std::size_t length)
{
    base64_input from{static_cast<const std::uint8_t *>(data), length};
    base64_output to{reinterpret_cast<std::uint8_t *>(output), -1};
    return base64_encode_stream(base64_read_memory, &from, base64_write_memory, &to);
}

int base64_decode_string(void *output, const char *text)
{
    base64_input from{reinterpret_cast<const std::uint8_t *>(text), std::strlen(text)};
    base64_output to{static_cast<std::uint8_t *>(output), -1};
    // Output may be the text itself, because four characters are read before at most three bytes
    // are written, and the length was taken beforehand.
    return base64_decode_stream(base64_read_memory, &from, base64_write_memory, &to);
}

std::string base64_text(std::string_view data)
{
    std::string text(encoded_size(data.size()), '\0');
    base64_encode_to(text.data(), data.data(), data.size());
    return text;
}

char *base64_encode_alloc(const void *data, std::size_t length)
{
    char *text = new_text(encoded_size(length));
    if (text)
        text[base64_encode_to(text, data, length)] = '\0';
    return text;
}

char *base64_decode_alloc(const char *text, std::size_t length)
{
    for (int pads = 0; pads < 3 && length > 0 && text[length - 1] == pad; ++pads)
        --length;
    // A single character left over holds only six bits, too few for a byte, so such a length is
    // refused. Otherwise 7 characters, for example, make 7 * 3 / 4 = 5 bytes.
    mem_owner<char> decoded{length % 4 == 1 ? nullptr : new_text(length * 3 / 4)};
    if (!decoded)
        return nullptr;

    char *next = decoded.get();
    std::uint32_t bits = 0;
    int waiting = 0;  // bits that fill no byte yet
    for (char ch : std::string_view{text, length}) {
        int value = values[static_cast<unsigned char>(ch)];
        if (value == invalid)
            return nullptr;
        // Old bits fall out at the top, which does no harm: at most the lowest 12 are still
        // needed.
        bits = bits << 6 | static_cast<std::uint32_t>(value);
        waiting += 6;
        // Over four characters, waiting goes 6, 4, 2, 0, so all but the first complete a byte.
        // Bits still waiting at the end of the text are dropped.
        if (waiting >= 8) {
            waiting -= 8;
            *next++ = static_cast<char>(bits >> waiting);
        }
    }
    *next = '\0';
    return decoded.release();
}
