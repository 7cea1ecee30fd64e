// What a node may become, send and meet in each status.

#include <cstdio>

#include "interpreter/dbg/dbg.h"
#include "interpreter/st/node.h"

namespace {

constexpr const char *statusNames[] = {nullptr,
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

using statusSet = std::uint32_t;

template <class... Status>
constexpr statusSet in(Status... statuses)
{
    return ((1u << statuses) | ... | 0u);
}

constexpr bool contains(statusSet set, int status)
{
    return set >> status & 1;
}

struct statusRule {
    int subject;  // a status or an event
    statusSet statuses;
};

template <std::size_t count>
statusSet statusesOf(const statusRule (&rules)[count], int subject)
{
    for (const statusRule &rule : rules)
        if (rule.subject == subject)
            return rule.statuses;
    return in();
}

// What a node may become from a status.
constexpr statusRule changes[] = {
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

constexpr statusSet atWork = in(NODE_STATUS_RUNNING, NODE_STATUS_INPUT_EOJ, NODE_STATUS_OUTPUT_EOJ,
                                NODE_STATUS_PURGED_CONSUME_MAILBOX);
constexpr statusSet canStop = in(NODE_STATUS_INITIALIZED, NODE_STATUS_SENT_CONTROL_EOJ) | atWork |
                              in(NODE_STATUS_DEINITIALIZING);
constexpr statusSet any = ~0u;

// What a node in one of these statuses may send. Nothing else may be sent at all.
constexpr statusRule controls[] = {
    {NODE_INITIALIZED, in(NODE_STATUS_INITIALIZING, NODE_STATUS_SLEEPING)},
    {NODE_INITIALIZED_FAILURE, in(NODE_STATUS_CREATED, NODE_STATUS_INITIALIZING)},
    {NODE_DEINITIALIZED, in(NODE_STATUS_INITIALIZED, NODE_STATUS_DEINITIALIZING)},
    {NODE_DEINITIALIZED_FAILURE, in(NODE_STATUS_DEINITIALIZING)},
    {NODE_EOJ_NORMAL, atWork},
    {NODE_EOJ_UEL, atWork},
    {NODE_EOJ_TIMEDOUT, atWork},
    {NODE_EOJ_ERROR, atWork},
    {NODE_EOJ_FLUSH, atWork},
    {NODE_INPUT_END_CHANNEL, atWork},
    {NODE_INPUT_EOJ, atWork},
    {NODE_INPUT_TIMEOUT, atWork},
    {NODE_EOJ_ABORTED, atWork | in(NODE_STATUS_DEINITIALIZING)},
    {NODE_EOJ_TERMINATED, atWork | in(NODE_STATUS_DEINITIALIZING)},
    {NODE_OUT_OF_MEMORY, in(NODE_STATUS_INITIALIZED, NODE_STATUS_RUNNING, NODE_STATUS_INPUT_EOJ)},
    {NODE_PURGED_SUCCESS, in(NODE_STATUS_RUNNING)},
    {NODE_PURGED_FAILURE, in(NODE_STATUS_RUNNING)},
    {NODE_ABORTED, canStop},
    {NODE_TERMINATED, canStop},
    {NODE_JOB_REQUEST, any},
    {STARTUP, any},
};

int validateStreamEvent(const char *operation, const STnode *node, int event)
{
    if (node->status == NODE_STATUS_RUNNING || node->status == NODE_STATUS_INPUT_EOJ)
        return 0;
    if (DBGenabled(DBGNODES))
        BIOSprintf("%s: failed %s: for %s {%s}\n", operation, nodeEventString(event), node->name,
                   nodeGetStatusName(node));
    return 1;
}

const char *lineName(int online)
{
    return online ? "on" : "off";
}

}  // namespace

const char *nodeStatusName(int status)
{
    static char text[32];
    if (status >= NODE_STATUS_CREATED && status <= NODE_STATUS_DELETED)
        return statusNames[status];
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
    bool allowed = force || (contains(statusesOf(changes, node->status), status) &&
                             !(status == NODE_STATUS_SENT_CONTROL_EOJ && node->outputLocked));
    if (!allowed) {
        if (DBGenabled(DBGNODES))
            BIOSprintf("nodeChangeStatus: %s: from %s to %s failed\n", node->name,
                       nodeGetStatusName(node), nodeStatusName(status));
        return 1;
    }
    DBGprint(DBGNODES, 0x40, "nodeChangeStatus: %s: from %s to %s\n", node->name,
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
    if (contains(statusesOf(controls, event), node->status))
        return 0;
    if (DBGenabled(DBGNODES))
        BIOSprintf("nodeValidateSendControl: illegal message %s, from node: %s {%s}\n",
                   STeventName(event), node->name, nodeGetStatusName(node));
    return 1;
}

int nodeCanSendControl(const STnode *node, int event)
{
    return !nodeValidateSendControl(node, event);
}

int nodeEndOfJob(int result)
{
    bool canBeSent = contains(statusesOf(controls, result), NODE_STATUS_RUNNING);
    return canBeSent ? result : NODE_INPUT_EOJ;
}

int nodeValidateInputEvent(const STnode *node, int event)
{
    return validateStreamEvent("nodeValidateInputEvent", node, event);
}

int nodeValidateOutputEvent(const STnode *node, int event)
{
    return validateStreamEvent("nodeValidateOutputEvent", node, event);
}

int inputOnline(const STnode *node)
{
    DBGassert(!nodeValidate(node));
    DBGprint(DBGSTATEMANAGER, 0x400, "inputOnline: %s %sline\n", node->name,
             lineName(node->online));
    return node->online;
}

int nodeSetOnline(STnode *node, int online)
{
    DBGassert(!nodeValidate(node));
    bool active = contains(
        in(NODE_STATUS_INITIALIZED, NODE_STATUS_RUNNING, NODE_STATUS_OUT_OF_MEMORY), node->status);
    DBGprint(DBGNODES, 0x40, "nodeSetOnline: %s {%s} %sline to %sline%s\n", node->name,
             nodeGetStatusName(node), lineName(node->online), lineName(online),
             active ? "" : ": not active state!");
    if (active)
        node->online = online;
    return 0;
}
