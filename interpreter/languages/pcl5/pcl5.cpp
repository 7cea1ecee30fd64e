/*
 * Runs PCL 5 either as a language with jobs of its own or as a guest of PCL XL, on the same
 * set-up: PCL5Initialize() for what outlasts a job, then PCL5InitJob() for the state of one. A job
 * of its own is interpreted or dumped in hex, then finish() prints the last page and disposes of
 * the remaining input, and PCL5DeinitJob() resets. A guest is begun once, may be run many times
 * with the page left open in between, and is ended once.
 */
#include "interpreter/languages/pcl5/pcl5.h"

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/graphics/color/color_state.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/user_patterns.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/node/language_node.h"
#include "interpreter/languages/pcl5/downloads.h"
#include "interpreter/languages/pcl5/eject.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/macro_store.h"
#include "interpreter/languages/pcl5/parser.h"
#include "interpreter/languages/pcl5/patterns.h"
#include "interpreter/languages/pcl5/plotting.h"
#include "interpreter/languages/pcl5/raster/raster.h"
#include "interpreter/languages/pcl5/source.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/text.h"
#include "interpreter/languages/pcl5/vertical_format.h"
#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/events.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

bool PCL5Initialize()
{
    PCL_TRACE(CYCLE, "PCL5Initialize\n");
    if (!HPcolorProlog()) {
        PCL_TRACE(CYCLE, "PCL5Initialize quitting with color palette initialization failure\n");
        return false;
    }
    PDI1registerUDReclaim();
    return true;
}

// The patterns go whether or not they are permanent, since that mark only keeps them beyond the
// end of a job.
void PCL5Deinitialize()
{
    HPMacroDeleteAll(true);
    UDFP_Control(UDFP_DELETE_ALL, 0);
    HPcolorEpilog();
    PDI1unregisterUDReclaim();
}

// HPBeginGL2() clears the block that the two languages share, so it has to come before HPReset():
// what a reset leaves there for HP-GL/2 would be lost the other way round. After a failure HP-GL/2
// isn't running, and PCL5DeinitJob() must not be called.
bool PCL5InitJob()
{
    csInitPCLState(&csPCLState);
    bool smooth = OMGetCurrentBool(OMPCLFONTSMOOTH, OMHPPCL4);
    PDI1fontSmoothing(smooth);
    if (smooth)
        PCL_TRACE(CYCLE, "PCL bitmap font smoothing enabled\n");
    for (PDIobjectType type : {PDI_TEXT, PDI_VECTOR, PDI_RASTER})
        PDI1setColorTreatment(type, CS_PCL5_DEFAULT_TREATMENT);
    if (!HPBeginGL2()) {
        DBGwarn(DBGPCL, "PCL5ProcessJob: cannot GLPrologue\n");
        return false;
    }
    HPClearFailure();
    HPReset(RESET_SETTINGS);
    return true;
}

// Temporary fonts, macros and patterns end with the job.
void PCL5DeinitJob()
{
    HPReset(RESET_FULL);
    HPEndGL2();
}

// What was drawn before a failure is printed. Returns the event that ends the job.
int finish(int end)
{
    // Both answers are taken now, because HPClearFailure() below wipes one of them and the last
    // steps still depend on it.
    bool cancelled = hostYieldAndCheckCancel(), failed = HPJobHasFailed();
    if (cancelled)
        PCL_TRACE(CYCLE, "PCL(): Job Cancel has occurred!\n");
    if (failed)
        PCL_TRACE(CYCLE, "PCL(): An unrecoverable error has occurred!\n");
    PCL_TRACE(CYCLE, "PCL(): handling %d\n", end);

    HPClearFailure();
    HPMacroCancelDefine();
    HPrasterEnd();
    if (cancelled || failed)
        PCL_TRACE(CYCLE, "\tOutput the current page...\n ");
    // Only an abort that has neither a cancelled job nor a failure behind it leaves the page
    // unprinted.
    if (end != NODE_EOJ_ABORTED || cancelled || failed)
        HPEjectMarkedPage(EJECT_JOB_END);
    // At a universal exit language the input already stands at the end of the job, so there is
    // nothing to flush. In the other cases the rest of the job has to be skipped, or it would be
    // taken for a new one.
    if (end == NODE_EOJ_NORMAL && !cancelled)
        return end;

    PCL_TRACE(CYCLE, "\tflush the remaining input...\n");
    pclFlushToUEL();
    PDI1flushUnderline();
    PDI1reset(true);
    if (cancelled)
        host().InfClearCancelFlag();
    // A cancelled job counts as aborted even if the interpreter came to a normal end.
    return cancelled ? NODE_EOJ_ABORTED : end;
}

