#include "common/network/http/listener.h"

#include <algorithm>
#include <deque>
#include <list>
#include <map>

#include "common/base/debug/assert.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/http/connection.h"
#include "common/network/http/log.h"
#include "common/network/http/registry.h"
#include "common/network/http/response.h"
#include "common/network/http/socket_transport.h"
#include "common/network/http/timing.h"
#include "common/network/http/tls/tls_transport.h"
#include "common/network/listen/net_listen.h"
#include "common/network/threads/client_threads.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::size_t most_refused_sockets = 8;

enum listener_event : std::uint32_t {
    ports_changed = 0x1,
    client_waits = 0x2,
    client_done = 0x4,
};

struct client {
    explicit client(int number) : socket{number} {}
    std::uint16_t port() const { return socket.local_address().port; }
    int number() const { return socket.number(); }
    const host_wait &host() const { return socket.host(); }

    socket_transport socket;
    tx_thread thread;
    bool is_done = false;
};

// A client that found no place. Its socket stays open until it has had time to read the answer.
struct refused_client {
    int socket;
    http_deadline close_at{http_linger_ticks};
};

// Only the listener's thread changes the containers.
struct {
    tx_thread thread;
    tx_event_flags events;
    std::map<std::uint16_t, int> sockets_by_port;
    // Never destroyed: at the program's exit there is no thread left that could close sockets.
    std::list<client> &clients = *new std::list<client>;
    std::deque<refused_client> refused;
} listener;

void signal(listener_event event)
{
    tx_event_flags_set(listener.events, event, TX_OR);
}

std::uint32_t wait_for(std::uint32_t events, std::uint32_t ticks)
{
    std::uint32_t actual = 0;
    tx_event_flags_get(listener.events, events, TX_OR_CLEAR, &actual, ticks);
    return actual;
}

// --- a client's thread

void serve(client &self)
{
    if (self.port() != https_port)
        http_serve_connection(self.socket);
    else if (std::unique_ptr<transport> session = tls_accept(self.socket))
        http_serve_connection(*session);
}

void run_client(std::uintptr_t argument)
{
    auto &self = *reinterpret_cast<client *>(argument);
    serve(self);
    self.is_done = true;
    signal(client_done);
}

// --- places for clients

unsigned connections_of(std::uint16_t port)
{
    return std::ranges::count_if(listener.clients,
                                 [=](const client &each) { return each.port() == port; });
}

// Returns false when all places are taken by clients with requests that go on.
bool make_room(std::uint16_t port)
{
    for (;;) {
        remove_done_clients(listener.clients);
        bool port_is_full = connections_of(port) >= http_most_connections_of_port;
        if (!port_is_full && listener.clients.size() < http_most_connections)
            return true;
        client *leaving = next_client_to_leave(listener.clients, [=](const client &each) {
            return (!port_is_full || each.port() == port) && !each.socket.is_broken() &&
                   (each.socket.may_have_left || each.host().is_in_the_way());
        });
        if (!leaving)
            return false;
        leaving->socket.cancel();  // if its resource is slow to notice, another is tried
        wait_for(client_done, TX_TICKS_PER_SECOND);
    }
}

void close_refused_clients()
{
    while (!listener.refused.empty() && (listener.refused.front().close_at.has_passed() ||
                                         listener.refused.size() > most_refused_sockets)) {
        tfClose(listener.refused.front().socket);
        listener.refused.pop_front();
    }
}

// A TLS client is only disconnected: an answer would need a handshake, and so a thread.
void refuse(int socket, std::uint16_t port)
{
    HTTP_LOG(LOG_NOTICE, "all connections for port %u are busy\n", port);
    if (port != https_port) {
        std::string answer = http_error_response(http_service_unavailable, true);
        tfSend(socket, answer.data(), static_cast<int>(answer.size()), TM_MSG_DONTWAIT);
    }
    tfShutdown(socket, TM_SHUT_WR);
    listener.refused.push_back({socket});
    close_refused_clients();
}

void admit(int socket, std::uint16_t port)
{
    if (!make_room(port))
        return refuse(socket, port);
    client &added = listener.clients.emplace_back(socket);
    if (threads_start(added.thread, "HTTP Connection", run_client,
                      {.argument = reinterpret_cast<std::uintptr_t>(&added)}) != TX_SUCCESS)
        listener.clients.pop_back();
}

// One client from each port in turn, so that a flood on one port doesn't shut out the others.
void accept_clients()
{
    for (auto [port, listening] : listener.sockets_by_port) {
        int socket = tfAccept(listening);
        if (socket >= 0) {
            admit(socket, port);
            signal(client_waits);  // there may be more
        }
    }
}

// --- ports

void open_port(std::uint16_t port)
{
    int socket = net_listen("HTTP", port, [](int, int, void *) { signal(client_waits); });
    if (socket >= 0)
        listener.sockets_by_port[port] = socket;
}

void update_ports()
{
    const std::set<std::uint16_t> wanted = http_registry_ports();
    for (auto [port, socket] : listener.sockets_by_port) {
        if (!wanted.contains(port))
            tfClose(socket);
    }
    std::erase_if(listener.sockets_by_port,
                  [&](const auto &entry) { return !wanted.contains(entry.first); });
    for (std::uint16_t port : wanted) {
        if (!listener.sockets_by_port.contains(port))
            open_port(port);
    }
}

void run_listener(std::uintptr_t)
{
    SysWaitForInit();
    update_ports();
    for (;;) {
        std::uint32_t ticks =
            listener.refused.empty() ? TX_WAIT_FOREVER : listener.refused.front().close_at.left();
        if (wait_for(ports_changed | client_waits | client_done, ticks) & ports_changed)
            update_ports();
        remove_done_clients(listener.clients);
        close_refused_clients();
        accept_clients();
    }
}

}  // namespace

void http_listener_init()
{
    tx_event_flags_create(listener.events, "http listener");
    // Whoever comes when a port is full is refused at once. So clients have to hurry as soon as
    // there are half as many as a port may have.
    host_places::web_connection.watch(
        [] { return listener.clients.size() > http_most_connections_of_port / 2; });
    tx_status status = threads_start(listener.thread, "HTTP Listener", run_listener);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}

void http_listener_update_ports()
{
    signal(ports_changed);
}

unsigned http_listener_connections()
{
    return static_cast<unsigned>(listener.clients.size());
}

// No kernel call lies between the first client and the last, so the list stays as it is.
bool http_listener_has_client(const tm_sockaddr &address)
{
    return address == tm_sockaddr{} ||
           std::ranges::any_of(listener.clients, [&](const client &each) {
               return !each.is_done && !each.socket.is_broken() &&
                      !each.socket.has_client_closed() && each.socket.client_address() == address;
           });
}
