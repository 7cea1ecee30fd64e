/*
 * Moves the cursor and sets the margins and the spacing that it obeys. The handlers turn a
 * command's value into piu, and HPSetHorizontal() and HPSetVertical() clamp the target and do the
 * moving. Positions are in the frame of the print direction; HPGetX() and its like convert from
 * and to the page's own cursor. `cursorY_piu` holds y a second time, and vertical moves start from
 * it, so a new y has to go through HPSetY().
 */
#include "interpreter/languages/pcl5/cursor.h"

#include <algorithm>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/text.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr int piu_per_hmi_unit = PIU_PER_INCH / 120;

unsigned lines_on_page;  // for the trace

// From the top of a line to its baseline.
int baseline_offset()
{
    // With six lines to the inch, the baseline lies 1/8 inch below the line's top.
    return printer.vmi_piu * 75 / 100;
}

HPcommand capped(HPcommand command)
{
    if (command.value > PCL_MAX_VALUE) {
        command.value = PCL_MAX_VALUE;
        command.fraction = 0;
    }
    return command;
}

// Returns where a move to `target`, below the page, ends on a following page.
std::int64_t overflow_page(std::int64_t target)
{
    HPFormFeed();
    // Say the page has 3300 units, so that its bottom edge is 3301. A target of 3500 ends 199
    // units from the top of the next page. One of 7000 leaves 3699, too far for that page too, and
    // ends on the first line after a second feed.
    target -= HPBottomEdge();
    if (target < printer.pageLength_piu)
        return target;
    HPFormFeed();
    return cursorY_piu;
}

void move_to_column(const HPcommand &command)
{
    std::int64_t pos = command.times(HPEnsureCurrentFont());
    // Lives until the function returns, so that the move below lands on a whole unit.
    HPcursorSnap snap;
    HPSetHorizontal(pos, command.rel);
}

void move_to_row(const HPcommand &command)
{
    std::int64_t pos = capped(command).times(printer.vmi_piu);
    // Row 0 is the first baseline, the same y as HPFirstLine(): HPSetVertical() adds the top
    // margin. A distance needs no such offset.
    HPSetVertical(command.rel == REL_NONE ? pos + baseline_offset() : pos, command.rel, true);
}

void move_across_in_decipoints(const HPcommand &command)
{
    HPSetHorizontal(command.times(PIU_PER_DECIPOINT), command.rel);
}

void move_down_in_decipoints(const HPcommand &command)
{
    HPSetVertical(capped(command).times(PIU_PER_DECIPOINT), command.rel, false);
}

void move_across_in_units(const HPcommand &command)
{
    HPrasterEnd();
    HPSetHorizontal(printer.unitX_piu * command.value, command.rel);
}

void move_down_in_units(const HPcommand &command)
{
    HPSetVertical(printer.unitY_piu * capped(command).value, command.rel, false);
}

void set_left_margin(const HPcommand &command)
{
    std::int64_t margin = std::int64_t{HPEnsureCurrentFont()} * command.value;
    // With the right margin at the page's edge, the limit is one unit beyond it, so the margin
    // itself is the bound.
    bool at_edge = printer.rightMargin_piu == printer.pageWidth_piu;
    // The left margin may lie beyond the right one only while the cursor does.
    if (margin > (at_edge ? printer.rightMargin_piu : printer.rightLimit_piu))
        return;
    printer.leftMargin_piu = std::max<int>(margin, 0);
    if (HPGetX() < printer.leftMargin_piu)
        HPSetX(printer.leftMargin_piu);
}

void set_right_margin(const HPcommand &command)
{
    // The margin is the right side of the column, hence the 1: column 79 at a tenth of an inch
    // gives 8 inches.
    std::int64_t margin = std::int64_t{HPEnsureCurrentFont()} * (command.value + 1);
    if (margin <= printer.leftMargin_piu)
        return;
    printer.rightMargin_piu = std::min<std::int64_t>(margin, printer.pageWidth_piu);
    if (HPGetX() > printer.rightMargin_piu)
        HPSetX(printer.rightMargin_piu + printer.unitX_piu);
    HPSetRightLimit();
}

void set_line_termination(const HPcommand &command)
{
    if (command.value <= (CR_ADDS_LF | LF_ADDS_CR))
        options.lineTermination = command.value;
}

void set_hmi(const HPcommand &command)
{
    HPEnsureCurrentFont();
    // In 1/120 inch: a value of 10 gives 12 characters to the inch.
    printer.hmi_piu = capped(command).timesRounded(piu_per_hmi_unit);
    PDIspacingmode(PDI_FIXEDSPACE, printer.hmi_piu);
    if (PDIf->spacingFixed)
        HPRefreshCharWidth();
}

void set_wrap(const HPcommand &command)
{
    if (command.value <= 1)
        options.wrap = command.value == 0;
    HPSetRightLimit();
}

// 0 pushes and 1 pops.
void push_or_pop_cursor(const HPcommand &command)
{
    // The entries are in the page's frame, so a pop returns to the same spot even if the print
    // direction has changed. A push on a full stack and a pop of an empty one do nothing.
    auto &[entries, count] = parse.cursorStack;
    if (command.value == 0 && count < entries.size())
        entries[count++] = PDI1page.cursor;
    if (command.value != 1 || count == 0)
        return;
    --count;
    PDIsetabsy(entries[count].y);
    PDIsetabsx(entries[count].x);
    HPTouchPage();
    HPSetY(std::min(HPGetY(), HPBottomEdge()));
    PDIgclose();
    HPSetRightLimit(HPGetX() > printer.rightMargin_piu);
}

