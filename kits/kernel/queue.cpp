// queue.cpp: queues of messages of a fixed size.
#include <cstring>

#include "kits/kernel/kernel.h"
#include "kits/kernel/scheduler.h"
#include "kits/kernel/thread_core.h"
#include "machine/core/bus.h"

namespace {

constexpr unsigned most_words = 16;

void copy_message(const tx_queue &queue, void *to, const void *from)
{
    std::memcpy(to, from, queue.words * sizeof(std::uint32_t));
}

std::uint32_t *slot(const tx_queue &queue, std::uint32_t index)
{
    // Counts from the oldest message and wraps at the end of the storage: with a capacity of 4, 3
    // words a message and first = 3, index 2 is slot 1, at word 3.
    return queue.storage + (queue.first + index) % queue.capacity * queue.words;
}

void put_last(tx_queue &queue, const void *message)
{
    copy_message(queue, slot(queue, queue.enqueued), message);
    queue.enqueued += 1;
}

void put_first(tx_queue &queue, const void *message)
{
    // One step back round the ring: from slot 0 of 4 to slot 3. The added capacity keeps the
    // unsigned difference from going below 0.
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

// Always inline: wait_in() takes its caller for the kernel call, and notes where that was called.
[[gnu::always_inline]] inline tx_status send(tx_queue &queue, const void *message,
                                             std::uint32_t wait, bool in_front)
{
    // Comes before everything else, since slot() takes a remainder by the capacity and would
    // divide by zero.
    if (queue.capacity == 0) {
        machine::report_misuse("kernel", "a message for the queue \"%s\", which doesn't exist",
                               queue.name ? queue.name : "");
        return TX_OBJECT_ERROR;
    }
    if (tx_thread *receiver = queue.receivers.first) {
        // Goes straight into the buffer that the receiver named in tx_queue_receive(), before it
        // wakes. The ring is empty then, so the order of messages is kept.
        copy_message(queue, receiver->core->wait_buffer, message);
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
    // Notes the address and copies nothing yet: the message has to stay in place until
    // tx_queue_receive() fetches it or the wait ends otherwise.
    self.core->unsent_message = message;
    self.sends_in_front = in_front;
    return wait_in(queue.senders, TX_QUEUE_SUSP, &queue, wait, TX_QUEUE_FULL);
}

}  // namespace

tx_status tx_queue_create(tx_queue &queue, const char *name, unsigned words, void *storage,
                          std::uint32_t storage_bytes)
{
    kernel_call();
    std::uint32_t message_bytes = words * sizeof(std::uint32_t);
    // Ensures a capacity of at least 1, so that an existing queue can be told from a deleted one,
    // whose capacity is 0.
    if (words == 0 || words > most_words || storage_bytes < message_bytes)
        return TX_SIZE_ERROR;
    queue = {};
    queue.name = name;
    queue.words = words;
    // Rounds down: 20 bytes hold 2 messages of 2 words.
    queue.capacity = storage_bytes / message_bytes;
    queue.storage = static_cast<std::uint32_t *>(storage);
    return TX_SUCCESS;
}

tx_status tx_queue_delete(tx_queue &queue)
{
    kernel_call();
    // Set before reschedule() can let another thread run, so that a later send is refused and a
    // later receive finds no old message.
    queue.capacity = queue.enqueued = 0;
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
        tx_thread_identify()->core->wait_buffer = message;
        // On success the message is in the buffer already, put there by send().
        return wait_in(queue.receivers, TX_QUEUE_SUSP, &queue, wait, TX_QUEUE_EMPTY);
    }
    copy_message(queue, message, slot(queue, 0));
    queue.first = (queue.first + 1) % queue.capacity;
    queue.enqueued -= 1;
    // A sender waits only when all slots were taken, so the one just freed is refilled at once and
    // later sends can't get ahead of it. Its message is copied before it wakes, because its buffer
    // may be gone soon after.
    if (tx_thread *sender = queue.senders.first) {
        put(queue, sender->core->unsent_message, sender->sends_in_front);
        wake(*sender, TX_SUCCESS);
        reschedule();
    }
    return TX_SUCCESS;
}

tx_status tx_queue_flush(tx_queue &queue)
{
    kernel_call();
    // Emptied before the senders wake, so that they find room if they send again.
    queue.enqueued = 0;
    wake_all(queue.senders, TX_SUCCESS);
    reschedule();
    return TX_SUCCESS;
}
