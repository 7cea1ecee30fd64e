#include "kits/tcpip/sockets/socket_table.h"

#include <algorithm>
#include <deque>
#include <utility>
#include <vector>

#include "kits/kernel/kernel.h"

namespace tcpip {
namespace {

// Not on the thread's stack, because the thread may be deleted while it waits.
struct waiter {
    tm_fd_set sockets;
    bool is_due = false;
    tx_semaphore wake_up{.name = "socket"};
};

struct {
    std::array<socket_ptr, TM_MAX_SOCKETS> sockets;
    std::vector<std::shared_ptr<waiter>> waiters;
    std::deque<socket_ptr> callbacks_due;
} table;

void wake_waiters()
{
    for (;;) {
        auto due = std::ranges::find_if(table.waiters, &waiter::is_due);
        if (due == table.waiters.end())
            return;
        std::shared_ptr<waiter> waiting = *due;
        table.waiters.erase(due);
        tx_semaphore_put(waiting->wake_up);
    }
}

void run_callbacks()
{
    while (!table.callbacks_due.empty()) {
        socket_ptr source = std::move(table.callbacks_due.front());
        table.callbacks_due.pop_front();
        auto &callback = source->callback;
        int events = std::exchange(callback.pending, 0) & callback.wanted;
        if (events != 0 && source->number != no_number)
            callback.function(source->number, events, callback.user);
    }
}

}  // namespace

const std::array<socket_ptr, TM_MAX_SOCKETS> &all_sockets()
{
    return table.sockets;
}

socket_ptr find_socket(int number)
{
    return number >= 0 && number < TM_MAX_SOCKETS ? table.sockets[number] : nullptr;
}

bool has_free_number()
{
    return std::ranges::count(table.sockets, nullptr) != 0;
}

int enter_socket(socket_ptr entered)
{
    auto place = std::ranges::find(table.sockets, nullptr);
    entered->number = static_cast<int>(place - table.sockets.begin());
    *place = std::move(entered);
    return (*place)->number;
}

void remove_socket(socket &removed)
{
    report(removed, 0);
    socket_ptr &place = table.sockets[removed.number];
    removed.number = no_number;
    place = nullptr;
}

int fail_call(int error)
{
    if (tx_thread *thread = tx_thread_identify())
        thread->error = error;
    return -1;
}

void report(socket &source, int events)
{
    if (source.number == no_number)
        return;
    for (const auto &waiting : table.waiters)
        waiting->is_due = waiting->is_due || waiting->sockets[source.number];

    events &= source.callback.wanted;
    if (events != 0 && source.callback.pending == 0)
        table.callbacks_due.push_back(table.sockets[source.number]);
    source.callback.pending |= events;
}

void notify_socket_users()
{
    wake_waiters();
    run_callbacks();
}

bool wait_for_report(const tm_fd_set &sockets, std::uint32_t ticks)
{
    auto waiting = std::make_shared<waiter>(waiter{.sockets = sockets});
    table.waiters.push_back(waiting);
    bool reported = tx_semaphore_get(waiting->wake_up, ticks) == TX_SUCCESS;
    std::erase(table.waiters, waiting);
    return reported;
}

}  // namespace tcpip
