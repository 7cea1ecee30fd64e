#include "common/settings/oid/oid.h"

#include "common/base/threads/threads.h"
#include "common/settings/oid/oid_cmd.h"
#include "common/settings/oid/oid_names.h"
#include "testing/board_fixture.h"

namespace {

// OIDs that no module has. The last byte is the type.
constexpr oid_t text_oid = 0x01F00100;
constexpr oid_t number_oid = 0x01F00201;
constexpr oid_t bytes_oid = 0x01F00302;
constexpr oid_t list_oid = 0x02F00100;
constexpr oid_t unregistered_oid = 0x01F00400;

std::string text = "first";
std::uint32_t number = 7;

int get_text(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::string_view{text});
}

int set_text(oid_t, std::uint32_t, const oid_value &value)
{
    text = value.text;
    return 0;
}

int get_number(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(number);
}

int set_number(oid_t, std::uint32_t, const oid_value &value)
{
    number = value.number;
    return 0;
}

constexpr int odd_number = -1000;  // the owner's own result

int refuse_odd(oid_t, std::uint32_t, const oid_value &value)
{
    return value.number % 2 == 0 ? 0 : odd_number;
}

int get_bytes(oid_t, std::uint32_t, oid_reply &reply)
{
    static constexpr std::byte bytes[] = {std::byte{1}, std::byte{0}, std::byte{2}};
    return reply.put(std::span{bytes});
}

// A list whose second item is missing.
int get_item(oid_t, std::uint32_t index, oid_reply &reply)
{
    if (index == 1)
        return OID_SKIP;
    return index < 3 ? reply.put(std::to_string(index)) : OID_NO_MORE;
}

constexpr oid_callback_entry_t entries[] = {
    {text_oid, get_text, set_text},
    {number_oid, get_number, set_number, refuse_odd},
    {bytes_oid, get_bytes},
    {.oid = list_oid, .get = get_item, .values = any_number_of_values},
};

}  // namespace

class Oids : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        oid_register(entries);
        EXPECT_EQ(oid_get_uint32(number_oid, 0, &read), OID_ERROR) << "before the start";
        oid_controller_init();
    }

    std::uint32_t read = 0;
    char buffer[8] = "as was";
};

TEST_F(Oids, are_read_and_written_by_type)
{
    EXPECT_EQ(oid_set_string(text_oid, 0, "second"), 0);
    EXPECT_EQ(oid_get_string(text_oid, 0, buffer, 7), 0);
    EXPECT_STREQ(buffer, "second");

    EXPECT_EQ(oid_set_uint32(number_oid, 0, 8), 0);
    EXPECT_EQ(oid_get_uint32(number_oid, 0, &read), 0);
    EXPECT_EQ(read, 8);

    std::uint32_t length = sizeof buffer;
    EXPECT_EQ(oid_get_bytearray(bytes_oid, 0, buffer, &length), 0);
    EXPECT_EQ(std::string(buffer, length), std::string("\1\0\2", 3));

    EXPECT_EQ(oid_get_uint32(OID_MEMORY_TOTAL_SIZE_IN_MBYTES, 0, &read), 0);
    EXPECT_GT(read, 0);
}

TEST_F(Oids, refuse_what_does_not_fit)
{
    EXPECT_EQ(oid_get_string(text_oid, 0, buffer, 5), OID_TOO_LONG);
    EXPECT_EQ(oid_get_string(text_oid, 1, buffer, sizeof buffer), OID_NO_MORE);
    EXPECT_EQ(oid_get_string(number_oid, 0, buffer, sizeof buffer), OID_ERROR);
    EXPECT_EQ(oid_get_string(unregistered_oid, 0, buffer, sizeof buffer), OID_ERROR);
    EXPECT_EQ(oid_get_string(text_oid, 0, buffer, 0), OID_ERROR);
    EXPECT_STREQ(buffer, "as was");

    EXPECT_EQ(oid_set_string(list_oid, 0, "x"), OID_ERROR) << "nobody can write it";
    EXPECT_EQ(oid_test_uint32(number_oid, 0, 9), odd_number);
    EXPECT_EQ(oid_set_uint32(number_oid, 0, 9), odd_number);
    EXPECT_EQ(number, 7) << "the test was passed over";
}

TEST_F(Oids, tell_where_their_values_end)
{
    int results[4];
    for (std::uint32_t index = 0; index < 4; ++index)
        results[index] = oid_get_string(list_oid, index, buffer, sizeof buffer);
    EXPECT_THAT(results, testing::ElementsAre(0, OID_SKIP, 0, OID_NO_MORE));
}

// A host that has asked for the list may be slow to take it.
TEST_F(Oids, can_be_read_by_others_while_they_are_listed)
{
    static std::uint32_t read_meanwhile;
    static tx_thread other;
    unsigned listed = 0;
    oid_list([&](const oid_callback_entry_t &) {
        ++listed;
        if (listed == 1)
            threads_start(other, "other",
                          [](std::uintptr_t) { oid_get_uint32(number_oid, 0, &read_meanwhile); },
                          {.priority = 1});
        EXPECT_EQ(read_meanwhile, number);
    });
    EXPECT_GT(listed, std::size(entries));
}
