// context.h: threads of execution that share the one core.
//
// All contexts run on one host thread, one at a time, and switch only when the code asks for it.
#pragma once

#include <cstddef>
#include <span>

namespace machine {

struct transfer;  // what a jump hands over

class context {
public:
    using entry = void (*)(void *argument);

    // Takes over the code that is running.
    context();
    // Runs `start` on `stack` when it is first switched to; `start` must not return.
    context(std::span<std::byte> stack, entry start, void *argument);
    context(const context &) = delete;
    context &operator=(const context &) = delete;

    // Leaves the running context and goes on here. Returns when somebody switches back.
    void switch_to();

    // Where the context left off: its stack pointer, or null while it runs.
    void *stack_pointer() const { return position_; }

    // The frame in which it left off, for a backtrace.
    const void *frame() const { return frame_; }

    static context &running();

private:
    // Per-thread state of the host's run time, which must be switched with the context.
    struct host_state {
        int error_number = 0;
        std::byte exceptions[16] = {};  // the C++ runtime's record of the exceptions in flight
    };

    static void begin(const transfer &from);
    void leave(const context &next);
    void arrive(const transfer &from);

    void *position_ = nullptr;
    const void *frame_ = nullptr;
    host_state host_;
    bool irq_masked_ = false;
    std::span<std::byte> stack_;
    void *sanitizer_stack_ = nullptr;
    entry start_ = nullptr;
    void *argument_ = nullptr;
};

}  // namespace machine
