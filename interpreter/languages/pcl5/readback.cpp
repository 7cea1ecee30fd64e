// Status readback: the job asks which fonts, macros, patterns and symbol sets the printer has.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/macro_store.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/pool_array.h"
#include "interpreter/languages/pcl5/replies.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/node_io.h"

namespace {

constexpr std::uint32_t output_timeout_ms = 60000;

// Sends the line IDLIST="1,2" piece by piece.
class id_list {
public:
    void add(int id)
    {
        PCLMsgOut(is_empty ? "IDLIST=\"%d" : ",%d", id);
        is_empty = false;
    }

    HPreplyError close() const
    {
        if (is_empty)
            return REPLY_NONE;
        PCLMsgOut("\"\r\n");
        return REPLY_COMPLETE;
    }

private:
    bool is_empty = true;
};

bool location_has_no_list()
{
    return parse.locationType == LOCATION_SELECTED || parse.locationType == LOCATION_UNDEFINED;
}

HPreplyError report_macros()
{
    if (location_has_no_list())
        return REPLY_INVALID_LOCATION;
    id_list list;
    for (const HPmacro *macro = HPMacroList(); macro; macro = macro->next)
        if (!macro->isLoaded() && HPLocationHasDownload(macro->permanent))
            list.add(macro->number);
    return list.close();
}

HPreplyError report_selected_pattern()
{
    std::span patterns = UDFP_List();
    auto pattern = std::ranges::find(patterns, options.areaFillID, &UDFPentry::id);
    if (pattern == patterns.end())
        return REPLY_NONE;
    PCLMsgOut("IDLIST=\"%d\"\r\nLOCTYPE=%d\r\nLOCUNIT=%d\r\n", pattern->id, LOCATION_DOWNLOADED,
              pattern->permanent ? UNIT_PERMANENT : UNIT_TEMPORARY);
    return REPLY_COMPLETE;
}

HPreplyError report_patterns()
{
    if (parse.locationType == LOCATION_SELECTED)
        return report_selected_pattern();
    id_list list;
    for (auto pattern = UDFP_List().rbegin(); pattern != UDFP_List().rend(); ++pattern)
        if (HPLocationHasDownload(pattern->permanent))
            list.add(pattern->id);
    return list.close();
}

HPreplyError report_symbol_sets()
{
    constexpr int ucs2 = PDIsymbolSet(18, 'N');
    constexpr int unlisted[] = {CSET_NEVERMIND, SYMSET_SYMBOL, SYMSET_WINGDINGS, ucs2};
    if (location_has_no_list())
        return REPLY_INVALID_LOCATION;
    HPpoolArray<int> sets;
    bool complete = true;
    auto add = [&](int value) {
        if (!sets.append({&value, 1}))
            complete = false;
    };

    if (parse.locationType == LOCATION_ALL || parse.locationType == LOCATION_INTERNAL)
        for (const SymSetTab &set : SymSetTabs)
            if (std::ranges::count(unlisted, set.value) == 0)
                add(set.value);
    for (const HPSymSetHead *set = PDIdlCsetList; set; set = set->next)
        if (HPLocationHasDownload(!set->temporary))
            add(set->value);

    if (!complete)
        return REPLY_INTERNAL_ERROR;
    if (sets.items().empty())
        return REPLY_NONE;
    HPSendSymbolSets("IDLIST", sets.items());
    return REPLY_COMPLETE;
}

// By the value of the inquiry. The last one stands for all higher values.
constexpr struct {
    const char *traced, *name;
    HPreplyError (*report)();
} entities[] = {
    {"Font", "FONTS", [] { return HPInfoFonts(false); }},
    {"Macro", "MACROS", report_macros},
    {"User-defined Pattern", "PATTERNS", report_patterns},
    {"Symbol Set (for unbound scalable fonts)", "SYMBOLSETS", report_symbol_sets},
    {"Font Extented", "FONTS EXTENDED", [] { return HPInfoFonts(true); }},
    {"Invalid Entity", "ENTITY", [] { return REPLY_INVALID_ENTITY; }},
};

void end_reply(HPreplyError error)
{
    // By HPreplyError.
    constexpr const char *names[] = {"NONE", "INTERNAL ERROR", "INVALID LOCATION", "INVALID ENTITY",
                                     "INVALID UNIT"};
    if (error != REPLY_COMPLETE)
        PCLMsgOut("ERROR=%s\r\n", names[error]);
    PCLMsgOut("\f");
}

void PCLInquireEntity(const HPcommand &command)
{
    // By HPlocation.
    constexpr const char *locations[] = {
        "Invalid location",  "Currently selected",
        "All Locations",     "Internal",
        "Downloaded Entity", "Cartridge",
        "HP Undefined",      "User-installable ROM device (SIMMs)"};
    const auto &entity = entities[std::min<int>(command.value, std::size(entities) - 1)];
    PCL_TRACE(INQUIRIES, "PCLInquireEntity():\nEntity  : %s\nLocation: %s\nUnit    : %d\n",
              entity.traced, locations[parse.locationType], parse.locationUnit);
    PCLMsgOut("PCL\r\nINFO %s\r\n", entity.name);
    end_reply(parse.locationType == LOCATION_INVALID ? REPLY_INVALID_LOCATION : entity.report());
}

void report_memory(const HPcommand &command)
{
    constexpr int free_memory = 1;  // the only unit that can be asked for
    PCLMsgOut("PCL\r\nINFO MEMORY\r\n");
    if (command.value != free_memory)
        return end_reply(REPLY_INVALID_UNIT);
    bitfieldStats stats{};
    bitfieldChkstats(&stats);
    PCLMsgOut("TOTAL=%u\r\nLARGEST=%u\r\n\f", stats.free, stats.largestFree);
}

void echo(const HPcommand &command)
{
    PCLMsgOut("PCL\r\nECHO %d\r\n\f",
              std::clamp(command.signedValue(), -PCL_MAX_VALUE, PCL_MAX_VALUE));
}

void set_location_type(const HPcommand &command)
{
    parse.locationType = command.value <= LOCATION_ROM ? command.value : LOCATION_INVALID;
}

constexpr HPcommandEntry commands[] = {
    {"*sT", set_location_type},
    {"*sU", [](const HPcommand &command) { parse.locationUnit = command.value; }},
    {"*sI", PCLInquireEntity},
    {"*sM", report_memory},
    {"*sX", echo},
};

void send(std::string_view text)
{
    STnode *node = PDI1getCurrentNode();
    std::uint32_t start = host().JuxioMsecTime();
    while (!text.empty() && !hostYieldAndCheckCancel()) {
        int taken = outputNonBlocking(node, text.data(), text.size());
        if (taken < 0)
            return;
        text.remove_prefix(taken);
        if (taken == 0 && host().JuxioMsecTime() - start > output_timeout_ms) {
            PCL_TRACE(REPLIES, "PCLMsgOut: timeout\n");
            outputNonBlocking(node, nullptr, NODE_OUTPUT_FLUSH);
            return;
        }
    }
}

}  // namespace

constinit const HPcommandTable HPreadbackCommands = commands;

void PCLMsgOut(const char *format, ...)
{
    char text[128];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    PCL_TRACE(REPLIES, "PCLMsgOut: %s", text);
    send(text);
}

bool HPLocationHasDownload(bool permanent)
{
    int unit = parse.locationUnit;
    return parse.locationType == LOCATION_ALL ||
           (parse.locationType == LOCATION_DOWNLOADED &&
            (unit == UNIT_ALL || unit == (permanent ? UNIT_PERMANENT : UNIT_TEMPORARY)));
}

void HPSendSymbolSets(const char *key, std::span<int> sets)
{
    std::ranges::sort(sets);
    PCLMsgOut("%s=\"", key);
    const char *separator = "";
    for (int set : sets) {
        PCLMsgOut("%s%d%c", separator, PDIsymbolSetNumber(set), PDIsymbolSetLetter(set));
        separator = ",";
    }
    PCLMsgOut("\"\r\n");
}
