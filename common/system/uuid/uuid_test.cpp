#include "common/system/uuid/uuid.h"

#include <cstring>
#include <string>

#include "common/system/platform/phys_addr.h"
#include "common/system/platform/platform.h"
#include "testing/kernel_test.h"

namespace {

const char *serial_number = "ABCDEFG0123456789";
std::uint32_t starts = 7;

}  // namespace

// The identity of the printer, until its owners exist.
int plat_get_formatter_serial_number(const char **number)
{
    *number = serial_number;
    return 0;
}

int plat_get_boot_count(std::uint32_t *count)
{
    *count = starts;
    return 0;
}

int net_iface_get_phys_addr(std::uint8_t *address, std::uint8_t count)
{
    std::memcpy(address, "\x02\x00\x5e\x10\x20\x30", count);
    return 0;
}

class Uuid : public kernel_test {
protected:
    static std::string text()
    {
        char text[uuid_text_size];
        EXPECT_EQ(uuid_to_string(text, sizeof(text)), 0);
        return text;
    }
};

TEST_F(Uuid, comes_from_the_serial_number_and_the_network_address)
{
    EXPECT_EQ(text(), "9259fee0-4bc2-0f41-b18e-905780c688d7");
    serial_number = "XYZ0123456789";
    EXPECT_EQ(text(), "9259fee0-4bc2-0f41-b18e-905780c688d7")
        << "only the last ten characters count";
    serial_number = "ABC123";
    EXPECT_EQ(text(), "546a2f6a-6932-dff0-430a-8019b8ae2e26");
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

TEST_F(Uuid, differs_from_call_to_call)
{
    char first[uuid_text_size], second[uuid_text_size];
    uuid_unique_to_string(first, sizeof(first));
    tx_thread_sleep(1);
    uuid_unique_to_string(second, sizeof(second));
    EXPECT_STRNE(first, second);
}
