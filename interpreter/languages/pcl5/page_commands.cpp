// The commands that choose paper, orientation, line spacing and the text area.
#include <algorithm>
#include <iterator>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/languages/node/language_node.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/macros.h"
#include "interpreter/languages/pcl5/plotting.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

// Turns page control commands into changes of `printer`, `options` and the device, through
// handlers that the table at the end ties to their sequences. Handlers that change the paper, its
// source or the side first finish the current page, so that what is already drawn keeps its old
// setup, and then set up the new one. Margins and line spacing take effect within the page, and
// move the cursor only while the page is in an early state.
constexpr int vmi_units_per_inch = 48;
constexpr int piu_per_vmi_unit = PIU_PER_INCH / vmi_units_per_inch;
constexpr int default_lines = 66;

int HPPaperCodeForSize(int pclSizeCode)
{
    // An unknown size gets the first paper of the table, which therefore must not be empty.
    std::span papers = PDIbuildPaperTable(PDI1res);
    auto paper = std::ranges::find(papers, pclSizeCode, &PDIpaperRecord::pclCode);
    if (paper != papers.end())
        return paper->code;
    PCL_TRACE(DETAILS, "PCL: No size id %d in 'papers', default to 0\n", pclSizeCode);
    return papers.front().code;
}

// The code of the shortest paper that is long enough in this orientation, or 0.
int HPPaperForLength(std::int64_t length_piu)
{
    int best = 0, best_length = 0;
    for (const PDIpaperRecord &paper : PDIbuildPaperTable(PDI1res)) {
        int length = PDIturnSize(paper.size, printer.orientation).y * printer.dotY_piu;
        // With 84 lines of 100 dots, less a unit of two dots, 8398 dots are wanted: Letter (6600)
        // and A4 (7014) are too short, Legal (8400) fits. Papers without a PCL code are passed
        // over, and the first of equal lengths wins.
        if (paper.pclCode != 0 && length >= length_piu && (!best || length < best_length)) {
            best = paper.code;
            best_length = length;
        }
    }
    return best;
}

void go_home()
{
    HPSetX(printer.leftMargin_piu);
    HPHomeRow();
}

void home_on_fresh_page()
{
    if (pageState == PAGE_FRESH)
        HPHomeRow();
}

// Half an inch above the bottom, where that leaves any text.
void set_default_text_bottom()
{
    int bottom = printer.pageLength_piu - DEFAULT_MARGIN_PIU;
    // With a page of 11 inches and a top margin of 10.75, the usual bottom of 10.5 would lie above
    // the text, so the text runs to the end of the page.
    printer.textBottom_piu = bottom > printer.topMargin_piu ? bottom : printer.pageLength_piu;
}

std::int64_t lines_of(const HPcommand &command)
{
    // Widened before multiplying, so that callers can compare a huge count with the page before
    // storing it. A fraction in the command is ignored.
    return std::int64_t{command.value} * printer.vmi_piu;
}

void set_paper_size(const HPcommand &command)
{
    HPSetPrintDirection(0);
    if (HPEndPage())
        pageState = PAGE_EJECTED;
    // Zero ends the page and resets the print direction, but keeps paper and overlay.
    if (command.value == 0)
        return;
    HPSetPaperSize(HPPaperCodeForSize(command.value));
    HPInitLogicalPage(HP_LENGTH_OF_PAPER, false);
    HPDisableOverlay();
}

void return_to_default_paper()
{
    int paper = OMGetDefaultEnum(OMPAPERSIZE, OMPRINTER);
    if (paper == PDIRgetpapercode(pPDIstate))
        return;
    HPSetPaperSize(paper);
    HPInitLogicalPage(default_lines * printer.vmi_piu - printer.unitY_piu, false);
}

void set_page_length(const HPcommand &command)
{
    // One unit less than the full lines, so that a length equal to the paper's still fits on it.
    std::int64_t length = lines_of(command) - printer.unitY_piu;
    HPEndPage();
    HPDisableOverlay();
    HPMarkPictureFrameDefaults();
    if (command.value == 0)
        return return_to_default_paper();
    // Happens when the line spacing is smaller than a unit, for instance 0.
    if (length < 0)
        return;

    // A length of exactly 0 keeps the current paper. If no paper is long enough, `paper` is 0, and
    // the logical page takes the length of the paper that is loaded.
    int paper = length > 0 ? HPPaperForLength(length) : PDIRgetpapercode(pPDIstate);
    if (paper) {
        HPSetPrintDirection(0);
        if (paper != PDIRgetpapercode(pPDIstate))
            HPSetPaperSize(paper);
    }
    HPInitLogicalPage(paper ? length : HP_LENGTH_OF_PAPER, false);
    set_default_text_bottom();
}

void set_paper_source(const HPcommand &command)
{
    // Indexed by the value of the command; 2 and 4 both mean manual feed. Larger values still
    // eject the page but leave the source alone.
    constexpr int sources[] = {OMpaperSource::EJECT, OMpaperSource::TRAY1,
                               OMpaperSource::MANUALFEED, OMpaperSource::MANUALENV,
                               OMpaperSource::MANUALFEED};
    HPEjectMarkedPage();
    go_home();
    HPSetupLogicalPage();
    PDIsetduplex(PDI1getDuplexMode());  // completes a sheet whose front is printed
    if (command.value < std::ssize(sources))
        HPSetPaperSource(sources[command.value]);
}