constexpr HPcommandEntry commands[] = {
    {"&aC", move_to_column},
    {"&aR", move_to_row},
    {"&aH", move_across_in_decipoints},
    {"&aV", move_down_in_decipoints},
    {"*pX", move_across_in_units},
    {"*pY", move_down_in_units},
    {"&aL", set_left_margin},
    {"&aM", set_right_margin},
    {"&kG", set_line_termination, CMD_ANY_SIGN},
    {"&kH", set_hmi, CMD_ANY_SIGN},
    {"&sC", set_wrap, CMD_ANY_SIGN},
    {"&fS", push_or_pop_cursor, CMD_ANY_SIGN},
};

}  // namespace

constinit const HPcommandTable HPcursorCommands = commands;

// In direction 1, x is the page width less the page's y; in direction 2, the width less the page's
// x.
int HPGetX()
{
    int along = PDIisSideways(printer.printDir) ? PDI1page.cursor.y : PDI1page.cursor.x;
    return printer.printDir == 1 || printer.printDir == 2 ? printer.pageWidth_piu - along : along;
}

int HPGetY()
{
    int down = PDIisSideways(printer.printDir) ? PDI1page.cursor.x : PDI1page.cursor.y;
    return printer.printDir >= 2 ? printer.pageLength_piu - down : down;
}

void HPSetX(int x)
{
    PDIipoint point = HPToPageFrame({x, 0});
    if (PDIisSideways(printer.printDir))
        PDIsetabsy(point.y);
    else
        PDIsetabsx(point.x);
}

void HPSetY(int y)
{
    cursorY_piu = y;
    PDIipoint point = HPToPageFrame({0, y});
    if (PDIisSideways(printer.printDir))
        PDIsetabsx(point.x);
    else
        PDIsetabsy(point.y);
}

// Beyond the page's width, a move to the left starts from the right edge: on a page of 2400 units,
// 10 units back from 2500 gives 2391.
void HPSetHorizontal(std::int64_t pos, HPsign rel)
{
    DBGassert(rel != REL_ERROR);
    HPTouchPage();
    int x = HPGetX();
    if (rel == REL_PLUS)
        pos = x + pos;
    else if (rel == REL_MINUS)
        pos = (x > printer.pageWidth_piu ? HPRightEdge() : x) - pos;
    int target = std::clamp<std::int64_t>(pos, 0, HPRightEdge());

    if (options.underline && target > x) {
        HPUnderlineGap(target - x);
        if (rel == REL_NONE)
            HPSetX(target);
    } else if (rel == REL_NONE) {
        HPSetX(target);
    } else {
        PDIrelmove(target - x);
    }
    HPSetRightLimit(target > printer.rightMargin_piu);
}

void HPSetVertical(std::int64_t pos, HPsign rel, bool overflow)
{
    DBGassert(rel != REL_ERROR);
    HPTouchPage();
    // A distance counts from `cursorY_piu`, so an active raster must bring it up to date first.
    if (rel != REL_NONE && HPrasterActive())
        HPrasterUpdateCursor();
    std::int64_t target = rel == REL_NONE ? printer.topMargin_piu + pos
                                          : cursorY_piu + (rel == REL_PLUS ? pos : -pos);
    if (target > printer.pageLength_piu)
        target = rel != REL_NONE && overflow ? overflow_page(target) : HPBottomEdge();
    target = std::max<std::int64_t>(target, 0);

    // Some drivers step down by one unit between the rows of an image.
    std::int64_t step = target - cursorY_piu;
    // The image goes on only for a step of more than 0 and at most one unit, outside macros. At
    // 300 units to the inch, 1/300 inch keeps it open and 2/300 ends it.
    if (step < 1 || step > printer.unitY_piu || HPsource.macroLevel)
        HPrasterEnd();
    HPSetY(target);
}

void HPCarriageReturn()
{
    HPSetX(printer.leftMargin_piu);
    HPSetRightLimit();
}

void HPGoingDown(bool half)
{
    ++lines_on_page;
    DBGassert(printer.vmi_piu >= 0);
    if (printer.vmi_piu == 0)
        return;
    int y = cursorY_piu + (half ? printer.vmi_piu / 2 : printer.vmi_piu);
    if (options.perforationSkip && y > printer.textBottom_piu + printer.unitY_piu) {
        PCL_TRACE(SETTINGS, "HPGoingDown(): \"%s\" formfeed at line %d\n",
                  OMEnumName(OMPAPERSIZE, OMPRINTER, PDI1page.currentPaper.code),
                  int(lines_on_page));
        lines_on_page = 0;
        HPFormFeed();
        return;
    }
    if (y > HPBottomEdge()) {
        lines_on_page = 0;
        HPFormFeed();
        // Without the perforation skip, the distance carries over: with the bottom edge at 3301
        // units, a y of 3340 goes on at 39. With it, the line feed ends on the first line.
        y = options.perforationSkip ? cursorY_piu : std::min(y - HPBottomEdge(), HPBottomEdge());
    }
    HPSetY(y);
    PDIgclose();
}

int HPFirstLine()
{
    return printer.topMargin_piu + baseline_offset();
}

void HPHomeRow()
{
    HPSetY(HPFirstLine());
    PDIgclose();
}

void HPSetRightLimit(bool beyondMargin)
{
    bool at_edge = beyondMargin || printer.rightMargin_piu == printer.pageWidth_piu;
    printer.rightLimit_piu = at_edge ? HPRightEdge() : printer.rightMargin_piu;
}

int HPRightEdge()
{
    return printer.pageWidth_piu + printer.unitX_piu;
}

int HPBottomEdge()
{
    return printer.pageLength_piu + printer.unitY_piu;
}

void HPUnderlineGap(int width)
{
    // A form feed that was held back must go out first, since the blank marks the page.
    PDI1ejectDeferredPage();
    HPEnsureCurrentFont();
    PDIfatspace(width);
    pageState = PAGE_MARKED;
}
