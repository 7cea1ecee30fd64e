// The size of a label's characters, and the matrices and steps that follow from it.
#include "interpreter/languages/hpgl/labels/label_font.h"

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/languages/hpgl/scaling.h"
#include "interpreter/languages/pcl5/soft_fonts.h"

GLfontState GLfont;

namespace {

constexpr float plu_per_cm = 10 * PLU_PER_MM;

// A capital of the stick fonts: its height by its width, and its share of pitch or point size.
constexpr float stick_proportion = 1.4375f, stick_share = 2.0f / 3;
constexpr float prop_stick_widening = 1.3f;  // under SI and SR

// Steps of a PCL font, in ems.
constexpr float pcl_vertical_advance = 0.8977454f, pcl_line_feed = 1.2f;

// The height in the selected definition (SD, AD), in plotter units.
float definition_height()
{
    return std::round(GLselectedFontDef().height * SIZE_UNITS_PER_POINT) / SIZE_UNITS_PER_POINT *
           PLU_PER_POINT;
}

PDIpoint stick_cell(std::optional<PDIpoint> size)
{
    float width = size ? size->x : PLU_PER_INCH / GLselectedFontDef().stickPitch * stick_share;
    return size && !GLfont.bitmapFontSelected ? *size : PDIpoint{width, width * stick_proportion};
}

PDIpoint prop_stick_cell(std::optional<PDIpoint> size)
{
    float height = size ? size->y : definition_height() * stick_share;
    if (size && !GLfont.bitmapFontSelected)
        return {size->x * prop_stick_widening, height};
    return {height / stick_proportion, height};
}

// A font of fixed pitch has got its size from the pitch.
PDIpoint pcl_cell(std::optional<PDIpoint> size)
{
    if (size)
        return {size->x / GL_PCL_CAPITAL.x, size->y / GL_PCL_CAPITAL.y};
    float em = definition_height();
    if (!PDIf->scalable)
        em = PLU_PER_POINT * PDIf->height / FONT_UNITS_PER_POINT;
    else if (PDIf->spacingFixed && PDIsf)
        em = PLU_PER_POINT * PDIsf->ptSize / SIZE_UNITS_PER_POINT;
    return {em, em};
}

// Negative where the characters are mirrored.
PDIpoint signed_cell()
{
    std::optional<PDIpoint> size = GLrequestedSize();
    if (size && GLfont.bitmapFontSelected)
        size = {std::abs(size->x), std::abs(size->y)};
    if (GLfont.isPCL())
        return pcl_cell(size);
    PDIpoint cell = GLfont.fontKind == GL_STICK_FONT ? stick_cell(size) : prop_stick_cell(size);

    // In a scaled plot, level stick characters have their size on the page, whatever the frame.
    if (GL2data.scalingOn && GL2data.label.labelDirection == PDIpoint{1, 0})
        return {cell.x / GLframeRatio().x, cell.y / GLframeRatio().y};
    return cell;
}

PDIpoint baseline_direction()
{
    const GLlabelSettings &label = GL2data.label;
    PDIpoint direction = label.labelDirection;
    return PDIwithLength(label.directionRelative ? GLpercentToPlotter(direction) : direction, 1);
}

// How many quarter turns counter-clockwise come nearest to the direction.
int nearest_quarter_turn(PDIpoint direction)
{
    if (std::abs(direction.x) >= std::abs(direction.y))
        return direction.x < 0 ? 2 : 0;
    return direction.y < 0 ? 3 : 1;
}

PDImatrix turned_to(PDIpoint direction)
{
    return GLconcat({direction.x, direction.y, -direction.y, direction.x}, GL2data.Saved_PCTM);
}

bool needs_no_transformation()
{
    const GLlabelSettings &label = GL2data.label;
    return std::abs(label.slantTangent) < GL_EPSILON && label.charSizeMode == SIZE_OF_FONT &&
           (label.labelDirection.x == 0 || label.labelDirection.y == 0) &&
           GL2data.frame.ratio == PDIpoint{1, 1};
}

bool has_bitmap_font_id(const GLfontDef &definition)
{
    const FONT *font = definition.fontID >= 0 ? HPFindFontByID(HPID(definition.fontID)) : nullptr;
    return font && !font->scalable;
}

void set_matrices(PDIpoint cell, PDIpoint direction)
{
    GLfontState &font = GLfont;
    PDImatrix mirror = matrixScale(std::copysign(1.0f, cell.x), std::copysign(1.0f, cell.y));
    font.cell = {std::abs(cell.x), std::abs(cell.y)};
    font.toDevice = GLconcat(mirror, turned_to(direction));

    PDImatrix glyph = matrixScale(font.cell.x, font.cell.y);
    constexpr PDIpoint axes[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
    font.glyphMatrix =
        font.bitmapFontSelected
            ? GLconcat(glyph, turned_to(axes[nearest_quarter_turn(direction)]))
            : GLconcat(GLconcat(glyph, {.c = GL2data.label.slantTangent}), font.toDevice);
}

void set_stick_steps()
{
    GLfontState &font = GLfont;
    bool is_fixed = font.fontKind == GL_STICK_FONT;
    auto [width, height] = font.cell;
    font.capHeight = height;
    font.verticalAdvance = 1.5f * height;
    font.originOffset = is_fixed ? width / 2 : width / 3;
    font.lineFeed = GL2data.label.isVertical() ? (is_fixed ? 2 : 1.6f) * width : 2 * height;
}

void set_pcl_steps()
{
    GLfontState &font = GLfont;
    const GLlabelSettings &label = GL2data.label;
    auto [width, height] = font.cell;
    bool is_sized_bitmap = !PDIf->scalable && label.charSizeMode != SIZE_OF_FONT;
    font.capHeight = GL_PCL_CAPITAL.y * height;
    font.verticalAdvance = pcl_vertical_advance * height;
    font.originOffset = (is_sized_bitmap ? height : width) / 4;
    font.lineFeed = pcl_line_feed * height;
    // Nobody knows a reason for these exceptions, but existing plots are laid out by them.
    if (label.isVertical())
        font.lineFeed = label.labelDirection.x == label.labelDirection.y ? width / 2 : width;
    else if (is_sized_bitmap && label.charSizeMode == SIZE_RELATIVE)
        font.lineFeed *= (PDIf->spacingFixed ? 1 : 1.5f) / std::abs(label.charSize.y);
}

// The font store takes points, with y upward.
void scale_pcl_font()
{
    PDImatrix m = GLconcat(GLfont.glyphMatrix, matrixScale(72.0f / PDI1res.x, -72.0f / PDI1res.y));
    m.tx = m.ty = 0;
    PDIsfmake(m);
}

}  // namespace

std::optional<PDIpoint> GLrequestedSize()
{
    const GLlabelSettings &label = GL2data.label;
    if (label.charSizeMode == SIZE_OF_FONT)
        return std::nullopt;
    return label.charSizeMode == SIZE_ABSOLUTE ? label.charSize * plu_per_cm
                                               : GLpercentToPlotter(label.charSize);
}

void GLsetupLabelFont()
{
    GLfontState &font = GLfont;
    const GLlabelSettings &label = GL2data.label;
    font.bitmapFontSelected =
        label.bitmapFontsAllowed || std::ranges::any_of(label.fonts, has_bitmap_font_id);
    font.fontKind = GLchooseFont(font.bitmapFontSelected);
    font.bitmapFontSelected |= font.isPCL() && !PDIf->scalable;
    font.imageChars = font.isPCL() && (font.bitmapFontSelected || needs_no_transformation());

    PDIpoint direction = baseline_direction();
    if (font.imageChars)
        PDItrotate(PDIturns(-nearest_quarter_turn(direction) - GL2data.rotation / 90));
    set_matrices(signed_cell(), direction);
    if (!font.isPCL())
        return set_stick_steps();
    set_pcl_steps();
    if (!font.imageChars)
        scale_pcl_font();
}

bool GLisPrintable(int code)
{
    const GLlabelSettings &label = GL2data.label;
    if (label.transparentData)
        return true;
    // NUL, ESC, and the codes from BEL to SI.
    if (code == 0 || code == '\x1b' || (code >= '\a' && code <= '\x0f'))
        return false;
    PDIfontType type = GLfont.isPCL() ? PDIcurrentSymbolSet().type : FONT_8BIT;
    if (code == ' ' || label.labelMode == LM_TWO_BYTES || type == FONT_PC)
        return true;
    if (type == FONT_INTERNAL && !PDIf->twoByte)
        return PDI1xlat(code) != CHAR_UNDEFINED;
    return (code >= 32 && code < 128) || code >= 160;
}
