// Feeds the interpreter any bytes as a job, which begins in PJL.
#include <cstdint>
#include <string>

#include "interpreter/alone/fuzzing.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    interpreter_fuzz_job("\x1b%-12345X@PJL " + std::string(data, data + size));
    return 0;
}
