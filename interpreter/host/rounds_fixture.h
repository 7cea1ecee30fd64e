// rounds_fixture.h: how many cases the interpreter's random tests run.
#pragma once

#include <cstdlib>

// PRINTER_SOAK=100 in the environment makes these tests that many times longer.
inline int rounds(int usual)
{
    const char *factor = std::getenv("PRINTER_SOAK");
    return factor ? usual * std::atoi(factor) : usual;
}
