/*
 * Serves the node of a page language: PDLserve() takes events in a loop, has answer() act on them
 * and sends its reply. The start sets up the node's state, the device interface and the language,
 * and the end undoes them in reverse. Each job begins by restoring the shared state that the start
 * or the job before saved, and saves it again when done. Within that frame, init_job() sets the
 * defaults, begin_graphics() opens the graphics state, and run_job() feeds the language and cleans
 * up after it.
 */
#include "interpreter/languages/node/language_node.h"

#include <cstdio>

#include "interpreter/graphics/memory/memory_cache.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/languages/input/input.h"
#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/output/drivers/od.h"
#include "interpreter/output/queue/page_queue.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/options/host_options.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

constexpr PDIipoint resolution{600, 600};

struct language_node {
    STnode *node;
    const PDLlanguage &language;
    bool has_duplexer = false;  // when the device interface was last set up
};

#define TRACE(self, ...)                                                                           \
    DBGprint((self).language.debugModule, (self).language.traceLevel, __VA_ARGS__)

void report_memory(const language_node &self, const char *step)
{
    char label[64];
    std::snprintf(label, sizeof label, "%s%s", self.language.name, step);
    PMreportFree(DBGMEM_LANGUAGES, label);
}

void PDLreportNoMemory(const language_node &self)
{
    DBGwarn(DBGPCL, "Insufficient memory -- cannot start up %s\n", self.language.name);
}

// Called at the start and again for each job, since the options may have changed in between. The
// PJL setting wins; only when it is NONE does PCLRENDERMODEL decide.
void choose_render_model()
{
    int model = OMGetCurrentEnum(PJLRENDERMODEL, OMSYSTEM);
    if (model == OMrenderModel::NONE)
        model = OMGetCurrentEnum(PCLRENDERMODEL, OMSYSTEM);
    OMSetCurrentEnum(RENDERMODEL, OMSYSTEM, model);
}

// If the first step fails, nothing is left to undo, so initialize() calls close_state() only after
// this has returned true.
bool open_state(const language_node &self)
{
    if (!PDIinitForNode(&PMGlobalSpace, self.node))
        return false;
    pPDIstate = PDIstateOfNode(self.node);
    PDIRsetinterpreter(pPDIstate, self.language.kind);
    PMSetCurrentPDL(&PMGlobalSpace, PDL_PCL, nodeGetJobLink(self.node));
    PDIMemProlog(&PMGlobalSpace);
    PDIMemSetNoMemHandler(&PMGlobalSpace, PDI1noMemoryHandler);
    DLReclaimInstall(&pPDIstate->renderState);
    return true;
}

void close_state(const language_node &self)
{
    // Comes first because it reaches renderState through pPDIstate, which belongs to the node's
    // state that the next call ends.
    DLReclaimRemove(&pPDIstate->renderState);
    PDItermForNode(self.node);
    PDIMemEpilog(&PMGlobalSpace);
}

// The device interface needs a paper that exists.
int default_paper()
{
    int code = OMGetCurrentEnum(OMPAPERSIZE, OMPRINTER);
    return PDIfindPaper(code, resolution) ? code : OMpaper::LETTER;
}

bool start_language(language_node &self)
{
    if (!PDI1init(default_paper(), resolution)) {
        PDLreportNoMemory(self);
        TRACE(self, "%sInitialize quitting with PDI1 initialization failure\n", self.language.name);
        return false;
    }
    report_memory(self, "Init after PDI1init");
    // Noted right after PDI1init(), so that follow_duplexer() compares later settings with the one
    // the interface was built for.
    self.has_duplexer = PDLhasDuplexer();
    TRACE(self, "%s resolution = %d DPI (fixed)\n", self.language.title, resolution.x);
    TRACE(self, "%s duplexing %sabled at startup\n", self.language.title,
          self.has_duplexer ? "en" : "dis");
    PDI1resetColorState();
    PDI1reset();
    // A language that fails has undone its own steps, so only PDI1init() is undone here. The
    // node's state is left to initialize(), which closes it for both failures of this function.
    if (!self.language.initialize()) {
        PDI1quit();
        return false;
    }
    PDI1reset();
    report_memory(self, "Init after PDIreset");
    return true;
}

