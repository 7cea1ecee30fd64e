/*
 * Keeps the state of one request from when its head has been read until it is closed, and lets
 * other threads reach it by a number. open() files the context in a map under a new handle, find()
 * looks it up there, and close() takes it out. In between, body reads hold `read_lock_` and
 * answers hold `write_lock_`, so one thread can read while another sends. However a request ends,
 * end() sets `state_` and wakes the thread in wait().
 */
#include "common/network/http/context.h"

#include <algorithm>
#include <map>

#include "common/network/http/log.h"
#include "common/network/http/socket_transport.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/sockets.h"

namespace {

// How often a waiting thread checks that the request is open and the client connected.
constexpr std::uint32_t check_ticks = 25;

// TCP's window field has 16 bits. set_receive_buffer() cuts larger wishes down to this.
constexpr std::uint32_t largest_tcp_window = 65535;

// `lock` guards the map and the counter. The map shares ownership with whoever called find(), so a
// context can outlive its entry.
struct {
    tx_mutex lock;
    std::map<http_request_t, std::shared_ptr<http_context>> by_handle;
    http_request_t last_handle = 0;
} contexts;

std::optional<tm_sockaddr> address_of(transport &line,
                                      const tm_sockaddr &(socket_transport::*end)() const)
{
    const socket_transport *socket = line.socket();
    return socket ? std::optional{(socket->*end)()} : std::nullopt;
}

unsigned interface_to(transport &line)
{
    const socket_transport *socket = line.socket();
    return socket ? tcpip_socket_interface(socket->number()) : 0;
}

// An IPv6 address gets brackets, as in a URL, so that a port can follow it: "[fe80::1]".
std::string host_text(const std::optional<tm_sockaddr> &address)
{
    if (!address)
        return "localhost";
    std::string text = inet_addr_to_text(*address);
    return address->family == TM_AF_INET6 ? '[' + text + ']' : text;
}

}  // namespace

// Must run before the first open() or find(), which take this lock.
void http_context::init()
{
    tx_mutex_create(contexts.lock, "http_context_protect_mutex", true);
}

std::shared_ptr<http_context> http_context::open(transport &line, request_stream &requests)
{
    mutex_guard guard{contexts.lock};
    http_request_t &handle = contexts.last_handle;
    // When the counter wraps around, 0 is passed over, and so is a handle that is still in the
    // map.
    do
        ++handle;
    while (handle == 0 || contexts.by_handle.contains(handle));
    return contexts.by_handle[handle] = std::make_shared<http_context>(line, requests, handle);
}

std::shared_ptr<http_context> http_context::find(http_request_t handle)
{
    mutex_guard guard{contexts.lock};
    auto found = contexts.by_handle.find(handle);
    if (found == contexts.by_handle.end())
        return nullptr;
    // An answered or dropped request is no longer found, even before close() removes it. One whose
    // client has gone still is, until its resource has been told or has ended it.
    outcome state = found->second->state_;
    return state == outcome::open || state == outcome::client_gone ? found->second : nullptr;
}

// The head is copied because the parser goes on to the next request while other threads may still
// hold this context.
http_context::http_context(transport &line, request_stream &requests, http_request_t new_handle)
    : handle{new_handle}, head{requests.parser().head()},
      local_address{address_of(line, &socket_transport::local_address)},
      client_address{address_of(line, &socket_transport::client_address)},
      interface_index{interface_to(line)}, is_secure{line.is_secure()}, line_{line},
      requests_{requests}, response_{head.method == http_head, head.is_http_1_1},
      awaits_continue_{head.expects_continue}
{
    // These pointers lead into `head`, which is const, so they and the arrays in cgi_args() last
    // as long as the context.
    for (const http_pair &argument : head.arguments) {
        argument_names_.push_back(argument.name.c_str());
        argument_values_.push_back(argument.value.c_str());
    }
    tx_mutex_create(read_lock_, "http read", true);
    tx_mutex_create(write_lock_, "http write", true);
    tx_semaphore_create(changed_, "http request", 0);
}

// Runs in whichever thread lets go of the context last, perhaps well after close().
http_context::~http_context()
{
    tx_semaphore_delete(changed_);
    tx_mutex_delete(write_lock_);
    tx_mutex_delete(read_lock_);
}

// --- the request

http_authority http_context::authority() const
{
    http_authority authority{.port = port()};
    std::optional<http_host> host = http_parse_host(head.field("Host"));
    str_copy(authority.host, sizeof authority.host, host ? host->name : host_text(local_address));
    if (host && host->port)
        authority.port = *host->port;
    // How far the port that the client named lies from the one it reached: "Host: printer:8080" on
    // port 80 gives 8000. Over USB there is no port to compare with.
    if (local_address)
        authority.port_offset = authority.port - port();
    return authority;
}

http_cgi_args http_context::cgi_args() const
{
    return {argument_names_.data(), argument_values_.data(),
            static_cast<std::uint32_t>(argument_names_.size())};
}

request_stream::result http_context::read_until(std::span<char> buffer,
                                                const http_deadline &deadline, std::size_t *length)
{
    using enum request_stream::result;
    mutex_guard guard{read_lock_};
    while (is_open()) {
        // Waits in slices of at most `check_ticks`, so that a request ended by another thread is
        // noticed soon. A timeout of 0 still gets one try.
        auto result = requests_.read_body(buffer, std::min(deadline.left(), check_ticks), length);
        if (result == ended)
            end(outcome::client_gone);
        if (result != timed_out || deadline.has_passed())
            return result;
    }
    return ended;
}

