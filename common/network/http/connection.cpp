#include "common/network/http/connection.h"

#include "common/base/memory/memory.h"
#include "common/network/http/context.h"
#include "common/network/http/foreign_pages.h"
#include "common/network/http/http_login.h"
#include "common/network/http/http_reply.h"
#include "common/network/http/log.h"
#include "common/network/http/registry.h"
#include "common/network/http/socket_transport.h"

namespace {

using outcome = http_context::outcome;
using result = request_stream::result;

// A data resource gets the body in pieces of this size at most. While it holds too many, the client
// has to wait.
constexpr std::size_t piece_size = 4096;
constexpr unsigned most_lent_buffers = 16;

std::optional<http_resource_node> choose_resource(const http_context &request)
{
    for (http_resource_node &node : http_registry_match(request.head.path, request.port())) {
        if (!node.filter || node.filter(request.handle))
            return std::move(node);
    }
    return std::nullopt;
}

// The header for a resource that may log it.
std::string without_login(std::string_view header)
{
    std::string kept;
    bool is_hidden = false;
    while (!header.empty()) {
        std::string_view line = str_take_until(header, "\r\n");
        bool is_continued = line.starts_with(' ') || line.starts_with('\t');
        if (!is_continued)
            is_hidden = str_equal_nocase(line.substr(0, line.find(':')), "Authorization");
        if (!is_hidden)
            kept.append(line).append("\r\n");
    }
    return kept;
}

// Gives a data resource a terminated copy. Returns false, having answered, when memory is short.
bool hand_over(http_context &request, http_data_callback callback, http_data_event_t event,
               std::string_view data)
{
    auto size = static_cast<std::uint32_t>(data.size());
    auto *copy = static_cast<char *>(mem_malloc(size + 1));
    if (!copy) {
        http_reply_status(request.handle, http_service_unavailable);
        return false;
    }
    str_copy(copy, size + 1, data);
    request.lend_buffer();
    callback(request.handle, event, copy, size);
    return true;
}

// Returns false when the request has failed before the end of its body.
bool hand_over_body(http_context &request, http_data_callback callback)
{
    char piece[piece_size];
    for (;;) {
        while (request.state() == outcome::open && request.lent_buffers() >= most_lent_buffers)
            request.wait();
        if (request.state() != outcome::open)
            return true;
        int length = http_read_some(request.handle, piece);
        if (length == 0) {
            callback(request.handle, http_event_body_end, nullptr, 0);
            return true;
        }
        if (length < 0 || !hand_over(request, callback, http_event_body,
                                     {piece, static_cast<std::size_t>(length)}))
            return false;
    }
}

void await_end(http_context &request)
{
    while (request.state() == outcome::open)
        request.wait();
}

void run_event_resource(http_context &request, const http_resource_node &resource)
{
    resource.on_event(request.handle, http_event_request, resource.context);
    await_end(request);
    if (request.state() == outcome::client_gone)
        resource.on_event(request.handle, http_event_aborted, resource.context);
}

void run_data_resource(http_context &request, const http_resource_node &resource)
{
    if (!hand_over(request, resource.on_data, http_event_header, without_login(request.head.text)))
        return;
    bool is_whole = hand_over_body(request, resource.on_data);
    await_end(request);
    if (!is_whole || request.state() == outcome::client_gone)
        resource.on_data(request.handle, http_event_reset, nullptr, 0);
}

void dispatch(http_context &request)
{
    if (const char *reason = http_refuse_foreign_page(request))
        return http_reply_status(request.handle, http_forbidden, reason);
    std::optional<http_resource_node> resource = choose_resource(request);
    if (!resource)
        return http_reply_status(request.handle, http_not_found);
    if (resource->access == http_access::administrator && !http_admit_administrator(request.handle))
        return;
    if (resource->on_event)
        run_event_resource(request, *resource);
    else
        run_data_resource(request, *resource);
}

class connection {
public:
    explicit connection(transport &line) : line_{line}, requests_{line} {}

    void serve();

private:
    bool is_usb() const { return line_.socket() == nullptr; }
    bool await_request();
    bool read_head();
    bool serve_request();

    transport &line_;
    request_stream requests_;
};

void connection::serve()
{
    while (await_request() && read_head() && serve_request()) {
    }
}

bool connection::await_request()
{
    if (requests_.await_request() == result::ok)
        return true;
    if (!is_usb())
        line_.finish();
    return false;
}

// Answers a header that is bad or late.
bool connection::read_head()
{
    line_.host().enter(host_stage::before_request);
    result head = requests_.read_head();
    if (head == result::ok || head == result::ended)
        return head == result::ok;
    http_status_t status = requests_.parser().fault().value_or(http_request_timeout);
    HTTP_LOG(LOG_INFO, "refused a request: %s\n", http_status_text(status).data());
    // A USB host sends its next request as soon as it has the answer, so the input is cleared
    // first. And one that has gone silent would take the answer for that of its next request.
    if (is_usb()) {
        line_.finish();
        if (head == result::malformed)
            line_.send(http_error_response(status, false));
    } else {
        line_.send(http_error_response(status, true));
        line_.finish();
    }
    return false;
}

// Returns whether another request may follow.
bool connection::serve_request()
{
    line_.host().enter(host_stage::in_request);
    std::shared_ptr<http_context> request = http_context::open(line_, requests_);
    HTTP_LOG(LOG_DEBUG, "request %u on port %u: %s\n", request->handle, request->port(),
             request->head.path.c_str());
    dispatch(*request);
    request->close();

    bool is_answered = request->state() == outcome::answered;
    bool may_go_on =
        is_answered && !request->closes_connection() &&
        (requests_.parser().is_done() || (!request->awaits_continue() && requests_.skip_body()));
    // A client that has announced a job keeps that stage until its next request.
    line_.host().enter(line_.host().stage() == host_stage::before_job ? host_stage::before_job
                                                                      : host_stage::after_answer);
    if (may_go_on)
        return true;
    if (is_answered || is_usb())
        line_.finish();
    return false;
}

}  // namespace

void http_serve_connection(transport &line)
{
    connection{line}.serve();
}