int initialize(language_node &self)
{
    TRACE(self, "%sInit\n", self.language.name);
    choose_render_model();
    report_memory(self, "Initialize");
    if (!open_state(self)) {
        TRACE(self, "%sInitialize quitting with initialization failure\n", self.language.name);
        return NODE_INITIALIZED_FAILURE;
    }
    if (!start_language(self)) {
        close_state(self);
        return NODE_INITIALIZED_FAILURE;
    }
    // process_job() restores this state before it does anything with the language, so even the
    // first job needs a saved one.
    nodeSaveSharedState(self.node);
    PDIMemCacheEnable(1);
    return NODE_INITIALIZED;
}

int deinitialize(const language_node &self)
{
    report_memory(self, "Deinitialize after Run");
    // Without a state there is nothing to take down, and the language's deinitialize() must not
    // run. The host gets the same reply either way.
    if (!PDIstateOfNode(self.node))
        return NODE_DEINITIALIZED;
    nodeRestoreSharedState(self.node);
    PMSetCurrentPDL(&PMGlobalSpace, PDL_PCL, nodeGetJobLink(self.node));
    self.language.deinitialize();
    PDI1quit();
    close_state(self);
    report_memory(self, "Deinit after epilogs");
    return NODE_DEINITIALIZED;
}

// Sets up the device interface again when the duplexer option differs from the noted one. The note
// changes only after success: if it says false, the option says true and PDI1reinit() fails, it
// stays false, and the next job sees the difference and tries again.
bool follow_duplexer(language_node &self)
{
    if (self.has_duplexer == PDLhasDuplexer())
        return true;
    TRACE(self, "%sInitJob duplexing changed\n", self.language.name);
    if (!PDI1reinit(resolution)) {
        report_memory(self, "InitJob after failed PDI1reinit");
        PDLreportNoMemory(self);
        return false;
    }
    self.has_duplexer = !self.has_duplexer;
    TRACE(self, "%s duplexing %sabled at start Job\n", self.language.name,
          self.has_duplexer ? "en" : "dis");
    return true;
}

// PCL XL sets these again at the start of each page, with another trapping.
void set_object_defaults()
{
    constexpr int no_trapping = 0;  // trapping has no effect on a device of one colour
    PDI1setObjectType(PDI_RASTER);
    for (PDIobjectType type : {PDI_TEXT, PDI_VECTOR, PDI_RASTER}) {
        PDI1setHalftone(type, type == PDI_VECTOR ? PDI_MEDIUM_LPI : PDI_HIGH_LPI);
        PDI1setAdaptiveHalftoning(type, 1);
    }
    PDI1nr.colorTrapping = no_trapping;
}

bool init_job(language_node &self)
{
    TRACE(self, "%sInitJob\n", self.language.name);
    report_memory(self, "InitJob");
    choose_render_model();
    if (!follow_duplexer(self)) {
        DBGwarn(DBG, "%sProcessJob: cannot %sInitJob\n", self.language.name, self.language.name);
        return false;
    }
    // The reset comes before the duplex mode and the object defaults, so that it can't undo them.
    PDI1reset();
    PDLsetDefaultDuplex();
    set_object_defaults();
    report_memory(self, "InitJob done");
    return true;
}

bool begin_graphics(const language_node &self)
{
    if (PDIgstateBegin(pPDIstate) == PDI_OK) {
        if (gsInit(pPDIstate))
            return true;
        // When gsInit() fails, run_job() is not called, so its clean-up never happens and the
        // graphics state has to be ended here.
        PDIgstateTerminate(pPDIstate);
    }
    DBGwarn(DBG, "%sProcessJob: cannot PDIprologue\n", self.language.name);
    return false;
}

