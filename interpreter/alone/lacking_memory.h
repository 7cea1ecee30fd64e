// lacking_memory.h: whole jobs of tests that run out of memory.
#pragma once

#include <gtest/gtest.h>

#include "interpreter/alone/fixture.h"
#include "interpreter/runtime/memory/block_allocator.h"

// Runs the job again and again. Memory is short after `served` requests, then after `step` more
// each time, until the job needs no further ones. The interpreter must end in order and leak
// nothing; `check` gets each run.
inline void
interpreter_run_short_of_memory(std::string_view job,
                                const std::function<void(const interpreter_run &)> &check,
                                std::uint32_t served = 0, std::uint32_t step = 1)
{
    // So many in a row that requests fail after reclaiming, too, which would hide the shortage.
    constexpr std::uint32_t failures = 8;
    for (bool has_failed = true; has_failed; served += step) {
        SCOPED_TRACE(served);
        interpreter_run run =
            interpreter_run_job(job, {.on_start = [=] { bitfieldFailRequests(served, failures); }});
        has_failed = bitfieldStopFailing();
        ASSERT_EQ(run.exit_code, 0) << run.console;
        ASSERT_FALSE(run.has_leaked()) << run.console;
        check(run);
    }
}
