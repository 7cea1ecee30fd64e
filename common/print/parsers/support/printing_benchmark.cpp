// Prints each file that is named, and tells how long it takes from the first byte of a pipe to the
// last sheet file: the best of several rounds on a warm printer at the default engine speed.
// scripts/bench-printing makes jobs for it.
#include <chrono>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/connect_mgr.h"
#include "machine/board/board.h"
#include "machine/core/context.h"
#include "machine/core/core.h"
#include "machine/core/memory.h"
#include "machine/engine/print_engine.h"
#include "machine/engine/sheet_files.h"
#include "oem/brivan/mfp_tesmar/init/startup.h"
#include "testing/kernel_start.h"
#include "testing/test_ram.h"

namespace {

using wall_clock = std::chrono::steady_clock;

constexpr int rounds = 5;

// This count and the time below are set by the sheet callback in main() and reset at the start of
// each round.
unsigned sheets = 0;
wall_clock::time_point last_sheet;

struct timing {
    double wall_seconds;
    double processor_seconds;  // of all host threads
};

// Only a view: the text that measure() holds must stay until the round is over.
std::string_view unsent;
bool is_finished;

constexpr connmgr_port_t port{
    .read =
        [](void *, void *buffer, std::uint32_t length, std::uint32_t) {
            // copy() takes no more than is left. With 10 bytes unsent and reads of 4, the results
            // are 4, 4, 2 and then -1.
            std::size_t count = unsent.copy(static_cast<char *>(buffer), length);
            unsent.remove_prefix(count);
            return count > 0 ? static_cast<int>(count) : -1;
        },
    .ioctl =
        [](void *, int command, void *) {
            if (command == pipe_finished)
                is_finished = true;
            return 0;
        },
};

timing print_once(std::string_view job)
{
    // Made in the first round and connected again in the later ones, so the port's state has to be
    // set anew below before each PipeConnect().
    static IOReg *const pipe = connmgr_create_pipe(&port);
    unsent = job;
    is_finished = false;
    sheets = 0;
    std::clock_t processor_start = std::clock();
    const wall_clock::time_point start = wall_clock::now();
    // Without any sheet the wall time is then 0, not a leftover of the round before.
    last_sheet = start;
    PipeConnect(pipe, true);
    // Both conditions count: no job is active before the first bytes are parsed, and jobs may
    // still print once the pipe is finished.
    while (!is_finished || sjm_get_active_job_count() > 0)
        tx_thread_sleep(1);
    return {std::chrono::duration<double>{last_sheet - start}.count(),
            static_cast<double>(std::clock() - processor_start) / CLOCKS_PER_SEC};
}

void measure(const std::filesystem::path &file)
{
    std::ostringstream job;
    job << std::ifstream{file, std::ios::binary}.rdbuf();
    timing best = print_once(job.view());
    // The print above was the first round, so four more follow. The two minima are taken
    // separately and may stem from different rounds.
    for (int round = 1; round < rounds; ++round) {
        timing next = print_once(job.view());
        best = {std::min(best.wall_seconds, next.wall_seconds),
                std::min(best.processor_seconds, next.processor_seconds)};
    }
    // The number of sheets is that of the last round alone.
    std::printf("%-24s %u sheets  %.2f s  (processor: %.2f s)\n", file.filename().c_str(), sheets,
                best.wall_seconds, best.processor_seconds);
}

}  // namespace

int main(int argc, char **argv)
{
    if (argc < 3) {
        std::fprintf(stderr, "usage: %s SHEET-FOLDER JOB...\n", argv[0]);
        return 2;
    }
    machine::fit_ram(product_ram_size);
    machine::context core;
    static machine::board board{{}};
    static machine::sheet_files bin{argv[1], [](const std::string &) {
                                        ++sheets;
                                        last_sheet = wall_clock::now();
                                    }};
    board.engine().connect(&bin);
    machine::set_pace(machine::pace::wall);
    static tx_thread self;
    firmware_start_as(self, "benchmark", test_priority);
    for (int i = 2; i < argc; ++i)
        measure(argv[i]);
    // _Exit() flushes no streams, so without this a redirected output could lose the results.
    std::fflush(nullptr);
    std::_Exit(0);  // a board is switched off, not taken apart
}
