// thread_core.h: the part of a thread that only the kernel sees.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "kits/kernel/kernel.h"
#include "machine/core/context.h"

class outside_worker;

struct tx_thread_core {
    std::optional<machine::context> context;
    std::span<std::byte> stack;
    tx_entry entry = nullptr;
    std::uintptr_t argument = 0;

    // Its place among the ready threads of its priority, which form a ring.
    tx_thread *ready_next = nullptr;
    tx_thread *ready_previous = nullptr;

    // Its place among those that wait for the same object.
    tx_waiters *waits_in = nullptr;
    tx_thread *wait_next = nullptr;
    tx_thread *wait_previous = nullptr;
    // The wait's result. While it waits: what it will return if its time runs out.
    tx_status wait_status = TX_SUCCESS;
    // What a queue's sender waits to send, and where a message or event flags are to be stored.
    const void *unsent_message = nullptr;
    void *wait_buffer = nullptr;

    tx_mutex *owned = nullptr;        // the first of the mutexes that it owns
    bool suspend_after_wait = false;  // tx_thread_suspend() was called while it waited
    bool preempted = false;           // a more urgent thread took the core amid its turn

    std::shared_ptr<outside_worker> worker;  // its host thread, from the first outside call on
};
