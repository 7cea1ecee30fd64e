// request_parser_fixture.h: gives the request parser its input in pieces.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "common/network/http/request_parser.h"

struct parsed_request {
    request_head head;
    std::string body;
    std::string rest;  // the input behind the request
    bool is_done;      // false for a bad or incomplete request
};

// Offers the input `step` bytes at a time. Aborts when the parser asks for more while a header's
// worth of input is unused.
inline parsed_request parse_in_pieces(std::string_view input, std::size_t step)
{
    request_parser parser;
    std::string body, pending;
    bool has_head = false;
    while (!input.empty() && !parser.is_done() && !parser.fault()) {
        pending += input.substr(0, step);
        input.remove_prefix(std::min(step, input.size()));
        // A copy without spare capacity, so that the address sanitizer sees any read past its end.
        const std::vector<char> exact(pending.begin(), pending.end());
        std::string_view unused{exact.data(), exact.size()};
        has_head = has_head || parser.parse_head(unused);
        if (has_head) {
            char piece[7];
            while (std::size_t length = parser.parse_body(unused, piece))
                body.append(piece, length);
        }
        if (unused.size() >= http_longest_header && !parser.fault() && !parser.is_done())
            std::abort();
        pending = unused;
    }
    return {parser.head(), body, pending.append(input), parser.is_done()};
}
