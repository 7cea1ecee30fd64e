// power_fixture.h: boards that are switched on one after another, and what they find in flash and
// EEPROM, also when the power failed at any moment.
//
//     class StoredSettings : public power_test {};
//
//     TEST_F(StoredSettings, are_the_old_or_the_new_after_a_power_failure)
//     {
//         run([](test_board &) { start_store(); store("old"); });
//         run_with_failures([](test_board &) { start_store(); store("new"); },
//                           [](test_board &) { start_store(); EXPECT_THAT(load(), AnyOf("old",
//                           "new")); });
//     }
//
// Each board has a process of its own, since firmware keeps its state in static variables. What a
// function changes outside the board is therefore lost.
#pragma once

#include <functional>
#include <string>

#include "testing/board_fixture.h"

class power_test : public testing::Test {
protected:
    // What is done with a board. It runs as a kernel thread of priority 16.
    using board_action = std::function<void(test_board &board)>;

    power_test();
    ~power_test() override;

    // Switches a board on, runs the action, and switches it off.
    void run(const board_action &action);

    // The same. In addition the power fails before, within and after each single write and erase
    // during `action`, and each time `check` runs on a board that is switched on afterwards. What a
    // check stores is seen by no other.
    void run_with_failures(const board_action &action, const board_action &check);

private:
    std::string folder_;
};
