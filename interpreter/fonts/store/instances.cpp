// Scalable fonts at a size and in a direction.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <new>
#include <utility>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/page/page_state.h"

namespace {

// Makes instances of scalable fonts: the current size, resolution and direction become a matrix,
// and PDIsfderive() looks in the font's list for an instance with that setting before it makes
// one. The list owns its instances, and PDIsfdiscard() unlinks and frees them, clearing PDIsf when
// the current one goes. PDIsfderive() leaves PDIsf alone, so selecting the result is up to the
// caller. A matrix of the caller's own goes through PDIsfmake() instead, which sets PDIsf to null
// so that PDIsfsetting() hands out free_setting.
constexpr float least_size = SIZE_UNITS_PER_POINT / 4;  // a quarter of a point
constexpr float bold_per_weight = 0.01f;                // of the em

FRSsetting free_setting;  // made by PDIsfmake(), which takes any matrix

// Hosts compute the widths of TrueType fonts for an em of whole PCL units.
bool has_whole_em(const FONT &font)
{
    // These families count as having a whole em even when headerFormat is 0. PDIssfadd() fills
    // headerFormat from the descriptor of a download.
    constexpr FRSfamily families[] = {FRS_FAMILY_TIMES,
                                      FRS_FAMILY_ARIAL,
                                      FRS_FAMILY_WINGDINGS,
                                      FRS_FAMILY_AVANT_GARDE,
                                      FRS_FAMILY_BOOKMAN,
                                      FRS_FAMILY_HELVETICA,
                                      FRS_FAMILY_NEW_CENTURY_SCHOOLBOOK,
                                      FRS_FAMILY_PALATINO};
    return font.headerFormat != 0 || std::ranges::count(families, FRSfamilyOf(font.typeface));
}

// Device pixels for one design unit.
double scale_of(const FONT &font, float size, int resolution, int units_per_inch)
{
    // The length of the em in inches: 10 points at 72 points per inch give 0.1389.
    double inches = size / SIZE_UNITS_PER_POINT / font.pointsPerInch();
    // With 300 units per inch, 0.1389 inch is 41.67 units, which becomes 42, so the em is 0.14
    // inch. At least one unit is kept, or a tiny size would round to an em of nothing.
    if (has_whole_em(font))
        inches = std::max(std::floor(inches * units_per_inch + 0.5), 1.0) / units_per_inch;
    // At 600 dpi, an em of 0.14 inch and 2048 design units gives 84 / 2048 = 0.041 pixels per
    // unit. A height of 0 counts as 1 to avoid dividing by zero.
    return inches * resolution / std::max(font.height, 1);
}

// The rows stand in the order of the PDIrotation values, which index them unchecked. scale.x stays
// with device x and scale.y with device y, so after a quarter turn the design's x axis is scaled
// by y.
PDImatrix matrix_of(PDIdpoint scale, PDIrotation direction)
{
    // Narrowed here, because braces don't accept a double for a float member.
    float x = scale.x, y = scale.y;
    const PDImatrix matrices[] = {{x, 0, 0, -y}, {0, y, x, 0}, {-x, 0, 0, y}, {0, -y, -x, 0}};
    return matrices[direction];
}

FRSsetting setting_of(const FONT &font, const PDImatrix &matrix)
{
    FRSsetting setting{.font = font.engineHandle, .matrix = matrix};
    // Other fonts keep the defaults for bold, slant and vertical writing, so a change of those
    // requests doesn't give them new instances.
    if (font.twoByte) {
        // A stroke weight of 3 on a font of weight 0 adds 0.03 em. A request lighter than the font
        // adds nothing.
        setting.bold = std::max(PDI1.strokeWeight - font.weight, 0) * bold_per_weight;
        setting.oblique = PDI1.obliqueFlag;
        bool is_vertical = PDI1.textPath == 1;
        setting.vertical = is_vertical;
        setting.substitute = is_vertical;
    }
    return setting;
}

// Compares settings within one font's list, so the font handle is left out. So is substitute,
// which setting_of() always sets equal to vertical. Exact comparison of floats works because the
// same inputs go through the same arithmetic.
bool renders_alike(const FRSsetting &one, const FRSsetting &other)
{
    const PDImatrix &m = one.matrix, &n = other.matrix;
    return m.a == n.a && m.b == n.b && m.c == n.c && m.d == n.d && one.bold == other.bold &&
           one.oblique == other.oblique && one.vertical == other.vertical;
}

// Unlinks the font's instance with this setting. Null when it has none.
SFONT *take_instance(FONT &font, const FRSsetting &setting)
{
    // Walking the links rather than the instances lets the head be unlinked like the rest. The
    // instance that is returned still has its old next, which the caller must overwrite.
    for (SFONT **link = &font.heads; *link; link = &(*link)->next)
        if (renders_alike((*link)->setting, setting))
            return std::exchange(*link, (*link)->next);
    return nullptr;
}

// The new instance isn't in the font's list yet; PDIsfderive() links it. Null when memory is
// lacking.
SFONT *make_instance(const FONT &font, const FRSsetting &setting, PDIdpoint scale,
                     PDIrotation direction, float size)
{
    double points = size / SIZE_UNITS_PER_POINT;
    void *memory = PDI1fontAlloc(sizeof(SFONT));
    if (!memory) {
        FONT_TRACE(FAILURES, "PDIsfderive(%d, %g) on ID %d unable to allocate header!\n",
                   PDIdegrees(direction), points, font.ID);
        return nullptr;
    }
    char size_text[24];
    std::snprintf(size_text, sizeof size_text, " %.4g", points);
    // Built in place in raw memory, so it must end with destroy_at() and PDI1fontFree(), as in
    // PDIsfdiscard(). For hmi, a pitch of 60 pixels at 600 dpi is a tenth of an inch, thus a tenth
    // of FONT_UNITS_PER_INCH. An underDist of -200 at a scale.y of 0.05 puts ulpos about 10 pixels
    // to the positive side.
    auto *instance = new (memory) SFONT{
        .name = PDIfshortName(font.name, size_text, direction),
        .rot = direction,
        .ptSize = size,
        .setting = setting,
        .hmi = PDItoInt(std::round(scale.x * font.pitch * FONT_UNITS_PER_INCH / PDI1res.x)),
        .ulpos = std::clamp(PDItoInt(-scale.y * font.underDist), -DEVCOORD_MAX, DEVCOORD_MAX),
    };
    FONT_TRACE(INSTANCES, "PDIsfderive(%d, %g) on ID %d creates \"%.*s\"  [%.3g pitch]\n",
               PDIdegrees(direction), points, font.ID, FONT_NAME(*instance),
               double{FONT_UNITS_PER_INCH} / instance->hmi);
    return instance;
}

// Returns whether there were any.
bool discard_all_instances(const SFONT *spared)
{
    int fonts = 0, instances = 0, characters = 0;
    for (FONT *font : PDIfonts()) {
        // The spared instance is in one font's list at most; the other fonts lose all of theirs.
        PDIdiscarded discarded = PDIsfdiscard(font, spared);
        if (discarded.instances > 0)
            ++fonts;
        instances += discarded.instances;
        characters += discarded.characters;
    }
    FONT_TRACE(TABLE, "  cleans up %d characters in %d instances of %d fonts\n", characters,
               instances, fonts);
    return instances > 0;
}

// Returns how many there were.
int discard_characters(SFONT &instance)
{
    // The instance itself stays usable, with both of its character tables empty.
    int count = instance.chrheads.clear() + instance.borrowed.clear();
    FONT_TRACE(INSTANCES, "Discarded %d chars from \"%.*s\"\n", count, FONT_NAME(instance));
    return count;
}

}  // namespace

