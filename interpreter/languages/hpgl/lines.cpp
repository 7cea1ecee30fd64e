/*
 * Keeps the line settings of HP-GL/2 and paints the path that has gathered under them. Commands
 * store their values in GL2data and the palette's pen widths, and first stroke the pending path if
 * it still needs the old values. GLstrokePath takes the selected settings as a GLpenStyle;
 * GLstrokeWith gives that to the device, paints, and leaves a path with just the pen's position. A
 * fixed line type keeps its progress through the pattern in GL2data.linePatterns, so that a line
 * painted in several strokes shows no break in its dashes.
 */
#include "interpreter/languages/hpgl/lines.h"

#include <numbers>
#include <numeric>

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/fills.h"
#include "interpreter/languages/hpgl/pens.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/polygon.h"
#include "interpreter/languages/hpgl/scaling.h"
#include "interpreter/languages/pcl5/raster/color_commands.h"

namespace {

// By LT's values, from 0.
constexpr GLlinePattern default_patterns[LT_NUMLINETYPES] = {
    {0, {}},
    {2, {0, 1}},
    {2, {0.5, 0.5}},
    {2, {0.7, 0.3}},
    {4, {0.8, 0.1, 0, 0.1}},
    {4, {0.7, 0.1, 0.1, 0.1}},
    {6, {0.5, 0.1, 0.1, 0.1, 0.1, 0.1}},
    {6, {0.7, 0.1, 0, 0.1, 0, 0.1}},
    {8, {0.5, 0.1, 0, 0.1, 0.1, 0.1, 0, 0.1}},
};

// By LA's values, from 1.
constexpr PDIlineCap line_ends[] = {PDI_CAP_BUTT, PDI_CAP_SQUARE, PDI_CAP_TRIANGLE, PDI_CAP_ROUND};
constexpr PDIlineJoin line_joins[] = {PDI_JOIN_MITERED,    PDI_JOIN_MITERED_BEVELED,
                                      PDI_JOIN_TRIANGULAR, PDI_JOIN_ROUND,
                                      PDI_JOIN_BEVEL,      PDI_JOIN_NONE};
// LA's first parameter, which tells what the second one sets.
enum line_attribute { LA_END = 1, LA_JOIN, LA_MITER_LIMIT };

// In plotter units.
constexpr float thin_line = 14;  // up to here, lines have no ends and joins of their own
// A sixtieth of an inch. From this width on, line_width doesn't round to pixels.
constexpr float widest_quantized = PLU_PER_INCH / 60;

constexpr float ink_spread = 1.016f;  // lines are drawn this much wider than the pen

bool has_round_pen()
{
    // Both scales are computed as floats, so they count as equal within a tolerance.
    return std::abs(GL2data.aspect.x - GL2data.aspect.y) <= GL_EPSILON;
}

// In pixels.
float GLplotterUnitLength()
{
    // Measured along the plot's x axis alone.
    return PDIlength(matrixTransformDistance(GL2data.Saved_PCTM, {1, 0}));
}

// Rounds down to an even number of pixels, since a line also takes the pixels that it only touches.
// A width that was odd becomes slightly more than that.
float quantized(float width)
{
    // The excess is in plotter units, not pixels.
    constexpr float hairline_pels = 0.6f, excess = 0.004f;
    float pel = PLU_PER_INCH / PDI1res.y;
    int pels = PDItoInt(width / pel);
    bool is_odd = pels % 2 != 0;
    // 5 pixels become 4 and the excess, 4 stay 4, 1 becomes 0.6 pixel, and 0 becomes 0.6 pixel
    // less the excess.
    float even = pels < 2 ? hairline_pels * pel - excess : (is_odd ? pels - 1 : pels) * pel;
    return is_odd ? even + excess : even;
}

// In plotter units. Where the frame stretches the plot, the width lies between those of the two
// axes, by an empirical formula.
float line_width(const GLpenStyle &style)
{
    float stretch = std::max(GL2data.aspect.x, GL2data.aspect.y);
    float width = style.width * PLU_PER_MM;
    // A relative width takes the same percentage of both axes of P1 and P2, and follows the larger
    // stretch.
    if (style.widthRelative)
        width = PDIlength(GLpercentOfP1P2({style.width, style.width})) * stretch;
    else if (!has_round_pen())
        width *= std::numbers::sqrt2_v<float>;
    // At a stretch of 2 the factor is 0.82 * 0.85 * 1.016, about 0.71. With the root of 2 from
    // above, a width in millimetres ends up almost unchanged.
    if (!has_round_pen())
        return width * 0.82f * (0.9f - 0.1f / stretch) * ink_spread;
    width *= ink_spread;
    return GL2data.frame.ratio.y == 1 && width < widest_quantized ? quantized(width) : width;
}

// In plotter units.
float pattern_length(const GLLineType &type)
{
    if (type.absolute)
        return type.length * PLU_PER_MM;
    // The percentage gives a distance on each axis. Both are scaled by the aspect before the
    // diagonal is taken, so the result fits the plot as it is stretched.
    auto [x, y] = GLpercentToPlotter({type.length, type.length});
    return PDIlength({x * GL2data.aspect.x, y * GL2data.aspect.y});
}

// An adaptive pattern begins and ends in the middle of a dash.
void GLapplyLineType(const GLLineType &type)
{
    if (type.type == LT_SOLID) {
        gsSetDashPattern(pPDIstate, 0, {});
        return;
    }
    // This is a copy, so the changes to its dashes below don't reach the stored pattern. LT-3 and
    // LT3 share one entry.
    GLlinePattern pattern = GL2data.linePatterns[std::abs(type.type)];
    float length = pattern_length(type), phase = pattern.lineTypePhase;
    bool adaptive = type.type <= 0, odd = pattern.dashCount % 2;
    float &first = pattern.entries[0];
    // An odd pattern has a dash at both ends. Where it repeats they form one dash, and making them
    // equal puts the pattern's start at the middle of it: 0.6, 0.2, 0.2 becomes 0.4, 0.2, 0.4,
    // with the same sum.
    if (adaptive && odd) {
        float &last = pattern.entries[pattern.dashCount - 1];
        first = last = (first + last) / 2;
    }
    // An even pattern ends with a gap, so it starts halfway into its first dash: LT-2 has dashes
    // of 0.5 and a phase of 0.25 of the length.
    if (adaptive)
        phase = odd ? 0 : first / 2 * length;

    std::array<PDIdashEntry, LT_NUMSEGMENTS> dashes;
    // Entries past dashCount are zero, which gives the added gap its zero length.
    for (int i = 0; i < LT_NUMSEGMENTS; ++i)
        dashes[i] = {.length = pattern.entries[i] * length};
    // A last dash without a gap gets one of no length.
    int count = odd ? pattern.dashCount + 1 : pattern.dashCount;
    if (!gsSetDashPattern(pPDIstate, phase, std::span(dashes).first(count),
                          adaptive ? PDI_DASH_ADAPTIVE : PDI_DASH_FIXED))
        GLoutOfMemory();
    if (type.type == 0 || type.type == -1)  // they draw dots, one at each corner
        pPDIstate->line.join = PDI_JOIN_NONE;
}

// Null unless the line type is a fixed one.
float *pattern_phase()
{
    // The pointer leads into GL2data, so writing through it sets where the next stroke enters the
    // pattern. Adaptive types work out their phase in GLapplyLineType instead.
    int type = GL2data.currentLT.type;
    return !GL2data.solidLine && type > 0 ? &GL2data.linePatterns[type].lineTypePhase : nullptr;
}

// How far the last sub-path has come, in plotter units. A curve counts as its chord.
double distance_plotted()
{
    // The path is in device units, but the phase and pattern_length are in plotter units.
    PDImatrix to_plotter = GLinverse(GL2data.squarePCTM);
    double distance = 0;
    PDIpoint from{};
    for (pathSegment segment : pathGetDescriptor(pPDIstate)) {
        // The way to a move's own point is added too, and then dropped by the reset below.
        PDIpoint way = segment.end() - std::exchange(from, segment.end());
        distance += PDIlength(matrixTransformDistance(to_plotter, way));
        if (segment.kind() == PATH_MOVETO)
            distance = 0;
    }
    return distance;
}

float GLgetPenWidthVal(int pen)
{
    // Without a table of widths, all pens share the width that PW or WU set last.
    if (const float *widths = GetPalGLpenWidth(GL2data.penWidth))
        return widths[GLnormalizePen(pen)];
    GL_TRACE(WARNINGS, "GLgetPenWidthVal: No penWidth buffer found!\n");
    return GL2data.penWidth;
}

GLresult GLsetLineType(const GLparams &params)
{
    GLdata &gl = GL2data;
    // A parameter that is left out keeps its current value: after LT2,8,1 an LT3 still has a
    // length of 8 mm.
    int type = params.integer(0), mode = params.integer(2, gl.currentLT.absolute);
    float length = params.real(1, gl.currentLT.length);
    if ((std::abs(type) >= LT_NUMLINETYPES && type != LT_PREVIOUS) || length <= 0 ||
        !GLisSwitch(mode))
        return GL_OUT_OF_RANGE;
    // The previous type comes back only after a solid line. Otherwise it is still in force, and
    // the path needn't be stroked.
    if (type == LT_PREVIOUS && !gl.solidLine)
        return GL_OK;

    // The old type's phase is saved here. A solid line in between leaves it alone, so LT_PREVIOUS
    // resumes the pattern where it stopped.
    GLstrokePath(GL_PATTERN_GOES_ON);
    gl.solidLine = params.count == 0;
    if (!gl.solidLine && type != LT_PREVIOUS) {
        gl.currentLT = {type, length, mode == 1};
        // Must follow the change of currentLT, since it clears the phase of the type that is
        // current.
        GLrestartLinePattern();
    }
    return GL_OK;
}

GLresult GLdefineLineType(const GLparams &params)
{
    GLstrokePath();
    if (params.count == 0) {
        GLresetLineTypes();
        return GL_OK;
    }
    // The sign has no effect, as both signs share a pattern.
    int type = std::abs(params.integer(0));
    if (type < 1 || type >= LT_NUMLINETYPES)
        return GL_OUT_OF_RANGE;

    GLlinePattern pattern{};
    // Entries beyond LT_NUMSEGMENTS stay unread, which the parser reports as a wrong count.
    for (GLparams gap; pattern.dashCount < LT_NUMSEGMENTS && GLmoreParams();) {
        if (GLresult error = GLreadParams("r", gap))
            return error;
        if (gap.real(0) < 0)
            return GL_OUT_OF_RANGE;
        pattern.entries[pattern.dashCount++] = gap.real(0);
    }
    // A type without entries, as in UL3, gets its default pattern back.
    if (pattern.dashCount == 0)
        pattern = default_patterns[type];
    // Entries become fractions of the pattern's length: 3, 1 turns into 0.75, 0.25. A sum of zero
    // can't be divided by.
    float sum = std::accumulate(pattern.entries.begin(), pattern.entries.end(), 0.0f);
    if (sum == 0)
        return GL_OUT_OF_RANGE;
    for (float &entry : pattern.entries)
        entry /= sum;
    // Stored last, so that an error in the entries leaves the old pattern whole.
    GL2data.linePatterns[type] = pattern;
    return GL_OK;
}

// Handles one pair; GL_REPEATS brings it back for the next. LA1,4,2,4 thus sets round ends, then
// round joins, and an LA without parameters restores the defaults.
GLresult GLsetLineAttrs(const GLparams &params)
{
    GLstrokePath();
    GLlineAttributes &attributes = GL2data.lineAttributes;
    int kind = params.integer(0);
    int choice = params.integer(1);
    if (params.count == 0)
        attributes = {};
    else if (kind == LA_END && choice >= 1 && choice <= std::ssize(line_ends))
        attributes.end = line_ends[choice - 1];
    else if (kind == LA_JOIN && choice >= 1 && choice <= std::ssize(line_joins))
        attributes.join = line_joins[choice - 1];
    else if (kind == LA_MITER_LIMIT)
        attributes.miterLimit = std::max(params.real(1), 1.0f);
    else
        return GL_OUT_OF_RANGE;
    return GL_OK;
}

float default_width()
{
    return GL2data.penWidthRelative ? GL_DEFAULT_WIDTH_PERCENT : GL_DEFAULT_WIDTH_MM;
}

// Without a pen, the width is for all of them.
GLresult pen_width(const GLparams &params)
{
    GL2data.dotPending = false;
    GL2data.penWidth = std::max(params.real(0, default_width()), 0.0f);
    // PW.5,2 gives 2 for both, while PW.5 gives the range from 0 to the last pen.
    int first = params.integer(1, 0), last = params.integer(1, HPgetPalSize() - 1);
    if (first < 0 || last >= HPgetPalSize())
        return GL_OUT_OF_RANGE;
    GLsetPenWidths(GL2data.penWidth, first, last);
    return GL_OK;
}

// The pens' widths mean nothing in the new unit, so all pens get its default.
GLresult GLsetWidthUnits(const GLparams &params)
{
    int relative = params.integer(0);
    if (!GLisSwitch(relative))
        return GL_OUT_OF_RANGE;
    // Naming the unit already in use leaves the pens' widths alone.
    if (relative != GL2data.penWidthRelative) {
        GLstrokePath();
        GL2data.penWidthRelative = relative;
        GL2data.penWidth = default_width();
        GLsetPenWidths(GL2data.penWidth, 0, HPgetPalSize() - 1);
    }
    return GL_OK;
}

// None of these has GL_IN_POLYGON, so read_command doesn't run them while a polygon is being
// defined.
constexpr GLcommand commands[] = {
    {"LT", ",i,r,i", GLsetLineType},
    {"UL", ",i", GLdefineLineType},
    {"LA", ",ir", GLsetLineAttrs, GL_REPEATS},
    {"PW", ",r,i", pen_width},
    {"WU", ",i", GLsetWidthUnits},
};

}  // namespace

