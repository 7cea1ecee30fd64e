/*
 * Carries out the commands for pens, their palette and the way they paint. The path drawn so far
 * is painted with the settings in force when it is stroked, so a handler that changes the pen, the
 * palette or the raster operation has GLstrokePath() called first. Changes to the pens end in
 * GLselectPen(), which hands the renderer the colour anew.
 */
#include "interpreter/languages/hpgl/pens.h"

#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/pcl5/raster/color_commands.h"

namespace {

constexpr int default_pens = 8;
constexpr int default_merge_rop = ROP_DESTINATION & (ROP_SOURCE | ROP_PATTERN);

GLresult select_pen(const GLparams &params)
{
    int pen = GLnormalizePen(params.integer(0));
    if (pen > 1)  // 0 is white and 1 black
        HPsetColorUsed();
    GLselectPen(pen);
    return GL_OK;
}

// False for a palette that can't be changed.
bool prepare_palette_change()
{
    HPsetColorUsed();
    GLstrokePath();
    return !HPfixedPal();
}

GLresult number_of_pens(const GLparams &params)
{
    if (!prepare_palette_change())
        return GL_OK;
    int pens = params.integer(0, default_pens);
    if (pens < 2 || !HPResizePal(pens, GL2data.penWidth))
        return GL_OUT_OF_RANGE;
    // In a smaller palette the selected pen may no longer exist. After NP4, pen 7 becomes (7 - 1)
    // % 3 + 1 = 1.
    GLselectPen(GLnormalizePen(GL2data.selectedPen));
    return GL_OK;
}

// Without a colour the pen gets its default one, and without a pen all do.
GLresult pen_color(const GLparams &params)
{
    if (!prepare_palette_change())
        return GL_OK;
    int pen = params.integer(0);
    // A negative pen, or one that would wrap, is refused here, though SP takes it. With 8 pens,
    // PC8 normalizes to 1 and fails.
    if (pen != GLnormalizePen(pen))
        return GL_OUT_OF_RANGE;
    if (params.count == 0)
        HPSetDefaultPalColors(0, HP_LAST_PEN, true);
    else if (params.count == 1)
        HPSetDefaultPalColors(pen, pen, false);
    else if (params.count == 4)
        HPAssignColorIndex({params.real(1), params.real(2), params.real(3)}, pen);
    GLselectPen(GL2data.selectedPen);
    return GL_OK;
}

// The parameters are the values for black and white, of red, of green and of blue.
GLresult color_range(const GLparams &params)
{
    std::array<std::int16_t, 6> references;
    for (std::size_t i = 0; i < references.size(); ++i)
        references[i] = params.integer(i);
    auto [r0, r1, g0, g1, b0, b1] = references;
    if (params.count == 0)
        HPsetColorRange(nullptr);
    else if (params.count == 6 && r0 != r1 && g0 != g1 && b0 != b1)
        HPsetColorRange(&references);
    return GL_OK;
}

GLresult merge_control(const GLparams &params)
{
    int mode = params.integer(0);
    int rop = mode == 0 ? PDI_DEFAULT_ROP : params.integer(1, default_merge_rop);
    // Other values leave the raster operation as it was, without an error.
    if (GLisSwitch(mode) && rop >= 0 && rop <= 255) {
        GLstrokePath();
        PDIopcode(rop);
    }
    return GL_OK;
}

GLresult pixel_placement(const GLparams &params)
{
    GLstrokePath();
    PDI1enablePixelPlacement(params.integer(0) != 0);
    return GL_OK;
}

GLresult transparency_mode(const GLparams &params)
{
    GLstrokePath();
    if (int mode = params.integer(0, 1); GLisSwitch(mode))
        GLsetTransparency(mode);
    return GL_OK;
}

constexpr GLcommand commands[] = {
    {"SP", ",i", select_pen},        {"NP", ",i", number_of_pens},
    {"PC", ",i,r,r,r", pen_color},   {"CR", ",r,r,r,r,r,r", color_range},
    {"MC", ",i,i", merge_control},   {"PP", ",i", pixel_placement, GL_IN_POLYGON},
    {"TR", ",i", transparency_mode},
};

}  // namespace

const GLcommandTable GLpenCommands = commands;

int GLnormalizePen(int pen)
{
    if (pen < 0)
        pen = GL2data.selectedPen;
    // Pen 0 is left out of the cycle: with 8 pens, 7 stays 7, 8 becomes 1 and 9 becomes 2. The
    // minimum of 1 keeps the modulo from dividing by zero.
    int last = std::max(HPgetPalSize() - 1, 1);
    return pen <= last ? pen : (pen - 1) % last + 1;
}

void GLselectPen(int pen)
{
    GLstrokePath();
    GL2data.selectedPen = pen;
    HPsetForegroundColor(pen);
    PDI1bumpColorGeneration();
    PDIsetBrushChanged();
}

void GLsetTransparency(bool transparent)
{
    // Callers stroke the path first, as transparency_mode() does, because this function doesn't.
    GL2data.transparencyMode = transparent;
    PDItransparent(false, !transparent);
}
