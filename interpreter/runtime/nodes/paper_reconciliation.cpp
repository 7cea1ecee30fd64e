// Which tray a page gets. Nobody can be asked to load paper here: when no tray holds the page's
// size, the chosen one is taken to hold it.

#include <cstdint>

#include "interpreter/output/queue/page_descriptor.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/page_request.h"
#include "interpreter/runtime/nodes/trace.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_text.h"

namespace {

struct paper_tray {
    int source;
    int inserted_option;
    int size_option;
};

constexpr paper_tray tray1 = {OMpaperSource::TRAY1, OMTRAY1_INSERTED, OMTRAY1_SIZE};
constexpr paper_tray tray2 = {OMpaperSource::TRAY2, OMTRAY2_INSERTED, OMTRAY2_SIZE};
constexpr paper_tray tray3 = {OMpaperSource::TRAY3, OMTRAY3_INSERTED, OMTRAY3_SIZE};
constexpr paper_tray trays[] = {tray3, tray2, tray1};  // in the order in which they are tried

bool is_in(const paper_tray &tray)
{
    return OMGetCurrentEnum(tray.inserted_option, OMPRINTER) == OMtrayInserted::IN;
}

int size_in(const paper_tray &tray)
{
    return OMGetCurrentEnum(tray.size_option, OMPRINTER);
}

// The requested tray if it holds the size, else the first that does, else the requested one, else
// the first. Null when none is in.
const paper_tray *choose_tray(int size_requested, int source_requested)
{
    const paper_tray *first = nullptr, *first_of_size = nullptr, *requested = nullptr;
    for (const paper_tray &tray : trays) {
        if (!is_in(tray))
            continue;
        if (!first)
            first = &tray;
        if (!first_of_size && size_in(tray) == size_requested)
            first_of_size = &tray;
        if (tray.source == source_requested)
            requested = &tray;
    }
    if (requested && size_in(*requested) == size_requested)
        return requested;
    if (first_of_size)
        return first_of_size;
    return requested ? requested : first;
}

const char *size_name(int size)
{
    const char *name = OMNameOfValue(OMPAPERSIZE, OMPRINTER, size);
    return name ? name : "none";
}

const char *source_name(int source)
{
    const char *name = OMNameOfValue(OMPAPERSRC, OMSYSTEM, source);
    return name ? name : "none";
}

void trace_tray(const char *name, const paper_tray &tray)
{
    DBGprint(DBGSTATEMANAGER, ST_TRACE_PAGES, "pageReconciliation: %s %s\n", name,
             is_in(tray) ? size_name(size_in(tray)) : "OUT");
}

}  // namespace

int pageReconciliation(PAGEREQUEST *pageRequest)
{
    DBGassert(!pageRequestValidate(pageRequest));
    PDIpageInfo *paperDesc;
    pageRequestGet(pageRequest, nullptr, &paperDesc);
    int size_requested = paperDesc->paperSize;
    int source_requested = paperDesc->tray;

    // Without any tray the request stays: the engine will ask for paper itself.
    if (const paper_tray *tray = choose_tray(size_requested, source_requested)) {
        paperDesc->tray = tray->source;
        if (size_requested && size_in(*tray) != size_requested) {
            DBGwarn(DBGSTATEMANAGER, "No front panel;  %s automatically granted and set in %s\n",
                    size_name(size_requested), source_name(tray->source));
            OMSetCurrentEnum(tray->size_option, OMPRINTER, size_requested);
        } else if (!size_requested && tray->source != source_requested) {
            DBGwarn(DBGSTATEMANAGER, "No front panel;  %s automatically switched to %s\n",
                    source_name(source_requested), source_name(tray->source));
        }
    }
    DBGprint(DBGSTATEMANAGER, ST_TRACE_PAGES,
             "pageReconciliation: requested %s from %s, reconciled to %s from %s\n",
             size_name(size_requested), source_name(source_requested),
             size_name(paperDesc->paperSize), source_name(paperDesc->tray));
    trace_tray("TRAY1", tray1);
    trace_tray("TRAY2", tray2);
    return 0;
}
