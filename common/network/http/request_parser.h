// request_parser.h: takes one HTTP request apart, however its bytes are cut into pieces.
//
// The caller keeps the input. Each call removes from its front what it has used; the rest must be
// offered again, with more behind it.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "common/network/http/http_resource.h"
#include "common/network/http/syntax.h"

// Longer headers are refused. The parser never asks for more input while this much is unused.
constexpr std::size_t http_longest_header = 16 * 1024;

struct request_head {
    std::string text;                     // as it was received
    std::optional<http_method_t> method;  // none for one that http_method_t doesn't have
    std::string target;                   // as it was received
    std::string path;                     // decoded, without the query
    http_pairs arguments;
    http_pairs fields;
    bool is_http_1_1 = true;
    bool keep_alive = false;
    bool expects_continue = false;

    // Empty if there is no such field.
    std::string_view field(std::string_view name) const;
};

class request_parser {
public:
    request_parser();
    ~request_parser();

    // Returns true when the head is complete, false when it needs more input or has failed.
    bool parse_head(std::string_view &input);
    // Returns how many bytes of the body it has stored: 0 when it needs more input, when the body
    // has ended, or when it has failed.
    std::size_t parse_body(std::string_view &input, std::span<char> output);

    const request_head &head() const { return head_; }
    // Whether the whole request has been read, with its body.
    bool is_done() const;
    // For a bad request: the status to answer with.
    std::optional<http_status_t> fault() const { return fault_; }

private:
    std::size_t find_head_end(std::string_view input);
    std::optional<http_status_t> read_head();

    struct library_parser;
    std::unique_ptr<library_parser> library_;
    request_head head_;
    std::size_t searched_ = 0;  // how much of the input is known to hold no end of the head
    std::optional<http_status_t> fault_;
};
