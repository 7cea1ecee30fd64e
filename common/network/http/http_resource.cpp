// http_resource.cpp: the calls that take a request's handle.
#include "common/network/http/http_resource.h"

#include <algorithm>

#include "common/base/memory/memory.h"
#include "common/network/http/context.h"
#include "common/network/http/log.h"

namespace {

// Runs `call` if the request still lasts. `call` returns a result code, or whether it has
// succeeded.
template <typename Call>
int with_request(http_request_t request, Call call)
{
    // The shared pointer keeps the context alive until `call` returns, even if another thread ends
    // the request meanwhile.
    std::shared_ptr<http_context> context = http_context::find(request);
    if (!context)
        return -1;
    auto result = call(*context);
    // A bool needs translating, since true would otherwise come out as 1. Other results, such as
    // http_error_absent, pass unchanged.
    if constexpr (std::is_same_v<decltype(result), bool>)
        return result ? 0 : -1;
    else
        return result;
}

// Stores what `get` tells about the request.
template <typename Value, typename Get>
int get_property(http_request_t request, Value *value, Get get)
{
    // With a null `value` this only tells whether the request still lasts.
    return with_request(request, [&](const http_context &context) {
        if (value)
            *value = static_cast<Value>(get(context));
        return 0;
    });
}

// A connection without an address is one over USB. `*to` is left as it was then.
int copy_address(const std::optional<tm_sockaddr> &from, tm_sockaddr *to)
{
    if (!from)
        return http_error_not_network;
    *to = *from;
    return 0;
}

// The context decides whether the header can still be changed. Its refusal, or that of `change`,
// comes out as -1.
int edit_header(http_request_t request, const std::function<bool(response_writer &)> &change)
{
    return with_request(request,
                        [&](http_context &context) { return context.edit_header(change); });
}

}  // namespace

int http_resource_buffer_free(http_request_t request, void *buffer)
{
    // Freed before the handle is looked up, so that the memory isn't lost when the request has
    // ended. The result is then -1 although the buffer is gone, and the caller mustn't free it
    // again.
    mem_free(buffer);
    return with_request(request, [=](http_context &context) {
        // Events may come without a buffer, and a null pointer mustn't be reported to the context
        // as one given back.
        if (buffer)
            context.return_buffer();
        return 0;
    });
}

// --- the request

int http_resource_get_method(http_request_t request, http_method_t *method)
{
    return with_request(request, [=](const http_context &context) {
        // A method outside http_method_t leaves `head.method` empty. `*method` is then untouched,
        // and the false below becomes -1.
        if (context.head.method)
            *method = *context.head.method;
        return context.head.method.has_value();
    });
}

int http_resource_get_requested_resource(http_request_t request, const char **uri,
                                         std::uint16_t *port)
{
    return with_request(request, [=](const http_context &context) {
        // This points into the context's own string instead of a copy, so it mustn't be kept
        // beyond the request.
        if (uri)
            *uri = context.head.target.c_str();
        if (port)
            *port = context.port();
        return 0;
    });
}

int http_resource_get_header_length(http_request_t request, std::uint32_t *length)
{
    return get_property(request, length, [](auto &context) { return context.head.text.size(); });
}

int http_resource_get_header(http_request_t request, char *buffer, std::uint32_t size)
{
    return with_request(request, [=](const http_context &context) {
        // A buffer of exactly the text's size is enough, since no terminator is written. When it
        // is smaller, nothing is copied.
        if (context.head.text.size() > size)
            return -1;
        context.head.text.copy(buffer, size);
        return 0;
    });
}

int http_resource_get_header_value(http_request_t request, const char *name, char *buffer,
                                   std::uint32_t size)
{
    return with_request(request, [=](const http_context &context) {
        const std::string *value = http_find(context.head.fields, name);
        if (!value)
            return http_error_absent;
        // Equality fails too, because the terminator needs a byte: "localhost:8631" has 14
        // characters and takes a buffer of 15.
        if (value->size() >= size)
            return http_error_too_long;
        str_copy(buffer, size, *value);
        return 0;
    });
}

int http_resource_get_cgi_args(http_request_t request, http_cgi_args *arguments)
{
    return with_request(request, [=](const http_context &context) {
        *arguments = context.cgi_args();
        // The caller's structure has been filled by now, so after http_error_absent its count is 0
        // and a loop over it does nothing.
        if (arguments->count > 0)
            return 0;
        HTTP_LOG(LOG_DEBUG, "No cgi args\n");
        return http_error_absent;
    });
}

int http_resource_is_network(http_request_t request, bool *is_network)
{
    // Only network connections have a local address, so its presence tells them from USB.
    return get_property(request, is_network,
                        [](auto &context) { return context.local_address.has_value(); });
}

