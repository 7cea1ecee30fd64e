/*
 * Expands printf formats. The main loop hands plain text on in whole runs and gives each "%" to
 * put_directive(), which reads flags, width, precision and length into the shared state, in that
 * order, before convert() fetches the argument and writes it. Text, characters and integers are
 * laid out by put_field(), floating-point numbers by format_float(). All output passes through the
 * state's put(), which counts it and calls the writer, so the count is right whatever the writer
 * does.
 */
#include "common/base/format/format.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/base/format/format_state.h"

namespace {

constexpr const char *lower_digits = "0123456789abcdef";
constexpr const char *upper_digits = "0123456789ABCDEF";

// How a number is written. The prefix is for the flag "#".
struct notation {
    unsigned base;
    const char *digits;
    std::string_view prefix;
};
// The empty prefix makes "#" have no effect on decimal numbers.
constexpr notation decimal{10, lower_digits, ""};
constexpr notation octal{8, lower_digits, "0"};
constexpr notation hexadecimal{16, lower_digits, "0x"};
constexpr notation upper_hexadecimal{16, upper_digits, "0X"};

constexpr int pointer_digits = 8;
constexpr int longest_number = 22;  // 64 bits in octal

// Prefix, leading zeros and text within the width: blanks before or after, or zeros between.
void put_field(format_state &state, std::string_view prefix, int zeros, std::string_view text)
{
    int total = static_cast<int>(prefix.size() + text.size()) + zeros;
    int padding = std::max(0, state.width - total);
    bool left = state.flags & format_left;
    bool zero = state.flags & format_zero;

    if (!left && !zero)
        state.repeat(' ', padding);
    state.put(prefix);
    // Zeros for the width go behind the prefix: "%05d" of -42 has the prefix "-" and the text
    // "42", so two zeros between them give "-0042".
    if (!left && zero)
        state.repeat('0', padding);
    state.repeat('0', zeros);
    state.put(text);
    if (left)
        state.repeat(' ', padding);
}

void put_number(format_state &state, std::uint64_t value, const notation &form,
                std::string_view sign = {})
{
    char buffer[longest_number];
    std::string_view text;
    // A 0 with the precision 0 has no digits at all: "%.0d" writes nothing for it. Without a
    // precision, which is -1 here, it is written as "0".
    if (value != 0 || state.precision != 0)
        text = format_digits(std::end(buffer), value, form.base, form.digits);

    // "%.3d" of 7 has one digit and gets two zeros. Without a precision the result is negative and
    // is raised to 0 below.
    int zeros = state.precision - static_cast<int>(text.size());
    // A precision switches off the flag "0", so "%05.3d" of 7 is filled with blanks: "  007".
    if (state.precision >= 0)
        state.flags &= ~format_zero;
    std::string_view prefix = sign;
    // The prefix may replace the sign, because signs come with decimal numbers alone, and those
    // have no prefix.
    if ((state.flags & format_alternate) && !form.prefix.empty()) {
        prefix = form.prefix;
        // "%#.4o" of 8 has the digits "10" and lacks two zeros. The prefix supplies one, which
        // leaves one more: "0010".
        if (form.base == octal.base)
            --zeros;  // the prefix is one of them
    }
    put_field(state, prefix, std::max(0, zeros), text);
}

std::int64_t signed_argument(format_state &state)
{
    if (state.length == format_length::double_word)
        return va_arg(state.arguments, long long);
    // Small types are promoted to int when passed through "...", so they are fetched as int and
    // narrowed afterwards: 200 with "hh" becomes -56.
    int value = va_arg(state.arguments, int);
    switch (state.length) {
    case format_length::byte:
        return static_cast<std::int8_t>(value);
    case format_length::half:
        return static_cast<std::int16_t>(value);
    default:
        return value;
    }
}

std::uint64_t unsigned_argument(format_state &state)
{
    if (state.length == format_length::double_word)
        return va_arg(state.arguments, unsigned long long);
    // Fetched whole and narrowed, as for signed numbers: 300 with "hh" leaves 44.
    unsigned value = va_arg(state.arguments, unsigned);
    switch (state.length) {
    case format_length::byte:
        return static_cast<std::uint8_t>(value);
    case format_length::half:
        return static_cast<std::uint16_t>(value);
    default:
        return value;
    }
}

void put_signed(format_state &state)
{
    std::int64_t value = signed_argument(state);
    std::string_view sign;
    if (value < 0)
        sign = "-";
    else if (state.flags & format_plus)
        sign = "+";
    else if (state.flags & format_blank)
        sign = " ";
    // Negated as an unsigned number, since the smallest 64-bit value has no positive counterpart
    // in the signed type. Here it wraps to 2^63, which is its magnitude.
    auto magnitude = static_cast<std::uint64_t>(value);
    put_number(state, value < 0 ? -magnitude : magnitude, decimal, sign);
}

void put_text(format_state &state)
{
    const char *text = va_arg(state.arguments, const char *);
    if (!text)
        text = "(null)";
    // With a precision the text needs no final NUL within that many characters, because strnlen()
    // looks no further.
    std::size_t length = state.precision < 0
                             ? std::strlen(text)
                             : strnlen(text, static_cast<std::size_t>(state.precision));
    put_field(state, {}, 0, {text, length});
}

void put_character(format_state &state, char ch)
{
    put_field(state, {}, 0, {&ch, 1});
}

// Handles "%n": it writes no text, but stores the number of characters so far. The length decides
// how many bytes of the target change, so it must match the type the caller points to.
void store_count(format_state &state)
{
    void *target = va_arg(state.arguments, void *);
    switch (state.length) {
    case format_length::byte:
        *static_cast<std::int8_t *>(target) = static_cast<std::int8_t>(state.count);
        break;
    case format_length::half:
        *static_cast<std::int16_t *>(target) = static_cast<std::int16_t>(state.count);
        break;
    case format_length::double_word:
        *static_cast<std::int64_t *>(target) = state.count;
        break;
    default:
        *static_cast<std::int32_t *>(target) = state.count;
        break;
    }
}

// Returns false for a conversion that doesn't exist.
bool convert(format_state &state, char conversion)
{
    switch (conversion) {
    // Goes through the same layout as a character, so a width counts here too: "%3%" gives two
    // blanks and the sign.
    case '%':
        put_character(state, '%');
        return true;
    case 'c':
        put_character(state, static_cast<char>(va_arg(state.arguments, int)));
        return true;
    case 's':
        put_text(state);
        return true;
    case 'd':
    case 'i':
        put_signed(state);
        return true;
    case 'u':
        put_number(state, unsigned_argument(state), decimal);
        return true;
    case 'o':
        put_number(state, unsigned_argument(state), octal);
        return true;
    case 'x':
        put_number(state, unsigned_argument(state), hexadecimal);
        return true;
    case 'X':
        put_number(state, unsigned_argument(state), upper_hexadecimal);
        return true;
    case 'p':
        // Replaces any precision in the format. Shorter addresses are filled up with zeros, as in
        // "06000abc"; longer ones keep all their digits.
        state.precision = pointer_digits;
        put_number(state, reinterpret_cast<std::uintptr_t>(va_arg(state.arguments, void *)),
                   hexadecimal);
        return true;
    case 'n':
        store_count(state);
        return true;
    case 'e':
    case 'f':
    case 'g':
    case 'E':
    case 'F':
    case 'G':
        format_float(state, conversion, va_arg(state.arguments, double));
        return true;
    default:
        return false;
    }
}

// Returns 0 for a character that is no flag, which ends the loop in put_directive().
unsigned flag_of(char ch)
{
    switch (ch) {
    case '-':
        return format_left;
    case '+':
        return format_plus;
    case ' ':
        return format_blank;
    case '0':
        return format_zero;
    case '#':
        return format_alternate;
    default:
        return 0;
    }
}

// A width or a precision: digits, or "*" for the next argument, of which a negative one counts as
// 0. Without either it is 0.
int parse_size(format_state &state, const char *&format)
{
    // Takes its argument at once. A caller therefore passes the width first, then the precision,
    // then the value.
    if (*format == '*') {
        ++format;
        return std::max(0, va_arg(state.arguments, int));
    }
    unsigned size = 0;
    for (; *format >= '0' && *format <= '9'; ++format)
        size = size * 10 + static_cast<unsigned>(*format - '0');
    return static_cast<int>(size);
}

format_length parse_length(const char *&format)
{
    auto length = format_length::none;
    // A letter seen twice changes the meaning: "l" gives word and "ll" double_word, "h" gives half
    // and "hh" byte. With mixed letters the last one decides.
    for (;; ++format) {
        if (*format == 'h')
            length = length == format_length::half ? format_length::byte : format_length::half;
        else if (*format == 'l' || *format == 'L')
            length =
                length == format_length::word ? format_length::double_word : format_length::word;
        else
            return length;
    }
}

// Carries out the directive behind a "%" and moves past it.
bool put_directive(format_state &state, const char *&format)
{
    // One state serves the whole format, so what the previous directive set has to be cleared.
    state.flags = 0;
    for (; unsigned flag = flag_of(*format); ++format)
        state.flags |= flag;
    state.width = parse_size(state, format);
    // -1 tells a missing precision from one of 0. A lone "." counts as 0, because parse_size()
    // then finds no digits.
    state.precision = -1;
    if (*format == '.')
        state.precision = parse_size(state, ++format);
    state.length = parse_length(format);
    if (state.flags & format_left)
        state.flags &= ~format_zero;
    // The end is tested first, so that a format such as "a%5" isn't read past its NUL.
    return *format != '\0' && convert(state, *format++);
}

// Carries an output for single characters, with its user pointer, through the one user pointer
// that a writer gets.
struct character_output {
    format_output output;
    void *user;
};

void put_characters(std::string_view piece, void *user)
{
    auto [output, output_user] = *static_cast<character_output *>(user);
    for (char ch : piece)
        output(static_cast<std::uint8_t>(ch), output_user);
}

void store_piece(std::string_view piece, void *user)
{
    // The user pointer leads to the caller's own write position, which moves forward with each
    // piece.
    char *&next = *static_cast<char **>(user);
    next = std::copy(piece.begin(), piece.end(), next);
}

}  // namespace

