/*
 * Chooses and applies the paint for areas and lines. FT fills in GL2data.fill and, for hatching,
 * one of GL2data.hatchings, while SV fills in GL2data.screen. RF stores device patterns in
 * GLfillSlots, which raster paints refer to by number. When an area is filled, GLfillPath() either
 * draws hatch lines in the pen's own style or has GLselectPaint() turn the paint and pen into a
 * device fill. Painting uses up the device's path, so code that paints a shape twice has to copy
 * it first.
 */
#include "interpreter/languages/hpgl/fills.h"

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path_copy.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/user_patterns.h"
#include "interpreter/graphics/stroke/hatch.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/scaling.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/raster/color_commands.h"

namespace {

// RF numbers run from 1 to 16 and are stored in slots 0 to 15, so each lookup subtracts 1.
constexpr int RF_MAXUSERFILLINDEX = 16, FT_MAX21FILL = 6;
constexpr int largest_raster_fill = 255;  // pixels each way

// The device's IDs of the patterns that RF defined, or 0. The device counts their uses, so slots
// with equal pixels share one.
std::array<int, RF_MAXUSERFILLINDEX> GLfillSlots;

// Both ends count as inside.
constexpr bool within(float value, float least, float most)
{
    return value >= least && value <= most;
}

// Zeroes the slot as it deletes, so releasing it again does nothing and the device's count of uses
// drops just once.
void GLfillPatternRelease(int &pattern)
{
    if (pattern)
        PDI1deleteUDFP(std::exchange(pattern, 0));
}

// 0 when there is none, and when the pattern would be painted in a white pen.
int user_pattern_of(const GLpaint &paint, bool white_pen, bool &takes_pen)
{
    int pattern = paint.fillType == FT_RASTER        ? GLfillSlots[paint.fill11Index - 1]
                  : paint.fillType == FT_PCL_PATTERN ? UDFP_Lookup(paint.fill22Id)
                                                     : 0;
    if (!pattern)
        return 0;
    // A two-pen pattern that uses the current pen, or a bitonal one, gives 0 for a white pen, and
    // GLselectPaint() then takes plain white. Other kinds are kept even then. `takes_pen` is set
    // only when a pattern was found, so the caller must initialise it.
    UDFPkind kind = PDI1getUDFPKind(pattern);
    takes_pen = paint.fillType == FT_RASTER && paint.fill11UsePen && kind == UDFP_TWO_PENS;
    return white_pen && (takes_pen || kind == UDFP_BITONAL) ? 0 : pattern;
}

int builtin_fill_of(const GLpaint &paint)
{
    // Shades and hatches share one number range: a shade is its level, 0 to 100, and PCL hatch 3
    // becomes -3. Everything else ends as black, including a raster or PCL pattern that has no
    // device pattern.
    return paint.fillType == FT_SHADE       ? paint.shadeLevel
           : paint.fillType == FT_PCL_HATCH ? -paint.fill21Index
                                            : FILLblack;
}

void GLfillDevice(NFfillRule rule)
{
    GLpainted(rule == NF_EVEN_ODD ? PDIfillEvenOdd(pPDIstate) : PDIfillNonZero(pPDIstate));
}

// Cuts a huge shape down to the clip, since the device hatches only within 16-bit coordinates.
PDIresult cut_to_clip(NFfillRule &rule)
{
    constexpr float reach = DEVCOORD_MAX / 2;
    PDIbox box = pathBounds(pPDIstate).box;
    if (box.x1 - box.x0 < reach && box.y1 - box.y0 < reach)
        return PDI_OK;
    // The clip is narrowed to the shape, read back as the new path, and then restored, also when a
    // step failed. The even-odd rule is used up by the clipping, so the caller's `rule` becomes
    // non-zero for the path that comes back.
    if (PDIresult error = clipPushCopy(pPDIstate))
        return error;
    PDIresult result = std::exchange(rule, NF_NON_ZERO) == NF_EVEN_ODD ? pathClipEvenOdd(pPDIstate)
                                                                       : pathClipNonZero(pPDIstate);
    if (result == PDI_OK)
        result = pathFromClip(pPDIstate);
    clipRestoreFromSaved(pPDIstate, nullptr);
    return result;
}

void hatch_at(float angle, float spacing, NFfillRule rule)
{
    // The hatch is laid out under Saved_PCTM, while squarePCTM is passed separately for the pen.
    // Whatever matrix was in force before, squarePCTM is in force afterwards.
    ctmSet(pPDIstate, GL2data.Saved_PCTM);
    GLpainted(PDIhatch(pPDIstate, {.spacing = spacing,
                                   .angle = angle,
                                   .rotation = GL2data.rotation,
                                   .rule = rule,
                                   .penMatrix = &GL2data.squarePCTM}));
    ctmSet(pPDIstate, GL2data.squarePCTM);
}

// The lines are the pen's own, with its width, line type and screen.
void hatch(const GLhatching &hatching, int pen, NFfillRule rule)
{
    pathCopyRecord shape;
    // The shape is cut before it is copied, so that each restored copy is already within reach and
    // goes with the changed rule.
    if (PDIresult error = cut_to_clip(rule))
        return GLpainted(error);
    if (PDIresult error = pathCopy(pPDIstate, shape))
        return GLpainted(error);
    auto restore_shape = [&] {
        pathReset(pPDIstate);
        GLpainted(pathAppend(pPDIstate, shape.descriptor));
    };
    // Without transparency the gaps between the lines must cover what lies below, so the shape is
    // first painted white. That uses up the path, hence the restore.
    if (!GL2data.transparencyMode) {
        PDIsetfill(FILLwhite);
        GLfillDevice(rule);
        restore_shape();
    }

    GLpenStyle style = GLselectedStyle();
    style.pen = pen;
    if (!GLapplyStyle(style))
        return;
    // A spacing of 0 stands for the length of a step of 1 percent in both x and y. Other spacings
    // are multiplied by the unit stored when they were set.
    float spacing = hatching.hatchSpacing > 0 ? hatching.hatchSpacing * hatching.unit
                                              : PDIlength(GLpercentToPlotter({1, 1}));
    // Lines at least as wide as their spacing leave no gaps, so one plain fill replaces them.
    if (pPDIstate->line.width >= spacing)
        return GLfillDevice(rule);
    // The crossing lines come first, and the shape is restored for the second set, which both
    // kinds of hatching share.
    if (GL2data.fill.fillType == FT_CROSS_HATCH) {
        hatch_at(hatching.hatchAngle + 90, spacing, rule);
        restore_shape();
    }
    hatch_at(hatching.hatchAngle, spacing, rule);
}

// Options that aren't given keep their values.
void set_paint(GLpaint &paint, int type, const GLparams &params)
{
    // Only the fields of the given type change. An FT for a shade therefore leaves the raster
    // index and PCL pattern ID as they were for later use.
    paint.fillType = GLfillType(type);
    if (type == FT_SHADE)
        paint.shadeLevel = std::clamp(params.integer(1, paint.shadeLevel), 0, 100);
    if (type == FT_RASTER) {
        paint.fill11Index = params.integer(1, paint.fill11Index);
        paint.fill11UsePen = params.real(2, paint.fill11UsePen) == 1;
    }
    if (type == FT_PCL_HATCH)
        paint.fill21Index = params.integer(1, paint.fill21Index);
    if (type == FT_PCL_PATTERN)
        paint.fill22Id = params.integer(1, paint.fill22Id);
}

void set_hatching(GLhatching &hatching, const GLparams &params)
{
    hatching.hatchSpacing = params.real(1, hatching.hatchSpacing);
    hatching.hatchAngle = params.real(2, hatching.hatchAngle);
    // The unit is frozen together with the spacing, so a later change of scale doesn't alter it.
    // With the type alone, the old spacing keeps its old unit.
    if (params.count > 1) {
        hatching.hatchScaled = GL2data.scalingOn;
        hatching.unit = std::abs(GL2data.scale.a);
    }
}

bool has_valid_options(int type, const GLparams &params)
{
    // A missing option counts as 1, which passes each check below, so the stored value is then
    // used.
    float option = params.real(1, 1);
    switch (type) {
    case FT_SOLID:
    case FT_SOLID_ONE_WAY:
    case FT_SHADE:
        return true;
    case FT_HATCH:
    case FT_CROSS_HATCH:
        return option >= 0;
    case FT_RASTER:
        return within(option, 1, RF_MAXUSERFILLINDEX);
    case FT_PCL_HATCH:
        return within(option, 1, FT_MAX21FILL);
    case FT_PCL_PATTERN:
        return option >= 0 && GLisSwitch(params.integer(2));
    }
    DBGwarn(DBGGL2, "%s %d in %s %d\n", "FT type not implemented yet:", type, __FILE__, __LINE__);
    return false;
}

GLresult GLsetFillType(const GLparams &params)
{
    if (params.count == 0)
        GLfillTypeDefaults();
    // Defaults are restored above before the type is looked at, and type 0 changes nothing
    // further.
    int type = params.integer(0);
    if (type == 0)
        return GL_OK;
    if (!has_valid_options(type, params)) {
        // A bad raster number, such as 17, switches to solid. Other bad options leave the previous
        // fill type in place.
        if (type == FT_RASTER)
            GL2data.fill.fillType = FT_SOLID;
        return GL_OUT_OF_RANGE;
    }
    set_paint(GL2data.fill, type, params);
    // Must follow set_paint(), because the fill type just stored decides which hatching is
    // selected. Each of the two hatch types has its own entry.
    if (GLhatching *hatching = GLselectedHatching())
        set_hatching(*hatching, params);
    return GL_OK;
}

// An option out of range makes lines solid.
GLresult GLsetScreenedVector(const GLparams &params)
{
    int screen = params.integer(0);
    // SV has numbers of its own for these. 21 and 22 are those of FT.
    constexpr int first_types[] = {FT_SOLID, FT_SHADE, FT_RASTER};
    if (!within(screen, 0, 2) && screen != FT_PCL_HATCH && screen != FT_PCL_PATTERN)
        return GL_OUT_OF_RANGE;
    int type = screen <= 2 ? first_types[screen] : screen;
    // Shade levels are stricter here than in FT: 120 is clamped to 100 there, but makes lines
    // solid here.
    bool is_valid = type == FT_SHADE ? within(params.real(1), 0, 100)
                                     : type == FT_PCL_PATTERN || has_valid_options(type, params);
    // Lines already collected must be painted with the old screen before it changes.
    GLstrokePath();
    if (is_valid && type != FT_SOLID)
        set_paint(GL2data.screen, type, params);
    else
        GL2data.screen.reset();
    return GL_OK;
}

// Pixels that the command lacks stay white.
GLresult read_pixels(std::span<std::uint8_t> pixels)
{
    for (std::uint8_t &pixel : pixels) {
        int pen;
        if (GLresult error = GLgetInt(pen))
            return error;
        // Only the low byte is kept, so 257 is stored as 1.
        pixel = pen;
    }
    return GL_OK;
}

GLresult GLdefineRasterFill(const GLparams &params)
{
    // Waiting lines may be screened with one of these patterns, so they are painted before it is
    // deleted or replaced.
    GLstrokePath();
    if (params.count == 0) {
        GLfreeRasterFills();
        return GL_OK;
    }
    // A size above 255 is cut to 255, a missing one is 1, and one below 1 is rejected before the
    // slot is touched.
    PDIipoint size{std::min(params.integer(1, 1), largest_raster_fill),
                   std::min(params.integer(2, 1), largest_raster_fill)};
    if (!within(params.integer(0), 1, RF_MAXUSERFILLINDEX) || size.x < 1 || size.y < 1)
        return GL_OUT_OF_RANGE;
    int &slot = GLfillSlots[params.integer(0) - 1];
    // The old pattern goes first in any case. A number without a size asks for nothing more than
    // this.
    GLfillPatternRelease(slot);
    if (params.count == 1)
        return GL_OK;

    UDFPbitmap bitmap = PDIallocbitmap(size, UDFP_TWO_PENS, UDFP_FROM_HPGL);
    if (!bitmap.id) {
        GLoutOfMemory();
        return GL_OK;
    }
    // An error while reading doesn't discard the pattern: it is stored as far as it was read, and
    // the error is returned afterwards.
    GLresult result = read_pixels(bitmap.bytes);
    // With pens 0 and 1 alone the pattern stays two-pen and can be painted in the current pen. One
    // pixel of 2 or more makes it indexed, and it then keeps its own pens.
    if (std::ranges::max(bitmap.bytes) > 1)
        PDI1setUDFPKind(bitmap.id, UDFP_INDEXED8);
    slot = PDI1findDuplicateUDFP(bitmap.id);
    return result;
}

constexpr GLcommand commands[] = {
    {"FT", ",i,r,r", GLsetFillType},
    {"SV", ",i,r,r", GLsetScreenedVector},
    {"RF", ",i,ii", GLdefineRasterFill},
};

}  // namespace

