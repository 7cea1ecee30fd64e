// main.cpp: runs the tests on a stack that the simulated hardware can reach, as firmware threads
// have.
#include <cstdio>
#include <cstdlib>
#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "machine/core/context.h"
#include "machine/core/core.h"
#include "machine/core/memory.h"
#include "testing/test_ram.h"

// GoogleTest looks for the string's functions as well, and the linker would take them from the
// first object of the firmware that has them, with all that this one needs.
template class std::basic_string<char>;

namespace {

constexpr std::size_t stack_size = 8 * 1024 * 1024;

void run_tests(void *)
{
    int result = RUN_ALL_TESTS();
    std::fflush(nullptr);
    std::_Exit(result);  // a board is switched off, not taken apart
}

}  // namespace

int main(int argc, char **argv)
{
    testing::InitGoogleMock(&argc, argv);
    machine::fit_ram(test_ram_size);
    machine::context host;
    machine::context tests{machine::take_stack(stack_size), run_tests, nullptr};
    tests.switch_to();
}
