/*
 * Checks the writer against expected bytes, at the limit of its buffer, and together with the text
 * functions built on it. The encoding cases each run on a fresh writer and are compared as hex
 * text. The last test goes the other way: it makes a whole job and reads the texts back out of the
 * bytes.
 */
#include "common/print/reports/writer/writer.h"

#include <array>

#include "common/print/reports/report_fixture.h"
#include "common/print/reports/writer/frame.h"

using testing::ElementsAre;

namespace {

// Takes a plain function pointer, to which lambdas without captures convert, so the cases can
// stand in a table. Only the first `used` bytes are read, as the buffer isn't initialized.
std::string hex_of(void (*write)(ipage_writer &))
{
    std::array<std::uint8_t, 256> buffer;
    ipage_writer writer{.buffer = buffer.data(), .capacity = buffer.size()};
    write(writer);
    std::string hex;
    for (std::uint8_t byte : std::span{buffer}.first(writer.used))
        hex += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15], ' '};
    // Drops the blank at the end. If nothing was written, size() - 1 wraps to the largest value,
    // and substr() still returns an empty string.
    return hex.substr(0, hex.size() - 1);
}

}  // namespace

TEST(PageWriter, writes_the_published_encoding)
{
    using W = ipage_writer &;
    // Static, so that the lambda below can use it without a capture and still convert to a
    // function pointer.
    static constexpr std::uint16_t codes[] = {1, 0x102};
    // To read a case, split it at the tags: in D3 79 01 D4 04 F8 4C 6B, D3 is sint16_xy, 0x0179 is
    // 377, 0x04D4 is 1236, F8 4C names Point, and 6B is SetCursor.
    const std::pair<void (*)(W), const char *> cases[] = {
        {[](W w) { ipage_put_array_header(w, xl_type::ubyte_array, 255); }, "C8 C0 FF"},
        {[](W w) { ipage_put_array_header(w, xl_type::ubyte_array, 256); }, "C8 C1 00 01"},
        {[](W w) { ipage_put_text_data(w, xl_attr::TextData, codes); },
         "C9 C0 02 01 00 02 01 F8 AB"},
        {[](W w) { ipage_set_cursor(w, 377, 1236); }, "D3 79 01 D4 04 F8 4C 6B"},
        {[](W w) { ipage_line_to(w, -2, 1); }, "D3 FE FF 01 00 F8 45 9B"},
        {[](W w) { ipage_set_brush_rgb(w, 1, 2, 3); }, "C8 C0 03 01 02 03 F8 0B 63"},
        {[](W w) { ipage_set_font(w, "A", 92, 590); },
         "C8 C0 01 41 F8 A8 C5 00 00 B8 42 F8 A6 C1 4E 02 F8 AA 6F"},
        {ipage_open_session,
         "C0 00 F8 86 D1 58 02 58 02 F8 89 C0 03 F8 8F 41 C0 00 F8 88 C0 01 F8 82 48"},
        {[](W w) { ipage_end_page(w, 1); }, "C1 01 00 F8 31 44"},
        {[](W w) { ipage_read_image(w, 0, 49, xl_no_compression, 3136); },
         "C1 00 00 F8 6D C1 31 00 F8 63 C0 00 F8 65 B1 FA 40 0C 00 00"},
    };
    for (const auto &[write, expected] : cases)
        EXPECT_EQ(hex_of(write), expected);
}

TEST(PageWriter, stays_within_its_buffer_and_says_so)
{
    std::vector<std::uint8_t> buffer(9);
    ipage_writer writer{.buffer = buffer.data(), .capacity = 9};
    // Takes 8 of the 9 bytes: the type, two coordinates of two bytes, the attribute's tag and id,
    // and the operator.
    ipage_set_cursor(writer, 1, 2);
    EXPECT_FALSE(writer.failed);
    ipage_put_string(writer, "ab");
    // This byte would fit in the one that is left, but must be refused because "ab" failed before
    // it. So `used` stays at 8.
    ipage_put_byte(writer, 0);
    EXPECT_TRUE(writer.failed);
    EXPECT_EQ(writer.used, 8u);
}

// Only the advances of letters and digits depend on the size. A size that isn't in the table, as
// 100, has those of 92.
TEST(PageWriter, advances_by_character_and_size)
{
    std::array<std::uint8_t, 7> advances;
    ipage_text_advances("A4/ %[_", advances, 92);
    EXPECT_THAT(advances, ElementsAre(55, 50, 46, 25, 83, 44, 55));
    // From 92 to 183 only the first two change, "A" from 55 to 101 and "4" from 50 to 91.
    ipage_text_advances("A4/ %[_", advances, 183);
    EXPECT_THAT(advances, ElementsAre(101, 91, 46, 25, 83, 44, 55));
    EXPECT_EQ(ipage_text_width("A4", 100), 55 + 50);
}

TEST(PageWriter, splits_long_texts_without_a_seam)
{
    // A letter is 55 units wide, a digit 50, "-" 33 and a Chinese character 89.
    std::vector<std::uint8_t> buffer(4096);
    ipage_writer writer{.buffer = buffer.data(), .capacity = 4096};
    const std::string text = std::string(64, 'a') + std::string(64, '1') + "-x";
    ipage_begin_job(writer, ipage_english);
    // The text starts at 0, so the result is the sum of the advances: 3520 + 3200 + 33 + 55 =
    // 6808.
    EXPECT_EQ(ipage_draw_text(writer, 92, 0, 100, text), 64 * 55 + 64 * 50 + 33 + 55);
    EXPECT_EQ(ipage_draw_chinese(writer, 92, 0, 200, std::u16string(70, u'打') + u"A薄"),
              71 * 89 + 55);
    ipage_end_job(writer);

    // The first text has 130 characters, which make runs of 64, 64 and 2. The Chinese one makes
    // four: 64 and 6 of the repeated character, then "A" in another font, then the last character.
    page_texts page = text_reader{{writer.buffer, writer.used}}.pages.at(0);
    // A run has 64 characters at most, and ends where the font changes.
    EXPECT_EQ(page.size(), 3u + 4u);
    EXPECT_EQ(page.row(100), text);
    EXPECT_TRUE(page.row(200).ends_with("打打A薄"));
}
