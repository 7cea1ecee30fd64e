/*
 * Tests the request parser with input cut into pieces of several sizes, and the syntax helpers
 * that read hosts and parameters from field values.
 */
#include "common/network/http/request_parser_fixture.h"

#include <gmock/gmock.h>

TEST(RequestParser, reads_the_same_however_the_input_is_cut)
{
    const std::string chunked = "POST /a HTTP/1.1\r\nTransfer-Encoding: Chunked\r\n\r\n";
    // Chunk sizes are hexadecimal: "5" covers "hello" and "A" the ten bytes of " 123456789".
    const std::pair<std::string, std::string> cases[] = {
        {"POST /a HTTP/1.1\r\nContent-Length: 11\r\n\r\nhello world", "hello world"},
        {chunked + "5;x=\"y\"\r\nhello\r\nA\r\n 123456789\r\n0\r\nTrailer: 1\r\n\r\n",
         "hello 123456789"},
        {chunked + "0\r\n\r\n", ""},
        {"GET http://printer:80/a HTTP/1.0\r\n\r\n", ""},
    };
    for (const auto &[request, body] : cases) {
        // Step 1 splits every line end; step 1000 delivers everything at once, with the start of
        // the next request.
        for (std::size_t step : {1, 2, 3, 5, 1000}) {
            parsed_request result = parse_in_pieces(request + "GET /next", step);
            EXPECT_TRUE(result.is_done) << request << step;
            EXPECT_EQ(result.head.path, "/a");
            EXPECT_EQ(result.body, body);
            EXPECT_EQ(result.rest, "GET /next");
        }
    }
}

TEST(RequestParser, decodes_the_target)
{
    // "+" means a space in the query but stays a plus in the path. The empty argument in "&&" is
    // dropped, while "z" gets an empty value.
    request_head head = parse_in_pieces("GET /a%20b+c?x=1+2&&y=%26&z HTTP/1.1\r\n\r\n", 100).head;
    EXPECT_EQ(head.path, "/a b+c");
    EXPECT_EQ(head.arguments, (http_pairs{{"x", "1 2"}, {"y", "&"}, {"z", ""}}));
}

TEST(HttpSyntax, takes_only_hosts_that_are_safe_in_a_uri)
{
    EXPECT_EQ(http_parse_host("[fe80::1]:8631")->name, "[fe80::1]");
    EXPECT_EQ(http_parse_host("[fe80::1]:8631")->port, 8631);
    EXPECT_EQ(http_parse_host("[::1]")->port, std::nullopt);
    // 0 and 65536 lie just outside the valid ports, and an IPv6 address needs its brackets.
    for (const char *bad : {"", ":80", "a:", "a:0", "a:65536", "a:8x", "a/b", "a\"", "a@b", "::1"})
        EXPECT_FALSE(http_parse_host(bad)) << bad;
}

TEST(HttpSyntax, finds_parameters)
{
    // A semicolon within quotes doesn't end a value.
    constexpr char field[] = R"(form-data; filename="a; name=b"; Name=key ; x="")";
    EXPECT_EQ(http_main_value(field), "form-data");
    EXPECT_EQ(http_parameter(field, "name"), "key");
    EXPECT_EQ(http_parameter(field, "filename"), "a; name=b");
    EXPECT_EQ(http_parameter(field, "y"), std::nullopt);
}
