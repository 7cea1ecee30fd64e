/*
 * Reads a request's body and sends a whole answer with one call each, built on the calls that take
 * a request's handle and on the context that http_context::find() gives while the request lasts.
 * The body readers answer a failed read themselves, so a caller only has to return. Answers go
 * through http_reply(), which takes the steps in the order the server demands: status, type,
 * length, other fields, header, body, end. The origin functions put together scheme, host and port
 * as the client sees them.
 */
#include "common/network/http/http_reply.h"

#include "common/network/http/context.h"

namespace {

std::string origin(bool is_secure, const char *host, int port)
{
    std::string text = std::string{is_secure ? "https://" : "http://"} + host;
    bool is_implied = port == 0 || port == (is_secure ? https_port : http_port);
    return is_implied ? text : text + ':' + std::to_string(port);
}

}  // namespace

request_head http_request_head(http_request_t request)
{
    auto context = http_context::find(request);
    return context ? context->head : request_head{};
}

int http_read_some(http_request_t request, std::span<char> buffer)
{
    int timeout_ms = 0;
    // For an ended request this stays 0. http_resource_read() then raises it to 1, so the failure
    // isn't taken for a time-out.
    if (auto context = http_context::find(request))
        timeout_ms = static_cast<int>(context->host().ticks_left() * TX_MSEC_PER_TICK);
    int length = http_resource_read(request, buffer.data(),
                                    static_cast<std::uint32_t>(buffer.size()), &timeout_ms);
    if (length < 0)
        http_reply_status(request, timeout_ms == 0 ? http_request_timeout : http_bad_request);
    return length;
}

std::optional<std::string> http_read_all(http_request_t request, std::size_t limit)
{
    std::string body;
    char piece[4096];
    while (int length = http_read_some(request, piece)) {
        if (length < 0)
            return std::nullopt;
        body.append(piece, static_cast<std::size_t>(length));
        // Checked after appending, so `body` may exceed the limit by up to one piece before it is
        // given up. A body of exactly `limit` bytes passes.
        if (body.size() > limit) {
            http_reply_status(request, http_content_too_large);
            return std::nullopt;
        }
    }
    return body;
}

void http_reply(http_request_t request, http_status_t status, http_content_type_t type,
                std::string_view body, const http_pairs &fields)
{
    auto context = http_context::find(request);
    if (!context)
        return;
    auto write_header = [&](response_writer &response) {
        bool is_good = response.set_status(status) && response.set_content_type(type) &&
                       response.set_content_length(std::ssize(body));
        for (const http_pair &field : fields)
            is_good = is_good && response.add_field(field.name, field.value);
        return is_good;
    };
    // Finishing an answer that was begun earlier would pass it off as complete.
    if (!context->edit_header(write_header))
        return context->end(http_context::outcome::dropped);
    if (context->send_header())
        context->send_data(body);
    // Also needed when the header couldn't be sent, since this is what ends the request.
    context->send_done();
}

void http_reply_status(http_request_t request, http_status_t status, std::string_view explanation,
                       const http_pairs &fields)
{
    std::string body = std::string{http_status_text(status)} + '\n';
    if (!explanation.empty())
        body.append(explanation).append("\n");
    http_reply(request, status, http_plain_text, body, fields);
}

std::string http_own_origin(http_request_t request)
{
    auto context = http_context::find(request);
    if (!context)
        return {};
    http_authority authority = context->authority();
    return origin(context->is_secure, authority.host, authority.port);
}

std::string http_secure_origin(http_request_t request)
{
    http_authority authority;
    // On failure `authority` is left unset and mustn't be read.
    if (http_resource_get_authority(request, &authority) != 0)
        return {};
    return origin(true, authority.host, authority.forwarded(https_port));
}
