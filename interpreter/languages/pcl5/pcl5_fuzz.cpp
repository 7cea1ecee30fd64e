// Feeds PCL 5 any bytes as a job. A PJL job follows, which must still be answered, and no memory
// may be left at the end. The job is cancelled after a while, since macros can multiply its work.
#include <cstdio>
#include <cstdlib>

#include "interpreter/alone/fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    const std::string uel = "\033%-12345X";
    int pages = 0;
    interpreter_settings settings{
        .pool_size = 4 << 20,
        .on_start = [] { interpreter_cancel_after(20000); },
        .on_page =
            [&](const interpreter_page &) { ++pages >= 3 ? interpreter_cancel_after(0) : void(); },
    };
    std::string job = uel + "@PJL SET PAPER=A6\n@PJL ENTER LANGUAGE=PCL\n";
    job.append(reinterpret_cast<const char *>(data), size);
    interpreter_run run = interpreter_run_jobs({job, uel + "@PJL ECHO ready\n"}, settings);
    if (run.exit_code == 0 && run.replies.ends_with("@PJL ECHO ready\r\n\f") && !run.has_leaked())
        return 0;
    std::fputs(run.console.c_str(), stderr);
    std::abort();
}