const GLcommandTable GLfillCommands = commands;

bool GLselectPaint(const GLpaint &paint, int pen)
{
    bool white_pen = HPisPalColorWhite(pen), takes_pen = false;
    int pattern = user_pattern_of(paint, white_pen, takes_pen);
    int fill = pattern != 0 ? pattern : white_pen ? FILLwhite : builtin_fill_of(paint);
    // Returns before any device state is changed.
    if (fill == FILLwhite && GL2data.transparencyMode)
        return false;

    if (PDI1nr.foregroundIndex != pen)
        HPsetForegroundColor(pen);
    PDI1setPatternPenMode(takes_pen ? PDI_USE_CURRENT_PEN : PDI_USE_UDFP_PEN);
    PDIsetfill(fill);
    return true;
}

void GLfillPath(int pen, NFfillRule rule)
{
    if (const GLhatching *hatching = GLselectedHatching())
        hatch(*hatching, pen, rule);
    else if (GLselectPaint(GL2data.fill, pen))
        GLfillDevice(rule);
}

GLhatching *GLselectedHatching()
{
    const GLpaint &fill = GL2data.fill;
    // Points into GL2data, so what FT writes through it lasts. The subtraction relies on
    // isHatching() being true only for the two hatch types.
    return fill.isHatching() ? &GL2data.hatchings[fill.fillType - FT_HATCH] : nullptr;
}

void GLfillTypeDefaults()
{
    // The screen of SV and the patterns of RF are left alone.
    GL2data.fill.reset();
    GL2data.hatchings = {};
}

void GLfreeRasterFills()
{
    // A raster fill still selected afterwards finds 0 in its slot and paints as a solid.
    for (int &pattern : GLfillSlots)
        GLfillPatternRelease(pattern);
}
