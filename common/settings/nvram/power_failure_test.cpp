// Settings are added, changed, reset, grown and deleted, and the power fails at every moment of
// every write to the flash and the EEPROM. Each time another printer starts with what is left.
#include <array>
#include <new>
#include <sys/mman.h>

#include "common/settings/nvram/memory.h"
#include "common/settings/nvram/nvram_fixture.h"

namespace {

// What a block may hold: one digit in all of its bytes, or nothing when it isn't stored.
constexpr char nothing = '\0';

struct expected_block {
    char label[5];
    decltype(&nvram_register_var) add;
    std::uint32_t size;
    char before = nothing, after = nothing;
};

// Shared by the printer whose power fails and those that start after it.
struct expectations {
    std::uint32_t version = 1;
    std::array<expected_block, 6> blocks = {{
        {"tiny", nvram_register_var, 1},
        {"page", nvram_register_var, 230},
        {"many", nvram_register_var, 700},
        {"gone", nvram_register_var, 60},
        {"idnt", nvram_register_eeprom_var, 30},
        {"mac ", nvram_register_eeprom_var, 6},
    }};
};

// Indices of blocks: the one that fills the log, and the one that is deleted.
constexpr std::size_t many = 2, gone = 3;

// One of the areas of the flash that the log of settings fills in turn.
std::span<const std::byte> log_area(test_board &board, std::size_t index)
{
    const nv_partition_t &container = nv_partition(NV_CONTAINER);
    std::size_t size = container.size / nv_container_areas;
    return board.flash_cells().get().subspan(container.start + index * size, size);
}

// How much is still erased of the first area.
std::size_t room(test_board &board)
{
    auto area = log_area(board, 0);
    auto last = std::find_if(area.rbegin(), area.rend(),
                             [](std::byte byte) { return byte != machine::erased_byte; });
    return static_cast<std::size_t>(last - area.rbegin());
}

void check(const expected_block &block, std::uint32_t version)
{
    owner found{.answer = NVRAM_WRITE_IF_CHANGED};
    add(found, block.label, version, block.size, *block.add);
    char digit = found.init_type == NVRAM_NEW ? nothing : found.location[0];
    EXPECT_TRUE(digit == block.before || digit == block.after)
        << block.label << " holds " << int{digit};
    if (found.init_type == NVRAM_OK)
        EXPECT_EQ(found.location, std::string(block.size, digit)) << block.label;
    else
        EXPECT_NE(found.init_type, NVRAM_BAD) << block.label;
}

}  // namespace

class PowerFailure : public power_test {
protected:
    PowerFailure()
    {
        void *place = mmap(nullptr, sizeof(expectations), PROT_READ | PROT_WRITE,
                           MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        expected = new (place) expectations;
    }

    void check_all()
    {
        EXPECT_EQ(start_settings_store(), 0);
        for (const expected_block &block : expected->blocks)
            check(block, expected->version);
    }

    // All changes are written, so only the new content is right from now on.
    void settle()
    {
        nvram_shutdown();
        for (expected_block &block : expected->blocks)
            block.before = block.after;
    }

    void expect(std::size_t i, char digit)
    {
        expected->blocks[i].after = digit;
        owners[i].content = std::string(expected->blocks[i].size, digit);
    }

    void set(std::size_t i, char digit)
    {
        expect(i, digit);
        EXPECT_EQ(nvram_set_var(owners[i].handle, owners[i].content.data()), 0);
    }

    void add_all(char digit)
    {
        for (std::size_t i = 0; i < owners.size(); ++i) {
            const expected_block &block = expected->blocks[i];
            if (i == gone && expected->version > 1)
                continue;
            expect(i, digit);
            EXPECT_EQ(add(owners[i], block.label, expected->version, block.size, *block.add), 0);
        }
        settle();
    }

    expectations *expected;
    std::array<owner, std::tuple_size_v<decltype(expectations::blocks)>> owners;
};

TEST_F(PowerFailure, leaves_settings_old_or_new)
{
    run_with_failures(
        [this](test_board &) {
            ASSERT_EQ(start_settings_store(), 0);
            add_all('1');
            for (std::size_t i = 0; i < owners.size(); ++i)
                set(i, '2');
            settle();
            for (std::size_t i = 0; i < owners.size(); ++i)
                expect(i, '3');
            nvram_reset_all(NVRAM_RESET_4);
            settle();
        },
        [this](test_board &) { check_all(); });
}

TEST_F(PowerFailure, leaves_settings_old_or_new_when_they_grow_go_and_move)
{
    // The log fills its area, so the next changes move it to another one.
    run([this](test_board &board) {
        start_settings_store();
        add_all('1');
        char digit = '2';
        while (room(board) > 2 * expected->blocks[many].size) {
            set(many, digit);
            settle();
            digit = digit == '2' ? '3' : '2';
        }
    });
    // Another firmware has longer blocks, and doesn't know one of them any more.
    expected->version = 2;
    for (expected_block &block : expected->blocks)
        block.size += 9;
    run_with_failures(
        [this](test_board &board) {
            ASSERT_EQ(start_settings_store(), 0);
            add_all('4');
            expected->blocks[gone].after = nothing;
            EXPECT_EQ(nvram_delete_var(expected->blocks[gone].label), 0);
            settle();
            EXPECT_NE(log_area(board, 1)[0], machine::erased_byte)
                << "the log is still in its first area";
        },
        [this](test_board &) { check_all(); });
}
