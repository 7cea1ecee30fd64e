// fixture.h: the interpreter alone in a process, with its replies and pages in memory.
//
//     interpreter_run run = interpreter_run_job("\x1b%-12345X@PJL ECHO hello\n");
//     EXPECT_EQ(run.replies, "@PJL ECHO hello\r\n\f");
//
// Time is simulated: a job that waits for its time-out ends at once, and every run gives the same.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "interpreter/host/host.h"

// The universal exit language, for literals that go on with further text.
#define EXIT_LANGUAGE "\x1b%-12345X"

struct interpreter_page {
    PageOutputDescription description{};
    std::vector<std::uint8_t> pixels;  // rows of description.pixelsPerLine, 0 is white
};

struct interpreter_run {
    int exit_code = -1;    // 0 when the interpreter shut down in order
    std::string replies;   // what it answered on the host channel
    std::string messages;  // what it told its host: that a job or a page was lost
    std::string console;   // empty with `show_console`
    std::vector<interpreter_page> pages;

    // Whether a job left memory behind. Needs `console`.
    bool has_leaked() const { return console.find("leak detected") != std::string::npos; }
};

struct interpreter_settings {
    std::vector<std::string> switches;                         // of the command line: "-DY0:31"
    std::vector<std::pair<std::string, std::string>> options;  // of the host: names and values
    bool show_console = false;                                 // on the standard error, as it comes
    std::size_t pool_size = 0;  // bytes of memory for the interpreter; 0 for the usual
    bool keep_pixels = true;    // otherwise a page has its description only

    // Called once, when all modules have started and the first job is about to come.
    std::function<void()> on_start;

    // Gets each page that is finished and not aborted, instead of the run's list.
    std::function<void(const interpreter_page &)> on_page;
};

// Starts the interpreter, gives it the jobs one after another (each when the one before has ended),
// and lets it shut down.
interpreter_run interpreter_run_jobs(const std::vector<std::string_view> &jobs,
                                     const interpreter_settings &settings = {});
interpreter_run interpreter_run_job(std::string_view job,
                                    const interpreter_settings &settings = {});

// While the interpreter runs: the user cancels once it has passed so many more interrupt points.
void interpreter_cancel_after(int interrupt_points);
