// threads.h: how services create their threads, and the commands that list them.
#pragma once

#include "kits/kernel/kernel.h"

// The defaults are what most services' threads have.
struct thread_needs {
    std::uint32_t stack_size = 8192;  // bytes; the kernel gives at least 512 KiB, also for 0
    unsigned priority = 15;           // 0 is the most urgent
    // In ticks. Then the next thread of equal priority runs; with 0, only when this one waits.
    std::uint32_t time_slice = 2;
    std::uintptr_t argument = 0;
};

// The same as tx_thread_create(). Returns the kernel's status. Only threads more urgent than
// `threshold` preempt this one; mostly that is its priority. Without `auto_start` it waits for
// tx_thread_resume().
tx_status threads_create(tx_thread &thread, const char *name, tx_entry entry,
                         std::uintptr_t argument, std::uint32_t stack_size, unsigned priority,
                         unsigned threshold, std::uint32_t time_slice, bool auto_start);
// Creates a thread that runs at once.
inline tx_status threads_start(tx_thread &thread, const char *name, tx_entry entry,
                               const thread_needs &needs = {})
{
    return threads_create(thread, name, entry, needs.argument, needs.stack_size, needs.priority,
                          needs.priority, needs.time_slice, true);
}
// Refused with TX_DELETE_ERROR until the thread has ended.
tx_status threads_delete(tx_thread &thread);

// The bytes of its stack that the thread never used, and its peak use.
std::uint32_t threads_stack_unused(const tx_thread &thread);
std::uint32_t threads_stack_highwater(const tx_thread &thread);
// Where a waiting thread called the kernel, or 0.
std::uint32_t threads_wait_address(const tx_thread &thread);
// The name of a tx_state.
const char *threads_state_name(unsigned state);

// Registers "os", "threads" and "stack".
void threads_cmd_register();
