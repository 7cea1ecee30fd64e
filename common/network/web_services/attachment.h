// attachment.h: a document that a client has attached to its request, read as it arrives.
#pragma once

#include <optional>
#include <string>

#include "common/network/http/http_resource.h"
#include "common/network/web/multipart.h"

// The message in a request of the type multipart/related, and what follows it.
class attached_document {
public:
    // `content_type` is the request's field, with the boundary.
    attached_document(http_request_t http, std::string_view content_type);

    // The message, which is the first part. Nothing when it is malformed or too long: only its last
    // piece, of up to 4 KiB, may go beyond `limit`.
    std::optional<std::string> read_message(std::size_t limit);
    // Goes on to the document, which is the next part. Returns false when there is none.
    bool open();
    // Whether the document is sent as it is, without an encoding such as base64.
    bool is_binary() const { return is_binary_; }

    // Waits at most *timeout_ms for any data. Returns the number of bytes, or 0 at the end of the
    // document. A negative result with *timeout_ms set to 0 means that nothing came in time; with
    // any other value there, that the rest is lost.
    int read(void *buffer, std::uint32_t length, std::uint32_t *timeout_ms);

private:
    int receive(std::span<char> buffer);
    void read_to_end();

    http_request_t http_;
    int timeout_ms_ = 0;
    bool is_binary_ = false;
    multipart_reader parts_;
};
