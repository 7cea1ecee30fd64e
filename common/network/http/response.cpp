/*
 * Builds the text of one response and refuses calls that come out of order or would break its
 * framing. A writer moves from the status to the fields, the body and the end, through
 * set_status(), end_header() and end_body(), with frame() for each piece of data. The last three
 * return what to send: "" when there is nothing to send now, nullopt when the call is refused.
 * `promised_` counts down the bytes that Content-Length still owes.
 */
#include "common/network/http/response.h"

#include <cstdio>
#include <iterator>
#include <utility>

#include "common/system/platform/product.h"

namespace {

// What the status line says, by http_status_t.
constexpr std::string_view status_texts[] = {
    "",
    "200 OK",
    "201 Created",
    "202 Accepted",
    "204 No Content",
    "301 Moved Permanently",
    "304 Not Modified",
    "400 Bad Request",
    "401 Unauthorized",
    "403 Forbidden",
    "404 Not Found",
    "405 Method Not Allowed",
    "409 Conflict",
    "500 Internal Server Error",
    "503 Service Unavailable",
    "303 See Other",
    "408 Request Timeout",
    "413 Content Too Large",
    "415 Unsupported Media Type",
    "431 Request Header Fields Too Large",
    "501 Not Implemented",
};
// Catches a missing text, but not a wrong order, which must follow the enum.
static_assert(std::size(status_texts) == http_not_implemented + 1);

// The values of Content-Type, by http_content_type_t.
constexpr std::string_view content_types[] = {
    "text/html; charset=utf-8",
    "text/xml; charset=utf-8",
    "text/plain; charset=utf-8",
    "image/jpeg",
    "image/png",
    "image/svg+xml",
    "text/css; charset=utf-8",
    "text/javascript; charset=utf-8",
    "application/json",
    "application/octet-stream",
    "application/ipp; charset=utf-8",
    "application/x-pem-file",
    "application/pdf",
    "application/soap+xml; charset=utf-8",
};
static_assert(std::size(content_types) == http_soap + 1);

bool breaks_line(std::string_view text)
{
    // The length 3 keeps the "\0" in the set. A line break within a value would let the rest pass
    // for another field.
    return text.find_first_of({"\r\n\0", 3}) != text.npos;
}

}  // namespace

std::string_view http_status_text(http_status_t status)
{
    auto index = static_cast<std::size_t>(status);
    // A negative status turns into a huge index and gets the empty text as well.
    return index < std::size(status_texts) ? status_texts[index] : "";
}

std::string http_error_response(http_status_t status, bool closes)
{
    std::string body = std::string{http_status_text(status)} + '\n';
    constexpr bool is_for_head = false, may_chunk = false;
    response_writer writer{is_for_head, may_chunk};
    writer.set_status(status);
    writer.set_content_type(http_plain_text);
    writer.set_content_length(std::ssize(body));
    // For 404 the body has 14 bytes, so end_header() returns "" and frame() returns header and
    // body together.
    std::string header = *writer.end_header(closes);
    return header + *writer.frame(body);
}

bool response_writer::set_status(http_status_t status)
{
    std::string_view text = http_status_text(status);
    if (step_ != step::status || text.empty())
        return false;
    header_.append("HTTP/1.1 ").append(text).append("\r\nServer: ").append(product.maker);
    header_.append(" HTTP Server\r\nX-Content-Type-Options: nosniff\r\n");
    // HTTP allows these two no body, and so no chunks either.
    if (status == http_no_content || status == http_not_modified)
        has_body_ = may_chunk_ = false;
    step_ = step::fields;
    return true;
}

bool response_writer::set_content_type(http_content_type_t type)
{
    auto index = static_cast<std::size_t>(type);
    return index < std::size(content_types) && add_field("Content-Type", content_types[index]);
}

bool response_writer::set_content_length(std::int64_t length)
{
    if (step_ != step::fields || promised_ || length < -1)
        return false;
    // -1 stands for an unknown length. No field is written, and end_header() may choose chunks.
    if (length == -1)
        return true;
    promised_ = length;
    return add_field("Content-Length", std::to_string(length));
}

bool response_writer::add_field(std::string_view name, std::string_view value)
{
    if (step_ != step::fields || name.empty() || breaks_line(name) || breaks_line(value))
        return false;
    header_.append(name).append(": ").append(value).append("\r\n");
    return true;
}

std::optional<std::string> response_writer::end_header(bool closes)
{
    if (step_ != step::fields)
        return std::nullopt;
    if (may_chunk_ && !promised_)
        add_field("Transfer-Encoding", "chunked");
    if (closes)
        add_field("Connection", "close");
    step_ = step::body;
    header_ += "\r\n";
    // Only a body of known length above 0 holds the header back. Otherwise it goes out now, as
    // there may be no data for a long time.
    if (has_body_ && promised_.value_or(0) > 0)
        return "";  // held back for the first data
    return std::exchange(header_, {});
}

std::optional<std::string> response_writer::frame(std::string_view data)
{
    // With 10 bytes promised, pieces of 4 and 6 pass and one more byte is refused, before anything
    // is counted.
    if (step_ != step::body || (promised_ && data.size() > *promised_))
        return std::nullopt;
    if (promised_)
        *promised_ -= data.size();
    if (!has_body_ || data.empty())  // an empty chunk would end the body
        return "";
    // The exchange empties `header_`, so only the first piece carries the header.
    if (!is_chunked())
        return std::exchange(header_, {}).append(data);
    // Room for 16 hexadecimal digits, the line end and the final zero. 26 bytes of data give "1a".
    char size_line[24];
    std::snprintf(size_line, sizeof size_line, "%zx\r\n", data.size());
    return std::string{size_line}.append(data).append("\r\n");
}

std::optional<std::string> response_writer::end_body()
{
    // A body that is sent can't end while promised bytes are missing, since the client would wait
    // for them.
    if (step_ != step::body || (has_body_ && promised_.value_or(0) > 0))
        return std::nullopt;
    step_ = step::done;
    return is_chunked() ? "0\r\n\r\n" : "";
}
