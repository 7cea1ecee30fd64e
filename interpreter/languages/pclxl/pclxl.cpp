/*
 * Connects the PCL XL interpreter to the system as a pipeline that serves jobs. Installing creates
 * a node type whose start function hands the language table to PDLserve(), and that table names
 * the functions that set up, run and clean up. Each job runs between two resets to the defaults
 * from the options, so settings don't carry over to the next one. The command line can make this
 * pipeline the default or print its help.
 */
#include "interpreter/languages/pclxl/pclxl.h"

#include "interpreter/fonts/characters/character.h"
#include "interpreter/fonts/pclxl/xl_fonts.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/pattern/raster_patterns.h"
#include "interpreter/languages/node/language_node.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/parser.h"
#include "interpreter/languages/pclxl/patterns.h"
#include "interpreter/languages/pclxl/trace.h"
#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

// The node type and the default set by startupXL3() share this name, so that the option refers to
// the pipeline that is installed.
constexpr char pipeline_name[] = "PCLXL";
constexpr char start_switch[] = "-exl";

bool XLInitialize()
{
    // The table of patterns comes first: without it nothing else is set up, and the language
    // reports failure.
    if (!XLsetupRastPatList()) {
        DBGprint(DBGPCLXL, XL_TRACE_STATE,
                 "XLInitialize quitting with raster fill pattern initialization failure\n");
        return false;
    }
    PMreportFree(DBGMEM_LANGUAGES, "XLInit after XLsetupRastPatList");
    PDIXLregisterUDReclaim();
    return true;
}

void XLDeinitialize()
{
    XLfdelunused(true);
    XLfreeRastPatList();
    PDIXLunregisterUDReclaim();
}

void XLsetJobDefaults()
{
    PDI1reset();
    PDLsetDefaultDuplex();
    PDIorient(OMGetCurrentInt(OMORIENT, OMHPPCL4));
    PDIbrotate(RotNone);
    PDIcopycount(OMGetCurrentInt(OMNCOPIES, OMSYSTEM));
    PDI1global.copySign = 1;  // copies aren't collated
    PDIsetpaper(OMGetCurrentEnum(OMPAPERSIZE, OMPRINTER));
    gsSetPaperSource(pPDIstate, OMGetCurrentEnum(OMPAPERSRC, OMSYSTEM));
    // stroke() in paths.cpp turns this off for a line and then returns to this value.
    PDI1setPixelPlacement(true);
    PDI1enablePixelPlacement(true);
}

int XLProcessJob(STnode *node, STjob *)
{
    // Read anew for each job, so a changed option counts from the next job on.
    bool smooth = OMGetCurrentBool(OMPCLFONTSMOOTH, OMHPPCL4);
    PDI1fontSmoothing(smooth);
    if (smooth)
        DBGprint(DBGPCLXL, XL_TRACE_STATE, "XL bitmap font smoothing enabled\n");
    XLsetJobDefaults();
    DBGprint(DBGPCLXL, XL_TRACE_STATE, "XLProcessJob: call PCL\n");
    int xlNodeEOJ = PCLXL(node);
    // Undoes what the job has set. Its result is kept in the meantime and returned unchanged.
    XLsetJobDefaults();
    return xlNodeEOJ;
}

constexpr PDLlanguage language{
    .name = "XL",
    .title = pipeline_name,
    .debugModule = DBGPCLXL,
    .traceLevel = XL_TRACE_STATE,
    .kind = PDI_PCLXL,
    .initialize = XLInitialize,
    .deinitialize = XLDeinitialize,
    .runJob = XLProcessJob,
};

int XLStart(STnode *node)
{
    return PDLserve(node, language);
}

// Nothing calls it, and there is nothing to tell.
int answer_query(STnode *, int, void *pvalue)
{
    DBGassert(pvalue);
    return 1;
}

void XLprintHelp()
{
    BIOSprintf("PCL/XL interpreter %s:\n", productVersion);
    BIOSprintf(" %s            start with PCL/XL\n\n", start_switch);
}

}  // namespace

int installPCLXL()
{
    // A null type means failure and gives 1; otherwise the result is that of pipelineInstall().
    STnodeType *type = nodeTypeCreate(pipeline_name, XLStart, answer_query, nullptr,
                                      {.stackSize = 35000, .priority = NODE_LANGUAGE_PRIORITY});
    if (!type)
        return 1;
    nodeTypeSetPreempt(type, true);
    nodeTypeSetPermanent(type, false);
    return pipelineInstall(type);
}

int startupXL3(int argc, char *argv[])
{
    DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "startupXL3\n");
    if (optFindExact(argc, argv, start_switch)) {
        // Only the default of the option is set here. The pipeline itself comes from
        // installPCLXL().
        OMSetDefaultString(OMPIPELINE, OMSYSTEM, OMcountedString(pipeline_name));
        DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "startupXL3: set OMPIPELINE = PCLXL\n");
    }
    return 0;
}

int XLhelp(int argc, char *argv[])
{
    if (optIsGiven(argc, argv, "-help"))
        XLprintHelp();
    return 0;
}
