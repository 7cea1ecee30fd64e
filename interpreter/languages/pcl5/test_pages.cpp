// The pages are written in PCL 5 and played as an overlay, so they use the same code as a job.
// Positions are in 1/300 inch.
#include "interpreter/languages/pcl5/test_pages.h"

#include <cstdarg>
#include <cstdio>
#include <initializer_list>

#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/macros.h"
#include "interpreter/languages/pcl5/pool_array.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

// Typefaces, styles and stroke weights by PCL's numbers.
constexpr int line_printer = 0, courier = 3, times = 4101, univers = 4148;
constexpr int upright = 0, italic = 1;
constexpr int medium = 0, semi_bold = 1;

constexpr int black = 0, white = 1, shaded = 2;  // as rectangles and text choose their fill

constexpr int short_test_page = 2;  // by HPTestPage()'s numbers; the only one for envelopes

// Collects the commands and text of one page in memory, and plays them only when print() is
// called. One failed append marks the whole text as incomplete, so that a page with gaps is never
// played.
class page_text {
public:
    __attribute__((format(printf, 2, 3))) void add(const char *format, ...)
    {
        // Room for 127 characters and the terminator. vsnprintf() cuts what is longer, so long
        // text must be split over several calls.
        char piece[128];
        std::va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(piece, sizeof piece, format, arguments);
        va_end(arguments);
        if (!text.append(as_byte_span(piece)))
            complete = false;
    }

    void move(int x, int y) { add("\033*p%dX\033*p%dY", x, y); }
    // The sign is always written, because PCL takes a value with a sign as a distance from the
    // cursor and one without as a position.
    void move_by(int x, int y) { add("\033*p%+dX\033*p%+dY", x, y); }
    void box(int width, int height, int fill) { add("\033*c%da%db%dP", width, height, fill); }
    // Later positions count from there.
    void top_margin(int lines) { add("\033&l%dE", lines); }
    void turn(int degrees) { add("\033&a%dP", degrees); }

    // Selects a proportional font by its height. fixed_font() asks for fixed spacing and gives the
    // pitch as well.
    void font(int typeface, double points, int style = upright, int weight = medium)
    {
        add("\033(s1p%gv%ds%db%dT", points, style, weight, typeface);
    }

    void fixed_font(int typeface, double points, double pitch)
    {
        add("\033(s0p%gh%gv0s0b%dT", pitch, points, typeface);
    }

    // Leaves the cursor at the inner corner.
    void frame(int width, int height, int thickness)
    {
        // Draws a black box and then a smaller white one inside it: 675 by 300 with thickness 1
        // leaves 673 by 298 white. Filling a rectangle doesn't move the cursor, so both steps
        // start from a known corner. What belongs inside must be added after the frame.
        box(width, height, black);
        move_by(thickness, thickness);
        box(width - 2 * thickness, height - 2 * thickness, white);
    }

    // White text needs an opaque pattern.
    void ink(int fill) { add("\033*v%dt0n%dO", fill, fill == white); }

    void print() const
    {
        // Nothing is printed then, not even a blank page.
        if (!complete)
            return PDI1waitForMemory();
        HPRunOverlay(text.items());
        HPFormFeed();
    }

private:
    HPpoolArray<std::uint8_t> text;
    bool complete = true;
};

// A black bar. Text is white from then on.
void add_bar(page_text &page)
{
    // Reaches from 150 to 2250 across and from 675 to 900 down. Callers put their white text
    // within that area, and set the ink back to black before they write elsewhere.
    page.move(150, 675);
    page.box(2100, 225, black);
    page.ink(white);
}

// An "a" in seven sizes, from 48 points down to 6.
void HPTestPageSamples(page_text &page)
{
    // Sets typeface and style once; the loop then changes only the height. The letters follow each
    // other from wherever the caller has left the cursor, in its ink and print direction.
    page.font(times, 10);
    for (int divisor : {3, 4, 6, 9, 13, 18, 24})
        page.add("\033(s%gVa", 144.0 / divisor);
}

void add_alphabets(page_text &page, int y)
{
    // The italic line has its baseline at `y` and the upright one 97 below. From 750 that gives
    // 750 and 847, both inside the black bar.
    for (int style : {italic, upright}) {
        page.font(univers, 9, style);
        page.move(1575, style == italic ? y : y + 97);
        page.add("ABCDEFGHIJKLMNOPQRSTUVW");
    }
}

void add_heading(page_text &page, int number, const PDIpaperRecord &paper)
{
    // The frame is placed from the top of the page, and all else from a top margin of three lines.
    page.top_margin(0);
    page.move(0, paper.printableOrigin.y);
    // The inside of the frame is filled with white, so this must come before everything else on
    // the page.
    page.frame(paper.portrait.x, paper.printable.y, 3);
    page.top_margin(3);

    page.fixed_font(courier, 10, 10);
    page.move(1725, 225);
    page.add("Version: %s", productVersion);
    page.font(univers, 45, italic, semi_bold);
    page.move(150, 375);
    page.add("Jux Page");
    page.font(univers, 36, italic, semi_bold);
    page.move(150, 600);
    page.add("PRINT TEST %d", number);
}

