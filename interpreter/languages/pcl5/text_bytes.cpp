// From bytes to character codes: the text parsing methods, and the modes that print control codes.
#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <string_view>
#include <utility>

#include "interpreter/host/cancel.h"
#include "interpreter/languages/input/exit_language.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/text.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/events.h"

namespace {

constexpr int longest_utf8 = 6;

// Relies on the order of the enumeration: the UTF-8 methods come last, from TEXT_UTF8_LENIENT on.
bool is_utf8()
{
    return parse.textMethod >= TEXT_UTF8_LENIENT;
}

int HPCharByteCount(std::uint8_t first)
{
    switch (parse.textMethod) {
    case TEXT_ONE_BYTE:
        return 1;
    case TEXT_TWO_BYTES:
        return 2;
    case TEXT_ASIAN_7BIT:
        return first > ' ' ? 2 : 1;
    case TEXT_SHIFT_JIS:
        return (first >= 0x81 && first <= 0x9f) || (first >= 0xe0 && first <= 0xfc) ? 2 : 1;
    case TEXT_ASIAN_8BIT:
        return first >= 0x80 ? 2 : 1;
    default:
        // The leading one bits of the first byte give the length: 0xE2 is 11100010, hence 3 bytes.
        // A stray continuation byte has one such bit, and 0xFE and 0xFF have more than six. These
        // count as single bytes, which HPprintTextByte() turns into blanks.
        int ones = std::countl_one(first);
        return ones >= 2 && ones <= longest_utf8 ? ones : 1;
    }
}

bool is_continuation(std::uint8_t byte)
{
    return (byte & 0xc0) == 0x80;
}

// A byte takes at most three characters, a space and two digits. Each terminator is overwritten by
// the next byte's text, so one extra place is enough.
std::array<char, 3 * longest_utf8 + 1> as_hex(byte_span bytes)
{
    std::array<char, 3 * longest_utf8 + 1> text{};
    char *end = text.data();
    for (std::uint8_t byte : bytes)
        end += std::snprintf(end, 4, " %X", byte);
    return text;
}

// The bytes from the wrong one on are read again, unless they can only belong to this character.
void recover_from(byte_span bytes, std::size_t wrong)
{
    PCL_TRACE(SYNTAX, "UTF-8 byte %zu is wrong in character:%s\n", wrong + 1, as_hex(bytes).data());
    if (bytes[wrong] == ESC)
        PCL_TRACE(SYNTAX, "UTF-8 follow byte had an ESC so we may print garbage, going to redo "
                          "with 1 byte parse!.\n");
    else if (!std::ranges::all_of(bytes.subspan(wrong + 1), is_continuation))
        PCL_TRACE(SYNTAX,
                  "UTF-8 error is complex and unable to guess problem so we may print garbage!.\n");
    else
        return;
    for (std::size_t i = wrong; i < bytes.size(); ++i)
        HPUnreadByte();
}

// Returns a blank for a malformed character, and for one beyond 16 bits.
//
// The lenient method reads a character of four bytes as one of three if its second byte isn't a
// continuation byte. In one of three, it takes any byte but 0 for a continuation byte.
int decode_utf8(byte_span bytes)
{
    // The least value that needs so many bytes.
    constexpr std::uint32_t least_value[] = {0, 0, 0x80, 0x800, 0x10000, 0x200000, 0x4000000};
    bool lenient = parse.textMethod == TEXT_UTF8_LENIENT;
    // Only the fourth byte goes back to the source; the other three are decoded as one character.
    if (lenient && bytes.size() == 4 && bytes[1] != 0 && !is_continuation(bytes[1])) {
        HPUnreadByte();
        bytes = bytes.first(3);
    }
    // Keeps the payload bits of the first byte. For E2 82 AC the mask is 0x0F, and the value grows
    // from 2 over 0x82 to 0x20AC.
    std::uint32_t value = bytes[0] & (0x7f >> bytes.size());
    for (std::size_t i = 1; i < bytes.size(); ++i) {
        if (!is_continuation(bytes[i]) && !(lenient && bytes.size() == 3 && bytes[i] != 0)) {
            recover_from(bytes, i);
            return ' ';
        }
        value = value << 6 | (bytes[i] & 0x3f);
    }
    // Applies to the lenient method as well: C1 81 would give 0x41, which fits in one byte, so a
    // blank is printed.
    if (value < least_value[bytes.size()])
        PCL_TRACE(SYNTAX, "UTF-8 coding overlong for character:%s.  Replaced with space.\n",
                  as_hex(bytes).data());
    else if (value > 0xffff)
        PCL_TRACE(SYNTAX, "This Unicode decoded from UTF-8 is too big (over 16 bits): %X\n", value);
    else
        return value;
    return ' ';
}

void print_long_character(std::uint8_t first, std::size_t length)
{
    std::array<std::uint8_t, longest_utf8> bytes{first};
    // If the source ends within a character, the bytes read so far print nothing.
    for (std::size_t i = 1; i < length; ++i) {
        int byte = HPReadByte();
        if (byte < 0)
            return;
        bytes[i] = byte;
    }
    // The code may still be a control code: in two-byte text, 00 0D gives 13 and acts as a
    // carriage return.
    HPDoControlChar(is_utf8() ? decode_utf8({bytes.data(), length}) : first << 8 | bytes[1]);
}

void set_text_method(const HPcommand &command)
{
    constexpr std::pair<int, HPtextMethod> methods[] = {
        {0, TEXT_ONE_BYTE},   {1, TEXT_ONE_BYTE},    {2, TEXT_TWO_BYTES},     {21, TEXT_ASIAN_7BIT},
        {31, TEXT_SHIFT_JIS}, {38, TEXT_ASIAN_8BIT}, {83, TEXT_UTF8_LENIENT}, {1008, TEXT_UTF8},
    };
    // Values outside the table leave the method as it was.
    for (auto [value, method] : methods)
        if (value == command.value)
            parse.textMethod = method;
}

// A character has at most two bytes here: UTF-8 isn't decoded.
void print_transparent_data(const HPcommand &)
{
    while (!hostYieldAndCheckCancel()) {
        int code = HPDataByte();
        if (code < 0)
            return;
        // Any longer count is treated as two: under UTF-8, E2 82 AC prints as the codes 0xE282 and
        // 0xAC. A first byte without its second is dropped.
        if (HPCharByteCount(code) > 1) {
            int second = HPDataByte();
            if (second < 0)
                return;
            code = code << 8 | second;
        }
        HPPlaceChar(code, true);
    }
}

struct hex_dump {
    static constexpr unsigned bytes_per_line = 16, lines_per_page = 50;
    unsigned bytes = 0;

