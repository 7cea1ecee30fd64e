#include "ports/libcurl/libcurl_port.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <sys/socket.h>
#include <sys/un.h>

#include "common/base/debug/assert.h"
#include "common/network/sockets/tcp_connect.h"
#include "kits/kernel/outside.h"
#include "ports/relay/local_client.h"
#include "ports/relay/socket_relay.h"

namespace {

using namespace std::chrono_literals;
using clock = std::chrono::steady_clock;

constexpr std::uint32_t connect_timeout_ms = 30'000;
constexpr clock::duration patience = 60s;

// Ends a transfer that makes no progress, whatever it waits for. libcurl has limits of its own, but
// after one of them it says goodbye and waits once more.
class progress_watch {
public:
    progress_watch(CURL *transfer, const std::atomic<bool> *is_cancelled)
        : is_cancelled_{is_cancelled}
    {
        curl_easy_setopt(transfer, CURLOPT_NOPROGRESS, 0L);
        curl_easy_setopt(transfer, CURLOPT_XFERINFODATA, this);
        curl_easy_setopt(
            transfer, CURLOPT_XFERINFOFUNCTION,
            +[](void *self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
                return static_cast<progress_watch *>(self)->may_go_on(received + sent) ? 0 : 1;
            });
    }

    bool has_given_up() const { return idle_ > patience; }

private:
    // Called once a second or more often, unless another callback waits: its time doesn't count.
    bool may_go_on(curl_off_t bytes)
    {
        clock::time_point now = clock::now();
        if (bytes == bytes_)
            idle_ += std::min<clock::duration>(now - checked_, 2s);
        else
            idle_ = 0s;
        checked_ = now;
        bytes_ = bytes;
        return !has_given_up() && !(is_cancelled_ && *is_cancelled_);
    }

    const std::atomic<bool> *is_cancelled_;
    clock::time_point checked_ = clock::now();
    clock::duration idle_ = 0s;
    curl_off_t bytes_ = 0;
};

// Listens at an abstract name that the host chooses, where libcurl then connects to.
int listen_for(CURL *transfer)
{
    int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un own{.sun_family = AF_UNIX};
    socklen_t length = sizeof own.sun_family;  // without a name, so that the host chooses one
    auto *address = reinterpret_cast<sockaddr *>(&own);
    bool listens = bind(listener, address, length) == 0 && listen(listener, SOMAXCONN) == 0;
    length = sizeof own;
    bool has_name = listens && getsockname(listener, address, &length) == 0;
    DBG_ASSERT(has_name);
    const char *name = own.sun_path + 1;  // a null byte marks an abstract name
    curl_easy_setopt(transfer, CURLOPT_ABSTRACT_UNIX_SOCKET, name);
    return listener;
}

void set_options(CURL *transfer)
{
    curl_easy_setopt(transfer, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(transfer, CURLOPT_FORBID_REUSE, 1L);  // the relay ends with the transfer
    curl_easy_setopt(transfer, CURLOPT_PROXY, "");         // whatever the host's environment says
    if (const char *trusted = std::getenv("SSL_CERT_FILE"))
        curl_easy_setopt(transfer, CURLOPT_CAINFO, trusted);
}

// TLS libraries write to connections that the server may have closed.
void block_broken_pipe_signal()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace

CURLcode libcurl_port_perform(CURL *transfer, const char *server, std::uint16_t port,
                              const std::atomic<bool> *is_cancelled)
{
    set_options(transfer);
    progress_watch watch{transfer, is_cancelled};
    bool is_reachable = true;
    socket_relay relay{listen_for(transfer), local_client_is_this_process, [&] {
                           int socket = tcp_connect(server, port, connect_timeout_ms, is_cancelled);
                           is_reachable = socket >= 0;
                           return socket;
                       }};
    CURLcode result = CURLE_OK;
    outside_call([&] {
        block_broken_pipe_signal();
        result = curl_easy_perform(transfer);
    });
    if (!is_reachable)
        return CURLE_COULDNT_CONNECT;
    return result == CURLE_ABORTED_BY_CALLBACK && watch.has_given_up() ? CURLE_OPERATION_TIMEDOUT
                                                                       : result;
}