void add_type_samples(page_text &page)
{
    // Turns the print direction and leaves it turned, so that later moves are in the turned frame
    // until the next turn.
    auto turned_samples = [&](int degrees) {
        page.turn(degrees);
        HPTestPageSamples(page);
    };
    add_bar(page);
    page.move(225, 840);
    HPTestPageSamples(page);
    add_alphabets(page, 750);
    page.ink(black);

    page.move(225, 1312);
    HPTestPageSamples(page);
    page.move_by(0, -225);
    turned_samples(180);
    // Back to the upright frame first, as the position that follows is meant in that one.
    page.turn(0);
    page.move(900, 1057);
    turned_samples(270);
    // The direction is still 270 here, so this shift runs along the turned page's vertical axis,
    // not the paper's.
    page.move_by(0, -225);
    turned_samples(90);
    page.turn(0);
    add_alphabets(page, 1200);
}

void add_shades(page_text &page, int y, std::initializer_list<int> percentages)
{
    page.move(150, y);
    // Each box leaves the cursor at its corner, hence the move by its width. Six boxes of 350 make
    // 2100, as wide as the black bar, and rows at 1462 and 1612 touch because a box is 150 high.
    for (int percent : percentages) {
        page.add("\033*c%dG", percent);
        page.box(350, 150, shaded);
        page.move_by(350, 0);
    }
}

const char *name_of_paper(int code)
{
    if (code == OMpaper::EXECUTIVE)
        return "Executive";
    return code == OMpaper::A4 ? "ISO A4" : OMEnumName(OMPAPERSIZE, OMPRINTER, code);
}

void add_memory_box(page_text &page, const char *paper_name)
{
    bitfieldStats stats{};
    bitfieldChkstats(&stats);
    // Several free spans add a line to the box, for which the frame is made 45 higher.
    bool is_fragmented = stats.freeSpans > 1;
    page.move(1575, 2100);
    page.frame(675, is_fragmented ? 345 : 300, 1);

    page.fixed_font(line_printer, 8.5, 16.666);
    page.move(1612, 2175);
    page.add("Memory size  = %8u\n", stats.poolSize);
    // After a reset, a line feed keeps the column, so every further line sets its own horizontal
    // position.
    page.add("\033*p1612XMemory free  = %8u\n", stats.free);
    if (is_fragmented)
        page.add("\033*p1612X   (%u blocks, largest %u)\n", stats.freeSpans, stats.largestFree);
    page.add("\033*p1612XPaper type   = %s\n", paper_name);
}

// All codes but 0. As transparent data, control codes print too.
void add_character_rows(page_text &page)
{
    constexpr int rows = 4, columns = 70;
    page.fixed_font(courier, 10, 10);
    page.move(150, 2625);
    // Prints 280 characters: codes 1 to 255, and then 1 to 25 again to fill the last row. Code 0
    // must stay out, since it would end the formatted piece early.
    for (int i = 0; i < rows * columns; ++i) {
        page.add("\033&p1X%c", i % 255 + 1);
        if ((i + 1) % columns == 0)
            page.add("\n\033*p150X");
    }
}

void HPTestPageBody(page_text &page, int number, const PDIpaperRecord &paper)
{
    add_heading(page, number, paper);
    add_type_samples(page);
    add_shades(page, 1462, {90, 70, 45, 30, 15, 10});
    add_shades(page, 1612, {10, 15, 30, 45, 70, 90});
    add_memory_box(page, name_of_paper(paper.code));
    add_character_rows(page);
}

void write_configuration(page_text &page, int, const PDIpaperRecord &)
{
    add_bar(page);
    page.font(univers, 45, upright, semi_bold);
    page.move(225, 840);
    page.add("Configuration Page\n\n");
    page.ink(black);
    // The printer has no typefaces 410 and 40: the nearest ones take their place.
    page.font(410, 10);
    page.move(225, 1312);
    page.add("Printer Information\n");
    page.font(40, 10);
    page.move(225, 1350);
    page.add("Dummy Configuration page printed from Escz");
}

// Uses no measures of the paper, unlike the full test page with its frame.
void write_short_test(page_text &page, int number, const PDIpaperRecord &)
{
    page.move(100, 600);
    page.add("\033(8U");
    page.font(times, 30);
    page.add("Test Page #%d\n", number);
}

using page_writer = void (*)(page_text &page, int number, const PDIpaperRecord &paper);

// Ejects what is on the page before the reset, and both happen even if the envelope check then
// refuses the test page. The writer only fills `page`; nothing is drawn until print().
void print_page(int number, page_writer write)
{
    PCL_TRACE(DOWNLOADS, "HPTestPage: printing test page # %d\n", number);
    HPEjectMarkedPage();
    HPReset(RESET_FULL);
    // Measured at 300 units per inch, to agree with the positions that the writers use.
    PDIpaperRecord paper = PDIgetPaperInfo(OMGetDefaultEnum(OMPAPERSIZE, OMPRINTER), {300, 300});
    if (paper.envelope && number != short_test_page) {
        DBGwarn(DBGPCL, "HPTestPage: unable to print test page # %d on paper size %d\n", number,
                paper.code);
        return;
    }
    page_text page;
    // These two sizes are selected by a command at the start of the page text; others stay as the
    // reset left them.
    if (paper.code == OMpaper::EXECUTIVE || paper.code == OMpaper::A4)
        page.add("\033&l%dA", paper.pclCode);
    write(page, number, paper);
    page.print();
    HPCarriageReturn();
    PCL_TRACE(DETAILS, "HPTestPage: finished test page %d\n", number);
}

}  // namespace

void HPTestPage(int page)
{
    // Every number but 2 gives the full page, with that number in its heading.
    print_page(page, page == short_test_page ? write_short_test : HPTestPageBody);
}

void HPConfigurationPage()
{
    // The writer ignores the number. It serves the trace and, not being 2, keeps this page off
    // envelopes.
    print_page(1, write_configuration);
}
