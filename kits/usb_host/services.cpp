// services.cpp: memory, mutexes, queues and texts of the USB host stack.
#include <cstdlib>
#include <memory>
#include <vector>

#include "kits/kernel/kernel.h"
#include "kits/usb_host/usb_host.h"

struct rtu_mutex {
    tx_mutex mutex;
};

// The kernel counts a message's size in words of 32 bits.
constexpr unsigned message_words = sizeof(std::uint64_t) / sizeof(std::uint32_t);

// The kernel keeps the queued messages in `storage`, so the vector must not be resized once the
// queue exists.
struct rtu_queue {
    tx_queue queue;
    std::vector<std::uint64_t> storage;
};

const char *RTUErrorText(int error)
{
    switch (error) {
    case 0:
        return "no error";
    case RTU_ERROR_CANCELED:
        return "I/O canceled";
    case RTU_ERROR_INVALID_PIPE:
        return "invalid pipe";
    case RTU_ERROR_TIMEOUT:
        return "timeout";
    case RTU_ERROR_STALLED:
        return "stalled";
    case RTU_ERROR_DISCONNECTED:
        return "disconnected";
    case RTU_ERROR_OVERFLOW:
        return "overflow";
    default:
        return "system error";
    }
}

void *RTUSYSMalloc(std::uint32_t size)
{
    return std::malloc(size);
}

void rtu_free(void *memory)
{
    std::free(memory);
}

rtu_mutex *rtu_mutex_create(const char *name)
{
    auto mutex = std::make_unique<rtu_mutex>();
    // Ownership passes to the caller only on success; otherwise the unique_ptr frees the record
    // and the caller gets null.
    return tx_mutex_create(mutex->mutex, name, true) == TX_SUCCESS ? mutex.release() : nullptr;
}

void rtu_mutex_lock(rtu_mutex *mutex)
{
    tx_mutex_get(mutex->mutex, TX_WAIT_FOREVER);
}

void rtu_mutex_unlock(rtu_mutex *mutex)
{
    tx_mutex_put(mutex->mutex);
}

rtu_queue *rtu_queue_create(const char *name, unsigned depth)
{
    auto queue = std::make_unique<rtu_queue>();
    queue->storage.resize(depth);
    // The kernel takes the size of the storage in bytes: a depth of 20 gives 160.
    auto bytes = static_cast<std::uint32_t>(depth * sizeof(std::uint64_t));
    return tx_queue_create(queue->queue, name, message_words, queue->storage.data(), bytes) ==
                   TX_SUCCESS
               ? queue.release()
               : nullptr;
}

void rtu_queue_send(rtu_queue *queue, std::uintptr_t word)
{
    // Widened to 64 bits, because the kernel copies `message_words` words from here even where a
    // pointer has only 32 bits.
    std::uint64_t message = word;
    tx_queue_send(queue->queue, &message, tx_in_interrupt() ? TX_NO_WAIT : TX_WAIT_FOREVER);
}

std::uintptr_t rtu_queue_receive(rtu_queue *queue)
{
    std::uint64_t message = 0;
    tx_queue_receive(queue->queue, &message, TX_WAIT_FOREVER);
    return message;
}

std::uintptr_t rtu_queue_receive_timed(rtu_queue *queue, std::uint32_t time_limit_ms)
{
    // Stays 0 when nothing is received. A sender should therefore not use 0 as a message, as the
    // receiver can't tell it from a timeout.
    std::uint64_t message = 0;
    // Rounds up, so that a short limit doesn't become no wait at all. With ticks of 10 ms, 1 ms
    // gives 1 tick, 50 ms give 5, and 0 stays 0.
    std::uint32_t ticks = (time_limit_ms + TX_MSEC_PER_TICK - 1) / TX_MSEC_PER_TICK;
    tx_queue_receive(queue->queue, &message, ticks);
    return message;
}
