#include "interpreter/languages/pcl5/default_fonts.h"

#include "interpreter/languages/pcl5/font_numbers.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr int usual_pitch = 1000;  // characters in 100 inches

using option_reader = int (*)(int option, int entity);

// The factory settings become the default ones, and these the current ones.
void HPRestoreFactoryFont()
{
    for (int option : {OMFONTSRC, OMFONTNUM, OMSYMSET, OMFONTSIZE, OMFONTPITCH}) {
        OMf2d(option, OMHPPCL4);
        OMd2c(option, OMHPPCL4);
    }
}

// The font may have been downloaded, and deleted since.
HPnumberedFont font_of_settings(option_reader read)
{
    HPnumberedFont font = HPMapDefaultFontNumber(read(OMFONTNUM, OMHPPCL4));
    if (!HPLiveFont(font.index)) {
        HPRestoreFactoryFont();
        font = HPMapDefaultFontNumber(read(OMFONTNUM, OMHPPCL4));
    }
    if (!font.symbolSet)
        font.symbolSet = read(OMSYMSET, OMHPPCL4);
    if (PDI1symsetType(font.symbolSet) == CSET_NONE)
        font.symbolSet = SYMSET_ROMAN8;
    return font;
}

HPFontDesc request_of_settings(option_reader read)
{
    HPnumberedFont font = font_of_settings(read);
    int pitch = read(OMFONTPITCH, OMHPPCL4);
    HPFontDesc request;
    request.pitch = HPWidthOfPitch(pitch ? pitch : usual_pitch);
    request.height = HPHeightOfSize(read(OMFONTSIZE, OMHPPCL4));
    request.setSymbolSet(font.symbolSet);
    request.fontIndex = font.index;

    // A bitmap font has a size of its own, and a bound font its own symbol set.
    const FONT &record = *HPLiveFont(font.index);
    bool can_print = HPDescFromFont(font.index, request);
    request.reselect = !can_print && record.scalable;
    request.saved = request.traits();
    return request;
}

}  // namespace

void HPDefaultFonts()
{
    printer.vmi_piu = OMGetCurrentInt(OMVMI, OMHPPCL4);
    printer.hmi_piu = HMI_OF_FONT;
    HPfonts.primary = HPfonts.secondary = request_of_settings(OMGetCurrentInt);
}

void HPRequestDefaultFont(HPFontDesc &request)
{
    request = request_of_settings(OMGetDefaultInt);
    if (&request != &HPActiveRequest())
        return;
    printer.hmi_piu = HMI_OF_FONT;
    HPReinstallFont();
}
