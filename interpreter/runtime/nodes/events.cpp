/*
 * Turns event numbers into names by searching tables of node, state and page events, and asks
 * BIOSEngineEventName about engine events. nodeEventName and engineEventName may find nothing and
 * return null, while nodeEventString and STeventName fall back on a text with the number. Each of
 * these two writes that text into its own static buffer, so its next fallback overwrites the last
 * one.
 */
#include "interpreter/runtime/nodes/events.h"

#include <cstdio>
#include <span>

#include "interpreter/runtime/bios/bios.h"

namespace {

struct event_name {
    int event;
    const char *name;
};

// The # operator takes the argument as it is spelled, so number and name cannot drift apart.
#define EVENT(event) {event, #event}

constexpr event_name node_events[] = {
    EVENT(NODE_UNUSED),
    EVENT(NODE_RUN),
    EVENT(NODE_INITIALIZE),
    EVENT(NODE_DEINITIALIZE),
    EVENT(NODE_START_JOB),
    EVENT(NODE_RETURN),
    EVENT(NODE_RESUME),
    EVENT(NODE_ABORT),
    EVENT(NODE_TERMINATE),
    EVENT(NODE_INITIALIZED),
    EVENT(NODE_INITIALIZED_FAILURE),
    EVENT(NODE_DEINITIALIZED),
    EVENT(NODE_DEINITIALIZED_FAILURE),
    EVENT(NODE_EOJ_NORMAL),
    EVENT(NODE_EOJ_UEL),
    EVENT(NODE_EOJ_TIMEDOUT),
    EVENT(NODE_EOJ_ABORTED),
    EVENT(NODE_EOJ_TERMINATED),
    EVENT(NODE_EOJ_ERROR),
    EVENT(NODE_EOJ_FLUSH),
    EVENT(NODE_OUT_OF_MEMORY),
    EVENT(NODE_FAILURE),
    EVENT(NODE_PURGE),
    EVENT(NODE_PURGED_SUCCESS),
    EVENT(NODE_PURGED_FAILURE),
    EVENT(NODE_INPUT_END_CHANNEL),
    EVENT(NODE_INPUT_EOJ),
    EVENT(NODE_INPUT_EOP),
    EVENT(NODE_INPUT_TIMEOUT),
    EVENT(NODE_INPUT_NEEDED),
    EVENT(NODE_INPUT_FAILURE),
    EVENT(NODE_INPUT_OUT_OF_MEMORY),
    EVENT(NODE_INPUT_QUOTA_EXCEEDED),
    EVENT(NODE_INPUT_MAILBOX_FULL),
    EVENT(NODE_INPUT_DEADLOCK),
    EVENT(NODE_CONSUME_RESET),
    EVENT(NODE_CONSUME_MAILBOX_FULL),
    EVENT(NODE_CONSUME_EOJ),
    EVENT(NODE_CONSUME_DEADLOCK),
    EVENT(NODE_JOB_REQUEST),
    EVENT(NODE_JOB_ENDED),
    EVENT(NODE_OUTPUT_FLUSH),
    EVENT(NODE_ABORTED),
    EVENT(NODE_TERMINATED),
    EVENT(NODE_INPUT_OFFLINE),
};

constexpr event_name state_events[] = {
    EVENT(STARTUP), EVENT(SHUTDOWN),    EVENT(ST_RESTART),   EVENT(ONLINE),   EVENT(OFFLINE),
    EVENT(RDYMSG),  EVENT(MSG_TIMEOUT), EVENT(OPMSG),        EVENT(STMSG),    EVENT(CLEARMSG),
    EVENT(KEYID),   EVENT(ST_ABORT),    EVENT(ST_TERMINATE), EVENT(ST_PURGE), EVENT(ST_RESET_NVRAM),
};

constexpr event_name page_events[] = {
    EVENT(PAGEPRINT),    EVENT(JOBQEMPTY),    EVENT(PAGEDELETE),   EVENT(SIDEQUEUED),
    EVENT(SIDECOMPLETE), EVENT(PRINTOVERRUN), EVENT(PAGE_COUNTER),
};

#undef EVENT

// Returns the first match, or null when the table lacks the number.
const char *find_name(std::span<const event_name> names, int event)
{
    for (const event_name &entry : names)
        if (entry.event == event)
            return entry.name;
    return nullptr;
}

}  // namespace

const char *nodeEventName(int event)
{
    return find_name(node_events, event);
}

const char *engineEventName(int event)
{
    if (event >= ENGINE_READY && event <= MANUAL_FEED_CLEAR)
        return BIOSEngineEventName(event);
    return find_name(page_events, event);
}

const char *nodeEventString(int result)
{
    // Long enough for the longest fallback: "unknown event -2147483648" takes 25 characters and
    // the closing zero.
    static char text[32];
    if (const char *name = nodeEventName(result))
        return name;
    // A result that is no event is taken as a byte count unless it is negative: 512 without a name
    // gives "512 bytes".
    std::snprintf(text, sizeof text, result < 0 ? "unknown event %d" : "%d bytes", result);
    return text;
}

// The order of the searches decides when tables share a number: state events come before node
// events, and those before engine and page events.
const char *STeventName(int event)
{
    static char text[120];
    if (const char *name = find_name(state_events, event))
        return name;
    if (const char *name = nodeEventName(event))
        return name;
    if (const char *name = engineEventName(event))
        return name;

    // Engines report their state in the low byte of an event.
    int engine_event = event & 0xFF;
    // Tried only after the whole number has failed, because the mask drops the upper bits: 0x1234
    // is looked up as 0x34.
    if (engine_event >= ENGINE_READY && engine_event <= PAGEINFO)
        return BIOSEngineEventName(engine_event);
    // Prints the whole event, not just its low byte, so that the upper bits are not lost.
    std::snprintf(text, sizeof text, "unknown event %d", event);
    return text;
}
