// client_threads.h: the clients of a server that gives each a thread of its own.
//
// A client has a `thread`, `is_done`, which the thread sets at its end, the `number()` of its
// socket, and `host()`, the host_wait of whoever waits for the client.
#pragma once

#include <list>

#include "common/base/threads/threads.h"
#include "common/system/pipes/host_patience.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/sockets.h"

// Removes those that are done, with their threads.
template <typename Client>
void remove_done_clients(std::list<Client> &clients)
{
    clients.remove_if([](Client &each) {
        if (!each.is_done)
            return false;
        tx_thread_terminate(each.thread);  // it may have been preempted in its last call
        threads_delete(each.thread);
        return true;
    });
}

// Whose place a new client gets: among those for which `may_leave` is true, the one that loses
// least (host_patience.h), and among equals the one that has been waited for longest. Null when
// there is none.
//
// A client whose data lie unread isn't waited for, though its thread may not have noticed yet. So
// it stays, unless it takes no answers.
template <typename Client, typename Condition>
Client *next_client_to_leave(std::list<Client> &clients, Condition may_leave)
{
    auto leaves_before = [](const Client &each, const Client &other) {
        const std::uint32_t patience = host_patience_in(each.host().stage()).wanted;
        const std::uint32_t other_patience = host_patience_in(other.host().stage()).wanted;
        return patience != other_patience ? patience < other_patience
                                          : each.host().ticks() > other.host().ticks();
    };
    auto waits_for_printer = [](const Client &each) {
        int bytes = 0;
        tm_fd_set takes_answers;
        return tfIoctl(each.number(), TM_FIONREAD, &bytes) == 0 && bytes > 0 &&
               tfSelect(nullptr, &takes_answers.set(each.number()), 0) > 0;
    };
    Client *next = nullptr;
    for (Client &each : clients) {
        if (may_leave(each) && !waits_for_printer(each) && (!next || leaves_before(each, *next)))
            next = &each;
    }
    return next;
}
