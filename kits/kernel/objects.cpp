// objects.cpp: semaphores, queues and event flags.
#include <cstring>

#include "kits/kernel/kernel.h"
#include "kits/kernel/scheduler.h"

tx_status tx_semaphore_create(tx_semaphore &semaphore, const char *name, std::uint32_t count)
{
    kernel_call();
    semaphore = {};
    semaphore.name = name;
    semaphore.count = count;
    return TX_SUCCESS;
}

tx_status tx_semaphore_delete(tx_semaphore &semaphore)
{
    kernel_call();
    wake_all(semaphore.waiters, TX_DELETED);
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_semaphore_get(tx_semaphore &semaphore, std::uint32_t wait)
{
    kernel_call();
    if (semaphore.count > 0) {
        semaphore.count -= 1;
        return TX_SUCCESS;
    }
    if (wait == TX_NO_WAIT)
        return TX_NO_INSTANCE;
    // Asked only when the call would block, so an interrupt handler can still take a count that is
    // there.
    if (!may_wait())
        return TX_WAIT_ERROR;
    // A put that ends this wait hands its count over directly, so the count isn't lowered here.
    return wait_in(semaphore.waiters, TX_SEMAPHORE_SUSP, &semaphore, wait, TX_NO_INSTANCE);
}

tx_status tx_semaphore_put(tx_semaphore &semaphore)
{
    kernel_call();
    // The count grows only while nobody waits, so a positive count and a waiter never occur
    // together. With one waiter, three puts wake it and leave a count of 2.
    if (!semaphore.waiters.first) {
        semaphore.count += 1;
        return TX_SUCCESS;
    }
    wake(*semaphore.waiters.first, TX_SUCCESS);
    reschedule();
    return TX_SUCCESS;
}

// --- queues

namespace {

// Limits a message to 16 words, which is 64 bytes; tx_queue_create() enforces it.
constexpr unsigned most_words = 16;

void copy_message(const tx_queue &queue, void *to, const void *from)
{
    std::memcpy(to, from, queue.words * sizeof(std::uint32_t));
}

// The address of the message that is `index` places behind the oldest. With a capacity of 3, 2
// words a message and first = 2, index 0 is at word 4 and index 1 wraps to word 0.
std::uint32_t *slot(const tx_queue &queue, std::uint32_t index)
{
    return queue.storage + (queue.first + index) % queue.capacity * queue.words;
}

// Needs a free slot; in a full queue the index would wrap to the oldest message and overwrite it.
void put_last(tx_queue &queue, const void *message)
{
    copy_message(queue, slot(queue, queue.enqueued), message);
    queue.enqueued += 1;
}

void put_first(tx_queue &queue, const void *message)
{
    // Adds the capacity before it subtracts, because the numbers are unsigned: from 0 with a
    // capacity of 3 this gives 2, while 0 - 1 would wrap to 4294967295, whose remainder is 0.
    queue.first = (queue.first + queue.capacity - 1) % queue.capacity;
    queue.enqueued += 1;
    copy_message(queue, slot(queue, 0), message);
}

void put(tx_queue &queue, const void *message, bool in_front)
{
    if (in_front)
        put_first(queue, message);
    else
        put_last(queue, message);
}

tx_status send(tx_queue &queue, const void *message, std::uint32_t wait, bool in_front)
{
    // Receivers wait only while the queue is empty, so a message handed straight to one overtakes
    // no other, and it makes no difference whether it was sent in front.
    if (tx_thread *receiver = queue.receivers.first) {
        copy_message(queue, wait_buffer(*receiver), message);
        wake(*receiver, TX_SUCCESS);
        reschedule();
        return TX_SUCCESS;
    }
    if (queue.enqueued < queue.capacity) {
        put(queue, message, in_front);
        return TX_SUCCESS;
    }
    if (wait == TX_NO_WAIT)
        return TX_QUEUE_FULL;
    if (!may_wait())
        return TX_WAIT_ERROR;
    tx_thread &self = *tx_thread_identify();
    // Only the address is kept. tx_queue_receive() copies the message from there once a slot is
    // free, so it must stay unchanged until the wait ends. The cast is needed because receivers
    // use the same field for a buffer that is written to.
    wait_buffer(self) = const_cast<void *>(message);
    self.sends_in_front = in_front;
    return wait_in(queue.senders, TX_QUEUE_SUSP, &queue, wait, TX_QUEUE_FULL);
}

}  // namespace

tx_status tx_queue_create(tx_queue &queue, const char *name, unsigned words, void *storage,
                          std::uint32_t storage_bytes)
{
    kernel_call();
    std::uint32_t message_bytes = words * sizeof(std::uint32_t);
    // At least one message must fit, since slot() divides by the capacity; and words of 0 would
    // make the division below one by zero.
    if (words == 0 || words > most_words || storage_bytes < message_bytes)
        return TX_SIZE_ERROR;
    queue = {};
    queue.name = name;
    queue.words = words;
    // A remainder of the storage stays unused: 28 bytes with messages of 2 words hold 3 messages,
    // and 4 bytes are left.
    queue.capacity = storage_bytes / message_bytes;
    queue.storage = static_cast<std::uint32_t *>(storage);
    return TX_SUCCESS;
}

tx_status tx_queue_delete(tx_queue &queue)
{
    kernel_call();
    wake_all(queue.receivers, TX_DELETED);
    wake_all(queue.senders, TX_DELETED);
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_queue_send(tx_queue &queue, const void *message, std::uint32_t wait)
{
    kernel_call();
    return send(queue, message, wait, false);
}

tx_status tx_queue_front_send(tx_queue &queue, const void *message, std::uint32_t wait)
{
    kernel_call();
    return send(queue, message, wait, true);
}

tx_status tx_queue_receive(tx_queue &queue, void *message, std::uint32_t wait)
{
    kernel_call();
    if (queue.enqueued == 0) {
        if (wait == TX_NO_WAIT)
            return TX_QUEUE_EMPTY;
        if (!may_wait())
            return TX_WAIT_ERROR;
        wait_buffer(*tx_thread_identify()) = message;
        return wait_in(queue.receivers, TX_QUEUE_SUSP, &queue, wait, TX_QUEUE_EMPTY);
    }
    // Copies before the slot is given up, since a waiting sender's message may go into that very
    // slot below.
    copy_message(queue, message, slot(queue, 0));
    queue.first = (queue.first + 1) % queue.capacity;
    queue.enqueued -= 1;
    // Senders wait only for a full queue, so the slot just freed takes the first one's message and
    // the queue is full again. The copy is made before the sender wakes and can reuse its buffer.
    if (tx_thread *sender = queue.senders.first) {
        put(queue, wait_buffer(*sender), sender->sends_in_front);
        wake(*sender, TX_SUCCESS);
        reschedule();
    }
    return TX_SUCCESS;
}

tx_status tx_queue_flush(tx_queue &queue)
{
    kernel_call();
    // `first` may stay where it is, as the ring can begin at any slot.
    queue.enqueued = 0;
    // Blocked senders succeed although their messages are never stored, as if these had been sent
    // and then flushed.
    wake_all(queue.senders, TX_SUCCESS);
    reschedule();
    return TX_SUCCESS;
}

// --- event flags

namespace {

bool satisfied(std::uint32_t flags, std::uint32_t wanted, unsigned option)
{
    // With flags 101 and wanted 011, TX_OR is satisfied by the lowest bit and TX_AND isn't. If
    // nothing is wanted, TX_AND always holds and TX_OR never does.
    return option & TX_AND ? (flags & wanted) == wanted : (flags & wanted) != 0;
}

}  // namespace

tx_status tx_event_flags_create(tx_event_flags &group, const char *name)
{
    kernel_call();
    group = {};
    group.name = name;
    return TX_SUCCESS;
}

tx_status tx_event_flags_delete(tx_event_flags &group)
{
    kernel_call();
    wake_all(group.waiters, TX_DELETED);
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_event_flags_set(tx_event_flags &group, std::uint32_t flags, unsigned option)
{
    kernel_call();
    // This can only take flags away, which satisfies no waiter, so nobody is looked at.
    if (option == TX_AND) {
        group.flags &= flags;
        return TX_SUCCESS;
    }
    group.flags |= flags;
    // Everybody sees the same flags; what they clear is cleared when all have looked.
    std::uint32_t cleared = 0;
    for (tx_thread *thread = group.waiters.first; thread;) {
        tx_thread &waiter = *thread;
        // Steps on before wake(), after which the waiter is no longer in the list.
        thread = next_waiter(waiter);
        if (!satisfied(group.flags, waiter.wanted_flags, waiter.flags_option))
            continue;
        // This bit is set in TX_AND_CLEAR too. If flags 011 wake one thread that clears 001 and
        // another that wants both, both see 011 and 010 remains.
        if (waiter.flags_option & TX_OR_CLEAR)
            cleared |= waiter.wanted_flags;
        *static_cast<std::uint32_t *>(wait_buffer(waiter)) = group.flags;
        wake(waiter, TX_SUCCESS);
    }
    group.flags &= ~cleared;
    reschedule();
    return TX_SUCCESS;
}

tx_status tx_event_flags_get(tx_event_flags &group, std::uint32_t wanted, unsigned option,
                             std::uint32_t *actual, std::uint32_t wait)
{
    kernel_call();
    std::uint32_t unused;
    std::uint32_t &seen = actual ? *actual : unused;
    // Written before the test and before any clearing, so the caller sees the flags even when the
    // call fails at once.
    seen = group.flags;
    if (satisfied(group.flags, wanted, option)) {
        if (option & TX_OR_CLEAR)
            group.flags &= ~wanted;
        return TX_SUCCESS;
    }
    if (wait == TX_NO_WAIT)
        return TX_NO_EVENTS;
    if (!may_wait())
        return TX_WAIT_ERROR;
    tx_thread &self = *tx_thread_identify();
    self.wanted_flags = wanted;
    self.flags_option = option;
    // May point to the local `unused`, which lives as long as the wait because the thread stays in
    // this function.
    wait_buffer(self) = &seen;
    return wait_in(group.waiters, TX_EVENT_FLAG, &group, wait, TX_NO_EVENTS);
}
