// router.h: messages between modules. Each module reads its own mailbox.
#pragma once

#include <cstdint>

#include "kits/kernel/kernel.h"

enum AGMSG : std::uint32_t {
    MSG_STARTRECIPE = 71,
    MSG_FREERECIPE = 72,
    MSG_START_PARSE = 73,
    MSG_END_PARSE = 74,
    MSG_ACKRECIPE = 78,
};

enum MODULE_ID : std::uint32_t {
    SJMID = 9,    // the system job manager
    CMGRID = 12,  // the connection manager
    CMDPARSER = 50,
};

// What param3 points to passes with the message, as its type says.
struct MESSAGE {
    std::uint32_t msgType;
    std::uint32_t param1;
    std::uint32_t param2;
    void *param3;
};

constexpr unsigned message_words = sizeof(MESSAGE) / sizeof(std::uint32_t);

// Copies the message into the module's mailbox, waiting for room as long as it takes. Returns 0, or
// -1 when the module has none.
int router_send_msg(MODULE_ID module, const MESSAGE *message);

// Makes a queue of messages the module's mailbox. Returns 0, or -1 when it has one already.
int router_register_queue(MODULE_ID module, tx_queue *queue);
