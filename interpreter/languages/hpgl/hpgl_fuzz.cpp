// Feeds HP-GL/2 any bytes as a plot, on small paper.
#include "interpreter/alone/fuzzing.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string job = "\033%-12345X@PJL SET PAPER=A6\n@PJL ENTER LANGUAGE=PCL\n\033%0B";
    interpreter_fuzz_job(job.append(reinterpret_cast<const char *>(data), size), {.pages = 1});
    return 0;
}
