// From character codes to the page: control codes, wrapping and overstriking.
#include "interpreter/languages/pcl5/text.h"

#include <algorithm>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/languages/input/exit_language.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

constexpr int columns_per_tab = 8;

// How far a backspace goes back.
int last_advance()
{
    // After HPRefreshCharWidth() this is the HMI stored there. print_in_line() gives that up, so
    // after an ordinary character PDI1gridAdvance() answers instead.
    return parse.advanceIsCached ? parse.cachedAdvance : PDI1gridAdvance();
}

// Prints nothing itself: it moves the cursor and sets `backspacePending`, which makes the next
// HPPlaceChar() overstrike instead of printing in line.
void HPBackspace()
{
    HPTouchPage();
    if (parse.advanceIsCached && parse.advanceIsStale) {
        HPMarkReselect(HPActiveRequest());
        HPRefreshCharWidth();
    }
    HPEnsureCurrentFont();
    int advance = last_advance();
    parse.backspacePending = true;
    HPcursorSnap snap;
    // The cursor is brought back to the right limit before it moves: with a limit of 3000 and an
    // advance of 100, it goes from 3050 to 2900. The left margin stops it, and also pulls in a
    // cursor that was left of it.
    HPSetX(std::max(std::min(HPGetX(), printer.rightLimit_piu) - advance, printer.leftMargin_piu));
}

void HPHorizontalTab()
{
    std::int64_t hmi = HPEnsureCurrentFont();
    // The HMI is a divisor below, so without a positive one a tab does nothing.
    if (hmi <= 0)
        return;
    HPTouchPage();
    int x = HPGetX();
    // Stops count from the left margin. With a margin of 100 and an HMI of 30 they are 240 apart:
    // x = 400 is in column 10, so `tabs` is 2 and the target 580. A cursor exactly on a stop goes
    // to the next one, and one left of the margin goes to the margin.
    int tabs =
        x < printer.leftMargin_piu ? 0 : (x - printer.leftMargin_piu) / hmi / columns_per_tab + 1;
    int limit = x <= printer.rightMargin_piu ? printer.rightLimit_piu : HPRightEdge();
    int target =
        std::min<std::int64_t>(printer.leftMargin_piu + hmi * tabs * columns_per_tab, limit);
    if (options.underline && target > x)
        return HPUnderlineGap(target - x);
    HPcursorSnap snap;
    HPSetX(target);
}

void shift_to(bool primary)
{
    if (options.primaryActive == primary)
        return;
    options.primaryActive = primary;
    const bool was_fixed = PDIf->spacingFixed;
    const int previous_hmi = PDI1gridHMI();
    printer.hmi_piu = HMI_OF_FONT;
    HPReinstallFont();
    // A pending backspace survives only between two proportional fonts, or two fixed ones of equal
    // HMI. The old values must be read before HPReinstallFont(), since PDIf describes the new font
    // afterwards.
    if (PDIf->spacingFixed != was_fixed || (was_fixed && PDI1gridHMI() != previous_hmi))
        parse.backspacePending = false;
}

bool is_printable(int code)
{
    if (code == 0 || (code >= '\a' && code <= SHIFT_IN) || code == ESC)
        return false;
    // Masking treats both halves of the code table alike: 0x41 and 0xC1 pass, while 0x05 and 0x85
    // both give 5 and need the test below.
    if ((code & 0x7f) >= ' ')
        return true;
    // The other control positions print only where all 256 codes are characters.
    bool set_has_them = PDIcurrentSymbolSet().type >= FONT_PC ||
                        (PDIf->Origin != OrgRomSys && PDIf->fontType == FONT_PC);
    return set_has_them && PDIf->fontType >= FONT_PC;
}

// What a one-byte font prints for a code of two bytes: the code itself where the symbol set has
// such codes, else its low byte if that is 0x80 to 0x9f, else a blank.
int narrowed(int code)
{
    PDIfontType type = PDIcurrentSymbolSet().type;
    if (type == FONT_INTERNAL || type == SYMSET_16BIT)
        return code;
    // So 0x2085 prints as 0x85, but 0x2041 as a blank.
    int low = code & 0xff;
    return low >= 0x80 && low <= 0x9f ? low : CHAR_BLANK;
}

void print_character(int code)
{
    HPEnsureCurrentFont();
    // is_printable() is asked only for one-byte fonts and codes up to 0xff. A two-byte font gets
    // any code that HPDoControlChar() hasn't executed.
    if (!PDIf->twoByte && code > 0xff)
        HPPlaceChar(narrowed(code), false);
    else if (PDIf->twoByte || is_printable(code))
        HPPlaceChar(code, false);
}

