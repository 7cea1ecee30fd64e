/*
 * Keeps the registered services in a linked list and runs their functions in one thread.
 * Registering puts a service at the head of the list; the thread first walks the list for the init
 * functions, then starts the network's services, and from then on hands queued messages to the
 * service that each one names. net_app_init() waits on a semaphore for the first of these steps.
 */
#include "common/network/applications/net_app.h"

#include <iterator>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/threads/threads.h"
#include "common/network/log/net_log.h"
#include "common/network/threads/net_thread.h"
#include "kits/kernel/guards.h"

// Marks a live context, so that net_app_send_msg() can notice a handle that is none.
constexpr std::uint32_t NET_APP_CONTEXT_SIGNATURE = 0xB3C2D1E0;

struct app_ctxt_t {
    std::uint32_t signature;
    app_ctxt_t *next;
    const char *name;
    net_app_func_table functions;
};

namespace {

constexpr std::uint32_t init_timeout_ticks = 5 * TX_TICKS_PER_SECOND;

struct net_app_msg {
    app_ctxt_t *app;
    std::uint32_t values[3];
};

struct {
    tx_mutex lock;
    net_queue<net_app_msg, 40> queue;
    app_ctxt_t *newest = nullptr;
    tx_semaphore started;
    tx_thread thread;
} registry;

// A service may send as soon as it has its handle, so the queue is made with the lock.
void create_objects_once()
{
    // The name is null until the mutex has been created. Registration and net_app_init() both come
    // through here, whichever is first.
    if (registry.lock.name)
        return;
    net_check_created("NETAPP", "g_net_app_mtx", tx_mutex_create(registry.lock, "netApp", true));
    net_check_created("NETAPP", "g_msg_queue", registry.queue.create("netApp"));
}

void run_init_functions()
{
    // Held during all init functions, so a registration from another thread waits until the walk
    // is over.
    mutex_guard guard{registry.lock};
    for (app_ctxt_t *app = registry.newest; app; app = app->next) {
        if (app->functions.init)
            app->functions.init();
        NET_LOG(LOG_INFO, "NETAPP: %s init complete\n", app->name);
    }
}

void run_applications(std::uintptr_t)
{
    run_init_functions();
    // Comes before the services start, so their time doesn't count towards the limit in
    // net_app_init().
    tx_semaphore_put(registry.started);

    for (unsigned i = 0; i < std::size(net_log_submodule_names); ++i)
        logger_register_submodule(LOG_NETWORK, i, net_log_submodule_names[i]);
    net_app_start_services();

    for (;;) {
        auto [app, values] = registry.queue.receive();
        if (app->functions.message)
            app->functions.message(values[0], values[1], values[2]);
    }
}

}  // namespace

void net_app_register(const char *name, const net_app_func_table *func_table,
                      net_app_handle_t *hndl)
{
    DBG_ASSERT(name);
    DBG_ASSERT(func_table);
    DBG_ASSERT(hndl);
    create_objects_once();

    mutex_guard guard{registry.lock};
    // The lock is already held here, because the new context takes over the head of the list.
    auto *app =
        new (mem_system) app_ctxt_t{NET_APP_CONTEXT_SIGNATURE, registry.newest, name, *func_table};
    if (!app) {
        NET_LOG(LOG_ERR, "NETAPP: error allocating mem for app_ctxt_t\n");
        return;
    }
    registry.newest = app;
    *hndl = app;
}

void net_app_send_msg(net_app_handle_t hndl, std::uint32_t value1, std::uint32_t value2,
                      std::uint32_t value3)
{
    DBG_ASSERT(hndl);
    app_ctxt_t *app = hndl;
    DBG_ASSERT(app->signature == NET_APP_CONTEXT_SIGNATURE);
    // The context's address travels in the message; contexts are never freed, so it still holds
    // when the thread receives it.
    tx_status threadx_rcode = registry.queue.send({app, {value1, value2, value3}});
    if (threadx_rcode != TX_SUCCESS)
        NET_LOG(LOG_ERR, "NETAPP: error send g_msg_queue  (threadx_rcode=0x%02x)\n", threadx_rcode);
}

void net_app_init()
{
    net_check_created("NETAPP", "init semaphore",
                      tx_semaphore_create(registry.started, "netAppInit", 0));
    // The thread locks the mutex and reads the queue, so both must exist before it starts.
    create_objects_once();
    net_check_created("NETAPP", "thread task_net_drvr",
                      threads_start(registry.thread, "netApp", run_applications));

    tx_status threadx_rcode = tx_semaphore_get(registry.started, init_timeout_ticks);
    DBG_ASSERT_VALUE(threadx_rcode == TX_SUCCESS, threadx_rcode);
    tx_semaphore_delete(registry.started);
}