void set_orientation(const HPcommand &command)
{
    // Selecting the orientation that is already set does nothing, so it can't end a page.
    if (command.value < 4 && command.value != printer.orientation)
        HPSetOrientation(command.value);
}

void set_print_direction(const HPcommand &command)
{
    if (command.value % 90 == 0 && command.value < 360)
        HPSetPrintDirection(command.value / 90);
}

void set_vmi(const HPcommand &command)
{
    std::int64_t vmi = command.timesRounded(piu_per_vmi_unit);
    // Spacing beyond the bottom edge is ignored, and the old one stays.
    if (vmi > HPBottomEdge())
        return;
    printer.vmi_piu = vmi;
    if (pageState < PAGE_SET_UP)
        HPHomeRow();
}

void set_lines_per_inch(const HPcommand &command)
{
    constexpr int lines_of_0 = 12;
    int lines = command.value ? command.value : lines_of_0;
    // Only divisors of 48 count: 8 gives lines of 1/8 inch, while 5 leaves the spacing as it was.
    if (vmi_units_per_inch % lines == 0)
        printer.vmi_piu = PIU_PER_INCH / lines;
    home_on_fresh_page();
}

void set_top_margin(const HPcommand &command)
{
    if (printer.vmi_piu == 0 || lines_of(command) > printer.pageLength_piu)
        return;
    printer.topMargin_piu = lines_of(command);
    // Needs the new top margin, and discards a text length set earlier.
    set_default_text_bottom();
    home_on_fresh_page();
}

void set_text_length(const HPcommand &command)
{
    // The text ends one unit before the next line would begin. After ^&l5F the fifth line feed
    // therefore starts a new page.
    std::int64_t bottom = printer.topMargin_piu + lines_of(command) - printer.unitY_piu;
    if (command.value == 0)
        printer.textBottom_piu = printer.pageLength_piu - DEFAULT_MARGIN_PIU;
    else if (printer.vmi_piu > 0 && bottom <= printer.pageLength_piu)
        printer.textBottom_piu = bottom;
}

void set_perforation_skip(const HPcommand &command)
{
    if (command.value <= 1)
        options.perforationSkip = command.value;
}

void eject_with_return()
{
    // A page that wasn't ejected keeps its state.
    if (HPEjectMarkedPage(EJECT_RETURN))
        pageState = PAGE_EJECTED;
}

void set_duplex(const HPcommand &command)
{
    auto mode =
        command.value > PDI_DUPLEX_SHORT_BIND ? PDI_DUPLEX_LONG_BIND : PDIduplex(command.value);
    // Comes before the change of mode, so that the finished page still belongs to the old one.
    eject_with_return();
    if (PDLhasDuplexer())
        PDIsetduplex(PDI1page.currentPaper.simplexOnly ? PDI_SIMPLEX : mode);
}

void select_side(const HPcommand &command)
{
    int side = command.value % 256;  // a PDI1side, or 0 for the next one
    if (side > PDI1_BACK)
        return;
    eject_with_return();
    go_home();
    if (side != 0 && PDLhasDuplexer())
        PDI1flushPage(PDI1side(side));
}

void flush_pages(const HPcommand &command)
{
    if (command.value != 1 || pageState != PAGE_MARKED)
        return;
    eject_with_return();
    // Read after the ejection: if the back is next, an empty one completes the sheet.
    if (PDI1global.duplexBackSide)
        HPFormFeed(EJECT_RETURN);
}

template <void set_offset(int piu)>
void set_registration(const HPcommand &command)
{
    // The parser keeps the sign apart from the value, so -72 arrives as 72 with REL_MINUS. It
    // becomes -60 dots at 5/6 dot per decipoint.
    int offset = command.times(PIU_PER_DECIPOINT);
    set_offset(command.rel == REL_MINUS ? -offset : offset);
    HPMarkOffsetsChanged();
}

void set_copies(const HPcommand &command)
{
    options.copies = std::clamp(command.value, 1, PCL_MAX_VALUE);
    PDIcopycount(options.copies);
}

// The keys hold opening, group and letter, the letter in upper case. For &lG the bin is one less
// than the value, so 1 selects bin 0.
constexpr HPcommandEntry commands[] = {
    {"&lA", set_paper_size},
    {"&lP", set_page_length},
    {"&lH", set_paper_source},
    {"&lO", set_orientation},
    {"&aP", set_print_direction},
    {"&lC", set_vmi},
    {"&lD", set_lines_per_inch},
    {"&lE", set_top_margin},
    {"&lF", set_text_length},
    {"&lL", set_perforation_skip},
    {"&lS", set_duplex},
    {"&aG", select_side},
    {"&rF", flush_pages, CMD_ANY_SIGN},
    {"&lU", set_registration<PDIsetXoffset>},
    {"&lZ", set_registration<PDIsetYoffset>},
    {"&lX", set_copies},
    {"&lY", [](const HPcommand &command) { PDI1global.copySign = command.value ? -1 : 1; }},
    {"&lG", [](const HPcommand &command) { PDIsetbin(command.value - 1); }},
};

}  // namespace

// Initialized at compile time, so it doesn't depend on the order in which other files' globals are
// set up.
constinit const HPcommandTable HPpageCommands = commands;
