/*
 * Turns the primary and secondary font requests into the current font of the font engine. A
 * changed request is only marked; the next validation searches for a font, stores its index in the
 * request and installs it. Installing selects the font first, then applies symbol set and size to
 * whichever font became current. HPEnsureCurrentFont installs nothing when the request is still
 * valid, so HPReinstallFont is needed after another font was made current.
 */
#include "interpreter/languages/pcl5/font_selection.h"

#include <algorithm>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

HPFontRequests HPfonts;

namespace {

// 999.75 points.
constexpr int greatest_height = 3999 * HP_QUARTER_POINT;
constexpr double greatest_size = 2000.0 * SIZE_UNITS_PER_POINT;  // a pitch of 0.1 stays below it

void HPSetAlgorithmicStyle(const FONT &font, const HPFontDesc &request)
{
    // The low five bits must equal 1 exactly: style 33 (0x21) still counts as italic, style 5
    // doesn't.
    constexpr int posture_and_width = 0x1f, italic = 1;
    bool oblique =
        !font.NoDerive && font.canOblique && (request.style & posture_and_width) == italic;
    PDI1setObliqueWeight(oblique, HPNearestWeight(font, request.weight));
}

// The pitch decides the size of a fixed font, the height that of a proportional one.
float size_of(const FONT &font, const HPFontDesc &request)
{
    // Adding half a unit before the integer division rounds to the nearest quarter point: 12.2
    // points become 12.25. A fixed font without a usable pitch also comes here, which avoids
    // dividing by zero below.
    if (!font.spacingFixed || font.pitch <= 0)
        return (request.height + HP_QUARTER_POINT / 2) / HP_QUARTER_POINT *
               (SIZE_UNITS_PER_POINT / 4);
    // The width of a character in inches, times the font's ratio of height to pitch. At 10
    // characters per inch and a pitch of 0.6 of the height, this is 0.1 / 0.6, or about 0.167
    // inches.
    double em_inches = double(request.pitch) / FONT_UNITS_PER_INCH * font.height / font.pitch;
    return std::clamp(em_inches * font.pointsPerInch() * SIZE_UNITS_PER_POINT, 1.0, greatest_size);
}

int converted(std::int64_t length, int device_resolution, int font_resolution)
{
    // The product is formed in 64 bits, so it can't overflow before the clamp. A length of 100 at
    // 300 dpi becomes 200 on a 600 dpi device.
    return std::clamp<std::int64_t>(length * device_resolution / std::max(font_resolution, 1), 0,
                                    PDI_COORDINATE_LIMIT);
}

}  // namespace

HPFontDesc &HPActiveRequest()
{
    return options.primaryActive ? HPfonts.primary : HPfonts.secondary;
}

FONT *HPLiveFont(int fontIndex)
{
    FONT *font = PDIfontPtr(fontIndex);
    return font && font->Status == StatUsed && font->Origin != OrgDerived ? font : nullptr;
}

int HPInstallFont(const HPFontDesc &request, int fontIndex)
{
    const FONT *font = HPLiveFont(fontIndex);
    if (font && font->twoByte && font->scalable)
        HPSetAlgorithmicStyle(*font, request);
    if (!font || !PDIfselect(fontIndex))
        return NO_FONT;
    // From here on PDIf counts and not `font`, because the selection may have made a derived font
    // current.
    if (!PDIf->twoByte)
        PDIcharacterset(request.symSetIndex, request.symSet);
    if (PDIf->scalable)
        PDI1scalefont(size_of(*PDIf, request));
    return PDIf->ID;
}

void HPChooseFont(HPFontDesc &request)
{
    if (!PDIfontsReady()) {
        DBGwarn(DBGPCL, "HPChooseFont: no fonts to choose from\n");
        return;
    }
    // The traits are those of the font selected by ID, so the job's own request is put back before
    // the search.
    if (request.byID)
        request.traits() = request.saved;
    request.fontIndex = HPSelectFont(request);
    // Saved only after the search, which may have replaced an unknown symbol set by Roman-8.
    request.saved = request.traits();
    request.reselect = request.byID = false;
    HPInstallFont(request, request.fontIndex);
    printer.hmi_piu = HMI_OF_FONT;
    PDIspacingmode(PDI_PROPORTIONAL);
}

void HPMarkReselect(HPFontDesc &request)
{
    request.reselect = true;
}

bool HPValidateFont(HPFontDesc &request)
{
    if (!request.reselect && HPLiveFont(request.fontIndex))
        return false;
    HPChooseFont(request);
    return true;
}

int HPEnsureCurrentFont()
{
    HPValidateFont(HPActiveRequest());
    return PDI1gridHMI();
}

void HPReinstallFont()
{
    HPFontDesc &request = HPActiveRequest();
    // A newly chosen font is already installed with its own spacing. Otherwise an HMI that was set
    // is applied again as fixed spacing.
    if (HPValidateFont(request))
        return;
    HPInstallFont(request, request.fontIndex);
    PDIspacingmode(printer.hmi_piu == HMI_OF_FONT ? PDI_PROPORTIONAL : PDI_FIXEDSPACE,
                   printer.hmi_piu);
}

void HPValidateBothFonts()
{
    // Choosing a font resets the HMI, so it is kept across validation of the inactive request. The
    // active one comes last, which leaves its font current.
    int hmi = printer.hmi_piu;
    HPValidateFont(options.primaryActive ? HPfonts.secondary : HPfonts.primary);
    printer.hmi_piu = hmi;
    HPReinstallFont();
}

bool HPDescFromFont(int fontIndex, HPFontDesc &request)
{
    const FONT &font = *PDIfontPtr(fontIndex);
    request.fixed = font.spacingFixed;
    request.style = font.style;
    request.weight = font.weight;
    request.typeface = font.typeface;
    // A scalable font has no fixed size, so the pitch and height of the request stay.
    if (!font.scalable) {
        request.pitch = HPConvertedPitch(font);
        request.height = std::clamp(HPConvertedHeight(font), HP_QUARTER_POINT, greatest_height);
    }
    if (!font.bound)
        return HPCharReqMatch(PDI1symsetRequirements(request.symSetIndex, request.symSet), font);
    request.setSymbolSet(font.symbolSet);
    return true;
}

int HPConvertedPitch(const FONT &font)
{
    return converted(font.pitch, PDI1res.x, font.xres);
}

int HPConvertedHeight(const FONT &font)
{
    return converted(font.height, PDI1res.y, font.yres);
}
