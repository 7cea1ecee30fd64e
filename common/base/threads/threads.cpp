/*
 * Wraps the kernel's thread calls and works out how deep a stack was used. The measurement rests
 * on the kernel's fill pattern: words at the start of the stack that still hold it count as
 * unused, and the peak use is the rest. The thread need not be stopped for this.
 */
#include "common/base/threads/threads.h"

#include <cstring>
#include <iterator>

#include "kits/board/bus.h"

namespace {

constexpr std::uint32_t unused_word = 0xA5A5A5A5;  // the kernel fills new stacks with it

// In the order of tx_state.
constexpr const char *state_names[] = {
    "READY",      "COMPLETED",      "TERMINATED", "SUSPENDED",    "SLEEP",
    "QUEUE_SUSP", "SEMAPHORE_SUSP", "EVENT_FLAG", "BLOCK_MEMORY", "BYTE_MEMORY",
    "IO_DRIVER",  "FILE",           "TCP_IP",     "MUTEX_SUSP",
};

}  // namespace

tx_status threads_create(tx_thread &thread, const char *name, tx_entry entry,
                         std::uintptr_t argument, std::uint32_t stack_size, unsigned priority,
                         unsigned threshold, std::uint32_t time_slice, bool auto_start)
{
    return tx_thread_create(thread, name, entry, argument, stack_size, priority, threshold,
                            time_slice, auto_start);
}

tx_status threads_delete(tx_thread &thread)
{
    return tx_thread_delete(thread);
}

std::uint32_t threads_stack_unused(const tx_thread &thread)
{
    std::uint32_t unused = 0;
    std::uint32_t word;
    // Only whole words are read: of 10 bytes, those at 0 and 4, and at most 8 count as unused. The
    // first word that differs ends the count, though untouched ones may follow it.
    while (unused + sizeof(word) <= thread.stack_size) {
        std::memcpy(&word, thread.stack_start + unused, sizeof(word));
        if (word != unused_word)
            break;
        unused += sizeof(word);
    }
    return unused;
}

std::uint32_t threads_stack_highwater(const tx_thread &thread)
{
    return thread.stack_size - threads_stack_unused(thread);
}

std::uint32_t threads_wait_address(const tx_thread &thread)
{
    return bus_address(thread.wait_address);
}

const char *threads_state_name(unsigned state)
{
    // The bound comes first, so a state past the table can't read beyond it.
    return state < std::size(state_names) ? state_names[state] : "UNKNOWN state";
}
