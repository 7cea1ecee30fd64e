// Feeds PCL XL any bytes as a job.
#include "interpreter/alone/fuzzing.h"
#include "interpreter/languages/pclxl/testing_job.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    interpreter_fuzz_job(xl::wrapped({reinterpret_cast<const char *>(data), size}),
                         {.pool_size = 6 << 20});
    return 0;
}