    // Goes through the ordinary text path, so the line ends and form feeds of the dump act as
    // control codes.
    static void print(std::string_view text)
    {
        for (char c : text)
            HPprintTextByte(c);
    }

    void HPHexDumpByte(std::uint8_t byte)
    {
        char text[4];
        std::snprintf(text, sizeof text, "%2.2x ", byte);
        print(text);
        // `bytes` runs on through the whole dump. After 800 bytes, 16 times 50, both conditions
        // hold, and the form feed follows the line end.
        if (++bytes % bytes_per_line == 0)
            print("\r\n");
        if (bytes % (bytes_per_line * lines_per_page) == 0)
            print("\f");
    }
};

constexpr HPcommandEntry commands[] = {
    {"&tP", set_text_method, CMD_ANY_SIGN},
    {"&pX", print_transparent_data, CMD_DATA | CMD_ANY_SIGN},
};

}  // namespace

constinit const HPcommandTable HPtextCommands = commands;

void HPprintTextByte(std::uint8_t byte)
{
    // Must come before the byte is looked at, as any text ends raster graphics.
    HPrasterEnd();
    if (int length = HPCharByteCount(byte); length > 1)
        return print_long_character(byte, length);
    if (is_utf8() && byte >= 0x80) {
        PCL_TRACE(SYNTAX, "Characters in UTF-8 illegal for 1 byte format: %X \n", byte);
        byte = ' ';
    }
    HPDoControlChar(byte);
}

void HPDisplayFunctions()
{
    // Bytes are printed singly whatever the text parsing method. ESC and Z are printed too before
    // the mode ends, and a carriage return is printed and then starts a new line regardless of
    // `options.lineTermination`.
    int previous = 0;
    while (!hostYieldAndCheckCancel()) {
        int byte = HPReadByte();
        if (byte < 0)
            return;
        HPPlaceChar(byte, true);
        if (byte == '\r') {
            HPCarriageReturn();
            HPGoingDown(false);
        }
        if (previous == ESC && byte == 'Z')
            return;
        previous = byte;
    }
}

int HPHexDump()
{
    hex_dump dump;
    while (!hostYieldAndCheckCancel()) {
        int byte = HPReadByte();
        // A negative result is the event that ended the source, and goes to the caller unchanged.
        if (byte < 0)
            return byte;
        dump.HPHexDumpByte(byte);
    }
    return NODE_EOJ_ABORTED;
}
