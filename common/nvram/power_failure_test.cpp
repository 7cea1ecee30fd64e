// Settings are added, changed, reset, grown and deleted, and the power fails at every moment of
// every write to the flash and the EEPROM. Each time another printer starts with what is left.
#include <array>
#include <new>
#include <sys/mman.h>

#include "common/nvram/nvram_fixture.h"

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

constexpr std::size_t many = 2, gone = 3;

constexpr std::size_t settings_start = 0x6E0000;
constexpr std::size_t area_size = 0x40000;

// How much is still erased of the flash's first area for settings.
std::size_t room(printer &printer)
{
    auto area = printer.board.flash_cells().get().subspan(settings_start, area_size);
    auto last = std::find_if(area.rbegin(), area.rend(),
                             [](std::byte byte) { return byte != machine::erased_byte; });
    return static_cast<std::size_t>(last - area.rbegin());
}

void check(const expected_block &block, std::uint32_t version)
{
    owner found{.answer = 0};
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

class PowerFailure : public Nvram {
protected:
    PowerFailure()
    {
        void *place = mmap(nullptr, sizeof(expectations), PROT_READ | PROT_WRITE,
                           MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        expected = new (place) expectations;
    }

    // Starts a printer, whose power fails in each state of each change while `watched` is set.
    void start_failing(const std::function<void(printer &)> &run)
    {
        ASSERT_EQ(pipe(requests), 0);
        ASSERT_EQ(pipe(answers), 0);
        pid_t server = fork();
        if (server == 0) {
            close(requests[1]);
            serve_starts();
            _exit(0);
        }
        start([&](printer &failing) {
            // Before a change all is as it was after the last one.
            auto fail = [this](machine::change_state state) {
                if (watched && state != machine::change_state::before && !HasFailure())
                    try_start();
            };
            failing.board.flash_cells().on_change(fail);
            failing.board.eeprom_cells().on_change(fail);
            run(failing);
        });
        for (int end : {requests[0], requests[1], answers[0], answers[1]})
            close(end);
        waitpid(server, nullptr, 0);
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
    }

    expectations *expected;
    std::array<owner, std::tuple_size_v<decltype(expectations::blocks)>> owners;
    bool watched = true;

private:
    // A printer that is ready to read its settings. For each request a copy of it does, from what
    // the memories hold at that moment.
    void serve_starts()
    {
        static printer ready{folder, stored_bytes::keep::nothing};
        for (char request; read(requests[0], &request, 1) == 1;) {
            if (fork() == 0) {
                EXPECT_EQ(nvram_init(), 0);
                for (const expected_block &block : expected->blocks)
                    check(block, expected->version);
                std::fflush(nullptr);
                _exit(HasFailure());
            }
            int status;
            wait(&status);
            if (write(answers[1], &status, sizeof status) != sizeof status)
                return;
        }
    }

    void try_start()
    {
        int status = -1;
        ASSERT_EQ(write(requests[1], "", 1), 1);
        ASSERT_EQ(read(answers[0], &status, sizeof status), sizeof status);
        ASSERT_EQ(status, 0);
    }

    int requests[2];
    int answers[2];
};

TEST_F(PowerFailure, leaves_settings_old_or_new)
{
    start([](printer &) {});  // makes the memories
    start_failing([this](printer &) {
        ASSERT_EQ(nvram_init(), 0);
        add_all('1');
        settle();
        for (std::size_t i = 0; i < owners.size(); ++i)
            set(i, '2');
        settle();
        for (std::size_t i = 0; i < owners.size(); ++i)
            expect(i, '3');
        nvram_reset_all(NVRAM_RESET_4);
        settle();
    });
}

TEST_F(PowerFailure, leaves_settings_old_or_new_when_they_grow_go_and_move)
{
    start([this](printer &) {
        nvram_init();
        add_all('1');
        settle();
    });
    // Another firmware, with longer blocks, which doesn't know one of them any more.
    expected->version = 2;
    for (expected_block &block : expected->blocks) {
        block.before = block.after = '1';
        block.size += 9;
    }
    start_failing([this](printer &printer) {
        ASSERT_EQ(nvram_init(), 0);
        add_all('2');
        settle();
        expected->blocks[gone].after = nothing;
        EXPECT_EQ(nvram_delete_var(expected->blocks[gone].label), 0);
        settle();

        // The log fills its area, and the next changes move it to another one.
        watched = false;
        for (char digit = '3'; room(printer) > 2 * expected->blocks[many].size; digit ^= 1) {
            set(many, digit);
            settle();
        }
        watched = true;
        for (char digit : {'5', '6', '7'}) {
            set(many, digit);
            settle();
        }
        EXPECT_NE(printer.board.flash_cells().get()[settings_start + area_size],
                  machine::erased_byte)
            << "the log is still in its first area";
    });
}
