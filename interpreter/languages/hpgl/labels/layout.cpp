// Puts the characters of a line in their places.
//
// A line runs along one axis of label space (DV), forward or backward, so a position in it is one
// number. The line is walked twice: to measure its ink, which LO aligns with the pen, and to draw.
#include "interpreter/graphics/curve/vector.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/hpgl/labels/label.h"
#include "interpreter/languages/hpgl/labels/label_font.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/pcl5/text.h"

namespace {

constexpr int spaces_per_tab = 8;
constexpr float tab_margin = 0.01f;  // a position this near to a stop is on it

GLlabelSettings &label = GL2data.label;

bool runs_backward()
{
    return (label.DVIndex == DV_DOWN || label.DVIndex == DV_LEFT) != (label.extraSpace.x < 0);
}

PDIpoint along_line(float position)
{
    return label.isVertical() ? PDIpoint{0, position} : PDIpoint{position, 0};
}

PDIpoint to_device(PDIpoint distance)
{
    return matrixTransformDistance(GLfont.toDevice, distance);
}

// The advance with ES. It is negative in a line that runs backward.
float advance_of(const GLcharExtent &extent)
{
    float advance = label.isVertical() ? GLfont.verticalAdvance : extent.width;
    return advance * std::abs(label.extraSpace.x) * (runs_backward() ? -1 : 1);
}

float space_advance()
{
    return advance_of(GLcharMetrics(' ').value_or(GLcharExtent{}));
}

// From one line to the next: to the right of the way that the text runs.
PDIpoint line_feed()
{
    constexpr PDIpoint directions[] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};
    float length = GLfont.lineFeed * label.extraSpace.y * (label.lineFeedReversed ? -1 : 1);
    return to_device(directions[label.DVIndex] * length);
}

void select_font(GLfontChoice which)
{
    if (std::exchange(label.selectedFont, which) != which)
        GLsetupLabelFont();
}

class line_walker {
public:
    // Calls visit(code, origin, extent) for each character. False when it or the font fails.
    bool walk(std::span<const std::uint16_t> codes, auto visit)
    {
        for (int code : codes) {
            if (!GLisPrintable(code)) {
                GLlabelChar(code);
                continue;
            }
            std::optional<GLcharExtent> extent = GLcharMetrics(code);
            if (!extent || !visit(code, place(advance_of(*extent)), *extent))
                return false;
        }
        return true;
    }

    float position = 0;

private:
    // Returns the lower end of the cell. After a backspace, it is centred on the one before.
    float place(float advance)
    {
        if (std::exchange(pendingBackspace, false))
            position -= (lastAdvance + advance) / 2;
        lastAdvance = advance;
        position += advance;
        return std::min(position, position - advance);
    }

    // Obeys a control code.
    void GLlabelChar(int code)
    {
        if ((code == '\b' || code == '\t') && pendingBackspace)
            position -= lastAdvance;
        if (code == '\b')
            pendingBackspace = lastAdvance != 0;
        if (code == '\t' || code == '\v')
            pendingBackspace = false;
        if (code == '\t')
            tabulate();
        if (code == SHIFT_OUT)
            select_font(GL_ALTERNATE_FONT);
        if (code == SHIFT_IN)
            select_font(GL_STANDARD_FONT);
    }

    void tabulate()
    {
        if (float step = spaces_per_tab * space_advance(); step != 0)
            position = step * (std::floor((position + std::copysign(tab_margin, step)) / step) + 1);
    }

    float lastAdvance = 0;
    bool pendingBackspace = false;  // the next character is centred on the last one
};

struct line_extent {
    float start = 0, end = 0;  // of the ink, along the line
    float across = 0;          // the tallest capital, or in a column the widest ink
    bool is_empty = true;

    void include(float from, float to)
    {
        start = is_empty ? from : std::min(start, from);
        end = is_empty ? to : std::max(end, to);
        is_empty = false;
    }
};

line_extent measure(std::span<const std::uint16_t> codes)
{
    GLfontChoice first_font = label.selectedFont;
    line_extent line;
    if (codes.front() == '\t' && !label.transparentData)
        line.include(0, 0);  // the blank of a leading tab counts as ink
    line_walker{}.walk(codes, [&](int, float origin, const GLcharExtent &ink) {
        if (label.isVertical())
            line.include(origin, origin + GLfont.capHeight);
        else
            line.include(origin + ink.left, origin + ink.right);
        line.across =
            std::max(line.across, label.isVertical() ? ink.right - ink.left : GLfont.capHeight);
        return true;
    });
    select_font(first_font);
    return line;
}

// Which point of the line's box is at the pen: 0, 1/2 or 1 of the way from its bottom left corner.
PDIpoint alignment()
{
    int column = (label.labelOrigin - 1) / 3, row = (label.labelOrigin - 1) % 3;
    return {column / 2.0f, row / 2.0f};
}

// From the pen to position 0 of the line.
PDIpoint offset_of(const line_extent &line)
{
    PDIpoint at = alignment(), offset;
    float length = line.end - line.start;
    if (label.isVertical())
        offset = {(0.5f - at.x) * line.across, -line.start - at.y * length};
    else
        offset = {-line.start - at.x * length, -at.y * line.across};

    bool starts_like_pcl = label.labelOriginRow == 2 && !label.isVertical() && !runs_backward();
    if (starts_like_pcl)
        offset.x = 0;
    if (label.labelOriginRow == 1)
        offset = offset + (PDIpoint{1, 1} - at * 2) * GLfont.originOffset;
    if (!label.isVertical())
        offset.x += offset.y * label.slantTangent;
    return offset;
}

// The pen ends behind the line only if LO aligns the line's beginning; else it doesn't move.
bool takes_pen_along()
{
    return (label.isVertical() ? alignment().y : alignment().x) == (runs_backward() ? 1 : 0);
}

}  // namespace

GLresult GLlabelLine(std::span<const std::uint16_t> codes)
{
    PDIpoint pen = GLpenPosition();
    PDIpoint lineStart = pen + to_device(offset_of(measure(codes)));
    line_walker walker;
    bool is_whole = walker.walk(codes, [&](int code, float origin, const GLcharExtent &ink) {
        PDIpoint place = along_line(origin);
        if (label.isVertical())
            place.x = -(ink.left + ink.right) / 2;
        return !hostYieldAndCheckCancel() && GLdrawChar(code, lineStart + to_device(place));
    });
    if (takes_pen_along())
        GLmoveToDevice(pen + to_device(along_line(walker.position)));
    if (!is_whole)
        return GL_OUT_OF_RANGE;

    if (!label.transparentData && codes.back() == '\r')
        GLmoveToDevice(GL2data.carriageReturnPoint);
    if (!label.transparentData && codes.back() == '\n')
        GLcharPlot(0, -1);
    return GL_OK;
}

void GLcharPlot(float spaces, float lines)
{
    PDIpoint up = line_feed() * -lines;
    GL2data.carriageReturnPoint = GL2data.carriageReturnPoint + up;
    GLmoveToDevice(GLpenPosition() + to_device(along_line(spaces * space_advance())) + up);
}

void GLdrawSymbol()
{
    GLfontChoice label_font = std::exchange(label.selectedFont, label.symbolFont);
    GLsetupLabelFont();
    if (std::optional<PDIpoint> offset = GLsymbolOffset(label.symbolChar))
        GLdrawChar(label.symbolChar, GLpenPosition() + *offset);
    label.selectedFont = label_font;
}
