// bios.h: the interpreter's lowest layer: its memory pool, its console and its exits.
#pragma once

#include <cstddef>
#include <cstdint>

// How the interpreter names itself to people and hosts.
constexpr char productName[] = "Jux";
constexpr char productVersion[] = "Jux 2012.2";
constexpr char productDate[] = "2014-02-21";
constexpr char productPlatform[] = "simulated board";

// Prints the banner and initialises this layer.
void BIOSPrologue();

// Takes the memory from the host, once: 1 with base (a multiple of 64) and size, 0 otherwise.
int BIOSMemAlloc(void **base, std::size_t *size);
std::size_t BIOSMemSize();  // 0 before

// Prints to the interpreter's console, as all modules do.
void BIOSprintf(const char *format, ...) __attribute__((format(printf, 1, 2)));

// The ends of the interpreter. The host stops its thread; `code` is 0 when all is well.
[[noreturn]] void BIOSExit(int code);
[[noreturn]] void BIOSFatal();
[[noreturn]] void BIOSTerminate();  // an orderly end, with code 0

// Not supported: both end as BIOSFatal() does.
[[noreturn]] void BIOSRestart();
[[noreturn]] void BIOSResetNVRAM();

// The name of an engine event (STengineEvent), such as "COVEROPEN". "Unknown event 99" lies in a
// buffer that the next call reuses.
const char *BIOSEngineEventName(int code);
