// LB, and the commands that set up its text.
#include "interpreter/languages/hpgl/labels/label.h"

#include <cmath>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/graphics/device/memory.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/labels/label_font.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/polygon.h"

namespace {

// Reads the text of labels and keeps the settings that their layout uses. Most handlers only check
// their parameters and store them in GL2data.label, which the font setup and the layout read
// later. LB instead pulls raw codes from the input, gathers them in one shared buffer, and hands
// over each line as it completes. That buffer must be allocated before the first LB.
constexpr std::size_t longest_line = 2048;  // a longer one is aligned in pieces
constexpr int enq = 5;
constexpr PDIpoint default_relative_size{0.75f, 1.5f};  // percent of P2 - P1
constexpr int pcl_origin = 21;                          // LO's position of PCL 5's text

PDIowned<std::uint16_t[]> GLlabelBuffer;

GLlabelSettings &label = GL2data.label;

bool has_two_byte_codes()
{
    return label.labelMode == LM_TWO_BYTES || label.labelMode == LM_TWO_BYTES_DOWN;
}

int read_code()
{
    bool binary = label.labelMode == LM_TWO_BYTES;
    int first = GLgetRaw(binary);
    if (!has_two_byte_codes())
        return first;
    int second = GLgetRaw(binary);
    // The first byte is the high one, so 0 and 'a' give 'a'. Input that ends between the two bytes
    // ends the label.
    return second == GL_END ? GL_END : first << 8 | second;
}

// One byte selects from a row of a two-byte font. Control codes stay what they are.
int in_label_row(int code)
{
    bool has_rows = !has_two_byte_codes() && GLfont.isPCL() && PDIf->twoByte;
    // Row 0x30 and code 0x21 give 0x3021. With transparent data, codes below the blank get the row
    // too.
    return has_rows && (code >= ' ' || label.transparentData) ? label.labelRow << 8 | code : code;
}

// Gathers the codes of a line, and draws it when it is complete. After an error it drops them.
class line_collector {
public:
    void GLlabelPut(int code)
    {
        GLlabelBuffer[count++] = in_label_row(code);
        // Flushing at the limit keeps the next index inside the buffer. CR LF makes two lines: the
        // text with its CR, then a lone LF.
        if (count == longest_line || (!label.transparentData && (code == '\r' || code == '\n')))
            static_cast<void>(flush());
    }

