// multipart.h: reads a body of the type multipart/form-data, or another with such parts, as it
// arrives, with little memory.
//
//   --BOUNDARY CRLF   header lines CRLF   data CRLF   --BOUNDARY CRLF   …   --BOUNDARY--
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

#include "common/network/http/syntax.h"

class multipart_reader {
public:
    // Returns the number of bytes, or nothing_yet; any other result means that no more will come.
    using source = std::function<int(std::span<char> buffer)>;
    // Only read() passes it on, and may be called again. For the others the source has to wait.
    static constexpr int nothing_yet = -2;

    // Has failed from the start unless the Content-Type is `expected` with a boundary.
    multipart_reader(std::string_view content_type, source body,
                     std::string_view expected = "multipart/form-data");

    // Passes over what is left of the present part, and returns the next one's name. Nothing behind
    // the last, or on failure.
    std::optional<std::string> next_part();
    // The same, but returns the part's header lines.
    std::optional<std::string> next_header();
    // Returns the number of bytes, 0 at the end of the part, -1 on failure, or nothing_yet when the
    // source does.
    int read(std::span<char> buffer);
    // The remaining parts by name. Nothing on failure, or when they hold more than `limit` bytes.
    std::optional<http_pairs> read_all(std::size_t limit);

    // The body is malformed or incomplete.
    bool failed() const { return failed_; }

private:
    bool receive();
    std::optional<std::string> read_header();

    source body_;
    std::string delimiter_;
    std::string pending_ = "\r\n";  // so that the first delimiter looks like the others
    bool failed_ = false;
    bool has_ended_ = false;
};
