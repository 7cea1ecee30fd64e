// Any print data must end its job in order.
#include <cstdio>
#include <cstdlib>

#include "interpreter/alone/fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    interpreter_run run = interpreter_run_job({reinterpret_cast<const char *>(data), size});
    if (run.exit_code != 0) {
        std::fputs(run.console.c_str(), stderr);
        std::abort();
    }
    return 0;
}
