// Times context switches and messages between threads.
#include <benchmark/benchmark.h>

#include "kits/kernel/kernel.h"

namespace {

// A more urgent thread that answers at once.
class partner {
public:
    explicit partner(tx_entry entry)
    {
        constexpr unsigned priority = 10;
        tx_thread_start(thread_, "partner", entry, priority);
    }
    ~partner()
    {
        // The entries used here loop for ever, and only a thread that has ended can be deleted.
        tx_thread_terminate(thread_);
        tx_thread_delete(thread_);
    }

private:
    tx_thread thread_;
};

// One round trip to the partner.
void two_hand_overs(benchmark::State &state)
{
    // Static, because a lambda that becomes a tx_entry can't capture locals.
    static tx_semaphore go;
    tx_semaphore_create(go, "go", 0);
    partner waiting{[](std::uintptr_t) {
        for (;;)
            tx_semaphore_get(go, TX_WAIT_FOREVER);
    }};
    // The partner takes the core within the put and is waiting again before it returns, so an
    // iteration holds two switches.
    for (auto _ : state)
        tx_semaphore_put(go);
}

void message_between_threads(benchmark::State &state)
{
    constexpr unsigned words = 6;  // of a message
    static tx_queue queue;
    static std::uint32_t storage[16 * words];
    tx_queue_create(queue, "queue", words, storage, sizeof storage);
    partner receiver{[](std::uintptr_t) {
        std::uint32_t message[words];
        for (;;)
            tx_queue_receive(queue, message, TX_WAIT_FOREVER);
    }};
    for (auto _ : state) {
        std::uint32_t message[words] = {};
        // The partner empties the queue before the send returns, so its 16 places never fill up.
        tx_queue_send(queue, message, TX_WAIT_FOREVER);
    }
}

void mutex_get_and_put(benchmark::State &state)
{
    static tx_mutex mutex;
    tx_mutex_create(mutex, "mutex", true);
    // No other thread wants the mutex, so no switch is timed.
    for (auto _ : state) {
        tx_mutex_get(mutex, TX_WAIT_FOREVER);
        tx_mutex_put(mutex);
    }
}

BENCHMARK(two_hand_overs);
BENCHMARK(message_between_threads);
BENCHMARK(mutex_get_and_put);

}  // namespace
