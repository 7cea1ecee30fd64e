// Stands in for the font store: there are no fonts, and nothing is underlined.
#include "interpreter/fonts/files/font_files.h"
#include "interpreter/fonts/xl/xl_fonts.h"
#include "interpreter/graphics/page/font_hooks.h"

bool fntSocketOpen(STnode *)
{
    return true;
}
void fntSocketClose(STnode *) {}
void fntSocketSave(STnode *) {}
void fntSocketRestore(STnode *) {}
bool PDI1startFonts()
{
    return true;
}
void PDI1endFonts() {}
void PDI1resetFonts() {}
void PDI1rescaleFonts(PDIipoint) {}
void PDI1reactivateFont() {}
void PDI1spacingUpdate() {}
void PDI1refreshTextFill() {}
void PDI1flushUnderline() {}
void PDI1flushUnderlineForMove(bool) {}

PDIfile::~PDIfile() = default;
PDIfile PDI1openXLMacroFile(std::string_view)
{
    return {};
}
int XLSearchMassFont(XLFontName)
{
    return XL_NO_FONT;
}
XLfontResult XLresolvefont(int, XLFontName, XLFontRecord &)
{
    return XLfontResult::NoProblem;
}
XLfontResult DeriveBitmapFont(const XLFontRecord &, const PDImatrix &, const PDImatrix &)
{
    return XLfontResult::NoCurrentFont;
}
XLfontResult XLshowchar(int, const XLFontRecord &)
{
    return XLfontResult::NoCurrentFont;
}
XLfontResult XLoutline(int, const XLFontRecord &, PDIpoint)
{
    return XLfontResult::NoCurrentFont;
}
void XLPrintChar(float, float, std::string_view) {}
XLfontResult XLreadfontheader(byte_span, XLFontName)
{
    return XLfontResult::IllegalFontData;
}
XLfontResult XLbegincharfont(XLFontName)
{
    return XLfontResult::FontUndefined;
}
XLfontResult XLreadchar(byte_span, std::uint16_t)
{
    return XLfontResult::FontUndefined;
}
void XLendcharfont() {}
XLfontResult XLremovefont(XLFontName, XLFontRecord &)
{
    return XLfontResult::UndefinedFontNotRemoved;
}
void XLfdeldownloaded() {}
bool XLfdelunused(bool)
{
    return false;
}
bool XLisPCLfont(int)
{
    return false;
}
