// Formatted printing beside the host's.
#include <cstdio>

#include <benchmark/benchmark.h>

#include "common/base/format/format.h"

namespace {

using print = int (*)(char *buffer, const char *format, ...);

// Keeps the compiler from doing the host's part at build time.
const char *volatile log_format = "bspi: %s failed at 0x%08x after %d of %5d bytes\n";
// Has no directive, so it measures plain copying: cmd_sprintf() passes this text on as one piece.
const char *volatile plain_format = "The engine has warmed up and waits for a page to print.\n";
// The value used with it, 187.625, is exact in binary and has three decimals, so cutting and
// rounding give the same text.
const char *volatile fraction_format = "%.3f";

template <print format>
void log_line(benchmark::State &state)
{
    char buffer[128];
    for (auto _ : state) {
        format(buffer, log_format, "read", 0x6000ABC0, 4096, 65536);
        // Makes the buffer count as used, so that the compiler can't drop the formatting.
        benchmark::DoNotOptimize(buffer);
    }
}

template <print format>
void plain_text(benchmark::State &state)
{
    char buffer[128];
    for (auto _ : state) {
        format(buffer, plain_format);
        benchmark::DoNotOptimize(buffer);
    }
}

template <print format>
void fraction(benchmark::State &state)
{
    char buffer[128];
    for (auto _ : state) {
        format(buffer, fraction_format, 187.625);
        benchmark::DoNotOptimize(buffer);
    }
}

// Each pair runs the same loop with the same arguments; just the function given as template
// argument differs.
BENCHMARK(log_line<cmd_sprintf>);
BENCHMARK(log_line<std::sprintf>);
BENCHMARK(plain_text<cmd_sprintf>);
BENCHMARK(plain_text<std::sprintf>);
BENCHMARK(fraction<cmd_sprintf>);
BENCHMARK(fraction<std::sprintf>);

}  // namespace

BENCHMARK_MAIN();
