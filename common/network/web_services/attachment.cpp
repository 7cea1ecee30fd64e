/*
 * Reads a request in two steps, the message and then the document, through a multipart_reader
 * whose source is receive(). The calls have to come in the order read_message(), open(), read().
 * Each of them sets timeout_ms_ before it reads, which tells receive() how long it may wait.
 */
#include "common/network/web_services/attachment.h"

#include <algorithm>

#include "common/network/http/timing.h"

namespace {

constexpr std::size_t longest_rest = 4096;  // what may follow the document

}  // namespace

// The source keeps `this`, so the object has to stay where it was built.
attached_document::attached_document(http_request_t http, std::string_view content_type)
    : http_{http}, parts_{content_type, [this](std::span<char> buffer) { return receive(buffer); },
                          "multipart/related"}
{
}

std::optional<std::string> attached_document::read_message(std::size_t limit)
{
    timeout_ms_ = static_cast<int>(http_stall_ticks() * TX_MSEC_PER_TICK);
    if (!parts_.next_header())
        return std::nullopt;
    std::string message;
    char piece[4096];
    int length;
    // With full pieces and a limit of 10,000, the message grows to 12,288 bytes. If even one more
    // byte follows, the length stays above 0 and nothing is returned.
    while ((length = parts_.read(piece)) > 0 && message.size() <= limit)
        message.append(piece, static_cast<std::size_t>(length));
    return length == 0 ? std::optional{message} : std::nullopt;
}

bool attached_document::open()
{
    timeout_ms_ = static_cast<int>(http_stall_ticks() * TX_MSEC_PER_TICK);
    std::optional<std::string> header = parts_.next_header();
    if (!header)
        return false;
    // Stays so when the part names no encoding.
    is_binary_ = true;
    for (std::string_view lines = *header; !lines.empty();) {
        std::string_view line = str_take_until(lines, "\r\n");
        if (!str_equal_nocase(str_take_until(line, ":"), "Content-Transfer-Encoding"))
            continue;
        is_binary_ =
            std::ranges::any_of(std::array{"binary", "8bit", "7bit"}, [&](const char *each) {
                return str_equal_nocase(http_trim(line), each);
            });
    }
    return true;
}

int attached_document::read(void *buffer, std::uint32_t length, std::uint32_t *timeout_ms)
{
    timeout_ms_ = static_cast<int>(*timeout_ms);
    int got = parts_.read({static_cast<char *>(buffer), length});
    if (got == 0)
        read_to_end();
    *timeout_ms = got == multipart_reader::nothing_yet ? 0 : 1;
    return got;
}

// Reads what follows the document, mostly the last boundary alone. A connection whose request isn't
// read to its end has to be closed.
void attached_document::read_to_end()
{
    char rest[256];
    std::size_t ignored = 0;
    // The bound keeps a client that goes on sending from holding the reader here. receive() is
    // called directly, as no more parts are wanted.
    while (ignored < longest_rest) {
        int length = receive(rest);
        if (length <= 0)
            return;
        ignored += static_cast<std::size_t>(length);
    }
}

int attached_document::receive(std::span<char> buffer)
{
    int got = http_resource_read(http_, buffer.data(), static_cast<std::uint32_t>(buffer.size()),
                                 &timeout_ms_);
    return got < 0 && timeout_ms_ == 0 ? multipart_reader::nothing_yet : got;
}
