// events.h: the events that nodes, the state manager, the engine and the page queue exchange.
//
// They share one range of integers. Results of node input and output share it too: 0 and above are
// byte counts, what is negative is a node event.
#pragma once

#include <cstdint>

enum STnodeEvent : int {
    NODE_UNUSED = -100,
    NODE_RUN,

    // What the state manager tells a node.
    NODE_INITIALIZE,
    NODE_DEINITIALIZE,
    NODE_START_JOB,  // detail: the job
    NODE_RETURN,
    NODE_RESUME,
    NODE_ABORT,
    NODE_TERMINATE,

    // What a node answers and asks.
    NODE_INITIALIZED,
    NODE_INITIALIZED_FAILURE,
    NODE_DEINITIALIZED,
    NODE_DEINITIALIZED_FAILURE,
    NODE_EOJ_NORMAL,
    NODE_EOJ_UEL,
    NODE_EOJ_TIMEDOUT,
    NODE_EOJ_ABORTED,
    NODE_EOJ_TERMINATED,
    NODE_EOJ_ERROR,
    NODE_EOJ_FLUSH,  // the rest of the job's input is to be discarded
    NODE_OUT_OF_MEMORY,
    NODE_FAILURE,
    NODE_PURGE,
    NODE_PURGED_SUCCESS,
    NODE_PURGED_FAILURE,

    // Results of input and output.
    NODE_INPUT_END_CHANNEL,
    NODE_INPUT_EOJ,
    NODE_INPUT_EOP,
    NODE_INPUT_TIMEOUT,
    NODE_INPUT_NEEDED,
    NODE_INPUT_FAILURE,
    NODE_INPUT_OUT_OF_MEMORY,
    NODE_INPUT_QUOTA_EXCEEDED,  // consume first, then read on
    NODE_INPUT_MAILBOX_FULL,
    NODE_INPUT_DEADLOCK,
    NODE_CONSUME_RESET = -64,  // deliver again what isn't consumed
    NODE_CONSUME_MAILBOX_FULL,
    NODE_CONSUME_EOJ,
    NODE_CONSUME_DEADLOCK,

    NODE_JOB_REQUEST,  // detail: a job that is to run next
    NODE_JOB_ENDED,    // detail: the id of a job that is gone
    NODE_OUTPUT_FLUSH,
    NODE_ABORTED,
    NODE_TERMINATED,
    NODE_INPUT_OFFLINE
};

// Whether a node that sends this has done with its job.
constexpr bool eventEndsJob(int event)
{
    return (event >= NODE_EOJ_NORMAL && event <= NODE_EOJ_FLUSH) ||
           event == NODE_INPUT_END_CHANNEL || event == NODE_INPUT_EOJ ||
           event == NODE_INPUT_TIMEOUT;
}

enum STengineEvent : int {
    ENGINE_READY = 100,
    ENGINE_MOVING,
    COVEROPEN,
    COVERCLOSED,
    PAPERJAM,
    JAMCLEAR,
    PAPEROUT,
    PAPERIN,
    TRAY1INSERT,  // detail: the size of its paper; removals have no detail
    TRAY1REMOVE,
    TRAY2INSERT,
    TRAY2REMOVE,
    TRAY3INSERT,
    TRAY3REMOVE,
    MANUAL_FEED_ACTIVE,
    MANUAL_FEED_CLEAR,
    ENGTONERLOW = 139,
    ENGPAPEROUT = 141,  // detail: a paper source (OMPAPERSRC)
    ENGPAPERIN,
    PAGEINFO = 151  // the last that an engine reports
};

enum STstateEvent : int {
    STARTUP = 300,
    SHUTDOWN,
    ST_RESTART,
    ONLINE,
    OFFLINE,
    MSG_TIMEOUT,
    RDYMSG = 309,  // detail: the text for the display, as for the next two
    OPMSG,
    STMSG,
    CLEARMSG,
    KEYID,
    ST_ABORT,
    ST_TERMINATE,
    ST_RESET_NVRAM,
    ST_PURGE
};

enum STpageEvent : int {
    PAGEPRINT = 402,  // detail: the page request; asks whether the page may print
    JOBQEMPTY,        // detail: the job, as for all below
    PAGEDELETE,
    SIDEQUEUED,
    SIDECOMPLETE,
    PRINTOVERRUN,
    PAGE_COUNTER = 409  // no detail
};

// Names for reports. The first two answer null for other codes; the last two format these into a
// text that their next call overwrites.
const char *nodeEventName(int event);
const char *engineEventName(int event);   // of the engine, up to MANUAL_FEED_CLEAR, and of pages
const char *nodeEventString(int result);  // of nodes; "12 bytes" for a byte count
const char *STeventName(int event);       // of all

// Small numbers travel as the detail of an event, in place of a pointer.
inline void *STdetailOf(std::intptr_t number)
{
    return reinterpret_cast<void *>(number);
}

inline std::intptr_t STnumberIn(const void *detail)
{
    return reinterpret_cast<std::intptr_t>(detail);
}
