// context.h: one request and its answer, shared by the connection's thread and by whichever threads
// the resource uses.
//
// Those threads find it by its handle, and may still hold it after the connection has gone on to
// the next request. So everything that touches the connection first checks, under one of two locks,
// that the request is open; and close() waits for both locks.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "common/network/http/request_stream.h"
#include "common/network/http/response.h"
#include "kits/tcpip/address.h"

class http_context {
public:
    enum class outcome {
        open,
        answered,
        dropped,      // by the resource, or for an incomplete answer
        client_gone,  // the resource is still to be told
    };

    // For the request whose head the stream has just read.
    static std::shared_ptr<http_context> open(transport &line, request_stream &requests);
    // Null once the request has ended.
    static std::shared_ptr<http_context> find(http_request_t handle);
    static void init();

    http_context(transport &line, request_stream &requests, http_request_t handle);
    ~http_context();
    http_context(const http_context &) = delete;
    http_context &operator=(const http_context &) = delete;

    // --- the request. These never change.

    const http_request_t handle;
    const request_head head;
    const std::optional<tm_sockaddr> local_address;   // none for USB
    const std::optional<tm_sockaddr> client_address;  // none for USB
    const unsigned interface_index;                   // that leads to the client; 0 for USB
    const bool is_secure;

    std::uint16_t port() const { return local_address ? local_address->port : 0; }
    http_authority authority() const;
    http_cgi_args cgi_args() const;

    // --- for the resource: see http_resource.h

    int read(std::span<char> buffer, int *timeout_ms);
    bool send_continue();
    bool set_receive_buffer(std::uint32_t bytes);
    // Takes no lock, so only who has just found the context may call this.
    host_wait &host() { return line_.host(); }
    // Has `change` add to the answer's header.
    bool edit_header(const std::function<bool(response_writer &)> &change);
    bool send_header();
    bool send_data(std::string_view data);
    bool send_done();
    void end(outcome how);
    // Returns whether the request is still open.
    bool check_client();
    bool may_have_left();

    // Counts the buffers that a data resource holds.
    void lend_buffer() { ++lent_buffers_; }
    void return_buffer();
    unsigned lent_buffers() const { return lent_buffers_; }

    // --- for the connection

    outcome state() const { return state_; }
    // Returns when the request ends, when a buffer is returned, or after a short while.
    void wait();
    // The handle is stale from now on. Returns when no other thread uses the connection any more.
    void close();
    // The client waits for "100 Continue": it may hold its body back for good, or send it all the
    // same.
    bool awaits_continue() const { return awaits_continue_; }
    bool closes_connection() const { return closes_connection_; }

private:
    bool is_open() const { return state_ == outcome::open; }
    bool send(const std::optional<std::string> &bytes);
    request_stream::result read_until(std::span<char> buffer, const http_deadline &deadline,
                                      std::size_t *length);

    transport &line_;
    request_stream &requests_;
    std::vector<const char *> argument_names_;
    std::vector<const char *> argument_values_;

    tx_mutex read_lock_;
    tx_mutex write_lock_;
    tx_semaphore changed_;
    response_writer response_;
    outcome state_ = outcome::open;
    bool awaits_continue_;
    bool closes_connection_ = false;
    unsigned lent_buffers_ = 0;
};
