/*
 * Checks the digests, checksums and base64 functions against known results and at their edges. Two
 * helpers, md5_text() and decode(), turn results into strings that a test can compare directly.
 * The base64 tests use whole texts, damaged ones and a sink that is too small.
 */
#include <cstring>
#include <string>

#include <gtest/gtest.h>

#include "common/base/digest/base64.h"
#include "common/base/digest/checksum.h"
#include "common/base/digest/crc32.h"
#include "common/base/digest/md5.h"

namespace {

std::string md5_text(const std::string &data, std::size_t piece)
{
    md5_context context;
    md5_init(&context);
    // The piece must not be 0, or the loop would never end. The last piece may be shorter.
    for (std::size_t at = 0; at < data.size(); at += piece)
        md5_update(&context, data.data() + at, std::min(piece, data.size() - at));
    md5_digest digest;
    md5_final(digest, &context);
    std::string text;
    for (auto byte : digest)
        for (int shift : {4, 0})
            text += "0123456789abcdef"[byte >> shift & 15];
    return text;
}

TEST(Md5, gives_the_published_digests_however_the_data_comes)
{
    const std::string digits =
        "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
    // MD5 works on blocks of 64 bytes: 1 and 7 fill them bit by bit, 64 matches one exactly, and
    // 1000 passes everything at once.
    for (std::size_t piece : {1, 7, 64, 1000}) {
        EXPECT_EQ(md5_text("", piece), "d41d8cd98f00b204e9800998ecf8427e");
        EXPECT_EQ(md5_text("abc", piece), "900150983cd24fb0d6963f7d28e17f72");
        EXPECT_EQ(md5_text(digits, piece), "57edf4a22be3c955ac49da2e2107b67a");
        // After 56 bytes the padding and the length no longer fit into the same block, so a second
        // one is needed.
        EXPECT_EQ(md5_text(digits.substr(0, 56), piece), "49f193adce178490e34d1b3a4ec0064c");
    }
}

TEST(Checksum, adds_a_last_odd_byte_as_it_is)
{
    const std::uint8_t bytes[] = {1, 2, 3};
    EXPECT_EQ(inet_checksum(bytes, 2), 0xFFFF - 0x0102);
    EXPECT_EQ(inet_checksum(bytes, 3), 0xFFFF - 0x0105);
    // The sum 0x10001 has a carry, which folds back in to give 2.
    const std::uint8_t carries[] = {0xFF, 0xFF, 0x00, 0x02};
    EXPECT_EQ(inet_checksum(carries, 4), 0xFFFF - 2);
}

TEST(Crc32, takes_the_most_significant_bit_first)
{
    EXPECT_EQ(crc32_msb("abc", 3), 0x2C17398C);
    EXPECT_EQ(crc32_msb("abc\x2C\x17\x39\x8C", 7), 0) << "the CRC of data with its own CRC";
    EXPECT_EQ(crc32_msb("abc", 0), 0);
}

struct decoded {
    int length;
    std::string bytes;
};

// The text must decode to at most 64 bytes. No NUL is written behind them, so the string is made
// from the length.
decoded decode(const char *text)
{
    char bytes[64];
    int length = base64_decode_string(bytes, text);
    return {length, length < 0 ? "" : std::string(bytes, static_cast<std::size_t>(length))};
}

TEST(Base64, encodes_and_decodes_the_published_texts)
{
    // The last pair consists of the digits 62, 63, 63 and 62, and so covers "+" and "/".
    const char *pairs[][2] = {{"", ""},        {"f", "Zg=="},          {"fo", "Zm8="},
                              {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}, {"\xFB\xFF\xFE", "+//+"}};
    for (const auto &[plain, text] : pairs) {
        EXPECT_EQ(base64_text(plain), text);
        EXPECT_EQ(decode(text).bytes, plain);
    }
}

TEST(Base64, passes_over_line_breaks_and_refuses_damage)
{
    // An incomplete last group is ignored, while a pad may end a group in the middle of the text.
    // "_" and 0xFF are refused because they come after "0" and have no value.
    struct {
        const char *text;
        int length;
    } cases[] = {
        {"Zm9v\r\nYm Fy", 6}, {"Zm9vZm", 3}, {"Zg==Zg==", 2}, {"A===", 0},     {"====", 0},
        {"Zm9v{m9v", -1},     {"Zg=v", -1},  {"Zm_v", -1},    {"\xFFm9v", -1},
    };
    for (const auto &[text, length] : cases)
        EXPECT_EQ(decode(text).length, length) << text;
}

TEST(Base64, counts_what_a_full_memory_sink_drops)
{
    std::uint8_t bytes[3] = {9, 9, 9};
    base64_input from{reinterpret_cast<const std::uint8_t *>("Zm9v"), 4};
    base64_output to{bytes, 2};
    EXPECT_EQ(base64_decode_stream(base64_read_memory, &from, base64_write_memory, &to), 3);
    // The third byte still holds its 9, although the decoder has counted three.
    EXPECT_EQ(std::memcmp(bytes, "fo\x09", 3), 0);
}

}  // namespace
