// request_stream.h: the requests that arrive on a transport, one after another.
#pragma once

#include <array>
#include <optional>

#include "common/network/http/request_parser.h"
#include "common/network/http/timing.h"
#include "common/network/http/transport.h"

class request_stream {
public:
    enum class result { ok, timed_out, ended, malformed };

    explicit request_stream(transport &source) : source_{source} {}

    // These wait as long as the client's stage allows.

    // Waits for the first byte of the next request.
    result await_request();
    result read_head();
    // Reads what is left of the body. Returns false when it is malformed or has stalled, or when
    // the client has gone.
    bool skip_body();

    // Waits for `ticks` at most. Stores the number of bytes as soon as there are any; 0 at the end
    // of the body.
    result read_body(std::span<char> output, std::uint32_t ticks, std::size_t *length);

    // The parser of the request that read_head() began.
    const request_parser &parser() const { return *parser_; }

private:
    result receive(std::uint32_t ticks);

    transport &source_;
    std::optional<request_parser> parser_;
    // Whenever the parser needs more input, what it hasn't taken fills less than half of this.
    std::array<char, 2 * http_longest_header> buffer_;
    std::string_view unused_;  // what the parser hasn't taken, within the buffer
};
