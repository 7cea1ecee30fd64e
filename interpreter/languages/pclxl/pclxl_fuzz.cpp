// Feeds PCL XL any bytes as a job. Most end with an error page, so the default paper is small.
#include "interpreter/alone/fuzzing.h"
#include "interpreter/languages/pclxl/job_fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    std::string job(reinterpret_cast<const char *>(data), size);
    job = job.substr(0, job.find(xl::uel));  // the rest would be printed as PCL 5 text
    interpreter_fuzz_job(xl::wrapped(job, "@PJL SET PAPER=A6\n"), {.pool_size = 6 << 20});
    return 0;
}
