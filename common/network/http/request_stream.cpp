/*
 * Reads requests from a transport through one buffer. For each request the order is
 * await_request(), read_head(), then read_body() or skip_body() up to the end of the body. What
 * the parser leaves stays in `unused_`, so a following request that came early isn't lost.
 */
#include "common/network/http/request_stream.h"

#include <cstring>

request_stream::result request_stream::receive(std::uint32_t ticks)
{
    std::size_t kept = unused_.size();
    // Makes room behind the kept bytes. The two ranges may overlap, which memcpy() doesn't allow.
    if (kept > 0)
        std::memmove(buffer_.data(), unused_.data(), kept);
    unused_ = {buffer_.data(), kept};
    int length = source_.receive(std::span{buffer_}.subspan(kept), ticks);
    if (length <= 0)
        return length == transport::timed_out ? result::timed_out : result::ended;
    unused_ = {buffer_.data(), kept + static_cast<std::size_t>(length)};
    return result::ok;
}

// Some clients send an empty line behind a body. It may arrive in two pieces.
request_stream::result request_stream::await_request()
{
    std::size_t begin;
    while ((begin = unused_.find_first_not_of("\r\n")) == unused_.npos) {
        unused_ = {};
        if (result received = receive(source_.host().ticks_left()); received != result::ok)
            return received;
    }
    unused_.remove_prefix(begin);
    return result::ok;
}

request_stream::result request_stream::read_head()
{
    // Head, fault and search position belong to one request, so each gets a new parser.
    parser_.emplace();
    while (!parser_->parse_head(unused_)) {
        if (parser_->fault())
            return result::malformed;
        if (result received = receive(source_.host().ticks_left()); received != result::ok)
            return received;
    }
    return result::ok;
}

request_stream::result request_stream::read_body(std::span<char> output, std::uint32_t ticks,
                                                 std::size_t *length)
{
    // One deadline for all receives, so that pieces of chunk framing without data don't restart
    // the wait.
    http_deadline deadline{ticks};
    for (;;) {
        *length = parser_->parse_body(unused_, output);
        if (*length > 0 || parser_->is_done())
            return result::ok;
        if (parser_->fault())
            return result::malformed;
        if (result received = receive(deadline.left()); received != result::ok)
            return received;
    }
}

bool request_stream::skip_body()
{
    char ignored[4096];
    std::size_t length;
    while (read_body(ignored, source_.host().ticks_left(), &length) == result::ok) {
        if (length == 0)
            return true;
    }
    return false;
}
