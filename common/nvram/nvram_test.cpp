/*
 * Checks that a setting survives from one start of the printer to the next. Each start forks a
 * child that sets up board, kernel and memories, runs its part of the test and reports through its
 * exit status. The first child registers a block and changes it, and the second registers it again
 * and looks at what its owner is told.
 */
#include "common/nvram/nvram.h"

#include <cstring>
#include <filesystem>
#include <functional>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "common/devices/bootspi/bootspi.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/i2c/i2c.h"
#include "testing/board_test.h"
#include "testing/command.h"

namespace {

void start_memories()
{
    gpio_init();
    cdma_init();
    i2cInit();
    eeprom_init();
    InitBootSpiAPI();
}

// What a block's owner was told, and how it answers.
struct owner {
    int answer = NVRAM_WRITE_LOCATION;
    std::string content;  // what it puts into the location for that answer
    // A value that the test doesn't expect, so a callback that wasn't called shows up.
    nvram_init_type_t init_type = NVRAM_RESET_6;
    std::uint32_t version = 0;
    std::string location;
    unsigned calls = 0;
};

int call_owner(nvram_init_type_t init_type, std::uint32_t version, void *location,
               std::uint32_t location_size, std::uintptr_t user_data)
{
    // user_data carries the owner's address, so the owner must live as long as it can be called.
    auto &self = *reinterpret_cast<owner *>(user_data);
    ++self.calls;
    self.init_type = init_type;
    self.version = version;
    // Copied before the content goes in, so the test sees what the location held when the owner
    // was called.
    self.location.assign(static_cast<char *>(location), location_size);
    if (self.answer == NVRAM_WRITE_LOCATION)
        std::memcpy(location, self.content.data(),
                    std::min<std::size_t>(self.content.size(), location_size));
    return self.answer;
}

}  // namespace

// Each start of the printer is a process of its own, and finds what the last one left.
class Nvram : public testing::Test {
protected:
    // Runs in the parent alone: the children leave by _exit(), which skips destructors, so the
    // folder lasts until the test ends.
    ~Nvram() override { std::filesystem::remove_all(folder); }

    void start(const std::function<void(test_board &)> &run,
               machine::stored_bytes::keep what = machine::stored_bytes::keep::changes)
    {
        pid_t child = fork();
        if (child == 0) {
            test_board board{folder, what};
            tx_thread self;
            start_test_kernel(self);
            start_memories();
            run(board);
            // _exit() doesn't flush the streams, and messages about failures could be lost.
            std::fflush(nullptr);
            // Expectations that fail in the child are unknown to the parent, which sees just a
            // status other than 0. A crash gives one too.
            _exit(HasFailure());
        }
        int status;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }

    static nvram_handle_t *add(owner &block, const char *label, std::uint32_t version,
                               std::uint32_t size)
    {
        nvram_handle_t *handle;
        nvram_register_var(&handle, label, version, size, call_owner,
                           reinterpret_cast<std::uintptr_t>(&block));
        return handle;
    }

    // Set before any fork, so the children of one test share the folder, while test programs
    // running at the same time have their own.
    std::string folder =
        std::filesystem::temp_directory_path() / ("nvram" + std::to_string(getpid()));
};

TEST_F(Nvram, tells_owners_what_is_stored)
{
    std::filesystem::create_directory(folder);
    start([](test_board &) {
        EXPECT_EQ(nvram_init(), 0);
        owner block{.content = "defaults"};
        nvram_handle_t *handle = add(block, "TEST", 3, 8);
        EXPECT_EQ(block.init_type, NVRAM_NEW);
        EXPECT_EQ(block.location, std::string(8, '\0'));
        // No length is passed: the text has exactly the 8 bytes that the block was registered
        // with.
        EXPECT_EQ(nvram_set_var(handle, "changed!"), 0);
        nvram_shutdown();
    });
    start([](test_board &) {
        nvram_init();
        // With the answer 0, call_owner() leaves the location as it is.
        owner block{.answer = 0};
        add(block, "TEST", 3, 8);
        EXPECT_EQ(block.init_type, NVRAM_OK);
        EXPECT_EQ(block.location, "changed!");
    });
}
