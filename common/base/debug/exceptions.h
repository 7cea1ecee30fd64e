// exceptions.h: the handler of processor faults. It makes the machine safe, dumps the registers
// after an abort or an undefined instruction, and stops the core. The dump relies on nothing but
// the UART's registers.
#pragma once

#include "kits/board/cpu.h"

// The fault vector, for cpu_set_vectors().
[[noreturn]] void exc_serve_fault(const cpu_fault &fault);

// --- output by polling, for this path only

void exc_putc(char ch);
void exc_puts(const char *text);
void exc_puthex(std::uint32_t value);
// Prints the registers, the fault status and a backtrace.
void exc_dump(const cpu_fault &fault);