const GLcommandTable GLlineCommands = commands;

GLpenStyle GLselectedStyle()
{
    const GLdata &gl = GL2data;
    return {.pen = gl.selectedPen,
            .width = GLgetPenWidthVal(gl.selectedPen),
            .widthRelative = gl.penWidthRelative,
            .attributes = gl.lineAttributes,
            .lineType = gl.solidLine ? GLsolidLT : gl.currentLT,
            .paint = gl.screen};
}

bool GLapplyStyle(const GLpenStyle &style)
{
    PDIlineAttributes &line = pPDIstate->line;
    line.width = line_width(style);
    // For widths in percent, the limit also depends on the resolution.
    bool is_thin =
        line.width < thin_line * (style.widthRelative ? GLplotterUnitLength() : 1) + GL_EPSILON;
    // Must come before GLapplyLineType, which removes the join again for types that draw dots.
    line.join = is_thin ? PDI_JOIN_NONE : style.attributes.join;
    line.miterLimit = style.attributes.miterLimit;
    GLapplyLineType(style.lineType);
    gsSetLineCap(pPDIstate, is_thin ? PDI_CAP_BUTT : style.attributes.end);
    return GLselectPaint(style.paint, style.pen);
}

void GLstrokeWith(const GLpenStyle &style)
{
    // Taken before pathReset, which discards the points, and put back as the new path's first
    // move.
    PDIpoint pen = GLpenPosition();
    if (pathPointCount(pPDIstate) > 1 && GLapplyStyle(style))
        GLpainted(pathStroke(pPDIstate));
    pathReset(pPDIstate);
    GLmoveToDevice(pen);
}

