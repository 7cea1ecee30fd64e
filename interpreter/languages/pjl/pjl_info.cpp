// The INFO command: what the printer is, has and is set to.
#include <algorithm>
#include <iterator>

#include "interpreter/languages/pjl/pjl_node.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_status.h"
#include "interpreter/languages/pjl/pjl_variables.h"
#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

void add_id(PJLreply &reply)
{
    reply.add("@PJL INFO ID\r\n\"%s %s\"\r\n\f", productName, productDate);
}

void add_list(PJLreply &reply, const char *name, std::initializer_list<const char *> items)
{
    reply.add("%s [%d ENUMERATED]\r\n", name, static_cast<int>(items.size()));
    for (const char *item : items)
        reply.add("\t%s\r\n", item);
}

void add_papers(PJLreply &reply)
{
    const PJLvariable &paper = *PJLvarFind("PAPER", EMULATION_NONE);
    int count = 0;
    while (paper.accessor->list(paper, count))
        ++count;
    reply.add("PAPERS [%d ENUMERATED]\r\n", count);
    for (int i = 0; i < count; ++i)
        reply.add("\t%s\r\n", paper.accessor->list(paper, i));
}

void add_config(PJLreply &reply)
{
    reply.add("@PJL INFO CONFIG\r\n");
    add_list(reply, "IN TRAYS", {"INTRAY1 MP", "INTRAY2 PC"});
    add_list(reply, "OUT TRAYS", {"NORMAL FACEDOWN"});
    add_papers(reply);
    add_list(reply, "LANGUAGES", {"PCLXL", "PCL", "BRIVAN"});
    add_list(reply, "USTATUS", {"DEVICE", "JOB", "PAGE", "TIMED"});
    reply.add("MEMORY=%d\r\n", static_cast<int>(BIOSMemSize()));
    reply.add("DISPLAY LINES=%d\r\n", 1);
    reply.add("DISPLAY CHARACTER SIZE=%d\r\n\f", 16);
}

void add_memory(PJLreply &reply)
{
    bitfieldStats stats = {};
    if (bitfieldChkstats(&stats))
        stats = {};
    reply.add("@PJL INFO MEMORY\r\nTOTAL=%d\r\nLARGEST=%d\r\n\f", static_cast<int>(stats.free),
              static_cast<int>(stats.largestFree));
}

void add_page_count(PJLreply &reply)
{
    reply.add("@PJL INFO PAGECOUNT\r\n%d\r\n\f", OMGetCurrentInt(OMNPAGES, OMSYSTEM));
}

void add_ustatus(PJLreply &reply)
{
    PJLustatusSettings now = PJLcurrentUstatus();
    reply.add("@PJL INFO USTATUS\r\n");
    reply.add("DEVICE=%s [3 ENUMERATED]\r\n\t%s\r\n\t%s\r\n\t%s\r\n", now.device, "OFF", "ON",
              "VERBOSE");
    reply.add("JOB=%s [2 ENUMERATED]\r\n\t%s\r\n\t%s\r\n", now.job, "OFF", "ON");
    reply.add("PAGE=%s [2 ENUMERATED]\r\n\t%s\r\n\t%s\r\n", now.page, "OFF", "ON");
    reply.add("TIMED=%d [2 RANGE]\r\n\t%d\r\n\t%d\r\n\f", now.period, PJLshortestPeriod,
              PJLlongestPeriod);
}

// Variables, each with its current value and what else it could be. `readOnly` is a word for the
// brackets, or empty.

void add_enum(PJLreply &reply, const PJLvariable &variable, const PJLvalue &value,
              const char *readOnly)
{
    auto list = variable.accessor->list;
    int count = 0;
    while (list(variable, count))
        ++count;
    reply.add("%s=%s [%d ENUMERATED%s]\r\n", variable.name.data(), value.text, count, readOnly);
    for (int i = 0; i < count; ++i)
        reply.add("     %s\r\n", list(variable, i));
}

void add_float(PJLreply &reply, const PJLvariable &variable, const PJLvalue &value,
               const char *readOnly)
{
    reply.add("%s=%.2f [%d RANGE%s]\r\n     %.2f\r\n     %.2f\r\n", variable.name.data(),
              value.number / 100., 2, readOnly, variable.range.minimum / 100.,
              variable.range.maximum / 100.);
}

void add_integer(PJLreply &reply, const PJLvariable &variable, const PJLvalue &value,
                 const char *readOnly)
{
    if (variable.option == OMPASSWORD)
        reply.add("%s=%s", variable.name.data(), value.number ? "ENABLED" : "DISABLED");
    else
        reply.add("%s=%d", variable.name.data(), value.number);
    PJLrange range = PJLrangeOf(variable);
    reply.add(" [%d RANGE%s]\r\n     %d\r\n     %d\r\n", 2, readOnly, range.minimum, range.maximum);
}

void add_variable(PJLreply &reply, const PJLvariable &variable)
{
    PJLvalue value;
    PJLlistValue(variable, value);
    const char *readOnly = variable.readOnly ? " READONLY" : "";
    reply.add("%s", PJLpersonalityPrefix(variable.personality));
    switch (variable.type) {
    case PJLVAR_FLOAT:
        add_float(reply, variable, value, readOnly);
        break;
    case PJLVAR_INTEGER:
        add_integer(reply, variable, value, readOnly);
        break;
    case PJLVAR_ENUM:
        add_enum(reply, variable, value, readOnly);
        break;
    case PJLVAR_ONOFF:
        reply.add("%s=%s [2 ENUMERATED%s]\r\n     ON\r\n     OFF\r\n", variable.name.data(),
                  value.number ? "ON" : "OFF", readOnly);
        break;
    case PJLVAR_STRING:
        reply.add("%s=\"%s\" [STRING]\r\n", variable.name.data(), value.text);
        break;
    }
}

void add_variables(PJLreply &reply)
{
    reply.add("@PJL INFO VARIABLES\r\n");
    for (const PJLvariable &variable : PJLvariables())
        add_variable(reply, variable);
    reply.add("\f");
}

struct category {
    std::string_view name;
    void (*add)(PJLreply &reply);
};
constexpr category categories[] = {
    {"ID", add_id},
    {"CONFIG", add_config},
    {"MEMORY", add_memory},
    {"PAGECOUNT", add_page_count},
    {"VARIABLES", add_variables},
    {"USTATUS", add_ustatus},
};

}  // namespace

int PJLinfoCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    if (parameters[0].is("STATUS")) {
        PJLdeviceStatusToJob(node, PJLrestOfLine(node));
        return 0;
    }
    auto wanted = std::ranges::find(categories, parameters[0].view(), &category::name);
    if (wanted == std::end(categories)) {
        PJLunknownReply(node);
        return 0;
    }
    PJLreply reply;
    wanted->add(reply);
    PJLoutMsg(node, reply);
    return 0;
}