void format_state::repeat(char ch, int times)
{
    if (times <= 0)
        return;
    char padding[32];
    std::memset(padding, ch, sizeof padding);
    // Goes out in blocks: 40 blanks become one piece of 32 and one of 8.
    for (; times > 0; times -= static_cast<int>(sizeof padding))
        put({padding, std::min(static_cast<std::size_t>(times), sizeof padding)});
}

std::string_view format_digits(char *end, std::uint64_t value, unsigned base, const char *digits)
{
    char *first = end;
    // Division by a constant is several times faster.
    if (base == 10) {
        // The lowest digit comes first, so the text grows backwards from the end. The test stands
        // behind the loop body so that 0 still yields one digit.
        do
            *--first = digits[value % 10];
        while (value /= 10);
    } else {
        // For a power of two, a mask and a shift replace the division. Base 16 gives 4 bits: 0x2A
        // yields "a" from its low four bits, then "2".
        int bits = std::countr_zero(base);
        do
            *--first = digits[value & (base - 1)];
        while (value >>= bits);
    }
    return {first, static_cast<std::size_t>(end - first)};
}

int cmd_vformat(format_output output, void *user, const char *format, std::va_list arguments)
{
    character_output to{output, user};
    // Without an output the pieces are dropped, but the state has counted them by then.
    format_writer writer = output ? put_characters : [](std::string_view, void *) {};
    return cmd_vformat_pieces(writer, &to, format, arguments);
}

int cmd_vformat_pieces(format_writer writer, void *user, const char *format, std::va_list arguments)
{
    format_state state{.writer = writer, .user = user, .arguments = {}};
    // Works on a copy, so the caller's list isn't advanced and stays the caller's to end.
    va_copy(state.arguments, arguments);
    bool sound = true;
    while (sound) {
        // Spans the text up to the next "%", or up to the end if there is none.
        auto plain = std::strcspn(format, "%");
        state.put(std::string_view{format, plain});
        format += plain;
        if (*format == '\0')
            break;
        sound = put_directive(state, ++format);
    }
    if (!sound)
        state.put("??");
    va_end(state.arguments);
    return sound ? state.count : -1;
}

int cmd_sprintf(char *buffer, const char *format, ...)
{
    if (!buffer || !format || *format == '\0')
        return -1;
    std::va_list arguments;
    va_start(arguments, format);
    // Passes the address of the parameter itself. store_piece() moves it along, so afterwards it
    // points to where the NUL belongs.
    int length = cmd_vformat_pieces(store_piece, &buffer, format, arguments);
    va_end(arguments);
    if (length >= 0)
        *buffer = '\0';
    return length;
}