void GLstrokePath(GLpatternEnd end)
{
    if (pathPointCount(pPDIstate) < 2 || GLpolygonMode != GL_NOT_POLYGON)
        return;
    PDIsetPenFlags(pPDIstate, 0);
    // Closing the path gives its first corner a join, where there would be two line ends.
    if (GL2data.penState && pathEndsAtSubPathStart(pPDIstate))
        pathClose(pPDIstate);
    float *phase = end == GL_PATTERN_GOES_ON ? pattern_phase() : nullptr;
    // Measured before the stroke empties the path.
    double distance = phase ? distance_plotted() : 0;
    PDI1beginObject(PDI_VECTOR);
    GLstrokeWith(GLselectedStyle());
    // With a pattern of 10, a phase of 7 and a distance of 25, the next stroke starts at 32 mod 10
    // = 2.
    if (phase)
        *phase = std::fmod(*phase + distance, pattern_length(GL2data.currentLT));
}

bool GLflushFullPath()
{
    // GLstrokePath returns nothing, so the number of points tells whether it has painted.
    int points = pathPointCount(pPDIstate);
    GLstrokePath(GL_PATTERN_GOES_ON);
    return pathPointCount(pPDIstate) < points;
}

void GLrestartLinePattern()
{
    // The pending path still needs the old phase, so it is stroked before the reset. A phase of
    // zero leaves the path unbroken.
    if (float *phase = pattern_phase(); phase && *phase != 0) {
        GLstrokePath();
        *phase = 0;
    }
}

void GLresetLineTypes()
{
    // This also sets the phases to zero. It doesn't stroke the path, so a caller does that first,
    // as UL does.
    std::ranges::copy(default_patterns, GL2data.linePatterns.begin());
}

void GLsetPenWidths(float width, int first, int last)
{
    // The range isn't checked here: `first` and `last` must be pens of the palette.
    GLstrokePath();
    if (float *widths = GetPalGLpenWidth(GL2data.penWidth))
        return std::fill(widths + first, widths + last + 1, width);
    GL_TRACE(WARNINGS, "GLputPenWidthVal: No penWidth buffer found!\n");
    GLoutOfMemory();
}