SFONT *PDIsfderive(FONT *font, PDIrotation direction)
{
    DBGassert(font && font->scalable);
    // Raised before anything is computed from it, so the matrix, the name and ptSize agree on the
    // size.
    float size = std::max(PDI1.pointSize, least_size);
    PDIdpoint scale{scale_of(*font, size, PDI1res.x, PDI1.unitsPerInch.x), 0};
    scale.y =
        PDI1res.x == PDI1res.y ? scale.x : scale_of(*font, size, PDI1res.y, PDI1.unitsPerInch.y);
    FRSsetting setting = setting_of(*font, matrix_of(scale, direction));

    SFONT *instance = take_instance(*font, setting);
    if (instance)
        FONT_TRACE(INSTANCES, "PDIsfderive(%d, %g) on ID %d reuses \"%.*s\"\n",
                   PDIdegrees(direction), size / SIZE_UNITS_PER_POINT, font->ID,
                   FONT_NAME(*instance));
    else
        instance = make_instance(*font, setting, scale, direction, size);
    if (!instance)
        return nullptr;
    // New or reused, the instance goes to the front, so switching between a few sizes finds them
    // early in the list.
    instance->next = font->heads;
    font->heads = instance;
    return instance;
}

void PDIsfmake(const PDImatrix &matrix)
{
    if (!PDIf->scalable) {
        DBGwarn(DBGPDI1FONTS, "PDIsfmake: non-scalable font selected!\n");
        return;
    }
    // The caller's matrix is in points. At 600 dpi, 72 points per inch and 1000 units per em, x is
    // 600 / 72000, so an a of 12 gives 0.1 pixel per unit and an em of 100 pixels.
    float em_points = PDIf->pointsPerInch() * std::max(PDIf->height, 1);
    float x = PDI1res.x / em_points, y = -PDI1res.y / em_points;
    free_setting = {.font = PDIf->engineHandle,
                    .matrix = {matrix.a * x, matrix.b * y, matrix.c * x, matrix.d * y}};
    PDIsf = nullptr;
    FONT_TRACE(INSTANCES,
               "PDIsfmake(%.3g, %.3g, %.3g, %.3g), from font %d \"%.*s\", pitch %.3g,%.3g.\n",
               matrix.a, matrix.b, matrix.c, matrix.d, PDIf->ID, FONT_NAME(*PDIf),
               PDIf->pitch * free_setting.matrix.a, PDIf->pitch * free_setting.matrix.b);
}

