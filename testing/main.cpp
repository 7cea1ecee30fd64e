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

// GoogleTest needs std::string's member functions too. Without this instantiation the linker would
// take them from some object of the firmware's archive, and pull in all that object's dependencies.
template class std::basic_string<char>;

namespace {

constexpr std::size_t stack_size = 8 * 1024 * 1024;

void run_tests(void *)
{
    int result = RUN_ALL_TESTS();
    std::fflush(nullptr);
    std::_Exit(result);  // no destructors: kernel threads still use the static objects
}

}  // namespace

int main(int argc, char **argv)
{
    testing::InitGoogleMock(&argc, argv);
    machine::fit_ram(test_ram_size);
    machine::context host;  // takes over the code that runs here, so that it can be left
    machine::context tests{machine::take_stack(stack_size), run_tests, nullptr};
    tests.switch_to();
}
