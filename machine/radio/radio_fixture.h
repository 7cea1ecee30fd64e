// radio_fixture.h: an air without a printer, whose time passes only in run_for().
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "machine/core/clock_control.h"
#include "machine/radio/air.h"

class radio_test : public testing::Test {
protected:
    static constexpr machine::nanoseconds step = std::chrono::microseconds{50};

    static void run_for(machine::nanoseconds time)
    {
        for (machine::nanoseconds end = machine::now() + time; machine::now() < end;)
            machine::board_clock.advance(step);
    }

    // False when the time is over.
    [[nodiscard]] static bool wait_until(const std::function<bool()> &condition,
                                         machine::nanoseconds limit = std::chrono::seconds{10})
    {
        for (machine::nanoseconds end = machine::now() + limit; !condition(); run_for(step)) {
            if (machine::now() >= end)
                return false;
        }
        return true;
    }

    machine::air air;
};