// A cancel flag left from before is cleared first, so that it can't end this job. finish() has to
// run before PCL5DeinitJob(), as the page is ejected with the settings that the full reset takes
// away.
int PCL5ProcessJob(STnode *, STjob *)
{
    host().InfClearCancelFlag();
    PDI1global.suppressBlankPages = OMGetCurrentBool(OMBLANKSUPPRESS, OMSYSTEM);
    PDI1global.deferredFormFeed = false;
    PDI1setupPageContext();
    if (!PCL5InitJob())
        return NODE_OUT_OF_MEMORY;
    bool dumps = OMGetCurrentEnum(OMPCLMODE, OMHPPCL4) == OMpclMode::HEX;
    HPsetCaller(__func__);
    PCL_TRACE(CYCLE, "%s: call PCL\n", __func__);
    int end = finish(dumps ? HPHexDump() : PCL());
    PCL5DeinitJob();
    return end;
}

constexpr PDLlanguage language = {
    .name = "PCL5",
    .title = "PCL",
    .debugModule = DBGPCL,
    .traceLevel = PCL_TRACE_CYCLE,
    .kind = PDI_PCL,
    .initialize = PCL5Initialize,
    .deinitialize = PCL5Deinitialize,
    .runJob = PCL5ProcessJob,
};

int PCL5Start(STnode *node)
{
    return PDLserve(node, language);
}

// Nothing calls it, and there is nothing to tell.
int PCL5Info(STnode *, int, void *pvalue)
{
    DBGassert(pvalue);
    return 1;
}

void PCL5PrintUsage()
{
    BIOSprintf("PCL5e interpreter %s - (G:12), double word alignment:\n", productVersion);
    BIOSprintf(" -epc            start with PCL5\n");
    BIOSprintf(" -w              inhibit warning messages from PDI1\n\n");
}

}  // namespace

// Without memory the null type is passed on as well, and the result of pipelineInstall() tells the
// caller.
int PCL5InstallPipeline()
{
    STnodeType *type = nodeTypeCreate("PCL5", PCL5Start, PCL5Info, pcl5sniff,
                                      {.stackSize = 26000, .priority = NODE_LANGUAGE_PRIORITY});
    if (type)
        nodeTypeSetPreempt(type, true);
    return pipelineInstall(type);
}

int PCL5Options(int argc, char *argv[])
{
    if (optIsGiven(argc, argv, "-help"))
        PCL5PrintUsage();
    return 0;
}

// Each step is tried only after the one before it has succeeded. PCL5Deinitialize() therefore runs
// only if PCL5Initialize() had worked, while PDIfdelder() follows every failure, even one of the
// fonts themselves.
bool PCL5BeginGuest()
{
    if (PDI1fontinit() > 0 && PDIfselect(DEFAULT_FONT) && PCL5Initialize()) {
        if (PCL5InitJob())
            return true;
        PCL5Deinitialize();
    }
    PDIfdelder();
    return false;
}

// Raster graphics, a macro definition or a character that the last input left open are dropped
// first. The rest is then taken down in about the reverse order of PCL5BeginGuest(), with the
// fonts last.
void PCL5EndGuest()
{
    HPrasterEnd();
    HPMacroCancelDefine();
    HPDropOpenCharacter();
    HPFreeVFCTable();
    HPEndGL2();
    PCL5Deinitialize();
    PDI1discardUDPatterns(UDFP_DISCARD_UNUSED);
    PDIfdelder();
}

int PCL5RunGuest(const char *caller)
{
    PCL_TRACE(CYCLE, "%s: call from XL to PCL\n", caller);
    HPsetCaller(caller);
    HPTakeFontOpening();  // forgets the font commands before this call
    int end = PCL();
    PCL_TRACE(CYCLE, "PCL: EXIT PCL() in XL\n");
    // A failure ends this call only; left set, it would still be reported in the next one.
    HPClearFailure();
    HPrasterEnd();
    PDI1flushUnderline();
    // If the last font command began with ')', the secondary font is the one that was meant. It is
    // installed here only if it isn't the active one already, and a call without font commands
    // changes nothing.
    if (char opening = HPTakeFontOpening()) {
        HPFontDesc &request = opening == '(' ? HPfonts.primary : HPfonts.secondary;
        if (!HPValidateFont(request) && &request != &HPActiveRequest())
            HPInstallFont(request, request.fontIndex);
    }
    return end;
}