int run_job(const language_node &self, STjob *job)
{
    report_memory(self, "ProcessJob after PDIinitgraphics");
    pclInitiateInput(self.node, jobGetInputTimeout(job));
    TRACE(self, "%sProcessJob: start\n", self.language.name);
    int end = self.language.runJob(self.node, job);
    TRACE(self, "%sProcessJob: exit because of %s\n", self.language.name, STeventName(end));
    pclTerminateInput();

    // From here on everything runs whatever event ended the job. The open page goes first, while
    // the graphics state still exists.
    DLabortpage();
    PDI1flushPage(PDI1_FRONT);
    gsSetSharedObject(pPDIstate, nullptr);
    // Undoes begin_graphics() in reverse: gsRelease() for gsInit(), then PDIgstateTerminate() for
    // PDIgstateBegin().
    gsRelease(pPDIstate);
    PDIgstateTerminate(pPDIstate);
    PDIMemCacheCleanup(PDICACHE_JOB_BOUNDARY);
    BuffMgrCleanup();
    report_memory(self, "DeinitJob");
    return end;
}

int process_job(language_node &self, STjob *job)
{
    DBGassert(!jobValidate(job));
    PMStartJobAction(&PMGlobalSpace);
    QMstartjob(job);
    nodeRestoreSharedState(self.node);
    PDI1setCurrentJob(self.node, job);
    PDI1setdriver(jobGetDriver(job));
    TRACE(self, "%sProcessJob: driver %s\n", self.language.name, ODGetName(jobGetDriver(job)));

    // A failed step skips the later ones and counts as lack of memory, just as when the language
    // itself reports it. If init_job() fails, for example, the input is never initiated; the node
    // waits for memory, and NODE_EOJ_FLUSH has the job's data dropped.
    int end = init_job(self) && begin_graphics(self) ? run_job(self, job) : NODE_OUT_OF_MEMORY;
    if (end == NODE_OUT_OF_MEMORY) {
        PDI1waitForMemory();
        end = NODE_EOJ_FLUSH;
    }
    end = nodeEndOfJob(end);

    nodeSaveSharedState(self.node);
    TRACE(self, "%sDeinitJob\n", self.language.name);
    // The end is reported while the job is still the current one; only then is it detached and
    // taken off the queue.
    outputNonBlocking(self.node, nullptr, end);
    PDI1setCurrentJob(self.node, nullptr);
    QMendjob(job);
    BIOSjobBoundary();
    return end;
}

int answer(language_node &self, int event, void *detail)
{
    switch (event) {
    case NODE_INITIALIZE:
        return initialize(self);
    case NODE_DEINITIALIZE:
        return deinitialize(self);
    case NODE_START_JOB:
        return process_job(self, static_cast<STjob *>(detail));
    }
    return nodeUsualAnswer(self.node, event);
}

}  // namespace

int PDLserve(STnode *node, const PDLlanguage &language)
{
    language_node self{node, language};
    for (;;) {
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        TRACE(self, "%sStart received %s (%p)\n", language.name, STeventName(event), detail);
        // The one event without a reply. For the others, exactly one reply goes out, with the
        // detail that came with the event.
        if (event == NODE_RETURN)
            return 0;
        int reply = answer(self, event, detail);
        TRACE(self, "%sStart sending %s (%p)\n", language.name, STeventName(reply), detail);
        int error = nodeSendControl(node, reply, detail);
        DBGassert(!error);
    }
}

bool PDLhasDuplexer()
{
    return OMGetCurrentBool(OMDUPLEXERPRESENT, OMSYSTEM);
}

void PDLsetDefaultDuplex()
{
    // Without a duplex unit the OMDUPLEX option is not even looked at. With both, any binding edge
    // other than SHORTEDGE gives long-edge binding.
    if (!PDLhasDuplexer() || !OMGetCurrentBool(OMDUPLEX, OMSYSTEM))
        PDIsetduplex(PDI_SIMPLEX);
    else if (OMGetCurrentEnum(OMBINDINGEDGE, OMSYSTEM) == OMbindingEdge::SHORTEDGE)
        PDIsetduplex(PDI_DUPLEX_SHORT_BIND);
    else
        PDIsetduplex(PDI_DUPLEX_LONG_BIND);
}