    GLresult flush()
    {
        // The count is reset even if the line is dropped, so the next line starts at index 0
        // again.
        std::span line{GLlabelBuffer.get(), std::exchange(count, 0)};
        if (result == GL_OK && !line.empty())
            result = GLlabelLine(line);
        return result;
    }

private:
    std::size_t count = 0;
    GLresult result = GL_OK;
};

GLresult GLlabel(const GLparams &)
{
    // While a polygon is being defined, nothing is drawn, but the codes are still read up to the
    // terminator, or they would be taken for commands.
    bool draws = GLpolygonMode == GL_NOT_POLYGON;
    if (draws) {
        GLstrokePath();
        GL2data.dotPending = false;
        GLsetupLabelFont();
    }
    line_collector line;
    for (int code = read_code(); code != GL_END; code = read_code()) {
        bool is_last = code == label.labelTerminator;
        if (draws && (!is_last || label.terminatorPrinted))
            line.GLlabelPut(code);
        if (is_last)
            break;
    }
    return line.flush();
}

// Such a code can neither end a label nor be a symbol.
bool is_reserved(int code)
{
    return code == 0 || code == enq || code == GL_ESC || code == GL_END;
}

GLresult define_terminator(const GLparams &)
{
    return GLreadTerminator(label.labelTerminator, label.terminatorPrinted);
}

GLresult symbol_mode(const GLparams &)
{
    int code = read_code();
    // A semicolon or a reserved code switches symbols off.
    label.SymbolMode = code != ';' && !is_reserved(code);
    label.symbolChar = label.SymbolMode ? code : 0;
    // Symbols keep the font selected now, even if another one is selected for labels later.
    label.symbolFont = label.selectedFont;
    return GL_OK;
}

// Without parameters, the pen goes to the start of the next line.
GLresult character_plot(const GLparams &params)
{
    GLstrokePath();
    GLsetupLabelFont();
    // The defaults below then add one line down, which moves the carriage-return point as well.
    if (params.count == 0)
        GLmoveToDevice(GL2data.carriageReturnPoint);
    GLcharPlot(params.real(0), params.real(1, -1));
    return GL_OK;
}

template <GLsizeMode mode>
GLresult character_size(const GLparams &params)
{
    PDIpoint size = params.count ? params.point(0) : default_relative_size;
    if (size.x == 0 || size.y == 0)
        return GL_OUT_OF_RANGE;
    // SI without parameters returns to the font's own size, and the size stored below is then
    // ignored. SR without parameters uses the default percentages.
    label.charSizeMode = params.count == 0 && mode == SIZE_ABSOLUTE ? SIZE_OF_FONT : mode;
    label.charSize = size;
    return GL_OK;
}

GLresult extra_space(const GLparams &params)
{
    // Kept as a factor on the steps: ES1 stores 2 and doubles the advance, ES-1 stores 0, and
    // anything lower makes the line run backward.
    label.extraSpace = params.point(0) + PDIpoint{1, 1};
    return GL_OK;
}

GLresult slant(const GLparams &params)
{
    label.slantTangent = params.real(0);
    return GL_OK;
}

// DI, DR, DV and LO make the pen's position the carriage-return point.
GLresult restart_lines()
{
    GL2data.carriageReturnPoint = GLpenPosition();
    return GL_OK;
}

template <bool relative>
GLresult direction(const GLparams &params)
{
    float run = params.real(0, 1), rise = params.real(1);
    bool no_run = std::abs(run) < GL_EPSILON, no_rise = std::abs(rise) < GL_EPSILON;
    if (no_run && no_rise) {
        // DI takes a direction along an axis however short it is.
        no_run = run == 0;
        no_rise = rise == 0;
        // Passes only if exactly one component is nonzero. DR is always refused here.
        if (relative || no_run == no_rise)
            return GL_OUT_OF_RANGE;
    }
    // Directions along an axis are stored as exact unit vectors because the font setup compares
    // them with 0 and 1. Others keep their length, which is normalized there.
    label.labelDirection = no_rise  ? PDIpoint{std::copysign(1.0f, run), 0}
                           : no_run ? PDIpoint{0, std::copysign(1.0f, rise)}
                                    : PDIpoint{run, rise};
    label.directionRelative = relative;
    return restart_lines();
}

GLresult text_path(const GLparams &params)
{
    int path = params.integer(0), reversed = params.integer(1);
    // The layout uses the path as an index into a table of four directions, so it must be in
    // range.
    if (path < DV_RIGHT || path > DV_UP || !GLisSwitch(reversed))
        return GL_OUT_OF_RANGE;
    label.DVIndex = GLtextPath(path);
    label.lineFeedReversed = reversed;
    return restart_lines();
}

GLresult label_origin(const GLparams &params)
{
    int position = params.integer(0, 1);
    if (position < 1 || position > pcl_origin || position % 10 == 0)
        return GL_OUT_OF_RANGE;
    // LO14 gives origin 4 in row 1, and LO21 gives origin 1 in row 2. Multiples of 10 were
    // refused, so the origin is 1 to 9.
    label.labelOrigin = position % 10;
    label.labelOriginRow = position / 10;
    return restart_lines();
}

GLresult set_label_mode(const GLparams &params)
{
    int mode = params.integer(0), row = params.integer(1);
    // An unknown mode is ignored without an error, and the row is still set.
    if (mode >= LM_ONE_BYTE && mode <= LM_TWO_BYTES_DOWN)
        label.labelMode = GLlabelMode(mode);
    if (mode == LM_ONE_BYTE_ACROSS || mode == LM_TWO_BYTES_DOWN)
        PDI1setTextPath(mode == LM_TWO_BYTES_DOWN);
    label.labelRow = row >= 0 && row <= 255 ? row : 0;
    return GL_OK;
}

GLresult transparent_data(const GLparams &params)
{
    if (!GLisSwitch(params.integer(0)))
        return GL_OUT_OF_RANGE;
    label.transparentData = params.integer(0);
    return GL_OK;
}

GLresult character_fill(const GLparams &params)
{
    int mode = params.integer(0);
    if (mode < CF_SOLID_EDGED || mode > CF_FILLED_EDGED)
        return GL_OUT_OF_RANGE;
    label.charFillMode = GLcharFill(mode);
    // Without parameters the edge pen is 0; if only the mode is given, it is the selected pen.
    label.charEdgePen = params.integer(1, params.count ? GL_SELECTED_PEN : 0);
    return GL_OK;
}

// LB, DT and SM have empty formats because they read their own characters from the input.
constexpr GLcommand commands[] = {
    {"LB", "", GLlabel, GL_IN_POLYGON},
    {"DT", "", define_terminator},
    {"SM", "", symbol_mode},
    {"CP", ",rr", character_plot},
    {"SI", ",rr", character_size<SIZE_ABSOLUTE>},
    {"SR", ",rr", character_size<SIZE_RELATIVE>},
    {"ES", ",r,r", extra_space},
    {"SL", ",r", slant},
    {"DI", ",rr", direction<false>},
    {"DR", ",rr", direction<true>},
    {"DV", ",i,i", text_path},
    {"LO", ",i", label_origin},
    {"LM", ",i,i", set_label_mode},
    {"TD", ",i", transparent_data},
    {"CF", ",i,i", character_fill},
};

}  // namespace

const GLcommandTable GLlabelCommands = commands;

bool GLallocLabelBuffer()
{
    GLlabelBuffer = PDInewArray<std::uint16_t>(longest_line);
    return GLlabelBuffer != nullptr;
}

void GLfreeLabelBuffer()
{
    GLlabelBuffer = nullptr;
}

GLresult GLreadTerminator(int &terminator, bool &printed)
{
    int code = GLgetRaw();
    GLparams params;
    // A semicolon right after DT has already ended the command, so there are no parameters left to
    // read.
    if (code != ';')
        if (GLresult error = GLreadParams(",i", params))
            return error;
    int hidden = params.integer(0, 1);
    if (!GLisSwitch(hidden))
        return GL_OUT_OF_RANGE;
    if (!is_reserved(code)) {
        // Set only after every check, so an error changes nothing. DT*,0 ends labels with a
        // printed '*', DT* hides it, and a bare DT restores a hidden ETX.
        terminator = code == ';' ? GL_ETX : code;
        printed = !hidden;
    }
    return GL_OK;
}
