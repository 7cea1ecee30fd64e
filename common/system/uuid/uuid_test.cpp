#include "common/system/uuid/uuid.h"

#include <string>

#include "common/system/platform/platform.h"
#include "testing/board_fixture.h"
#include "testing/settings_store.h"

class Uuid : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_platform();
        set_serial_number("ABCDEFG0123456789");
        set_address(0x30);
    }

    static void set_serial_number(std::string_view text)
    {
        ASSERT_EQ(
            plat_set_config_item(PLAT_CONFIG_FORMATTER_SERIAL_NUMBER, text.data(), text.size()), 0);
    }

    static void set_address(std::uint8_t last_byte)
    {
        const std::uint8_t address[] = {0x02, 0x00, 0x5E, 0x10, 0x20, last_byte};
        ASSERT_EQ(plat_set_mac_address(address), 0);
    }

    static std::string text()
    {
        char text[uuid_text_size];
        EXPECT_EQ(uuid_to_string(text, sizeof(text)), 0);
        return text;
    }
};

TEST_F(Uuid, comes_from_the_serial_number_and_the_network_address)
{
    // The SHA-256 of "0123456789" and the address that SetUp() has set.
    const std::string expected = "9259fee0-4bc2-0f41-b18e-905780c688d7";
    EXPECT_EQ(text(), expected);
    set_serial_number("XYZXYZX0123456789");
    EXPECT_EQ(text(), expected) << "only the last ten characters count";
    set_address(0x31);
    EXPECT_NE(text(), expected);
}

TEST_F(Uuid, fills_only_the_room_there_is)
{
    std::uint8_t bytes[20] = {};
    std::uint32_t length = 4;
    EXPECT_EQ(uuid_generate(bytes, &length), 0);
    EXPECT_EQ(length, 4u);
    EXPECT_EQ(bytes[4], 0);
    length = sizeof(bytes);
    EXPECT_EQ(uuid_generate(bytes, &length), 0);
    EXPECT_EQ(length, 16u);

    char cut[uuid_text_size];
    cut[36] = '!';
    EXPECT_EQ(uuid_to_string(cut, 36), 0);
    EXPECT_EQ(cut[36], '!');

    length = 0;
    EXPECT_EQ(uuid_generate(bytes, &length), -1);
    EXPECT_EQ(uuid_generate(nullptr, &length), -1);
    EXPECT_EQ(uuid_to_string(nullptr, 9), -1);
}

TEST_F(Uuid, that_is_unique_differs_from_tick_to_tick)
{
    char first[uuid_text_size], second[uuid_text_size];
    uuid_unique_to_string(first, sizeof(first));
    tx_thread_sleep(1);
    uuid_unique_to_string(second, sizeof(second));
    EXPECT_STRNE(first, second);
}