int HPCharRightEdge(int code)
{
    return HPGetX() + PDIcharwidth(code, false);
}

void wrap_before(int code)
{
    if (!options.wrap || HPCharRightEdge(code) <= printer.rightLimit_piu)
        return;
    HPCarriageReturn();
    HPGoingDown(false);
}

// Centres the character on the one before, and leaves the cursor where that one left it.
bool overstrike(int code, bool ignore_missing)
{
    int previous = last_advance();
    int width = PDIcharwidth(code, true);
    int spare = previous - width;
    // `spare` is negative for a character wider than the one before. The second shift takes the
    // rest of the halving, so odd values lose no unit: with advances of 60 and 41, `spare` is 19,
    // and 9 + 41 + 10 makes 60 again.
    HPSetX(HPGetX() + spare / 2);
    wrap_before(code);

    // The cell covers the wider of the two characters. A narrower new one was shifted right, so
    // the cell begins that much further left.
    PDItextCell cell{HPGetX() - std::max(spare / 2, 0), std::max(previous, width)};
    PDI1saveAdvance();
    bool printed = PDIprintchar(code, ignore_missing, cell);
    PDI1restoreAdvance();
    HPSetX(HPGetX() + spare - spare / 2);
    return printed;
}

bool print_in_line(int code, bool ignore_missing)
{
    wrap_before(code);
    // Without wrapping, characters at the right limit are lost, and those more than a unit above
    // the page: the horizontal unit, which differs from the vertical one only in some PCL XL
    // sessions.
    if (!options.wrap && (HPGetX() >= printer.rightLimit_piu || HPGetY() + printer.unitX_piu < 0))
        return false;
    // From now on a backspace goes back by this character's own advance. overstrike() leaves the
    // flag alone.
    parse.advanceIsCached = false;
    return PDIprintchar(code, ignore_missing);
}

}  // namespace

void HPDoControlChar(int code)
{
    switch (code) {
    case '\b':
        return HPBackspace();
    case '\t':
        return HPHorizontalTab();
    case '\n':
        if (options.lineTermination & LF_ADDS_CR)
            HPCarriageReturn();
        HPTouchPage();
        return HPGoingDown(false);
    case '\f':
        return HPFormFeed(EJECT_FORM_FEED);
    case '\r':
        if (options.lineTermination & CR_ADDS_LF)
            HPGoingDown(false);
        HPTouchPage();
        return HPCarriageReturn();
    case SHIFT_OUT:
    case SHIFT_IN:
        return shift_to(code == SHIFT_IN);
    default:
        return print_character(code);
    }
}

void HPPlaceChar(int code, bool raw)
{
    PDI1ejectDeferredPage();
    if (pageState != PAGE_MARKED)
        HPSetupLogicalPage();
    HPEnsureCurrentFont();
    if (PDI1.areaFill != options.currentPattern)
        PDIsetfill(options.currentPattern);

    // Taken after the page set-up, so that only what the character does counts as movement.
    PDIipoint start = PDI1page.cursor;
    bool ignore_missing = !raw && !PDIf->twoByte;
    bool overstrikes = parse.backspacePending;
    // One character uses up the backspace, whether it prints or not.
    parse.backspacePending = false;
    bool printed =
        overstrikes ? overstrike(code, ignore_missing) : print_in_line(code, ignore_missing);
    if (HPGetX() > printer.rightLimit_piu)
        HPSetX(printer.rightLimit_piu);

    // A character that only moves the cursor marks the page if underlining is on. Otherwise the
    // page counts as set up, but one already marked stays so.
    bool moved = PDI1page.cursor != start;
    if (printed || (moved && options.underline))
        pageState = PAGE_MARKED;
    else if (moved && pageState != PAGE_MARKED)
        pageState = PAGE_SET_UP;
}

void HPRefreshCharWidth()
{
    parse.cachedAdvance = HPEnsureCurrentFont();
    parse.advanceIsCached = true;
    parse.advanceIsStale = false;
}

void HPApplyUnderline()
{
    auto kind = static_cast<PDIunderlineKind>(options.underline);
    PDIunderspace(kind != UNDERLINE_OFF);
    PDIunderline(kind == UNDERLINE_FLOATING ? UNDERLINE_FLOATING_NOW : kind);
}
