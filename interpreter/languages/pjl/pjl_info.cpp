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

// Like the other functions in categories, this closes its reply with a form feed, which tells the
// host where the reply ends.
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

// Asks for choice 0, 1, 2 and so on until the accessor returns null: if choice 3 is the first
// null, the count is 3. The loop has no other end, so an accessor must return null behind its last
// choice.
int count_choices(const PJLvariable &variable)
{
    int count = 0;
    while (variable.accessor->choice(variable, count))
        ++count;
    return count;
}

void add_choices(PJLreply &reply, const PJLvariable &variable, const char *indent)
{
    int count = count_choices(variable);
    for (int i = 0; i < count; ++i)
        reply.add("%s%s\r\n", indent, variable.accessor->choice(variable, i));
}

void add_papers(PJLreply &reply)
{
    // PAPER has to exist under EMULATION_NONE, as the result is dereferenced at once. The list
    // comes from its choices, so that CONFIG and VARIABLES name the same papers.
    const PJLvariable &paper = *PJLvarFind("PAPER", EMULATION_NONE);
    reply.add("PAPERS [%d ENUMERATED]\r\n", count_choices(paper));
    add_choices(reply, paper, "\t");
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
    reply.add("DISPLAY LINES=1\r\nDISPLAY CHARACTER SIZE=16\r\n\f");
}

void add_memory(PJLreply &reply)
{
    // If bitfieldChkstats returns an error, both numbers are reported as 0 and whatever it had
    // filled in is dropped. TOTAL is the free memory, not the size that CONFIG gives as MEMORY.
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
    reply.add("DEVICE=%s [3 ENUMERATED]\r\n\tOFF\r\n\tON\r\n\tVERBOSE\r\n", now.device);
    reply.add("JOB=%s [2 ENUMERATED]\r\n\tOFF\r\n\tON\r\n", now.job);
    reply.add("PAGE=%s [2 ENUMERATED]\r\n\tOFF\r\n\tON\r\n", now.page);
    reply.add("TIMED=%d [2 RANGE]\r\n\t%d\r\n\t%d\r\n\f", now.period, PJLshortestPeriod,
              PJLlongestPeriod);
}

// Adds a variable with its current value and what else it could be.
void add_variable(PJLreply &reply, const PJLvariable &variable)
{
    PJLvalue value;
    PJLlistValue(variable, value);
    reply.add("%s%s=", PJLpersonalityPrefix(variable.personality), variable.name.data());
    PJLaddValue(reply, variable, value);

    // The blank in front belongs to the text, so that the bracket reads [2 RANGE READONLY] or [2
    // RANGE]. String variables don't show the mark.
    const char *readOnly = variable.readOnly ? " READONLY" : "";
    PJLrange range = PJLrangeOf(variable);
    switch (variable.type) {
    // The limits are held in hundredths: a minimum of 25 is printed as 0.25. Dividing by 100.
    // rather than 100 keeps the fraction and gives the double that %.2f needs.
    case PJLVAR_FLOAT:
        reply.add(" [2 RANGE%s]\r\n     %.2f\r\n     %.2f\r\n", readOnly, range.minimum / 100.,
                  range.maximum / 100.);
        break;
    case PJLVAR_INTEGER:
        reply.add(" [2 RANGE%s]\r\n     %d\r\n     %d\r\n", readOnly, range.minimum, range.maximum);
        break;
    case PJLVAR_ENUM:
        reply.add(" [%d ENUMERATED%s]\r\n", count_choices(variable), readOnly);
        add_choices(reply, variable, "     ");
        break;
    case PJLVAR_ONOFF:
        reply.add(" [2 ENUMERATED%s]\r\n     ON\r\n     OFF\r\n", readOnly);
        break;
    case PJLVAR_STRING:
        reply.add(" [STRING]\r\n");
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
// The names are compared whole and in upper case, which the parser has already given to words.
// STATUS has no row, since PJLinfoCMD handles it before it searches here.
constexpr category categories[] = {
    {"ID", add_id},
    {"CONFIG", add_config},
    {"MEMORY", add_memory},
    {"PAGECOUNT", add_page_count},
    {"VARIABLES", add_variables},
    {"USTATUS", add_ustatus},
};

}  // namespace

// Reads parameters[0] unasked, so the command's table entry has to demand a parameter. An unknown
// category gets a reply of its own and still returns 0.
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
