#include "ports/libcurl/libcurl_port.h"

#include <csignal>
#include <cstdlib>
#include <sys/socket.h>
#include <sys/un.h>

#include "common/base/debug/assert.h"
#include "common/network/sockets/tcp_connect.h"
#include "kits/kernel/outside.h"
#include "ports/relay/socket_relay.h"

namespace {

constexpr std::uint32_t connect_timeout_ms = 30'000;
constexpr long answer_timeout_s = 60;

// Listens at an abstract name that the host chooses, and stores it.
int listen_for(CURL *transfer)
{
    int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un own{.sun_family = AF_UNIX};
    socklen_t length = sizeof own.sun_family;
    auto *address = reinterpret_cast<sockaddr *>(&own);
    bool listens = bind(listener, address, length) == 0 && listen(listener, SOMAXCONN) == 0;
    length = sizeof own;
    DBG_ASSERT(listens && getsockname(listener, address, &length) == 0);
    curl_easy_setopt(transfer, CURLOPT_ABSTRACT_UNIX_SOCKET, own.sun_path + 1);
    return listener;
}

void set_options(CURL *transfer)
{
    curl_easy_setopt(transfer, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(transfer, CURLOPT_FORBID_REUSE, 1L);  // the relay ends with the transfer
    curl_easy_setopt(transfer, CURLOPT_PROXY, "");         // whatever the host's environment says
    curl_easy_setopt(transfer, CURLOPT_CONNECTTIMEOUT,
                     answer_timeout_s);  // until the login is done
    curl_easy_setopt(transfer, CURLOPT_SERVER_RESPONSE_TIMEOUT, answer_timeout_s);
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

void libcurl_port_init()
{
    CURLcode started = curl_global_init(CURL_GLOBAL_ALL);
    DBG_ASSERT(started == CURLE_OK);
}

CURLcode libcurl_port_perform(CURL *transfer, const char *server, std::uint16_t port)
{
    set_options(transfer);
    bool is_reachable = true;
    socket_relay relay{listen_for(transfer), [&] {
                           int socket = tcp_connect(server, port, connect_timeout_ms);
                           is_reachable = socket >= 0;
                           return socket;
                       }};
    CURLcode result = CURLE_OK;
    outside_call([&] {
        block_broken_pipe_signal();
        result = curl_easy_perform(transfer);
    });
    return is_reachable ? result : CURLE_COULDNT_CONNECT;
}
