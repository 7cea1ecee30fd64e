// nvram_fixture.h: printers that are switched on one after another, on the same flash and EEPROM.
#pragma once

#include <cstring>
#include <filesystem>
#include <functional>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "common/devices/bootspi/bootspi.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/i2c/i2c.h"
#include "common/nvram/nvram.h"
#include "testing/board_test.h"

using machine::stored_bytes;

// What a block's owner was told, and how it answers.
struct owner {
    int answer = NVRAM_WRITE_LOCATION;
    std::string content;  // what it puts into the location for that answer
    nvram_init_type_t init_type = NVRAM_RESET_6;
    std::uint32_t version = 0;
    std::string location;
    nvram_handle_t *handle = nullptr;
};

inline int call_owner(nvram_init_type_t init_type, std::uint32_t version, void *location,
                      std::uint32_t location_size, std::uintptr_t user_data)
{
    auto &self = *reinterpret_cast<owner *>(user_data);
    self.init_type = init_type;
    self.version = version;
    self.location.assign(static_cast<char *>(location), location_size);
    if (self.answer == NVRAM_WRITE_LOCATION)
        std::memcpy(location, self.content.data(), self.content.size());
    return self.answer;
}

inline int add(owner &block, const char *label, std::uint32_t version, std::uint32_t size,
               decltype(nvram_register_var) &add_var = nvram_register_var)
{
    return add_var(&block.handle, label, version, size, call_owner,
                   reinterpret_cast<std::uintptr_t>(&block));
}

// What the flash says that it is.
using chip = std::vector<std::uint8_t>;
inline const chip usual_chip = {0xC2, 0x20, 0x17, 0, 0};
inline const chip small_chip = {0x20, 0x20, 0x14, 0, 0};  // 1 MiB

// A printer that is switched on with what an earlier one has left in the folder.
struct printer {
    explicit printer(const std::string &folder, stored_bytes::keep what = {},
                     const chip &flash = usual_chip)
        : board{folder, what}
    {
        board.flash().set_identification(flash);
        start_test_kernel(self);
        gpio_init();
        cdma_init();
        i2cInit();
        eeprom_init();
        InitBootSpiAPI();
    }

    test_board board;
    tx_thread self;
};

class Nvram : public testing::Test {
protected:
    Nvram() { std::filesystem::create_directory(folder); }
    ~Nvram() override { std::filesystem::remove_all(folder); }

    // Each start is a process of its own. Nobody shuts the printer down at the end.
    void start(const std::function<void(printer &)> &run, const chip &flash = usual_chip)
    {
        if (fork() == 0) {
            static printer started{folder, stored_bytes::keep::changes, flash};
            run(started);
            std::fflush(nullptr);
            _exit(HasFailure());
        }
        int status;
        wait(&status);
        EXPECT_EQ(status, 0);
    }

    std::string folder =
        std::filesystem::temp_directory_path() / ("nvram" + std::to_string(getpid()));
};
