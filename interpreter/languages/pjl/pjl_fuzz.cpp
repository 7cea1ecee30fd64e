// Feeds the interpreter any bytes as a job. A PJL job follows, which must still be answered.
#include <cstdio>
#include <cstdlib>

#include "interpreter/alone/fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string_view job(reinterpret_cast<const char *>(data), size);
    interpreter_run run = interpreter_run_jobs({job, "\x1b%-12345X@PJL ECHO ready\n\x1b%-12345X"});
    if (run.exit_code == 0 && run.replies.ends_with("@PJL ECHO ready\r\n\f"))
        return 0;
    std::fputs(run.console.c_str(), stderr);
    std::abort();
}