const FRSsetting &PDIsfsetting()
{
    // Another font may have been selected since PDIsfmake(), so the handle is taken afresh. The
    // result is a reference, which a later call can change or a discard can end.
    free_setting.font = PDIf->engineHandle;
    return PDIsf ? PDIsf->setting : free_setting;
}

PDIdiscarded PDIsfdiscard(FONT *font, const SFONT *spared)
{
    PDIdiscarded discarded{};
    // There is no step in the loop head: unlinking already brings the next instance into *link,
    // and stepping as well would skip it.
    for (SFONT **link = &font->heads; *link;) {
        if (*link == spared) {
            link = &(*link)->next;
            continue;
        }
        SFONT *instance = std::exchange(*link, (*link)->next);
        // Must come before the memory is freed, or PDIsf would be left pointing to it.
        if (PDIsf == instance)
            PDIsf = nullptr;
        discarded.instances += 1;
        discarded.characters += discard_characters(*instance);
        FONT_TRACE(DISCARDS, "Scaled font hdr. at %p discarded\n", instance);
        std::destroy_at(instance);
        PDI1fontFree(instance);
    }
    return discarded;
}

// Spares nothing, not even the current instance, so PDIsf is null afterwards. PDI1rescaleFonts()
// therefore reactivates the font right after this.
bool PDIsfdelallunused()
{
    return discard_all_instances(nullptr);
}

bool PDIsfdelunused()
{
    // Works in two stages. While there are other instances, those go and the current one keeps its
    // characters; when there are none, the current one's characters go. A caller short of memory
    // can repeat the call until it returns false.
    return discard_all_instances(PDIsf) || (PDIsf && discard_characters(*PDIsf) > 0);
}
