// message_queue.h: a kernel queue for the router's messages, with its storage. A module registers
// one as its mailbox.
#pragma once

#include "common/system/router/router.h"
#include "kits/kernel/kernel.h"

template <unsigned length>
struct message_queue {
    tx_queue queue;
    MESSAGE storage[length];

    tx_status create(const char *name)
    {
        return tx_queue_create(queue, name, message_words, storage, sizeof storage);
    }
    // Waits as long as it takes.
    MESSAGE receive()
    {
        MESSAGE message;
        tx_queue_receive(queue, &message, TX_WAIT_FOREVER);
        return message;
    }
};
