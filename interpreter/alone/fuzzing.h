// fuzzing.h: what the fuzzers of the interpreter share.
#pragma once

#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "interpreter/alone/fixture.h"

// A short job can be much work, so it is cancelled after so many interrupt points or pages.
struct fuzz_limits {
    int interrupt_points = 2000;
    int pages = 3;
    std::size_t pool_size = 4 << 20;  // bytes of memory for the interpreter
};

// Runs the job in a fresh interpreter, and drops its pixels. Aborts unless a PJL job after it is
// answered, the interpreter shuts down in order, and no memory is left.
inline void interpreter_fuzz_job(std::string_view job, const fuzz_limits &limits = {})
{
    int pages = 0;
    interpreter_settings settings{
        .pool_size = limits.pool_size,
        .keep_pixels = false,
        .on_start = [&] { interpreter_cancel_after(limits.interrupt_points); },
        .on_page =
            [&](const interpreter_page &) {
                if (++pages >= limits.pages)
                    interpreter_cancel_after(0);
            },
    };
    interpreter_run run = interpreter_run_jobs({job, "\x1b%-12345X@PJL ECHO ready\n"}, settings);
    if (run.exit_code == 0 && run.replies.ends_with("@PJL ECHO ready\r\n\f") && !run.has_leaked())
        return;
    std::fputs(run.console.c_str(), stderr);
    std::abort();
}
