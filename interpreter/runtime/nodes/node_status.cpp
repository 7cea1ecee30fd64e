// What a node may become, send and meet in each status.

#include <cstdio>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/trace.h"

namespace {

// By STnodeStatus.
constexpr const char *status_names[] = {nullptr,
                                        "CREATED",
                                        "INITIALIZING",
                                        "INITIALIZED",
                                        "INITIALIZED_FAILURE",
                                        "DEINITIALIZING",
                                        "DEINITIALIZED",
                                        "SLEEPING",
                                        "RUNNING",
                                        "OUT_OF_MEMORY",
                                        "INPUT_EOJ",
                                        "OUTPUT_EOJ",
                                        "PURGING_CONSUME_MAILBOX",
                                        "PURGED_CONSUME_MAILBOX",
                                        "SENT_CONTROL_EOJ",
                                        "RETURNING",
                                        "RETURNED",
                                        "DELETED"};

using status_set = std::uint32_t;

template <class... Status>
constexpr status_set in(Status... statuses)
{
    return ((1u << statuses) | ... | 0u);
}

constexpr bool contains(status_set set, int status)
{
    return set >> status & 1;
}

struct status_rule {
    int subject;  // a status or an event
    status_set statuses;
};

template <std::size_t count>
status_set statuses_of(const status_rule (&rules)[count], int subject)
{
    for (const status_rule &rule : rules)
        if (rule.subject == subject)
            return rule.statuses;
    return in();
}

// What a node may become from a status.
constexpr status_rule changes[] = {
    {NODE_STATUS_CREATED, in(NODE_STATUS_INITIALIZING, NODE_STATUS_RETURNED, NODE_STATUS_DELETED)},
    {NODE_STATUS_INITIALIZING, in(NODE_STATUS_INITIALIZED, NODE_STATUS_INITIALIZED_FAILURE)},
    {NODE_STATUS_INITIALIZED, in(NODE_STATUS_CREATED, NODE_STATUS_DEINITIALIZING,
                                 NODE_STATUS_SLEEPING, NODE_STATUS_RUNNING)},
    {NODE_STATUS_INITIALIZED_FAILURE,
     in(NODE_STATUS_CREATED, NODE_STATUS_RETURNED, NODE_STATUS_DELETED)},
    {NODE_STATUS_DEINITIALIZING,
     in(NODE_STATUS_CREATED, NODE_STATUS_DEINITIALIZED, NODE_STATUS_SLEEPING)},
    {NODE_STATUS_SLEEPING, in(NODE_STATUS_INITIALIZING, NODE_STATUS_INITIALIZED,
                              NODE_STATUS_DEINITIALIZING, NODE_STATUS_DELETED)},
    {NODE_STATUS_RUNNING, in(NODE_STATUS_OUT_OF_MEMORY, NODE_STATUS_INPUT_EOJ,
                             NODE_STATUS_OUTPUT_EOJ, NODE_STATUS_PURGING_CONSUME_MAILBOX,
                             NODE_STATUS_PURGED_CONSUME_MAILBOX, NODE_STATUS_SENT_CONTROL_EOJ)},
    {NODE_STATUS_OUT_OF_MEMORY, in(NODE_STATUS_RUNNING)},
    {NODE_STATUS_INPUT_EOJ, in(NODE_STATUS_OUT_OF_MEMORY, NODE_STATUS_INPUT_EOJ,
                               NODE_STATUS_OUTPUT_EOJ, NODE_STATUS_SENT_CONTROL_EOJ)},
    {NODE_STATUS_OUTPUT_EOJ, in(NODE_STATUS_INITIALIZED, NODE_STATUS_PURGING_CONSUME_MAILBOX,
                                NODE_STATUS_PURGED_CONSUME_MAILBOX, NODE_STATUS_SENT_CONTROL_EOJ)},
    {NODE_STATUS_PURGING_CONSUME_MAILBOX, in(NODE_STATUS_PURGED_CONSUME_MAILBOX)},
    {NODE_STATUS_PURGED_CONSUME_MAILBOX, in(NODE_STATUS_SENT_CONTROL_EOJ)},
    {NODE_STATUS_SENT_CONTROL_EOJ, in(NODE_STATUS_INITIALIZED)},
    {NODE_STATUS_RETURNING, in(NODE_STATUS_RETURNED)},
    {NODE_STATUS_RETURNED, in(NODE_STATUS_DELETED)},
};

constexpr status_set at_work = in(NODE_STATUS_RUNNING, NODE_STATUS_INPUT_EOJ,
                                  NODE_STATUS_OUTPUT_EOJ, NODE_STATUS_PURGED_CONSUME_MAILBOX);
constexpr status_set can_stop =
    at_work | in(NODE_STATUS_INITIALIZED, NODE_STATUS_SENT_CONTROL_EOJ, NODE_STATUS_DEINITIALIZING);
constexpr status_set any = ~0u;

// What a node in one of these statuses may send. Nothing else may be sent at all.
constexpr status_rule controls[] = {
    {NODE_INITIALIZED, in(NODE_STATUS_INITIALIZING, NODE_STATUS_SLEEPING)},
    {NODE_INITIALIZED_FAILURE, in(NODE_STATUS_CREATED, NODE_STATUS_INITIALIZING)},
    {NODE_DEINITIALIZED, in(NODE_STATUS_INITIALIZED, NODE_STATUS_DEINITIALIZING)},
    {NODE_DEINITIALIZED_FAILURE, in(NODE_STATUS_DEINITIALIZING)},
    {NODE_EOJ_NORMAL, at_work},
    {NODE_EOJ_UEL, at_work},
    {NODE_EOJ_TIMEDOUT, at_work},
    {NODE_EOJ_ERROR, at_work},
    {NODE_EOJ_FLUSH, at_work},
    {NODE_INPUT_END_CHANNEL, at_work},
    {NODE_INPUT_EOJ, at_work},
    {NODE_INPUT_TIMEOUT, at_work},
    {NODE_EOJ_ABORTED, at_work | in(NODE_STATUS_DEINITIALIZING)},
    {NODE_EOJ_TERMINATED, at_work | in(NODE_STATUS_DEINITIALIZING)},
    {NODE_OUT_OF_MEMORY, in(NODE_STATUS_INITIALIZED, NODE_STATUS_RUNNING, NODE_STATUS_INPUT_EOJ)},
    {NODE_PURGED_SUCCESS, in(NODE_STATUS_RUNNING)},
    {NODE_PURGED_FAILURE, in(NODE_STATUS_RUNNING)},
    {NODE_ABORTED, can_stop},
    {NODE_TERMINATED, can_stop},
    {NODE_JOB_REQUEST, any},
    {STARTUP, any},
};

int validate_stream_event(const char *operation, const STnode *node, int event)
{
    if (node->status == NODE_STATUS_RUNNING || node->status == NODE_STATUS_INPUT_EOJ)
        return 0;
    DBGwarn(DBGNODES, "%s: failed %s: for %s {%s}\n", operation, nodeEventString(event), node->name,
            nodeGetStatusName(node));
    return 1;
}

const char *line_name(int online)
{
    return online ? "on" : "off";
}

}  // namespace

