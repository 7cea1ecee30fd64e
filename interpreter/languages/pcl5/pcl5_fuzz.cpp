// Feeds PCL 5 any bytes as a job, on small paper.
#include "interpreter/alone/fuzzing.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string job = "\033%-12345X@PJL SET PAPER=A6\n@PJL ENTER LANGUAGE=PCL\n";
    interpreter_fuzz_job(job.append(reinterpret_cast<const char *>(data), size));
    return 0;
}
