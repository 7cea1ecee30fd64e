/*
 * Tests the reading of multipart bodies and settings documents, and the escaping for markup,
 * through their public functions. The multipart tests build bodies with part() and feed them to a
 * reader in pieces of a chosen size, so that delimiters and headers get cut at different places.
 */
#include <gmock/gmock.h>

#include "common/network/web/markup.h"
#include "common/network/web/multipart_fixture.h"
#include "common/network/web/settings_xml.h"

namespace {

std::optional<http_pairs> read_parts(std::string_view body, std::size_t piece_size = 1000,
                                     const char *type = "multipart/form-data; boundary=\"xx\"")
{
    return multipart_reader{type, in_pieces(body, piece_size)}.read_all(10'000);
}

std::string part(const std::string &name, const std::string &data)
{
    return "--xx\r\nContent-Type: a/b\r\ncontent-disposition: form-data; name=\"" + name +
           "\"\r\n\r\n" + data + "\r\n";
}

}  // namespace

TEST(Multipart, finds_the_parts_however_the_body_is_cut)
{
    // Near misses of the delimiter, which is CRLF and --xx: one x short, broken by a line end, and
    // without a CRLF before it. The 5000 zero bytes need more than one piece of 4096, and the last
    // CRLF stands right before the real delimiter's own.
    std::string tricky = "\r\n--x\r\n-xx--xx\r" + std::string(5000, '\0') + "\r\n";
    std::string body = "preamble\r\n" + part("a", tricky) + part("empty", "") + "--xx--";
    for (std::size_t piece_size : {1, 2, 5, 4096})
        EXPECT_EQ(read_parts(body, piece_size), (http_pairs{{"a", tricky}, {"empty", ""}}))
            << piece_size;
}

TEST(Multipart, refuses_what_is_malformed_or_too_large)
{
    const std::string cases[] = {
        "",
        part("a", "no end"),
        part("a", "no last delimiter") + "--xx",
        part("a", std::string(10'001, 'x')) + "--xx--",  // more than read_parts() takes
        part(std::string(3000, 'n'), "") + "--xx--",     // too long a header
        "--xx\r\n\r\nno name\r\n--xx--",
        "--xxy" + part("a", "").substr(4) + "--xx--",  // another boundary
    };
    for (const std::string &body : cases)
        EXPECT_FALSE(read_parts(body)) << body.substr(0, 80);
    // Taken with an empty boundary, these four dashes would be a first and a last delimiter in one
    // and give an empty list, so it is the constructor's test that refuses them.
    EXPECT_FALSE(read_parts("----", 10, "multipart/form-data")) << "no boundary";
}

TEST(SettingsXml, reads_values_and_nothing_else)
{
    EXPECT_EQ(settings_xml_read("<settings> <value name='a'>x &amp; <![CDATA[<y>]]></value><value "
                                "name='b'/></settings>"),
              (http_pairs{{"a", "x & <y>"}, {"b", ""}}));
    for (const char *bad :
         {"", "<other/>", "<settings>", "<settings>text</settings>",
          "<settings><value>1</value></settings>",
          "<settings><value name='a' index='1'>1</value></settings>",
          "<settings><value name='a'><b/></value></settings>", "<!DOCTYPE settings><settings/>"})
        EXPECT_FALSE(settings_xml_read(bad)) << bad;
}

TEST(Markup, escapes_and_replaces_what_is_no_text)
{
    EXPECT_EQ(markup_escape("\"'><&Büro €😀"), "&quot;&#39;&gt;&lt;&amp;Büro €😀");
    for (const char *bad :
         {"\n", "\x7F", "\x80", "\xC3", "\xC0\xBC", "\xED\xA0\x80", "\xF4\x90\x80\x80"}) {
        // A broken sequence may give more than one U+FFFD, so only the start is compared.
        EXPECT_FALSE(markup_is_printable(bad));
        EXPECT_THAT(markup_escape(bad), testing::StartsWith("\uFFFD"));
    }
}
