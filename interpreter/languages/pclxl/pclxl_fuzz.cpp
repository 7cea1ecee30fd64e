// Feeds PCL XL any bytes as a job. A PJL job follows, which must still be answered, and no memory
// may be left at the end. The job is cancelled after a while, since streams can multiply its work.
#include <cstdio>
#include <cstdlib>

#include "interpreter/languages/pclxl/testing_job.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    int pages = 0;
    interpreter_settings settings{
        .pool_size = 6 << 20,
        .on_start = [] { interpreter_cancel_after(20000); },
        .on_page =
            [&](const interpreter_page &) { ++pages == 4 ? interpreter_cancel_after(0) : void(); },
    };
    std::string job = xl::wrapped({reinterpret_cast<const char *>(data), size});
    interpreter_run run = interpreter_run_jobs({job, xl::uel + "@PJL ECHO ready\n"}, settings);
    if (run.exit_code == 0 && run.replies.ends_with("@PJL ECHO ready\r\n\f") && !run.has_leaked())
        return 0;
    std::fputs(run.console.c_str(), stderr);
    std::abort();
}
