// fixture.h: the interpreter alone in a process, with its replies and pages in memory.
//
//     interpreter_run run = interpreter_run_job("\x1b%-12345X@PJL ECHO hello\r\n\x1b%-12345X");
//     EXPECT_EQ(run.replies, "@PJL ECHO hello\r\n\f");
//
// Time is simulated: a job that waits for its time-out ends at once, and every run gives the same.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "interpreter/host/host.h"

struct interpreter_page {
    PageOutputDescription description{};
    std::vector<std::uint8_t> pixels;  // rows of description.pixelsPerLine, 1 is black
    bool finished = false;
};

struct interpreter_run {
    int exit_code = -1;   // 0 when the interpreter shut down in order
    std::string replies;  // what it answered on the host channel
    std::string console;
    std::vector<interpreter_page> pages;
};

struct interpreter_settings {
    std::vector<std::string> switches;  // of the command line, such as "-DY0:31"
    std::vector<std::pair<std::string, std::string>> options;  // that the host decides
    bool keep_pixels = true;
    bool print_console = false;  // as it comes, instead of keeping it
};

// Runs the jobs one after another in a fresh interpreter: each comes after the one before has
// ended.
interpreter_run interpreter_run_jobs(const std::vector<std::string_view> &jobs,
                                     const interpreter_settings &settings = {});
interpreter_run interpreter_run_job(std::string_view job,
                                    const interpreter_settings &settings = {});
