// Stands in for the font store: there are no fonts, and nothing is underlined.
#include "interpreter/fonts/files/font_files.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/fonts/xl/xl_fonts.h"
#include "interpreter/graphics/page/font_hooks.h"

// Lets the interpreter run without fonts. Starting succeeds, loading a font fails in the ordinary
// way, and PCL 5 text is set in one built-in font whose characters are blanks of a fixed width.
// Printing a character only moves the cursor, by the same 720 units that the width and grid
// functions report, so layout goes on as if text were there. Most other functions do nothing or
// return a fixed answer.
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
    // An empty PDIfile, which callers see as a file that wasn't found.
    return {};
}
int XLSearchMassFont(XLFontName)
{
    return XL_NO_FONT;
}
XLfontResult XLresolvefont(int, XLFontName, XLFontRecord &)
{
    // Resolving succeeds but leaves the record as the caller passed it. The functions that derive
    // or show characters then report that there is no current font.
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
    // A character download is refused at its start, and XLreadchar() gives the same answer.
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

// For PCL 5: one font, whose characters are blanks.
static FONT blank_font{.ID = DEFAULT_FONT,
                       .Status = StatUsed,
                       .Origin = OrgRomSys,
                       .spacingFixed = true,
                       .bound = true,
                       .symbolSet = SYMSET_PC8};
// Never null here, so code that reads the current font without a check keeps working.
FONT *PDIf = &blank_font;
FONT *PDIfontPtr(int id)
{
    return id == DEFAULT_FONT ? PDIf : nullptr;
}
FONT *PDIfontAfter(int id)
{
    // A walk through the table that starts below DEFAULT_FONT finds this one font and then ends
    // with null.
    return id < DEFAULT_FONT ? PDIf : nullptr;
}
int PDIfirstSoftID()
{
    return 94;
}
int PDI1fontinit()
{
    // Above 0, which is what a caller that tests as hooks.cpp does takes for success.
    return 1;
}
bool PDIfontsReady()
{
    return true;
}
void PDIfdelder() {}
bool PDIfselect(int)
{
    // Reports success for any ID, while PDIf stays on the blank font.
    return true;
}
int PDIfnameSearch(std::string_view)
{
    return NO_FONT;
}
void PDIfsetTemporary(int, bool) {}
// A working copy, not a dummy: the caller owns the text, or gets null when memory is lacking.
PDIowned<char[]> PDIfcopyText(std::string_view text)
{
    auto copy = PDInewArray<char>(text.size() + 1);
    if (copy)
        text.copy(copy.get(), text.size());
    return copy;
}
void PDI1scalefont(float) {}
void PDItrotate(PDIrotation direction)
{
    // Recorded in the page environment, though PDI1textDirection() goes on answering RotNone.
    PDI1.trotate = direction;
}
void PDI1setTextPath(int) {}
void PDI1setObliqueWeight(bool, int) {}
void PDIcharacterset(CHARSET, int) {}
const PDIsymbolSetState &PDIcurrentSymbolSet()
{
    // Static, so the reference stays valid after the return. All callers share this one state.
    static PDIsymbolSetState state;
    return state;
}
int PDIfadd(const PDIbitmapHeader &, std::uint16_t)
{
    return NO_FONT;
}
int PDIssfadd(byte_span, byte_span, std::uint16_t)
{
    return NO_FONT;
}
int PDI1SearchMassFont(std::string_view)
{
    return NO_FONT;
}
int PDIfclone()
{
    return NO_FONT;
}
bool PDIcadd(int, int, PDIipoint, PDIipoint, int, std::span<const std::uint32_t>)
{
    return false;
}
bool PDIscadd(int, int, byte_span)
{
    return false;
}
void PDIcdelete(int, int) {}
void PDIfdelete(int) {}
bool PDIfdelall()
{
    return false;
}
void PDIfdeltemps() {}
void PDI1fontSmoothing(bool) {}
PDIfile PDI1openPCLMacroFile(std::string_view)
{
    return {};
}
void PDIfatspace(int amount)
{
    // Both forms of the cursor must move together: 720 units are 720 / 12 = 60 dots.
    PDI1page.cursor.x += amount;
    PDI1page.cursorDots.x += amount / 12;
}
bool PDIprintchar(int, bool, std::optional<PDItextCell>)
{
    // Advances by what PDIcharwidth() returns, so text measured beforehand ends where printing it
    // does.
    PDIfatspace(720);
    return false;
}
int PDIcharwidth(int, bool)
{
    return 720;
}
void PDIspacingmode(PDIspacing, float) {}
int PDI1gridHMI()
{
    return 720;
}
int PDI1gridAdvance()
{
    return 720;
}
void PDI1saveAdvance() {}
void PDI1restoreAdvance() {}
PDIrotation PDI1textDirection()
{
    return RotNone;
}
void PDIunderline(PDIunderlineKind) {}
void PDIunderspace(bool) {}
void PDIfontList() {}

// For HP-GL/2.
SFONT *PDIsf;
FRSresult PDI1metrics(int, PDIcharMetrics &m, bool)
{
    // Cleared because the result is FRS_OK, after which a caller reads the metrics: all are zero.
    m = {};
    return FRS_OK;
}
FRSresult PDI1outline(int, FRSchar &, bool)
{
    // Succeeds without touching the FRSchar, so a caller finds in it what it put there.
    return FRS_OK;
}
FRSresult PDI1imagechar(int, FRSchar &, bool)
{
    return FRS_OK;
}
std::optional<PDIfoundChar> PDI1findchar(int)
{
    // No character is found for any code, in contrast to the metrics, which succeed.
    return {};
}
FONT *PDIfontByNumericID(int)
{
    return nullptr;
}
std::int32_t PDI1xlat(int c)
{
    // Codes pass through untranslated, whatever the symbol set.
    return c;
}
void PDIsfmake(const PDImatrix &) {}
PDIglyph DLCharacter::glyph() const
{
    return {};
}
int XLfaddPCLfont(byte_span)
{
    return XL_NO_FONT;
}
byte_span XLgetPCLfontName(int)
{
    return {};
}
