// bios.h: the interpreter's floor: its one pool of memory, its console and its end.
#pragma once

#include <cstddef>
#include <cstdint>

// Prints the banner and makes the floor ready.
void BIOSPrologue();

// Takes the memory from the host, once: 1 with base (a multiple of 64) and size, 0 otherwise.
int BIOSMemAlloc(void **base, std::size_t *size);
std::size_t BIOSMemSize();  // 0 before
void BIOSMemFree(void *block, const char *source, int line);

// Prints to the interpreter's console, as all modules do.
void BIOSprintf(const char *format, ...) __attribute__((format(printf, 1, 2)));

// The ends of the interpreter. The host stops its thread; `code` is 0 when all is well.
[[noreturn]] void BIOSExit(int code);
[[noreturn]] void BIOSFatal();
[[noreturn]] void BIOSRestart();
[[noreturn]] void BIOSResetNVRAM();
[[noreturn]] void BIOSTerminate();

// "COVEROPEN" for 102 and so on; "Unknown event 99" lies in a buffer that the next call reuses.
const char *BIOSEngineEventName(int code);

// Hooks for a system that needs more. BIOSFatal() calls the first one before it ends the
// interpreter; those of the start-up answer their argument.
int BIOSFatalQuery();
std::intptr_t BIOSStartupHook1(std::intptr_t value);
std::intptr_t BIOSStartupHook2(std::intptr_t value);
std::intptr_t BIOSStartupHook3(std::intptr_t value);