int http_context::read(std::span<char> buffer, int *timeout_ms)
{
    // The client may hold its body back until it is told to go on, so this has to come before the
    // wait.
    if (awaits_continue_)
        send_continue();
    auto allowed_ms = static_cast<std::uint32_t>(std::max(*timeout_ms, 0));
    // Rounded up, so that a short timeout doesn't become none: with ticks of 10 ms, 15 ms make 2
    // ticks. The time left is then capped at the 15 ms that were allowed.
    http_deadline deadline{(allowed_ms + TX_MSEC_PER_TICK - 1) / TX_MSEC_PER_TICK};
    std::size_t length = 0;
    request_stream::result result = read_until(buffer, deadline, &length);
    *timeout_ms = static_cast<int>(std::min(allowed_ms, deadline.left() * TX_MSEC_PER_TICK));

    if (result == request_stream::result::ok)
        return static_cast<int>(length);
    if (result == request_stream::result::timed_out)
        return port() == http_ipp_port ? http_error_ipp_timeout : -1;
    *timeout_ms = std::max(*timeout_ms, 1);  // 0 would say that the time has run out
    return -1;
}

bool http_context::set_receive_buffer(std::uint32_t bytes)
{
    mutex_guard guard{write_lock_};
    if (!is_open() || !line_.socket())
        return false;
    int socket = line_.socket()->number();
    if (tfSetSockOpt(socket, TM_SO_RCVBUF, static_cast<int>(std::min(bytes, largest_tcp_window))) ==
        0)
        return true;
    HTTP_LOG(LOG_ERR, "setsockopt SO_RCVBUF failed! (SocketError=%d)\n", tfGetSocketError(socket));
    return false;
}

void http_context::return_buffer()
{
    // The count is unsigned. One return too many would wrap it to a huge number, and the body
    // would wait at the limit for buffers that nobody holds.
    if (lent_buffers_ > 0)
        --lent_buffers_;
    tx_semaphore_put(changed_);
}

// --- the answer

bool http_context::send(const std::optional<std::string> &bytes)
{
    // No value means that the writer refused the step. Nothing is sent, and the request stays as
    // it was.
    if (!bytes)
        return false;
    if (bytes->empty() || line_.send(*bytes))
        return true;
    end(outcome::client_gone);
    return false;
}

bool http_context::send_continue()
{
    mutex_guard guard{write_lock_};
    if (!is_open())
        return false;
    // Once the answer's header is out, nothing is sent and `awaits_continue_` stays set. From that
    // the connection knows not to wait for the body.
    if (!awaits_continue_ || response_.has_sent_header())
        return true;
    awaits_continue_ = false;
    return send("HTTP/1.1 100 Continue\r\n\r\n");
}

bool http_context::edit_header(const std::function<bool(response_writer &)> &change)
{
    // `change` runs under the lock, so no other thread can send the header halfway through.
    mutex_guard guard{write_lock_};
    return is_open() && change(response_);
}

bool http_context::send_header()
{
    mutex_guard guard{write_lock_};
    if (!is_open() || response_.has_sent_header())
        return false;
    // Closing is cheaper than reading a body that nobody wants. USB can't close.
    closes_connection_ = local_address && (!head.keep_alive || !requests_.parser().is_done());
    // The connection later reads the same flag, so the header and the actual closing rest on one
    // decision.
    return send(response_.end_header(closes_connection_));
}

bool http_context::send_data(std::string_view data)
{
    mutex_guard guard{write_lock_};
    return is_open() && send(response_.frame(data));
}

bool http_context::send_done()
{
    mutex_guard guard{write_lock_};
    bool is_complete = is_open() && send(response_.end_body());
    // If the last send fails, send() has set client_gone, and this turns it into dropped: the
    // resource learns of it from the result. A request that was already answered stays so.
    end(is_complete ? outcome::answered : outcome::dropped);
    return is_complete;
}

// --- the end

void http_context::end(outcome how)
{
    // A resource that ends the request itself needn't be told that the client has gone.
    if (is_open() || (state_ == outcome::client_gone && how == outcome::dropped))
        state_ = how;
    tx_semaphore_put(changed_);
}

bool http_context::check_client()
{
    // No lock, since a sender may hold it for long: no kernel call lies between here and the last
    // use of the connection.
    socket_transport *socket = is_open() ? line_.socket() : nullptr;
    if (socket && socket->is_broken()) {
        end(outcome::client_gone);
    } else if (socket && socket->has_client_closed() && requests_.parser().is_done()) {
        // The client has either given up or only closed its sending half. TCP doesn't tell which,
        // so the connection is closed only to make room for another.
        socket->may_have_left = true;
    }
    return is_open();
}

bool http_context::may_have_left()
{
    // check_client() comes first, since it refreshes the flag and returns false once the request
    // has ended, when the socket may serve another.
    return check_client() && line_.socket() && line_.socket()->may_have_left;
}

void http_context::wait()
{
    // The time limit matters: a broken connection puts no semaphore, and only check_client() finds
    // it.
    tx_semaphore_get(changed_, check_ticks);
    check_client();
}

void http_context::close()
{
    // The order counts. Once the state is set and the handle is gone, no thread can start anew. An
    // unanswered request's socket is cancelled before the locks are taken, because a thread still
    // busy with it holds one of them.
    end(outcome::dropped);
    {
        mutex_guard guard{contexts.lock};
        contexts.by_handle.erase(handle);
    }
    if (state_ != outcome::answered && line_.socket())
        line_.socket()->cancel();
    // Taken only to wait for the threads inside. Whoever gets a lock later finds the request
    // ended.
    mutex_guard no_reader{read_lock_};
    mutex_guard no_writer{write_lock_};
}
