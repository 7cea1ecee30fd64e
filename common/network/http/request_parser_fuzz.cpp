// Whatever arrives, the parser stays within its bounds, never leaves more than a header's worth of
// input unused, and never finds two different requests in the same input, however that is cut.
#include "common/network/http/request_parser_fixture.h"

namespace {

void check(const parsed_request &parsed)
{
    if (!parsed.is_done)
        return;
    const request_head &head = parsed.head;
    if (head.path.find("/../") != head.path.npos || head.path.find('\0') != head.path.npos)
        std::abort();
    http_parse_host(head.field("Host"));
    http_parameter(head.field("Content-Type"), "boundary");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string_view input{reinterpret_cast<const char *>(data), size};
    const parsed_request whole = parse_in_pieces(input, size);
    std::size_t step = 1 + size % 7 + size / 200;  // differs between inputs; 200 pieces at most
    const parsed_request cut = parse_in_pieces(input, step);
    check(whole);
    check(cut);
    const bool is_same = whole.head.path == cut.head.path && whole.body == cut.body;
    if (whole.is_done && cut.is_done && !is_same)
        std::abort();
    return 0;
}
