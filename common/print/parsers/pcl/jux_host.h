// jux_host.h: what the firmware does for its page-description interpreter, "Jux" in names and logs:
// a thread, memory and data. Finished pages: see page_output_queue.h.
//
// The interpreter lies in a higher layer and knows nothing of the firmware; the product's start-up
// connects the two. All but jux_start() and the cancel flag is for the interpreter's thread alone.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// Creates the thread "JuxPar", which runs the interpreter. `run` doesn't return.
void jux_start(void (*run)());
// Suspends the interpreter's thread for ever: it has ended, after a fault or in order.
[[noreturn]] void jux_stop(std::int32_t code);

// Copies up to `maximum` bytes of the current job. With no job it waits a while, and returns 0.
std::int32_t INFread(void *buffer, std::int32_t maximum);
// The interpreter's only memory.
void INFgetJuxheap(void **base, std::size_t *size);
// The interpreter's console output, which goes to the log line by line.
void INFprint(const char *format, std::va_list arguments);

std::uint32_t JuxioMsecTime();  // since the start
// In ticks of 10 ms. Ends early when a report waits to be read.
void JuxioSleep(std::uint32_t ticks);
// Writes the text to the log.
void JuxioWriteData(const char *text, std::int32_t length);
// Only writes a line to the log: the arguments mean nothing here.
void JuxioInit(std::int32_t first, std::int32_t second);
// The interpreter has ended a job. Returns 0.
std::int32_t EndOfJob();

// --- cancelling the current job: for any thread

void InfSetCancelFlag();
// 1 when the job is to be cancelled, else 0.
std::int32_t InfGetCancelFlag();
void InfClearCancelFlag();
