#include "common/devices/delay/delay_mgr.h"

#include <algorithm>
#include <span>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/delay/delay_parts.h"
#include "kits/kernel/guards.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_DPRINTF);

constexpr unsigned queue_length = 10;

struct delay_subscription_t {
    MODULE_ID module;
    std::uint32_t period;
    bool repeat;
    std::uint32_t parameter;
    std::uint32_t remaining;  // ticks
};

struct {
    tx_thread thread;
    tx_queue queue;  // wakes the thread with a cancelled timer, or with null
    delay_timer_t *queue_storage[queue_length];

    tx_mutex lock;  // for all that follows
    delay_subscription_t subscriptions[MAX_SUBSCRIPTIONS];
    unsigned nSubscriptions;
    std::uint32_t last_tick;
} manager;

std::span<delay_subscription_t> subscriptions()
{
    return {manager.subscriptions, manager.nSubscriptions};
}

// Subtracts the ticks since the last call from what remains of each subscription.
void delay_mgr_advance()
{
    std::uint32_t now = tx_time_get();
    std::uint32_t elapsed = now - manager.last_tick;
    manager.last_tick = now;
    for (delay_subscription_t &subscription : subscriptions())
        subscription.remaining -= std::min(subscription.remaining, elapsed);
}

// Afterwards `remaining` is the next period, or 0 when no more notifications follow.
void notify(delay_subscription_t &subscription)
{
    MESSAGE message = {.msgType = MSG_DELAY_NOTIFY, .param1 = subscription.parameter};
    bool sent = router_send_msg_nowait(subscription.module, &message) == 0;
    if (!sent)
        LOG_LINE(log_id, LOG_ERR, "DelayMgr: ERROR! cannot send MSG_DELAY_NOTIFY to %u\n",
                 subscription.module);
    if (!sent || subscription.repeat)
        subscription.remaining = subscription.period;
}

// Notifies the modules that are due. Returns the ticks until the next one is.
std::uint32_t serve_subscriptions()
{
    mutex_guard guard{manager.lock};
    delay_mgr_advance();
    for (delay_subscription_t &subscription : subscriptions()) {
        if (subscription.remaining == 0)
            notify(subscription);
    }
    auto all = subscriptions();
    auto delivered = std::remove_if(all.begin(), all.end(), [](const auto &subscription) {
        return subscription.remaining == 0;
    });
    manager.nSubscriptions -= static_cast<unsigned>(all.end() - delivered);

    std::uint32_t next = TX_WAIT_FOREVER;
    for (const delay_subscription_t &subscription : subscriptions())
        next = std::min(next, subscription.remaining);
    return next;
}

void delay_mgr_thread(std::uintptr_t)
{
    timerdelay_init();
    SysWaitForInit();
    for (;;) {
        std::uint32_t wait = serve_subscriptions();
        delay_timer_t *cancelled = nullptr;
        tx_queue_receive(manager.queue, &cancelled, wait);
        if (cancelled)
            delay_timer_cancel_process(cancelled);
        delay_timer_expire();
    }
}

}  // namespace

void delay_send_request(delay_timer_t *cancelled)
{
    tx_queue_send(manager.queue, &cancelled, TX_NO_WAIT);
}

void delay_mgr_subscribe(MODULE_ID module, std::uint32_t ticks, bool repeat,
                         std::uint32_t parameter)
{
    mutex_guard guard{manager.lock};
    unsigned nSubscriptions = manager.nSubscriptions;
    if (nSubscriptions == MAX_SUBSCRIPTIONS)
        LOG_LINE(log_id, LOG_NOTICE,
                 "DelayMgr: WARNING: Subscribe FAILED. Max Subscriptions of %d exceeded.\n",
                 MAX_SUBSCRIPTIONS);
    DBG_ASSERT_VALUE(nSubscriptions < MAX_SUBSCRIPTIONS, nSubscriptions);
    delay_mgr_advance();
    manager.subscriptions[manager.nSubscriptions++] = {module, ticks, repeat, parameter, ticks};
    delay_send_request(nullptr);
    LOG_LINE(log_id, LOG_INFO, "DelayMgr subscribed module %d for a %s callback in %u ticks\n",
             module, repeat ? "repeating" : "one-shot", ticks);
}

int delay_mgr_unsubscribe(MODULE_ID module, std::uint32_t parameter)
{
    mutex_guard guard{manager.lock};
    auto all = subscriptions();
    auto found = std::ranges::find_if(all, [&](const delay_subscription_t &subscription) {
        return subscription.module == module && subscription.parameter == parameter;
    });
    if (found == all.end())
        return 0;
    std::move(found + 1, all.end(), found);
    --manager.nSubscriptions;
    return 1;
}

void delay_mgr_init()
{
    tx_mutex_create(manager.lock, "DelayMgr Mutex", false);
    tx_status txRetCode = tx_queue_create(manager.queue, "DelayMgr Msg Queue",
                                          sizeof(delay_timer_t *) / sizeof(std::uint32_t),
                                          manager.queue_storage, sizeof manager.queue_storage);
    DBG_ASSERT_VALUE(TX_SUCCESS == txRetCode, txRetCode);
    txRetCode = threads_start(manager.thread, "tDelayMgrRcvMsg", delay_mgr_thread,
                              {.stack_size = 4096, .priority = 13, .time_slice = 1});
    DBG_ASSERT_VALUE(TX_SUCCESS == txRetCode, txRetCode);
}
