// request_parser.cpp: Boost.Beast checks the syntax and the framing. This adds the limits, and
// refuses what Beast lets pass but two servers could read in two ways.
#include "common/network/http/request_parser.h"

#include <algorithm>
#include <cctype>

// Beast 1.74 asserts, wrongly, that an empty chunked body arrives in one piece.
#define BOOST_DISABLE_ASSERTS
#include <boost/beast/http/buffer_body.hpp>
#include <boost/beast/http/parser.hpp>

namespace beast = boost::beast;

namespace {

// 4 GiB is one more than 32 bits can hold, hence the cast before the shift.
constexpr std::uint64_t longest_body = std::uint64_t{4} << 30;
constexpr std::size_t longest_chunk_extension = 256;
constexpr std::size_t longest_chunk_framing = 4096;  // a chunk's line, or the last with its trailer
constexpr std::string_view line_end = "\r\n";

constexpr std::pair<beast::http::verb, http_method_t> methods[] = {
    {beast::http::verb::get, http_get},   {beast::http::verb::put, http_put},
    {beast::http::verb::post, http_post}, {beast::http::verb::delete_, http_delete},
    {beast::http::verb::head, http_head},
};

http_status_t status_of(const beast::error_code &error)
{
    return error == beast::http::error::body_limit ? http_content_too_large : http_bad_request;
}

std::size_t count_fields(const request_head &head, std::string_view name)
{
    return std::ranges::count_if(
        head.fields, [name](const http_pair &field) { return str_equal_nocase(field.name, name); });
}

// Only a single "chunked", in any case, passes. A second field or "gzip, chunked" gets 501, and
// "chunked" in an HTTP/1.0 request gets 400.
std::optional<http_status_t> check_transfer_coding(const request_head &head)
{
    std::size_t codings = count_fields(head, "Transfer-Encoding");
    if (codings == 0)
        return std::nullopt;
    if (codings > 1 || !str_equal_nocase(head.field("Transfer-Encoding"), "chunked"))
        return http_not_implemented;
    return head.is_http_1_1 ? std::nullopt : std::optional{http_bad_request};
}

// The target is "/path?query", or the same behind "http://host".
bool decode_target(request_head &head)
{
    std::string_view query = head.target;
    // The call returns what precedes the "?" and leaves the rest in `query`: "/a?x=1" is split
    // into "/a" and "x=1".
    std::string_view path = str_take_until(query, "?");
    if (!path.starts_with('/') && path != "*") {
        // Drops the scheme. Without a "://" nothing is left, and the target is refused.
        str_take_until(path, "://");
        if (path.empty())
            return false;
        // "printer:80/a" becomes "/a", and a bare "printer:80" becomes "/". The host named here
        // isn't kept apart from `target`.
        std::size_t slash = path.find('/');
        path = slash == path.npos ? "/" : path.substr(slash);
    }
    auto decoded_path = http_decode_path(path);
    auto arguments = http_decode_form(query);
    if (!decoded_path || !arguments)
        return false;
    head.path = std::move(*decoded_path);
    head.arguments = std::move(*arguments);
    return true;
}

}  // namespace

// With buffer_body, Beast writes the body into memory that parse_body() points it to, so a long
// body is never collected here.
struct request_parser::library_parser : beast::http::request_parser<beast::http::buffer_body> {
    library_parser()
    {
        header_limit(http_longest_header);
        body_limit(longest_body);
        on_chunk_header(check_extension);
    }

    // Beast keeps a reference to this callback, not a copy. It must outlive each parser, and can't
    // be const.
    static inline auto check_extension = [](std::uint64_t, beast::string_view extension,
                                            beast::error_code &error) {
        if (extension.size() > longest_chunk_extension)
            error = beast::http::error::bad_chunk_extension;
    };
};

std::string_view request_head::field(std::string_view name) const
{
    const std::string *value = http_find(fields, name);
    return value ? std::string_view{*value} : "";
}

request_parser::request_parser() : library_{std::make_unique<library_parser>()} {}

// Defined here because the unique_ptr can delete library_parser only where that type is complete.
request_parser::~request_parser() = default;

