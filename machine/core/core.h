// core.h: the board's one processor core: its interrupt input, its idle state and its faults.
//
// The core takes an interrupt only where it is asked to: in step(), when the mask is lifted, and
// while it waits. Between two such points nothing else can run, however long the host takes.
#pragma once

#include <cstdint>
#include <functional>

#include "machine/core/clock.h"

namespace machine {

// --- interrupts

// Work on the core took this long. Devices do what falls due, and a waiting interrupt is taken.
void step(nanoseconds time);
// The core does nothing else for so long.
void spin(nanoseconds time);
// Like step(), after a piece of a long computation. At wall pace the board's clock also advances by
// the processor time that the host has really used, so that ticks and time-outs go on meanwhile.
void charge_computation(nanoseconds time);

bool irq_masked();
// Sets the mask; when that lifts it, a waiting interrupt is taken at once.
void set_irq_masked(bool masked);
// Sets the mask and takes nothing: for a change of context.
void restore_irq_mask(bool masked);

// The interrupt controller's output.
void set_irq_line(bool high);

// Waits for an interrupt, which is taken unless masked. Time jumps to the next event, or passes as
// on the wall while something outside the board is at work.
void wait_for_interrupt();

// --- faults and the end

enum class exception { undefined, software_interrupt, prefetch_abort, data_abort, reserved };

struct fault {
    exception kind;
    std::uint32_t registers[16];  // 11: frame pointer, 13: stack pointer, 15: program counter
    std::uintptr_t frame;         // the frame pointer whole, for a backtrace
    std::uint32_t address;        // what was accessed
};

struct vectors {
    void (*irq)();
    void (*fault)(const fault &);  // does not return
};
void set_vectors(const vectors &entries);
const vectors &current_vectors();

// Catches the faults of the program itself, so that a stray pointer ends in the fault vector.
void catch_host_faults();
// Nothing answers at this bus address.
[[noreturn]] void raise_data_abort(std::uint32_t address);

// The program's exit status when the host can't give the board its memory.
constexpr int no_memory_status = 2;

// Called whenever firmware stops for good; returns when the board is to stay as it is.
void set_halt_action(std::function<void()> action);
// The running code stops for good. More urgent threads and interrupts go on, if these aren't
// masked.
[[noreturn]] void halt();

// --- the world outside

enum class pace {
    simulated,  // time jumps from event to event
    wall,       // time is held back to the wall clock, and never pushed
};
void set_pace(pace chosen);
// At wall pace the board's clock runs this many times as fast as the wall, or slower where the host
// can't follow. Computations don't get slower by it: see charge_computation(). Only `speed_request`
// calls it.
void set_wall_speed(unsigned speed);

// Has the board carry out `action` as if a device had an event. Any host thread may call it.
void post(std::function<void()> action);
// The same, but `service` is an interrupt of its own: it runs when interrupts aren't masked.
void interrupt(std::function<void()> service);

// While one of these lives, something outside the board is at work, and must end with a post. At
// simulated pace an idle core's clock stands still meanwhile, so the host's speed doesn't show.
class outside_work {
public:
    outside_work();
    ~outside_work();
    outside_work(const outside_work &) = delete;
    outside_work &operator=(const outside_work &) = delete;
};

// Called when the core waits and nothing can ever wake it. Without an action, the wait throws
// std::bad_function_call then.
void set_stall_action(std::function<void()> action);

// How often step() has run. Signal handlers may ask.
unsigned steps_taken();
// Names the running thread when it keeps the core to itself for seconds of host time.
void watch_for_long_steps(const char *(*thread_name)());

}  // namespace machine
