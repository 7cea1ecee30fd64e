// node.h: the units of work of the interpreter, and what becomes of them.
//
// A node runs one language or service on a job. Its type names the task, an ordinary function that
// the state manager calls. The task asks for its next event with STRespond() and answers with
// nodeSendControl(), until it is told to return; nodeServe() is that loop:
//
//     NODE_INITIALIZE    take what the node needs; NODE_INITIALIZED (or .._FAILURE)
//     NODE_START_JOB     run the job in `detail`; one end of job, with the job
//     NODE_DEINITIALIZE  give everything back; NODE_DEINITIALIZED
//     NODE_RETURN        return 0
//
// Each answer runs the state manager, and maybe whole jobs on other nodes, before it comes back.
// Nodes, types and jobs may not be null where nothing else is said. An answer that would break the
// order above is refused, which stops the interpreter within nodeServe().
//
// Functions that set, start or delete something return 0, where nothing else is said.
#pragma once

#include <cstdint>

#include "interpreter/runtime/nodes/events.h"

struct IOchannel;
struct STjob;
struct STnode;
struct STpipeline;

enum STnodeStatus : std::uint8_t {
    NODE_STATUS_CREATED = 1,
    NODE_STATUS_INITIALIZING,
    NODE_STATUS_INITIALIZED,
    NODE_STATUS_INITIALIZED_FAILURE,
    NODE_STATUS_DEINITIALIZING,
    NODE_STATUS_DEINITIALIZED,
    NODE_STATUS_SLEEPING,  // returned from its task, but keeps its state for the next job
    NODE_STATUS_RUNNING,
    NODE_STATUS_OUT_OF_MEMORY,
    NODE_STATUS_INPUT_EOJ,
    NODE_STATUS_OUTPUT_EOJ,
    NODE_STATUS_PURGING_CONSUME_MAILBOX,
    NODE_STATUS_PURGED_CONSUME_MAILBOX,
    NODE_STATUS_SENT_CONTROL_EOJ,
    NODE_STATUS_RETURNING,
    NODE_STATUS_RETURNED,
    NODE_STATUS_DELETED
};

// The last milestone of a node's job.
enum STnodeProgress : std::uint8_t {
    NODE_PROGRESS_STARTED = 18,
    NODE_PROGRESS_OUT_OF_MEMORY,
    NODE_PROGRESS_ABORTED = 22,
    NODE_PROGRESS_TERMINATED,
    NODE_PROGRESS_ENDED
};

using STnodeTask = int (*)(STnode *node);
using STnodeInfo = int (*)(STnode *node, int key, void *value);

// Whether the first bytes of a job are in the type's language. SNIFF_UNKNOWN asks for more bytes.
enum STsniffResult : int { SNIFF_FAILURE = -1, SNIFF_UNKNOWN, SNIFF_SUCCESS };
// Returns an STsniffResult. With SNIFF_SUCCESS, `end` says how early that was clear: of several
// types, the earliest gets the job.
using STnodeSniff = int (*)(const char *data, int count, const char **end);

// What a node type may do its own way in the node of an application (interpreter/main/application),
// which has a usual way for each. `state` is what `initialize` left there. Results are events, as
// are answers of tasks; those of `input` and `output` may be byte counts.
struct STapplicationHooks {
    int (*initialize)(STnode *node, void **state);
    int (*deinitialize)(STnode *node, void *state);
    int (*abort)(STnode *node, void *state);
    int (*terminate)(STnode *node, void *state);
    int (*purge)(STnode *node, void *state);
    int (*startJob)(STnode *node, void *state, STjob *job);  // 0 or NODE_RUN to go on
    int (*run)(STnode *node, void *state, STjob *job);       // in place of the last three
    int (*endJob)(STnode *node, void *state, STjob *job, int result);
    int (*input)(STnode *node, void *state);
    int (*transform)(STnode *node, void *state);
    int (*output)(STnode *node, void *state);
};

// What a node type asks of a thread of its own. This is recorded and traced, but has no effect: all
// nodes share one thread.
struct STnodeThread {
    std::uint32_t typeFlag1 = 0, typeFlag2 = 0;  // nothing sets them
    std::uint32_t stackSize = 0;                 // bytes; 0 stands for the usual size
    std::uint16_t priority = 0;                  // 0 stands for the usual one
};

struct STnodeType {
    STnodeType *next;
    const char *name;   // of its pipeline too; not copied
    STnodeTask task;    // null for nodes that only send events
    STnodeInfo info;    // never called
    STnodeSniff sniff;  // null when the type takes no part in sniffing

    STnodeThread thread;
    int preemptResources;    // without effect, too
    int permanentResources;  // its nodes may keep their state between jobs
    STapplicationHooks hooks;
};

struct STnode {
    STnode *next;
    std::uint8_t status;    // STnodeStatus
    std::uint8_t progress;  // STnodeProgress, or 0
    const char *name;
    IOchannel *input;  // the channels of its job; the last two are never read
    IOchannel *output;
    IOchannel *qa;
    IOchannel *debug;
    STnodeType *type;
    std::uint32_t inputLocked;   // input comes from another node, which this printer never does
    std::uint32_t outputLocked;  // the same for output
    std::uint32_t bytesRead;
    std::uint32_t bytesConsumed;
    std::uint32_t bytesWritten;
    int online;
    int permanentNode;   // outlives its pipeline
    int statePreserved;  // sleeps between jobs
    STpipeline *pipeline;
    STjob *job;
    void *gstate;            // the state of the graphics
    std::uintptr_t jobLink;  // its address names the owner for PMSetCurrentPDL()
    void *pjlContext;
    void *fontContext;
    void *sharedState;  // of PCL 5 and PCL XL
};

