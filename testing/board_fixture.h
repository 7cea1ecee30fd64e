// board_fixture.h: the whole board, with the kernel running and the heaps ready, and access to what
// is connected to it.
//
//     class Levers : public board_test {};
//
//     TEST_F(Levers, are_heard)
//     {
//         board.pins().set({GPIO_BANK_C, 5}, true);
//         board.run_for(250ms);
//         EXPECT_HALT(gpio_close(nullptr), "NULL != handle");
//     }
//
// The test's body is a kernel thread of priority 16. It starts what it needs of the services
// itself. CTest gives each test a process of its own, since the kernel starts only once.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "kits/kernel/kernel.h"
#include "machine/board/board.h"

using namespace std::chrono_literals;

class test_board : public machine::board {
public:
    // Flash and EEPROM are erased, or as a folder keeps them (see machine/board/board.h).
    explicit test_board(const std::string &state_folder = {},
                        machine::stored_bytes::keep what = machine::stored_bytes::keep::changes);

    // Starts the kernel on it, and goes on as a thread. Once a process.
    void start_kernel(tx_thread &self);

    // The test's thread waits, and everything else goes on.
    void run_for(std::chrono::nanoseconds time);

    // Runs until the condition holds, which is tested once a period. Fails when the time is over.
    [[nodiscard]] testing::AssertionResult wait_until(const std::function<bool()> &condition,
                                                      std::chrono::nanoseconds limit = 60s,
                                                      std::chrono::nanoseconds period = 2ms);

    // Whether these bytes stand anywhere in the flash.
    bool flash_holds(std::string_view bytes);

    // Types on the console.
    void type(std::string_view text) { serial(0).send(text); }
    // What the printer has sent to the console since the last call.
    std::string take_console();

private:
    void report_halt();

    std::string console_;
    machine::event patience_;  // ends a test that waits in vain
};

class board_test : public testing::Test {
protected:
    void SetUp() override;

    test_board board;
    tx_thread self;
};

// Expects that the statement halts the firmware with a report on the console that holds `text`. It
// runs in a copy of the board, so the test goes on as if nothing had happened. The copy lacks the
// host threads of earlier outside calls, so expect halts before the first run_command().
#define EXPECT_HALT(statement, text)                                                               \
    EXPECT_EXIT(statement, testing::ExitedWithCode(halt_status), testing::HasSubstr(text))

// The exit status of a test process whose firmware has halted.
constexpr int halt_status = 3;