int http_resource_is_secure(http_request_t request, bool *is_secure)
{
    return get_property(request, is_secure, [](auto &context) { return context.is_secure; });
}

int http_resource_get_local_address(http_request_t request, tm_sockaddr *address)
{
    return with_request(request, [=](const http_context &context) {
        return copy_address(context.local_address, address);
    });
}

int http_resource_get_client_address(http_request_t request, tm_sockaddr *address)
{
    return with_request(request, [=](const http_context &context) {
        return copy_address(context.client_address, address);
    });
}

int http_resource_get_interface(http_request_t request, unsigned *index)
{
    return get_property(request, index, [](auto &context) { return context.interface_index; });
}

int http_resource_get_authority(http_request_t request, http_authority *authority)
{
    return get_property(request, authority, [](auto &context) { return context.authority(); });
}

bool http_resource_is_broken(http_request_t request)
{
    std::shared_ptr<http_context> context = http_context::find(request);
    // An ended request counts as broken, which lets a loop that waits for the client stop in
    // either case. The short circuit keeps check_client() from being called without a context.
    return !context || !context->check_client();
}

bool http_resource_may_have_left(http_request_t request)
{
    std::shared_ptr<http_context> context = http_context::find(request);
    // Here an ended request gives false, unlike in http_resource_is_broken(), so this alone can't
    // tell a waiting loop to stop.
    return context && context->may_have_left();
}

// --- the body

int http_resource_read(http_request_t request, void *buffer, std::uint32_t length, int *timeout_ms)
{
    std::shared_ptr<http_context> context = http_context::find(request);
    // A length of 0 fails just as an ended request does: a result of 0 is kept for the end of the
    // body.
    if (context && length > 0)
        return context->read({static_cast<char *>(buffer), length}, timeout_ms);
    *timeout_ms = std::max(*timeout_ms, 1);  // 0 would say that the time has run out
    return -1;
}

int http_resource_send_continue(http_request_t request)
{
    return with_request(request, [](http_context &context) { return context.send_continue(); });
}

int http_resource_set_rcvbuf(http_request_t request, std::uint32_t bytes)
{
    return with_request(request,
                        [=](http_context &context) { return context.set_receive_buffer(bytes); });
}

int http_resource_set_stage(http_request_t request, host_stage stage)
{
    return with_request(request, [=](http_context &context) {
        context.host().enter(stage);
        return 0;
    });
}

// --- the answer

int http_resource_set_status(http_request_t request, http_status_t status)
{
    int result = edit_header(request, [=](auto &response) { return response.set_status(status); });
    if (result != 0)
        HTTP_LOG(LOG_INFO, "request %u takes no status now\n", request);
    return result;
}

int http_resource_set_content_type(http_request_t request, http_content_type_t type)
{
    return edit_header(request, [=](auto &response) { return response.set_content_type(type); });
}

int http_resource_set_content_length(http_request_t request, std::int64_t length)
{
    return edit_header(request,
                       [=](auto &response) { return response.set_content_length(length); });
}

int http_resource_add_header_field(http_request_t request, const char *name,
                                   std::uint32_t name_length, const char *value,
                                   std::uint32_t value_length)
{
    // Neither text needs a terminator, since the views are made from the lengths.
    return edit_header(request, [=](auto &response) {
        return response.add_field({name, name_length}, {value, value_length});
    });
}

int http_resource_send_header(http_request_t request)
{
    return with_request(request, [](http_context &context) { return context.send_header(); });
}

int http_resource_send_data(http_request_t request, void *buffer, std::uint32_t length)
{
    int result = with_request(request, [=](http_context &context) {
        return context.send_data({static_cast<const char *>(buffer), length});
    });
    // Only success hands the buffer over. After a failure it is still the caller's, who must free
    // it or may send it again. http_resource_write() goes by the same rule.
    if (result == 0)
        mem_free(buffer);
    return result;
}

int http_resource_write(http_request_t request, void *buffer, std::uint32_t length)
{
    // Any error code becomes -1 here. A successful write of no bytes returns 0, so callers must
    // test for a negative result.
    return http_resource_send_data(request, buffer, length) == 0 ? static_cast<int>(length) : -1;
}

int http_resource_send_done(http_request_t request)
{
    return with_request(request, [](http_context &context) { return context.send_done(); });
}

int http_resource_reset(http_request_t request)
{
    return with_request(request, [](http_context &context) {
        // This works at any point of the answer. With a handle that has ended already,
        // with_request() returns -1 and nothing is dropped.
        context.end(http_context::outcome::dropped);
        return 0;
    });
}
