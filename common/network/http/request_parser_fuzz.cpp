// Whatever arrives, the parser stays within its bounds, never leaves more than a header's worth of
// input unused, and never finds two different requests in the same input, however that is cut.
#include <cstdlib>

#include "common/network/http/request_parser.h"

namespace {

// Offers the input `step` bytes at a time. Returns the path and the body of a whole request;
// nothing for a bad or incomplete one.
std::optional<std::string> parse(std::string_view input, std::size_t step)
{
    request_parser parser;
    std::string body, pending;
    bool has_head = false;
    while (!input.empty() && !parser.is_done() && !parser.fault()) {
        pending += input.substr(0, step);
        input.remove_prefix(std::min(step, input.size()));
        // A copy without spare capacity, so that the address sanitizer sees any read past its end.
        std::vector<char> exact(pending.begin(), pending.end());
        std::string_view unused{exact.data(), exact.size()};
        has_head = has_head || parser.parse_head(unused);
        char piece[50];
        while (std::size_t length = has_head ? parser.parse_body(unused, piece) : 0)
            body.append(piece, length);
        if (unused.size() >= http_longest_header && !parser.fault() && !parser.is_done())
            std::abort();
        pending = unused;
    }
    if (!parser.is_done())
        return std::nullopt;
    const request_head &head = parser.head();
    if (head.path.find("/../") != head.path.npos || head.path.find('\0') != head.path.npos)
        std::abort();
    http_parse_host(head.field("Host"));
    http_parameter(head.field("Content-Type"), "boundary");
    return head.path + body;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string_view input{reinterpret_cast<const char *>(data), size};
    auto whole = parse(input, size);
    std::size_t step = 1 + size % 7 + size / 200;  // differs between inputs; 200 pieces at most
    auto cut = parse(input, step);
    if (whole && cut && whole != cut)
        std::abort();
    return 0;
}
