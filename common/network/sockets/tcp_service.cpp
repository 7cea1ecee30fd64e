/*
 * Runs a listening port in a thread of its own, which sleeps on an event flag and, when woken,
 * follows the switch, removes finished clients and accepts new ones. Each accepted client gets a
 * thread that calls the definition's `serve`, then closes the socket, marks itself done and wakes
 * the service thread. Only the service thread adds or removes clients, so the list has no lock.
 */
#include "common/network/sockets/tcp_service.h"

#include <utility>

#include "common/base/threads/threads.h"
#include "common/network/listen/net_listen.h"
#include "common/network/threads/client_threads.h"
#include "common/network/threads/net_thread.h"
#include "kits/tcpip/sockets.h"

void tcp_service::start(const tcp_service_definition &definition)
{
    // The flags must exist before `definition_` is set, since update() takes that as the sign that
    // it may use them.
    net_check_created(definition.name, "events", tx_event_flags_create(wake_, definition.name));
    definition_ = &definition;
    auto entry = [](std::uintptr_t self) { reinterpret_cast<tcp_service *>(self)->run(); };
    net_check_created(definition.name, "thread",
                      threads_start(thread_, definition.name, entry,
                                    {.argument = reinterpret_cast<std::uintptr_t>(this)}));
}

void tcp_service::update()
{
    if (definition_)
        tx_event_flags_set(wake_, 1, TX_OR);
}

void tcp_service::run()
{
    for (;;) {
        follow_switch();
        remove_done_clients(clients_);
        accept_clients();
        std::uint32_t ticks = TX_WAIT_FOREVER;
        // Whoever is still in the backlog found no room. No event tells when a client has been
        // waited for too long, so the thread looks again after a pause.
        if (has_waiting_client()) {
            definition_->place->want();
            end_client();
            ticks = host_pause_ticks;
        }
        std::uint32_t events;
        tx_event_flags_get(wake_, 1, TX_OR_CLEAR, &events, ticks);
    }
}

void tcp_service::follow_switch()
{
    if (definition_->is_enabled() == (listening_ >= 0))
        return;
    if (listening_ >= 0) {
        tfClose(std::exchange(listening_, -1));
        return;
    }
    auto on_client = [](int, int, void *self) { static_cast<tcp_service *>(self)->update(); };
    listening_ = net_listen(definition_->name, definition_->port, on_client, this);
}

bool tcp_service::has_waiting_client() const
{
    tm_fd_set listening;
    return listening_ >= 0 && tfSelect(&listening.set(listening_), nullptr, 0) > 0;
}

void tcp_service::end_client()
{
    // A client whose job is under way holds the printer or the scanner, not this place, and stays.
    client *leaving = next_client_to_leave(clients_, [this](const client &each) {
        return !each.is_leaving && each.host().holds(*definition_->place) &&
               each.host().is_in_the_way();
    });
    if (!leaving)
        return;
    leaving->is_leaving = true;
    // The client's thread still uses the socket, so it is only shut down here; that thread closes
    // it once `serve` returns.
    tfShutdown(leaving->socket, TM_SHUT_RDWR);
}

void tcp_service::accept_clients()
{
    auto entry = [](std::uintptr_t argument) {
        auto &self = *reinterpret_cast<client *>(argument);
        self.service->definition_->serve(self);
        if (self.has_lost_job)
            tfAbort(self.socket);
        else
            tfClose(self.socket);
        // Comes after the closing, since from here on the service thread may terminate this thread
        // and free `self`.
        self.is_done = true;
        self.service->update();
    };
    while (listening_ >= 0 && clients_.size() < definition_->most_clients) {
        int socket = tfAccept(listening_);
        if (socket < 0)
            return;
        // A std::list keeps its elements in place, so the thread can hold a pointer to this one
        // while others come and go.
        client &added = clients_.emplace_back();
        added.service = this;
        added.socket = socket;
        added.wait.hold(*definition_->place);
        if (threads_start(added.thread, definition_->client_thread_name, entry,
                          {.argument = reinterpret_cast<std::uintptr_t>(&added)}) != TX_SUCCESS) {
            tfAbort(socket);
            clients_.pop_back();
        }
    }
}
