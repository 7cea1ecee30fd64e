// modules.h: what the interpreter consists of. A new module or language gets its line in
// modules.cpp.
#pragma once

#include <span>

struct mainModule {
    const char *name;  // for the report that it couldn't start
    int (*start)();    // 0 on success
    void (*end)();     // may be null
};

// In the order of their start; they end in reverse order. Between the two lists, main.cpp reads the
// switches that set options (switches.h).
extern const std::span<const mainModule> mainBase;  // memory and options
extern const std::span<const mainModule> mainServices;

// Read a module's switches before anything starts, or print its help. Not 0 when one is wrong.
using switchReader = int (*)(int argc, char *argv[]);
extern const std::span<const switchReader> mainSwitchReaders;
