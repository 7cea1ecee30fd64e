#include "common/services/ipp/message/ipp_message.h"

#include "common/services/ipp/message/ipp_validate_request.h"
#include "common/services/ipp/message/ipp_wire.h"
#include "common/services/ipp/message/message_fixture.h"
#include "testing/board_fixture.h"

namespace {

using enum ipp_tag;
using enum ipp_read_result;

const std::string group = delimiter(OPERATION_ATTRIBUTES);
const std::string end = delimiter(END_OF_ATTRIBUTES);

// Gives one byte a call, and leaves in `bytes` what wasn't read.
ipp_read_result read(std::string_view &bytes, ipp_attr_grps &message)
{
    auto read_byte = [](void *context, void *buffer, std::uint32_t) {
        auto &rest = *static_cast<std::string_view *>(context);
        std::size_t count = rest.copy(static_cast<char *>(buffer), 1);
        rest.remove_prefix(count);
        return static_cast<int>(count);
    };
    return ipp_read_attr_section({read_byte, &bytes}, &message);
}

struct parsed : ipp_attr_grps {
    explicit parsed(const std::string &section)
    {
        std::string_view bytes = section;
        result = read(bytes, *this);
    }
    ipp_read_result result;
};

// An attribute of that many collections, one within the other.
std::string nested(int depth)
{
    std::string value = integer("", 1);
    for (int inner = 1; inner < depth; ++inner)
        value = collection("", member("m", value));
    return collection("c", member("m", value));
}

class IppMessage : public board_test {};

TEST_F(IppMessage, is_written_as_it_was_read_and_leaves_the_document)
{
    std::string section = group + keyword("a", "one") + keyword("", "") +
                          keyword("", std::string(5000, 'x')) + job_group + job_group + nested(3) +
                          end;
    std::string with_document = section + "document";
    std::string_view bytes = with_document;
    ipp_attr_grps message;
    ASSERT_EQ(read(bytes, message), ok);
    EXPECT_EQ(bytes, "document");

    message.add_attr("has-no-values");
    std::vector<std::uint8_t> room(ipp_encoded_len(message));
    byte_writer out{room};
    ipp_encode_grps(message, out);
    EXPECT_EQ(as_text(out.written()), section);
    EXPECT_EQ(out.left(), 0u);
}

TEST_F(IppMessage, is_refused_when_it_is_broken_or_too_large)
{
    std::string large = keyword("a", std::string(ipp_largest_attr_section / 2, 'x'));
    std::string endless_groups(ipp_largest_attr_section + 1, group[0]);
    const struct {
        const char *what;
        std::string section;
        ipp_read_result expected;
    } cases[] = {
        {"an empty group", group + end, ok},
        {"the deepest collection", group + nested(ipp_deepest_collection) + end, ok},
        {"no end", group + keyword("a", "b"), cut_short},
        {"half a value", group + keyword("a", "b").substr(0, 6), cut_short},
        {"no group", keyword("a", "b") + end, malformed},
        {"no name", group + keyword("", "b") + end, malformed},
        {"an open collection", group + attribute(BEG_COLLECTION, "c") + end, malformed},
        {"only a collection's end", group + attribute(END_COLLECTION, "c") + end, malformed},
        {"a name in a collection", group + collection("c", keyword("a", "b")) + end, malformed},
        {"too deep a collection", group + nested(ipp_deepest_collection + 1) + end, too_large},
        {"too much text", group + large + large + end, too_large},
        {"too many groups", endless_groups, too_large},
    };
    for (const auto &[what, section, expected] : cases)
        EXPECT_EQ(parsed{section}.result, expected) << what;
}

TEST_F(IppMessage, gives_values_only_of_the_type_that_is_asked_for)
{
    parsed message{group + attribute(NAME_WITH_LANGUAGE, "user", counted("de") + counted("Eva")) +
                   attribute(NAME_WITH_LANGUAGE, "cut-short", counted("de").substr(0, 3)) +
                   attribute(ENUM, "enum", big_endian(3, 4)) + attribute(BOOLEAN, "two", "\2") +
                   attribute(INTEGER, "short", "\1") + end};
    std::string_view text;
    std::uint32_t number;
    bool flag;
    EXPECT_EQ(ipp_get_string_value(message, "user", &text), IPP_OK);
    EXPECT_EQ(text, "Eva");
    EXPECT_EQ(ipp_get_string_value(message, "user", &text, 2), IPP_VALUE_TOO_LONG);
    EXPECT_EQ(ipp_get_string_value(message, "cut-short", &text), IPP_WRONG_SYNTAX);
    EXPECT_EQ(ipp_get_string_value(message, "enum", &text), IPP_WRONG_SYNTAX);
    EXPECT_EQ(ipp_get_int_value(message, "enum", &number), IPP_WRONG_SYNTAX);
    EXPECT_EQ(ipp_get_int_value(message, "short", &number), IPP_WRONG_SYNTAX);
    EXPECT_EQ(ipp_get_bool_value(message, "two", &flag), IPP_WRONG_SYNTAX);
    EXPECT_EQ(ipp_get_bool_value(message, "none", &flag), IPP_ATTR_NOT_FOUND);
}

TEST(IppText, must_be_printable_utf8)
{
    for (const char *good : {"", "caf\xC3\xA9\t\r\n", "\xE2\x82\xAC", "\xF4\x8F\xBF\xBF"})
        EXPECT_TRUE(ipp_is_utf8(good)) << good;
    for (const char *bad :
         {"caf\xE9", "\x7F", "\x1B", "\xC0\xAF", "\xED\xA0\x80", "\xF4\x90\x80\x80", "\xE2\x82"})
        EXPECT_FALSE(ipp_is_utf8(bad)) << bad;
}

}  // namespace
