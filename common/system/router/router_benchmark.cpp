// Messages from many modules to one.
#include <benchmark/benchmark.h>

#include "common/base/threads/threads.h"
#include "common/system/router/router.h"

namespace {

constexpr std::uintptr_t senders = 8;

void message_of_eight_senders(benchmark::State &state)
{
    static tx_queue queue;
    static std::uint32_t storage[20 * message_words];
    static tx_thread threads[senders];
    tx_queue_create(queue, "mailbox", message_words, storage, sizeof storage);
    router_register_queue(SJMID, &queue);
    auto send = [](std::uintptr_t) {
        for (MESSAGE message{.msgType = MSG_STATUSUPDATE};;)
            router_send_msg(SJMID, &message);
    };
    for (tx_thread &thread : threads)
        threads_start(thread, "sender", send);

    MESSAGE message;
    for (auto _ : state)
        tx_queue_receive(queue, &message, TX_WAIT_FOREVER);
    state.SetItemsProcessed(state.iterations());

    for (tx_thread &thread : threads) {
        tx_thread_terminate(thread);
        tx_thread_delete(thread);
    }
    router_unregister_queue(SJMID);
}

BENCHMARK(message_of_eight_senders);

}  // namespace