bool request_parser::is_done() const
{
    return !fault_ && library_->is_done();
}

// Returns the head's length, or 0. What can't become a request fails without a wait for its end.
std::size_t request_parser::find_head_end(std::string_view input)
{
    // A method starts with a letter, so the first byte of a TLS handshake, 0x16, fails at once.
    // The cast is needed because isalpha() is undefined for negative values. The input must not be
    // empty, which parse_head() checks.
    if (!std::isalpha(static_cast<unsigned char>(input.front()))) {
        fault_ = http_bad_request;
        return 0;
    }
    input = input.substr(0, http_longest_header);
    // The search goes on where the last call stopped, so a head that comes byte by byte isn't
    // scanned anew each time. This relies on parse_head() leaving the input whole until the head
    // is complete.
    for (std::size_t at; (at = input.find('\n', searched_)) != input.npos;) {
        searched_ = at + 1;
        std::string_view lines = input.substr(0, searched_);
        // A "\n" without its "\r" is refused, even between two fields.
        if (!lines.ends_with(line_end)) {
            fault_ = http_bad_request;
            return 0;
        }
        if (lines.ends_with("\r\n\r\n"))
            return lines.size();
    }
    searched_ = input.size();
    // A head that ends exactly at the limit has already been returned above.
    if (input.size() == http_longest_header)
        fault_ = http_header_too_large;
    return 0;
}

std::optional<http_status_t> request_parser::read_head()
{
    beast::error_code error;
    library_->put(boost::asio::buffer(head_.text), error);
    if (error)
        return status_of(error);

    const auto &message = library_->get();
    // A verb outside the table, such as OPTIONS, is no fault; it leaves `method` empty.
    for (auto [verb, method] : methods) {
        if (verb == message.method())
            head_.method = method;
    }
    head_.target = std::string{message.target()};
    for (const auto &field : message)
        head_.fields.push_back({std::string{field.name_string()}, std::string{field.value()}});
    head_.is_http_1_1 = message.version() == 11;
    // An HTTP/1.0 client doesn't get a lasting connection, even if it asks for one.
    head_.keep_alive = head_.is_http_1_1 && library_->keep_alive();
    head_.expects_continue =
        head_.is_http_1_1 && str_equal_nocase(head_.field("Expect"), "100-continue");

    // Names are compared without case, so "Host" and "host" count as two.
    if (count_fields(head_, "Host") > 1 || count_fields(head_, "Content-Length") > 1 ||
        !decode_target(head_))
        return http_bad_request;
    return check_transfer_coding(head_);
}

bool request_parser::parse_head(std::string_view &input)
{
    if (fault_ || input.empty())
        return false;
    std::size_t length = find_head_end(input);
    if (length == 0)
        return false;
    // A copy, since the caller may reuse its buffer once the head is taken from the input.
    head_.text = input.substr(0, length);
    input.remove_prefix(length);
    fault_ = read_head();
    return !fault_;
}

std::size_t request_parser::parse_body(std::string_view &input, std::span<char> output)
{
    auto &body = library_->get().body();
    // Beast moves `data` on and lowers `size` as it stores. If 100 bytes were offered and `size`
    // ends at 89, 11 were stored.
    body.data = output.data();
    body.size = output.size();
    while (!fault_ && !library_->is_done() && !input.empty() && body.size > 0) {
        // Beast sees 4096 bytes at most. If it still needs more after a full piece, a chunk's line
        // or the trailer is too long; after a shorter piece, the rest just hasn't arrived.
        std::string_view piece = input.substr(0, longest_chunk_framing);
        beast::error_code error;
        input.remove_prefix(library_->put(boost::asio::buffer(piece.data(), piece.size()), error));
        if (error == beast::http::error::need_more) {
            if (piece.size() == longest_chunk_framing)
                fault_ = http_bad_request;
            break;
        }
        // need_buffer only says that the output is full. The loop then ends because `size` is 0.
        if (error && error != beast::http::error::need_buffer)
            fault_ = status_of(error);
    }
    return output.size() - body.size;
}
