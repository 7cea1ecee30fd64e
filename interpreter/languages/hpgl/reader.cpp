#include "interpreter/languages/hpgl/reader.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "interpreter/languages/hpgl/state.h"
#include "interpreter/languages/pcl5/source.h"

GLparserStatus GLstatus = GL_TO_PCL;

namespace {

constexpr std::int32_t finest_decimal = 1'000'000'000;
constexpr double least_short = -32768, greatest_short = 32767;

struct {
    int pushbackChar = GL_END;
    int exitArg = 0;
} reader;

bool is_digit(int c)
{
    return c >= '0' && c <= '9';
}

bool starts_number(int c)
{
    return is_digit(c) || c == '+' || c == '-' || c == '.';
}

bool is_separator(int c)
{
    return c == ',' || (c >= 0 && c <= ' ');
}

int leave()
{
    GLstatus = GL_TO_PCL;
    return GL_END;
}

// PCL 5 finds out by itself why the input has ended.
int next_byte()
{
    int c = GLstatus == GL_RUNNING ? HPReadByte() : GL_END;
    return c < 0 ? leave() : c;
}

// Looks ahead, and takes nothing.
bool follows(std::string_view text)
{
    int taken = 0;
    bool matches = true;
    for (std::size_t i = 0; matches && i < text.size(); ++i) {
        int c = HPReadByte();
        if (c >= 0)
            ++taken;
        matches = c == text[i];
    }
    for (; taken > 0; --taken)
        HPUnreadByte();
    return matches;
}

// Called after an ESC. When its sequence ends HP-GL/2, puts the ESC back, so that PCL 5 reads the
// sequence whole, notes the reset that it asks for, if any, and returns true. In binary data only
// the UEL does that.
bool hand_over_to_pcl(bool binary = false)
{
    if (follows("%-12345X"))
        GLlink->resetRequested = GL_RESET_UEL;
    else if (binary)
        return false;
    else if (follows("E"))
        GLlink->resetRequested = GL_RESET;
    else if (!(HPsource.macroLevel || HPsource.macroDef) || !follows("&f1X"))
        return false;
    HPUnreadByte();
    return true;
}

// Reads on after ESC %. Returns GL_END when the sequence leaves HP-GL/2, and a space for one that
// means nothing here, such as ESC % 0 B. A byte that continues no sequence is returned itself.
int GLcheckPercent()
{
    int c = next_byte();
    bool has_digit = is_digit(c);
    int argument = 0;
    if (has_digit) {
        argument = c - '0';
        c = next_byte();
    }
    if (c == 'A') {
        reader.exitArg = argument;
        return leave();
    }
    return c != GL_END && (has_digit || c == '-') ? ' ' : c;
}

struct number {
    bool negative = false;
    std::int64_t whole = 0;
    std::int32_t decimals = 0, divisor = 1;
};

int greatest_magnitude(bool negative)
{
    return negative ? GL_NUMBER_LIMIT : GL_NUMBER_LIMIT - 1;
}

// Integers may have zero bytes between their digits, which are skipped; a real number ends there.
GLresult read_number(number &n, bool skips_nul)
{
    if (!GLmoreParams())
        return GL_WRONG_COUNT;
    int c = GLgetc();
    n.negative = c == '-';
    if (c == '-' || c == '+')
        c = GLgetc();
    for (; is_digit(c) || (c == 0 && skips_nul); c = GLgetc()) {
        if (c != 0)
            n.whole = n.whole * 10 + c - '0';
        if (n.whole > greatest_magnitude(n.negative))
            return GL_OUT_OF_RANGE;
    }
    if (c == '.')
        for (c = GLgetc(); is_digit(c); c = GLgetc())
            if (n.divisor < finest_decimal) {
                n.decimals = n.decimals * 10 + c - '0';
                n.divisor *= 10;
            }
    GLungetc(c);
    return GL_OK;
}

}  // namespace

void GLresetInputState()
{
    reader = {};
    GLstatus = GL_RUNNING;
}

int GLexitArg()
{
    return reader.exitArg;
}

int GLgetc()
{
    if (reader.pushbackChar != GL_END && GLstatus == GL_RUNNING)
        return std::exchange(reader.pushbackChar, GL_END);
    for (;;) {
        int c = next_byte();
        if (c == '\r' || c == '\n' || c == '\t')
            continue;
        if (c != GL_ESC)
            return c;
        if (hand_over_to_pcl())
            return leave();
        if (follows("%")) {
            next_byte();
            return GLcheckPercent();
        }
    }
}

void GLungetc(int c)
{
    reader.pushbackChar = c;
}

int GLgetRaw(bool binary)
{
    int c = next_byte();
    return c == GL_ESC && hand_over_to_pcl(binary) ? leave() : c;
}

void GLskipQuoted()
{
    int c = GLgetc();
    while (is_separator(c))
        c = GLgetc();
    if (c != '"')
        return GLungetc(c);
    do
        c = GLgetRaw();
    while (c != '"' && c != GL_END);
}

void GLskipToCommand()
{
    int c = GLgetc();
    while (is_separator(c) || starts_number(c) || c == ';')
        c = GLgetc();
    GLungetc(c);
}

bool GLmoreParams()
{
    int c = GLgetc();
    while (is_separator(c))
        c = GLgetc();
    GLungetc(c);
    return starts_number(c);
}

GLresult GLgetInt(int &value)
{
    number n;
    if (GLresult error = read_number(n, true))
        return error;
    bool rounds_up = 2 * n.decimals >= n.divisor;
    int magnitude = rounds_up ? n.whole + 1 : n.whole;
    value = n.negative ? -magnitude : magnitude;
    return GL_OK;
}

GLresult GLgetReal(double &value)
{
    number n;
    if (GLresult error = read_number(n, false))
        return error;
    double magnitude = n.whole + double(n.decimals) / n.divisor;
    if (magnitude > greatest_magnitude(n.negative))
        return GL_OUT_OF_RANGE;
    value = n.negative ? -magnitude : magnitude;
    return GL_OK;
}

GLresult GLreadParams(std::string_view signature, GLparams &params)
{
    params.count = 0;
    for (char kind : signature) {
        if (kind == ',') {
            if (!GLmoreParams())
                break;
            continue;
        }
        int integer = 0;
        double real = 0;
        if (GLresult error = kind == 'i' ? GLgetInt(integer) : GLgetReal(real))
            return error;
        double value = kind == 'i' ? integer : real;
        params.values[params.count++] =
            kind == 'x' ? value : std::clamp(value, least_short, greatest_short);
    }
    return GL_OK;
}
