// Lines count from 1, the first line of text; line 0 is the one above it. A loaded table has a mask
// of two bytes for each line from 1 on, in which bit 0 stands for channel 1.
#include "interpreter/languages/pcl5/vertical_format.h"

#include <algorithm>

#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

constexpr int channels = 16;

// What the lines depend on.
struct page_layout {
    int top, length, bottom, vmi, unit, direction;

    bool operator==(const page_layout &) const = default;
};

page_layout present_layout()
{
    return {.top = printer.topMargin_piu,
            .length = printer.pageLength_piu,
            .bottom = printer.textBottom_piu,
            .vmi = printer.vmi_piu,
            .unit = printer.unitY_piu,
            .direction = printer.printDir};
}

struct {
    HPdataBlock masks;
    page_layout layout;  // the masks are dropped when the layout changes
} loaded;

int last_line()
{
    return loaded.masks.memory ? loaded.masks.bytes.size() / 2 : HPBottomEdge() / printer.vmi_piu;
}

bool is_in_default_channel(int line, int channel)
{
    int text_lines = (printer.textBottom_piu + printer.unitY_piu - HPFirstLine()) / printer.vmi_piu;
    int last = std::min(last_line(), text_lines + 1);
    auto every = [&](int step) { return line >= 1 && line <= last && (line - 1) % step == 0; };
    int quarter = last / 4;

    // clang-format off
    switch (channel) {
    case 1: case 12: return line == 1;
    case 2: case 9:  return line == last;
    case 3:          return every(1);
    case 4:          return every(2);
    case 5:          return every(3);
    case 6:          return line == 1 || line == last / 2 + 1;
    case 7:          return line == 1 || (quarter > 0 && line <= 3 * quarter + 1 && every(quarter));
    case 8:          return every(10);
    case 10:         return line == last - 1;
    case 11:         return line == 0;
    default:         return every(20 - channel);  // 13 to 16: every 7th to every 4th line
    }
    // clang-format on
}

bool is_in_channel(int line, int channel)
{
    if (channel > channels)
        return false;
    if (!loaded.masks.memory)
        return is_in_default_channel(line, channel);
    return line >= 1 &&
           byte_reader(loaded.masks.bytes.subspan(2 * (line - 1))).be16() >> (channel - 1) & 1;
}

// Beyond last_line() when there is none.
int next_line_in_channel(int line, int channel)
{
    while (line <= last_line() && !is_in_channel(line, channel))
        ++line;
    return line;
}

void move_by_lines(int from, int lines)
{
    HPSetY(
        std::clamp<std::int64_t>(from + std::int64_t{lines} * printer.vmi_piu, 0, HPBottomEdge()));
}

void HPVerticalTab(const HPcommand &command)
{
    int channel = command.value;
    if (printer.vmi_piu == 0)
        return;
    if (channel == 0) {
        if (cursorY_piu != HPFirstLine())
            HPFormFeed();
        return;
    }
    HPTouchPage();
    if (loaded.layout != present_layout())
        HPFreeVFCTable();
    HPCarriageReturn();

    int line = (cursorY_piu - HPFirstLine()) / printer.vmi_piu + 1;
    if (int next = next_line_in_channel(std::max(line + 1, 0), channel); next <= last_line())
        return move_by_lines(cursorY_piu, next - line);

    // The next line is the first one of the channel, on a new page unless text runs sideways.
    int first = std::min(next_line_in_channel(0, channel), last_line());
    if (!PDIisSideways(printer.printDir))
        HPFormFeed();
    move_by_lines(HPFirstLine(), first - 1);
}

void load_table(const HPcommand &command)
{
    if (command.value > 0 && command.value % 2 == 0)
        loaded = {.masks = HPDataCollect(), .layout = present_layout()};
}

constexpr HPcommandEntry commands[] = {
    {"&lV", HPVerticalTab},
    {"&lW", load_table},
};

}  // namespace

constinit const HPcommandTable HPverticalFormatCommands = commands;

void HPFreeVFCTable()
{
    loaded.masks = {};
}
