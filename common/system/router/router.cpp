#include "common/system/router/router.h"

#include "common/base/debug/assert.h"
#include "common/system/router/router_log.h"
#include "common/system/router/watch.h"
#include "kits/posix/posix.h"

namespace {

tx_queue *tx_MailBoxes[NUMBERIDS];
px_queue *mq_MailBoxes[NUMBERIDS];
bool missing_was_reported[NUMBERIDS];
router_watcher watch;

// Usually the module's start function wasn't called, or ran before router_init().
int report_missing(MODULE_ID module, const MESSAGE *message)
{
    if (!missing_was_reported[module])
        LOG_LINE(router_log_id, LOG_ERR, "no mailbox for %s (%d), msg %d LOST !!\n",
                 router_module_name(module), module, message->msgType);
    missing_was_reported[module] = true;
    return router_no_mailbox;
}

int deliver(MODULE_ID module, const MESSAGE *message, bool wait)
{
    if (module >= NUMBERIDS)
        return router_no_mailbox;
    if (tx_queue *queue = tx_MailBoxes[module]) {
        tx_status status = tx_queue_send(*queue, message, wait ? TX_WAIT_FOREVER : TX_NO_WAIT);
        if (status == TX_SUCCESS)
            return 0;
        return status == TX_QUEUE_FULL ? router_mailbox_full : router_no_mailbox;
    }
    if (px_queue *queue = mq_MailBoxes[module]) {
        constexpr px_time long_ago{};
        int error = px_queue_send(queue, message, sizeof *message, 0, wait ? nullptr : &long_ago);
        if (error == PX_ETIMEDOUT)
            return router_mailbox_full;
        DBG_ASSERT_TEXT_VALUE("mqretcode==0", error == 0, error);
        return 0;
    }
    return report_missing(module, message);
}

// Delivers the message, and shows it to the tests' watcher.
int deliver_watched(MODULE_ID module, const MESSAGE *message, bool wait)
{
    // The receiver may answer before deliver() returns.
    if (watch)
        watch(module, *message, 0);
    int result = deliver(module, message, wait);
    if (watch && result != 0)
        watch(module, *message, result);
    return result;
}

}  // namespace

int router_send_msg(MODULE_ID module, const MESSAGE *message)
{
    return deliver_watched(module, message, true);
}

int router_try_send_msg(MODULE_ID module, const MESSAGE *message)
{
    return deliver_watched(module, message, false);
}

int router_send_msg_nowait(MODULE_ID module, const MESSAGE *message)
{
    int result = deliver_watched(module, message, false);
    if (result != 0)
        LOG_LINE(router_log_id, LOG_ERR, "tx_queue_send() msg %d failed to %d, MSG LOST !!\n",
                 message->msgType, module);
    return result;
}

int router_register_queue(MODULE_ID module, tx_queue *queue)
{
    if (module >= NUMBERIDS)
        return -1;
    DBG_ASSERT_TEXT("mq_MailBoxes[ModID] == NULL", !mq_MailBoxes[module]);
    if (tx_MailBoxes[module])
        return -1;
    tx_MailBoxes[module] = queue;
    return 0;
}

int router_unregister_queue(MODULE_ID module)
{
    if (module >= NUMBERIDS)
        return -1;
    tx_MailBoxes[module] = nullptr;
    mq_MailBoxes[module] = nullptr;
    return 0;
}

int router_register_mailbox(MODULE_ID id, px_queue *queue)
{
    DBG_ASSERT(id < NUMBERIDS);
    DBG_ASSERT(mq_MailBoxes[id] == NULL);
    mq_MailBoxes[id] = queue;
    tx_MailBoxes[id] = nullptr;
    return static_cast<int>(id);
}

const char *router_module_name(MODULE_ID module)
{
    switch (module) {
#define MODULE(id, value, name)                                                                    \
    case id:                                                                                       \
        return name;
#include "common/system/router/modules.def"
    default:
        return "unknown module";
    }
}

void router_set_watcher(router_watcher watcher)
{
    watch = watcher;
}

void router_init()
{
    for (unsigned module = 0; module < NUMBERIDS; ++module)
        router_unregister_queue(static_cast<MODULE_ID>(module));
}
