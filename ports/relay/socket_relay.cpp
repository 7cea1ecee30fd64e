/*
 * Bridges host sockets to sockets of the printer's stack. The relay's thread accepts host clients,
 * opens a stack connection for each one it keeps, and starts two threads that copy bytes, one per
 * direction. accept, recv and send on the host wait inside outside_call, while the tf calls and
 * connect_ run directly in the thread. The relay's thread alone adds to connections_, and the
 * destructor walks the list after joining it.
 */
#include "ports/relay/socket_relay.h"

#include <sys/socket.h>
#include <unistd.h>
#include <vector>

#include "common/base/threads/posix_ostools.h"
#include "kits/kernel/outside.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::size_t piece_size = 16384;
constexpr int priority = 17;  // POSIX: the kernel's 15, which most services' threads have
// The library needs two at most. A process of the same user may pass for it.
constexpr std::size_t most_connections = 4;

// std::invoke lets `run` be a member function or a static one. The thread keeps the subject's
// address, so the subject must outlive it.
template <auto run, typename Subject>
px_thread *start_thread(const char *name, Subject &subject)
{
    px_thread *thread;
    auto entry = [](void *argument) -> void * {
        std::invoke(run, *static_cast<Subject *>(argument));
        return nullptr;
    };
    posix_create_thread(&thread, entry, &subject, name, posix_usual_stack_size, priority);
    return thread;
}

}  // namespace

socket_relay::socket_relay(int listener, std::function<bool(int)> is_library,
                           std::function<int()> connect)
    : listener_{listener}, is_library_{std::move(is_library)}, connect_{std::move(connect)}
{
    thread_ = start_thread<&socket_relay::accept_connections>("relay", *this);
}

socket_relay::~socket_relay()
{
    shutdown(listener_, SHUT_RDWR);  // wakes the thread
    px_thread_join(thread_, nullptr);
    close(listener_);
    for (connection &each : connections_) {
        // Either thread may be blocked on either socket, so both are shut down before the joins.
        // The descriptors are closed last, when no thread uses them.
        shutdown(each.library, SHUT_RDWR);
        tfShutdown(each.server, TM_SHUT_RDWR);
        px_thread_join(each.outward, nullptr);
        px_thread_join(each.inward, nullptr);
        close(each.library);
        tfClose(each.server);
    }
}

// Runs outside. Returns -1 when the relay ends.
int socket_relay::accept_library()
{
    for (;;) {
        int client = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
        // A negative client is a failed accept, as after the destructor's shutdown. Entries stay
        // in the list until then, so the size includes connections that have ended.
        if (client < 0 || (connections_.size() < most_connections && is_library_(client)))
            return client;
        close(client);
    }
}

void socket_relay::accept_connections()
{
    for (;;) {
        int library = -1;
        outside_call([&] { library = accept_library(); });
        if (library < 0)
            return;
        int server = connect_();
        if (server < 0) {
            close(library);
            continue;
        }
        // Both threads hold a reference to this entry, and a std::list doesn't move it when later
        // ones are added.
        connection &added = connections_.emplace_back(connection{library, server});
        added.outward = start_thread<carry_outward>("relay out", added);
        added.inward = start_thread<carry_inward>("relay in", added);
    }
}

void socket_relay::carry_outward(connection &ends)
{
    std::vector<char> piece(piece_size);
    for (;;) {
        ssize_t length = 0;
        outside_call([&] { length = recv(ends.library, piece.data(), piece.size(), 0); });
        if (length <= 0) {
            // Passes on the library's end of data, while carry_inward can still deliver the rest
            // of the answer.
            tfShutdown(ends.server, TM_SHUT_WR);
            return;
        }
        if (tfSend(ends.server, piece.data(), static_cast<int>(length)) != length) {
            shutdown(ends.library, SHUT_RDWR);
            return;
        }
    }
}

void socket_relay::carry_inward(connection &ends)
{
    std::vector<char> piece(piece_size);
    int length;
    ssize_t passed = 0;
    while ((length = tfRecv(ends.server, piece.data(), piece_size)) > 0 && passed >= 0) {
        outside_call([&] {
            passed =
                send(ends.library, piece.data(), static_cast<std::size_t>(length), MSG_NOSIGNAL);
        });
    }
    // Zero is the server's orderly end, so the library may go on sending. After an error both
    // directions end, which also wakes carry_outward from its recv.
    shutdown(ends.library, length == 0 ? SHUT_WR : SHUT_RDWR);
}