constexpr std::uint32_t NODE_USUAL_STACK_SIZE = 18000;
constexpr std::uint16_t NODE_LANGUAGE_PRIORITY = 23;

// Node types. nodeTypeCreate() returns null when memory is lacking.
int nodeTypePrologue();
STnodeType *nodeTypeCreate(const char *name, STnodeTask task, STnodeInfo info = nullptr,
                           STnodeSniff sniff = nullptr, const STnodeThread &thread = {});
int nodeTypeSetPreempt(STnodeType *nodeType, int preemptResources);
int nodeTypeSetPermanent(STnodeType *nodeType, int permanentResources);
const STapplicationHooks &nodeTypeGetHooks(const STnode *node);
int nodeTypeValidate(const STnodeType *nodeType);  // 0 unless null
STnodeType *nodeTypeFirst();
STnodeType *nodeTypeFindByName(const char *name);
// The first type from `nodeType` on that can sniff, in `name` and `sniff`. Returns the one after
// it.
STnodeType *nodeTypeNextSniffer(STnodeType *nodeType, const char **name, STnodeSniff *sniff);
int nodeTypeDelete(STnodeType *nodeType);
int nodeTypeDeleteAll();

// Nodes. Null when memory is lacking.
int nodePrologue();
STnode *nodeCreate(STnodeType *nodeType);
int nodeDelete(STnode *node, int force);  // `force` is only traced
int nodeDeleteAll();
int nodeValidate(const STnode *node);  // 0 unless null
STnode *nodeFindByStatus(int status);
STnode *nodeFindActive();  // the one that runs a job

const char *nodeGetName(const STnode *node);
STjob *nodeGetJob(const STnode *node);
void *nodeGetGstate(const STnode *node);
std::uintptr_t *nodeGetJobLink(STnode *node);
int nodeGetStatePreservation(const STnode *node);
void *nodeGetPjlContext(const STnode *node);
int nodeSetPjlContext(STnode *node, void *context);
void *nodeGetFontContext(const STnode *node);
int nodeSetFontContext(STnode *node, void *context);
void *nodeGetSharedState(const STnode *node);
int nodeSetSharedState(STnode *node, void *state);
int nodeSetChannels(STnode *node, IOchannel *input, IOchannel *output, IOchannel *qa,
                    IOchannel *debug);

const char *nodeStatusName(int status);  // an STnodeStatus
const char *nodeGetStatusName(const STnode *node);
void nodePrint(const char *message);  // traces all nodes with their status

int inputOnline(const STnode *node);
int nodeSetOnline(STnode *node, int online);  // only while the node is active

// Sets the status and returns 0; or 1 when it may not follow the present one, unless `force` is
// set.
int nodeChangeStatus(STnode *node, int status, int force = 0);
int nodeForceSleeping(STnode *node);  // sets NODE_STATUS_SLEEPING, whatever the present one is

// 0 when the node may send or meet the event now; else 1, after a report.
int nodeValidateSendControl(const STnode *node, int event);
int nodeValidateInputEvent(const STnode *node, int event);
int nodeValidateOutputEvent(const STnode *node, int event);

int nodeCanSendControl(const STnode *node, int event);  // 1 when it may, else 0 after a report

// The event that ends a job whose input came to `result`: not every one can be sent.
int nodeEndOfJob(int result);

// For tasks: the next event, and an answer or request. 1 when the node may not send that now; then
// nothing was sent.
int STRespond(STnode *node, int *event, void **detail);
int nodeSendControl(STnode *node, int event, void *detail);

// The loop of a task: `answer` returns what to say to each event, whose detail goes back with it.
// Returns 0 when the node is to return.
int nodeServe(STnode *node, int (*answer)(STnode *node, int event, void *detail));

// The answer of a task that has nothing to do for an event. Stops the interpreter for events that
// a task must handle itself, such as NODE_START_JOB.
int nodeUsualAnswer(const STnode *node, int event);

// For tasks whose input went offline within a job: takes the state manager's next event. NODE_RUN
// to go on, else the event that ends the job.
int nodeOffline(STnode *node);

// For the state manager.
int nodeCallTask(STnode *node);    // returns the task's result
int nodeInitialize(STnode *node);  // runs the task until it returns

// Sets the status of the node and of its pipeline after an event that the node has sent.
int nodeSentEvent(STnode *node, int event, void *detail);

// Leaves NODE_DEINITIALIZE for the node, unless it has nothing to give back or was told already.
// With `keepPermanent`, nodes with permanent resources stay as they are. `force` wakes one that
// sleeps.
int nodeDeinitialize(STnode *node, int keepPermanent, int force);

// Events that wait for the nodes: the last one pushed is for the node that asks next.
constexpr int MAXRESPDEPTH = 10;
void stPushResponse(STnode *node, int event, void *detail);
void stPopResponse(STnode *node, int *event, void **detail);
