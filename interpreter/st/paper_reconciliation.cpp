// Which tray a page gets. Nobody can be asked to load paper here: when no tray holds the page's
// size, the chosen one is taken to hold it.

#include <cstdint>

#include "interpreter/dbg/dbg.h"
#include "interpreter/include/page_descriptor.h"
#include "interpreter/om/option_manager.h"
#include "interpreter/om/option_text.h"
#include "interpreter/st/page_request.h"

namespace {

struct paperTray {
    int source;
    int insertedOption;
    int sizeOption;
};

// In the order in which they are tried.
constexpr paperTray trays[] = {
    {OMpaperSource::TRAY3, OMTRAY3_INSERTED, OMTRAY3_SIZE},
    {OMpaperSource::TRAY2, OMTRAY2_INSERTED, OMTRAY2_SIZE},
    {OMpaperSource::TRAY1, OMTRAY1_INSERTED, OMTRAY1_SIZE},
};

constexpr std::uint32_t traceTrays = 0x100;

bool isIn(const paperTray &tray)
{
    return OMGetCurrentEnum(tray.insertedOption, OMPRINTER) == OMtrayInserted::IN;
}

int sizeIn(const paperTray &tray)
{
    return OMGetCurrentEnum(tray.sizeOption, OMPRINTER);
}

// The tray that fits best, or null when none is in.
const paperTray *chooseTray(int sizeRequested, int sourceRequested)
{
    const paperTray *chosen = nullptr;
    for (const paperTray &tray : trays) {
        if (!isIn(tray))
            continue;
        bool isRequestedSource = tray.source == sourceRequested;
        bool chosenFits = chosen && sizeIn(*chosen) == sizeRequested;
        if (sizeIn(tray) == sizeRequested) {
            if (isRequestedSource)
                return &tray;
            if (!chosenFits)
                chosen = &tray;
        } else if (!chosen || (!chosenFits && isRequestedSource)) {
            chosen = &tray;
        }
    }
    return chosen;
}

const char *sizeName(int size)
{
    const char *name = OMNameOfValue(OMPAPERSIZE, OMPRINTER, size);
    return name ? name : "none";
}

const char *sourceName(int source)
{
    const char *name = OMNameOfValue(OMPAPERSRC, OMSYSTEM, source);
    return name ? name : "none";
}

void traceTray(const char *name, const paperTray &tray)
{
    DBGprint(DBGSTATEMANAGER, traceTrays, "pageReconciliation: %s %s\n", name,
             isIn(tray) ? sizeName(sizeIn(tray)) : "OUT");
}

}  // namespace

int pageReconciliation(PAGEREQUEST *pageRequest)
{
    DBGassert(!pageRequestValidate(pageRequest));
    PDIpageInfo *paperDesc;
    pageRequestGet(pageRequest, nullptr, &paperDesc);
    int sizeRequested = paperDesc->paperSize;
    int sourceRequested = paperDesc->tray;

    // Without any tray the request stays: the engine will ask for paper itself.
    if (const paperTray *tray = chooseTray(sizeRequested, sourceRequested)) {
        paperDesc->tray = tray->source;
        if (sizeRequested && sizeIn(*tray) != sizeRequested) {
            if (DBGenabled(DBGSTATEMANAGER))
                BIOSprintf("No front panel;  %s automatically granted and set in %s\n",
                           sizeName(sizeRequested), sourceName(tray->source));
            OMSetCurrentEnum(tray->sizeOption, OMPRINTER, sizeRequested);
        } else if (!sizeRequested && tray->source != sourceRequested &&
                   DBGenabled(DBGSTATEMANAGER)) {
            BIOSprintf("No front panel;  %s automatically switched to %s\n",
                       sourceName(sourceRequested), sourceName(tray->source));
        }
    }
    DBGprint(DBGSTATEMANAGER, traceTrays,
             "pageReconciliation: requested %s from %s, reconciled to %s from %s\n",
             sizeName(sizeRequested), sourceName(sourceRequested), sizeName(paperDesc->paperSize),
             sourceName(paperDesc->tray));
    traceTray("TRAY1", trays[2]);
    traceTray("TRAY2", trays[1]);
    return 0;
}
