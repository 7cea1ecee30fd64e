// PE, the encoded polyline: flags and numbers up to a semicolon.
//
//     :n   selects pen n          <   the next pair is a move
//     >n   n binary places        =   the next pair is absolute
//     7    base 32 from here on
//
// A number v is sent as 2|v|, plus 1 when negative, the lowest digit first. Its last digit differs:
//
//                 other digits    last digit
//     base 64     63 to 126       191 to 254
//     base 32     63 to 94        95 to 126
#include <optional>

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/pens.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/polygon.h"
#include "interpreter/languages/input/input.h"

namespace {

// The codes of the digit 0, within a number and as its last digit.
constexpr int inner_zero = 63, last_zero_of_base_64 = 191;

constexpr int most_fraction_bits = 25;
constexpr int long_path = 800;  // points

// The eighth bit of a flag is ignored.
int flag_of(int c)
{
    return c == GL_END ? ';' : c & 0x7f;
}

int next_character()
{
    for (;;)
        if (int c = GLgetc(); flag_of(c) > ' ' && flag_of(c) != 0x7f)
            return c;
}

// Joins the relative steps that run the same way, within a pixel, into one line.
class step_run {
public:
    void add(PDIpoint step)
    {
        bool same_axis = axis_of(step) == axis_of(first) && axis_of(step) != PDIipoint{};
        if (is_pending &&
            (same_axis || (is_small(step.x - first.x) && is_small(step.y - first.y)))) {
            sum = sum + step;
            return;
        }
        flush();
        first = sum = step;
        is_pending = true;
    }

    void flush()
    {
        if (!std::exchange(is_pending, false))
            return;
        GLplotTo(sum, MODE_RELATIVE);
        GL_TRACE(ENCODED, "    Current Point(%f,%f)\n", GLpenPositionUser().x,
                 GLpenPositionUser().y);
    }

private:
    bool is_small(float length) const { return std::abs(length) < threshold; }

    // For each axis: the sign of the step if it runs along that axis, else 0.
    PDIipoint axis_of(PDIpoint step) const
    {
        auto sign = [](float value) { return value < 0 ? -1 : 1; };
        return {is_small(step.y) ? sign(step.x) : 0, is_small(step.x) ? sign(step.y) : 0};
    }

    const float threshold = std::min(0.499f * GL2data.flatness, 0.99f);
    bool is_pending = false;
    PDIpoint first{}, sum{};
};

class polyline_decoder {
public:
    GLresult run()
    {
        GLresult result = GL_OK;
        while (result == GL_OK && advance() && !GLmustStop())
            result = read_item();
        steps.flush();
        while (advance()) {
        }
        return result;
    }

private:
    // False at the end of the polyline, and from then on.
    bool advance()
    {
        if (!has_ended())
            current = next_character();
        return !has_ended();
    }
    bool has_ended() const { return flag_of(current) == ';'; }

    GLresult read_item();
    GLresult read_fraction_bits();
    GLresult read_pen();
    GLresult read_pair();
    std::optional<double> PEgetNumber(int fraction_bits);

    int current = 0;
    int base = 64;
    int fraction_bits = 0;
    GLplottingMode mode = MODE_RELATIVE;  // of the next pair
    bool pen_down = true;
    step_run steps;
};

GLresult polyline_decoder::read_item()
{
    switch (flag_of(current)) {
    case '7':
        base = 32;
        GL_TRACE(ENCODED, "    MODULO=32\n");
        return GL_OK;
    case '=':
        mode = MODE_ABSOLUTE;
        GL_TRACE(ENCODED, "    ABSOLUTE\n");
        return GL_OK;
    case '<':
        steps.flush();
        pen_down = false;
        GLsetPen(pen_down);
        GL_TRACE(ENCODED, "    PENUP\n");
        return GL_OK;
    case '>':
        return read_fraction_bits();
    case ':':
        return read_pen();
    default:
        return read_pair();
    }
}

GLresult polyline_decoder::read_fraction_bits()
{
    advance();
    std::optional<double> bits = PEgetNumber(0);
    if (!bits)
        return GL_WRONG_COUNT;
    fraction_bits = static_cast<std::int8_t>(static_cast<int>(*bits));  // only the low byte counts
    GL_TRACE(ENCODED, "    FRACTION=%d\n", fraction_bits);
    return fraction_bits > most_fraction_bits ? GL_WRONG_COUNT : GL_OK;
}

GLresult polyline_decoder::read_pen()
{
    advance();
    std::optional<double> pen = PEgetNumber(0);
    if (!pen)
        return GL_WRONG_COUNT;
    if (GLpolygonMode != GL_NOT_POLYGON) {
        GL_TRACE(ENCODED, "    PEN=<ignored> %d\n", int(*pen));
        return GL_OK;
    }
    steps.flush();
    GLselectPen(GLnormalizePen(*pen));
    GL_TRACE(ENCODED, "    PEN=%d\n", GL2data.selectedPen);
    return GL_OK;
}

// A pair that the end cuts short is dropped.
GLresult polyline_decoder::read_pair()
{
    std::optional<double> x = PEgetNumber(fraction_bits), y;
    if (x && advance())
        y = PEgetNumber(fraction_bits);
    if (!y)
        return has_ended() ? GL_OK : GL_WRONG_COUNT;

    PDIpoint pair{float(*x), float(*y)};
    bool each_point_counts = GL2data.label.SymbolMode || GLpolygonMode == GL_POLYGON_FIRST;
    GLsetPen(pen_down);
    if (mode == MODE_RELATIVE && pen_down && !each_point_counts) {
        steps.add(pair);
    } else {
        steps.flush();
        GLplotTo(pair, mode);
    }
    GL_TRACE(ENCODED, "    MOVETO(%f,%f) %s\n", *x, *y,
             mode == MODE_ABSOLUTE ? "ABSOLUTE" : "RELATIVE");
    mode = MODE_RELATIVE;
    pen_down = true;
    return GL_OK;
}

// Begins with the current character.
std::optional<double> polyline_decoder::PEgetNumber(int fraction_bits)
{
    int last_zero = base == 64 ? last_zero_of_base_64 : inner_zero + base;
    double sum = 0, weight = 1;
    for (; !has_ended(); advance()) {
        bool is_last = current >= last_zero;
        int digit = current - (is_last ? last_zero : inner_zero);
        if (digit < 0 || digit >= base) {
            GL_TRACE(ENCODED, "    ABORT! Expected digit at char %d.\n", pclInputPosition());
            break;
        }
        sum += digit * weight;
        weight = std::min(weight * base, 0x1p200);  // endless digits must not make it infinite
        if (!is_last)
            continue;
        double value = std::ldexp(std::floor(sum / 2), -fraction_bits);
        if (value <= GL_NUMBER_LIMIT)
            return std::fmod(sum, 2) ? -value : value;
        GL_TRACE(ENCODED, "    ABORT! Coord (%f) out of legal range.\n", value);
        break;
    }
    return std::nullopt;
}

GLresult GLencodedPolyline(const GLparams &)
{
    GL_TRACE(ENCODED, "GL: Begin encoded polyline at char %d:\n", pclInputPosition());
    GLresult result = polyline_decoder{}.run();
    GL_TRACE(ENCODED, "    End encoded polyline.\n");
    if (pathPointCount(pPDIstate) > long_path)
        GLstrokePath(GL_PATTERN_GOES_ON);
    return result;
}

constexpr GLcommand commands[] = {{"PE", "", GLencodedPolyline, GL_IN_POLYGON}};

}  // namespace

const GLcommandTable GLencodedCommands = commands;