const char *nodeStatusName(int status)
{
    static char text[32];
    if (status >= NODE_STATUS_CREATED && status <= NODE_STATUS_DELETED)
        return status_names[status];
    std::snprintf(text, sizeof text, "unknown node status %d", status);
    return text;
}

const char *nodeGetStatusName(const STnode *node)
{
    return nodeStatusName(node->status);
}

int nodeChangeStatus(STnode *node, int status, int force)
{
    DBGassert(!nodeValidate(node));
    bool known = node->status >= NODE_STATUS_CREATED && node->status <= NODE_STATUS_DELETED;
    if (!force && (!known || node->status == NODE_STATUS_DEINITIALIZED)) {
        BIOSprintf("nodeValidateChangeStatus: %s to %d\n", nodeGetStatusName(node), status);
        DBGstop();
    }
    bool allowed = force || (contains(statuses_of(changes, node->status), status) &&
                             !(status == NODE_STATUS_SENT_CONTROL_EOJ && node->outputLocked));
    if (!allowed) {
        DBGwarn(DBGNODES, "nodeChangeStatus: %s: from %s to %s failed\n", node->name,
                nodeGetStatusName(node), nodeStatusName(status));
        return 1;
    }
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeChangeStatus: %s: from %s to %s\n", node->name,
             nodeGetStatusName(node), nodeStatusName(status));
    node->status = status;
    return 0;
}

int nodeForceSleeping(STnode *node)
{
    node->status = NODE_STATUS_SLEEPING;
    return 0;
}

int nodeValidateSendControl(const STnode *node, int event)
{
    DBGassert(!nodeValidate(node));
    if (contains(statuses_of(controls, event), node->status))
        return 0;
    DBGwarn(DBGNODES, "nodeValidateSendControl: illegal message %s, from node: %s {%s}\n",
            STeventName(event), node->name, nodeGetStatusName(node));
    return 1;
}

int nodeCanSendControl(const STnode *node, int event)
{
    return !nodeValidateSendControl(node, event);
}

int nodeEndOfJob(int result)
{
    bool can_be_sent = contains(statuses_of(controls, result), NODE_STATUS_RUNNING);
    return can_be_sent ? result : NODE_INPUT_EOJ;
}

int nodeValidateInputEvent(const STnode *node, int event)
{
    return validate_stream_event("nodeValidateInputEvent", node, event);
}

int nodeValidateOutputEvent(const STnode *node, int event)
{
    return validate_stream_event("nodeValidateOutputEvent", node, event);
}

int inputOnline(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGSTATEMANAGER, ST_TRACE_ONLINE, "inputOnline: %s %sline\n", node->name,
             line_name(node->online));
    return node->online;
}

int nodeSetOnline(STnode *node, int online)
{
    DBGassert(!nodeValidate(node));
    bool active = contains(
        in(NODE_STATUS_INITIALIZED, NODE_STATUS_RUNNING, NODE_STATUS_OUT_OF_MEMORY), node->status);
    DBGprint(DBGNODES, NODE_TRACE_LIFE, "nodeSetOnline: %s {%s} %sline to %sline%s\n", node->name,
             nodeGetStatusName(node), line_name(node->online), line_name(online),
             active ? "" : ": not active state!");
    if (active)
        node->online = online;
    return 0;
}
