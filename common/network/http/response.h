// response.h: puts an answer into HTTP's form: status line, fields, and the body's framing.
//
// The calls return false, or nothing in place of bytes, when they come out of order or would make
// the answer invalid.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/network/http/http_resource.h"

// "404 Not Found"; empty for what is no status.
std::string_view http_status_text(http_status_t status);

// A whole answer that only tells its status and, if it `closes`, that the connection ends with it.
std::string http_error_response(http_status_t status, bool closes);

class response_writer {
public:
    // An answer to HEAD has no body. Only a client with HTTP/1.1 understands chunks.
    response_writer(bool is_for_head, bool may_chunk)
        : has_body_{!is_for_head}, may_chunk_{may_chunk}
    {
    }

    bool set_status(http_status_t status);
    bool set_content_type(http_content_type_t type);
    // -1 leaves the length open, as if this weren't called.
    bool set_content_length(std::int64_t length);
    bool add_field(std::string_view name, std::string_view value);

    // These give the bytes to send. A header that promises a length is held back and given with the
    // first data, which saves a packet.
    std::optional<std::string> end_header(bool closes);
    std::optional<std::string> frame(std::string_view data);
    std::optional<std::string> end_body();

    bool has_sent_header() const { return step_ >= step::body; }

private:
    enum class step { status, fields, body, done };

    bool is_chunked() const { return has_body_ && may_chunk_ && !promised_; }

    step step_ = step::status;
    bool has_body_;
    bool may_chunk_;
    std::string header_;
    std::optional<std::uint64_t> promised_;  // what is still missing of the Content-Length
};
