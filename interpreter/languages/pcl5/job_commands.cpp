#include "interpreter/languages/pcl5/job_commands.h"

#include <algorithm>

#include "interpreter/fonts/text/text.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/cursor.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/logical_page.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/test_pages.h"
#include "interpreter/languages/pcl5/text.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/allocator_reports.h"

namespace {

constexpr int least_units = 96;
constexpr int font_list_page = 4;
constexpr int highest_trace_level = 31;

// The divisor of 7200 from which the value differs least, in proportion to the divisor.
int nearest_units(int value)
{
    int below = std::clamp(value, least_units, PIU_PER_INCH), above = below, wanted = below;
    while (PIU_PER_INCH % below)
        --below;
    while (PIU_PER_INCH % above)
        ++above;
    return above * (wanted - below) < (above - wanted) * below ? below : above;
}

void HPDoAmpU(const HPcommand &command)
{
    int units = nearest_units(command.value);
    HPSetUnits({units, units});
    printer.hmi_piu = HMI_OF_FONT;
    PDIspacingmode(PDI_PROPORTIONAL);
    PCL_TRACE(SETTINGS, "Units of measure: %d\n", units);
    HPSetupLogicalPage(false);
}

// The pages begin with a reset, which would delete a macro that plays.
void HPDoBarP(const HPcommand &command)
{
    if (command.finalChar != 'T' || command.value < 1 || command.value > font_list_page ||
        HPsource.macroLevel)
        return;
    PCL_TRACE(SETTINGS, "PCL test page %d%s\n", command.value,
              command.value == font_list_page ? ": font dump" : "");
    if (command.value != font_list_page)
        return HPTestPage(command.value);
    HPEjectMarkedPage();
    PDIfontList();
    HPReset(RESET_SETTINGS);
}

void set_font_smoothing(const HPcommand &command)
{
    PDI1fontSmoothing(command.value != 0);
    PCL_TRACE(SETTINGS, "PCL font smoothing %sabled\n", command.value ? "en" : "dis");
}

template <auto set_level>
void set_trace_level(const HPcommand &command)
{
    if (command.value <= highest_trace_level)
        set_level(command.letter(), command.value);
}

constexpr HPcommandEntry commands[] = {
    {"&uD", HPDoAmpU, CMD_ANY_SIGN},
    {"|pT", HPDoBarP},
    {"|sE", set_font_smoothing},
    {"|sF", set_font_smoothing},
    {"!h?", set_trace_level<DBGsetHigh>},
    {"!l?", set_trace_level<DBGsetLow>},
    {"!bF", [](const HPcommand &command) { bitfieldFragReport(command.value != 0); }},
    {"!bM", [](const HPcommand &command) { bitfieldListMemory(command.value != 0); }},
};

}  // namespace

constinit const HPcommandTable HPjobCommands = commands;

void HPDoTwoCharEscape(char letter)
{
    if (letter == 'E')
        return HPEscapeE();
    if (HPsource.macroDef)
        return;
    if (letter == '9') {
        HPClearHorizontalMargins();
    } else if (letter == '=') {
        HPTouchPage();
        HPGoingDown(true);
    } else if (letter == 'Y' && !HPsource.macroLevel) {
        HPDisplayFunctions();
    } else if (letter == 'z' && !HPsource.macroLevel) {
        HPConfigurationPage();
    }
}
