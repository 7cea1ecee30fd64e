// net_thread.h: what the network's threads are made with: a check that the kernel has created each
// object, and a message queue.
#pragma once

#include <cstdint>
#include <type_traits>

#include "common/base/debug/assert.h"
#include "common/base/threads/threads.h"
#include "common/network/log/net_log.h"
#include "kits/kernel/kernel.h"

// The kernel refuses to create an object only when it is misused, so that is logged and halts.
inline void net_check_created(const char *module, const char *object, tx_status threadx_rcode)
{
    if (threadx_rcode != TX_SUCCESS)
        NET_LOG(LOG_ERR, "%s: error creating %s (threadx_rcode=0x%02x)\n", module, object,
                threadx_rcode);
    DBG_ASSERT_VALUE(threadx_rcode == TX_SUCCESS, threadx_rcode);
}

// A kernel queue with its storage.
template <typename Message, unsigned capacity>
class net_queue {
    static_assert(std::is_trivially_copyable_v<Message>);
    static_assert(sizeof(Message) % sizeof(std::uint32_t) == 0);

public:
    tx_status create(const char *name)
    {
        return tx_queue_create(queue_, name, sizeof(Message) / sizeof(std::uint32_t), storage_,
                               sizeof storage_);
    }
    // Never waits.
    tx_status send(const Message &message) { return tx_queue_send(queue_, &message, TX_NO_WAIT); }
    Message receive()
    {
        Message message;
        tx_status threadx_rcode = tx_queue_receive(queue_, &message, TX_WAIT_FOREVER);
        DBG_ASSERT_VALUE(threadx_rcode == TX_SUCCESS, threadx_rcode);
        return message;
    }

private:
    tx_queue queue_;
    Message storage_[capacity];
};
