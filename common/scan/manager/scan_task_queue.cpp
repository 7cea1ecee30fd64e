#include "common/scan/manager/scan_task_queue.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/lists/list.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr int max_requests = 10;
constexpr std::int32_t lock_patience_usec = 1'000'000;
constexpr std::uint32_t SCAN_TASK_REQUEST_COOKIE = 0xADB7305F;

struct scan_request {
    ATLISTENTRY node;  // first, so that a link is its request
    std::uint32_t cookie;
    std::uint32_t id;
    scan_msg_t message;

    static scan_request *of(ATLISTENTRY *node)
    {
        auto request = reinterpret_cast<scan_request *>(node);
        DBG_ASSERT_TEXT("request->cookie==SCAN_TASK_REQUEST_COOKIE",
                        !request || request->cookie == SCAN_TASK_REQUEST_COOKIE);
        return request;
    }
};

struct {
    scan_request requests[max_requests];
    ATLISTENTRY free, ready;
    int num_free, num_ready;
    scan_request *running;
    std::uint32_t last_id;
    scos_sem lock;
    scos_sem ready_signal;  // posted for each request, also when there was no room for it
} task_queue;

class queue_guard {
public:
    queue_guard()
    {
        SCANERR scerr = scos_sem_timedwait(task_queue.lock, lock_patience_usec);
        DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    }
    ~queue_guard() { scos_sem_post(task_queue.lock); }
    queue_guard(const queue_guard &) = delete;
    queue_guard &operator=(const queue_guard &) = delete;
};

void make_free(scan_request *request)
{
    *request = {.cookie = SCAN_TASK_REQUEST_COOKIE};
    ATInsertTailList(&task_queue.free, &request->node);
    ++task_queue.num_free;
}

// The caller holds the lock, here and in the next two.
SCANERR add(const scan_msg_t &message, std::uint32_t &id)
{
    scan_request *request = scan_request::of(ATRemoveHeadList(&task_queue.free));
    if (!request)
        return SCANERR_OUT_OF_MEMORY;
    --task_queue.num_free;
    if (++task_queue.last_id == 0)
        ++task_queue.last_id;
    id = request->id = task_queue.last_id;
    request->message = message;
    ATInsertTailList(&task_queue.ready, &request->node);
    ++task_queue.num_ready;
    return SCANERR_NONE;
}

scan_request *find_ready(std::uint32_t id)
{
    ATLISTENTRY *node = ATListHead(&task_queue.ready);
    while (node && scan_request::of(node)->id != id)
        node = ATListNext(&task_queue.ready, node);
    return scan_request::of(node);
}

bool is_running(std::uint32_t id)
{
    return task_queue.running && task_queue.running->id == id;
}

}  // namespace

void scan_task_queue_init()
{
    ATInitList(&task_queue.free);
    ATInitList(&task_queue.ready);
    for (scan_request &request : task_queue.requests)
        make_free(&request);
    scos_sem_init(task_queue.lock, "/scantq", 1);
    scos_sem_init(task_queue.ready_signal, "/scantq123", 0);
}

SCANERR scan_task_queue_add_task(const scan_msg_t &message, std::uint32_t &id)
{
    SCANERR scerr;
    {
        queue_guard guard;
        scerr = add(message, id);
    }
    scos_sem_post(task_queue.ready_signal);
    scanlog_print2("%s scerr=%d id=%d\n", __func__, scerr, scerr == SCANERR_NONE ? id : 0);
    return scerr;
}

SCANERR scan_task_queue_try_add_task(const scan_msg_t &message, std::uint32_t &id)
{
    if (scos_sem_trywait(task_queue.lock) != SCANERR_NONE)
        return SCANERR_BUSY;
    SCANERR scerr = add(message, id);
    scos_sem_post(task_queue.lock);
    scos_sem_post(task_queue.ready_signal);
    return scerr;
}

void scan_task_queue_get_next(scan_msg_t &message, std::uint32_t &id)
{
    for (;;) {
        {
            queue_guard guard;
            if (scan_request *request = scan_request::of(ATRemoveHeadList(&task_queue.ready))) {
                --task_queue.num_ready;
                task_queue.running = request;
                message = request->message;
                id = request->id;
                return;
            }
        }
        scos_sem_wait(task_queue.ready_signal);
    }
}

void scan_task_queue_release(std::uint32_t id)
{
    queue_guard guard;
    DBG_ASSERT_TEXT("task_queue.running->id==id", is_running(id));
    make_free(std::exchange(task_queue.running, nullptr));
}

SCANERR scan_task_queue_cancel_task(std::uint32_t id)
{
    queue_guard guard;
    if (is_running(id)) {
        scanlog_print2("%s id=%d is busy\n", __func__, id);
        return SCANERR_BUSY;
    }
    scan_request *request = find_ready(id);
    if (!request) {
        scanlog_print2("%s id=%d is unknown\n", __func__, id);
        return SCANERR_NO_ENTRY;
    }
    ATRemoveEntryList(&request->node);
    --task_queue.num_ready;
    make_free(request);
    return SCANERR_NONE;
}

scan_request_status scan_task_queue_status(std::uint32_t id)
{
    queue_guard guard;
    if (is_running(id))
        return scan_request_status::running;
    return find_ready(id) ? scan_request_status::waiting : scan_request_status::unknown;
}

SCANERR scan_task_queue_tell_running(scos_mq &queue, const scan_msg_t &message)
{
    queue_guard guard;  // the request doesn't end meanwhile
    return task_queue.running ? scos_mq_send_nowait(queue, message) : SCANERR_NO_ENTRY;
}

void scan_task_queue_when_idle(void (*action)())
{
    queue_guard guard;
    if (!task_queue.running)
        action();
}

void scan_task_queue_dump()
{
    queue_guard guard;
    scanlog_print1("free=%d ready=%d running=%p\n", task_queue.num_free, task_queue.num_ready,
                   task_queue.running);
}
