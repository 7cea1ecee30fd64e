// cpu.h: the processor core itself: interrupt mask, cycle counter, waiting, and the exception
// vectors.
//
// The core takes interrupts where the firmware calls the kernel, touches a register, lifts the mask
// or waits, and nowhere else. So a loop that waits for plain memory calls cpu_relax(), and a long
// computation does so for each row or block.
#pragma once

#include <cstdint>

// Whether interrupt requests are masked. The mask belongs to the running thread.
bool cpu_irq_masked();
void cpu_set_irq_masked(bool masked);

// An interrupt point, for the body of a busy-wait and for each row or block of a long computation.
// In the running printer it charges the processor time really used; in tests, a fixed 200 ns.
void cpu_relax();
// A busy-wait of so many clock cycles.
void cpu_spin(std::uint32_t cycles);

// Sleeps until an interrupt is pending.
void cpu_wait_for_interrupt();

// The running code stops for good. Interrupts and more urgent threads go on unless they are masked.
[[noreturn]] void cpu_stop();

// The free-running counter of clock cycles, at the clock that the boot words give.
std::uint32_t cpu_read_cycle_counter();
void cpu_write_cycle_counter(std::uint32_t value);

constexpr std::uint32_t cpu_cache_line_size = 32;
// Cleans or invalidates so many cached bytes. The simulated cache is coherent, so this only takes
// time.
void cpu_maintain_cache(std::uint32_t size);

// --- exception vectors

// In the order of machine::exception.
enum class cpu_exception { undefined, software_interrupt, prefetch_abort, data_abort, reserved };

// The processor state at a fault. Register 11 is the frame pointer, 13 the stack pointer, 14 the
// return address (if the host keeps it in a register), 15 the program counter.
struct cpu_fault {
    cpu_exception exception;
    std::uint32_t registers[16];
    const void *frame;      // the frame pointer whole, for cpu_next_frame()
    std::uint32_t address;  // what the failed access was for
};

struct cpu_vectors {
    void (*irq)();
    void (*fault)(const cpu_fault &fault);  // does not return
};
void cpu_set_vectors(const cpu_vectors &vectors);

// --- stack frames

// One step of a backtrace: the frame of a function that has called another, and where in it that
// one returns to.
struct cpu_frame {
    const void *pointer;           // null: the outermost frame
    std::uint32_t return_address;  // in the firmware's image
};

// The frame of the function that calls this.
#define cpu_current_frame() (__builtin_frame_address(0))
// The frame that called `frame`. Its pointer is null where the chain ends or leaves the stacks.
cpu_frame cpu_next_frame(const void *frame);
