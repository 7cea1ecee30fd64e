// router.h: messages between modules. Each module reads its own mailbox.
//
// Messages from one sender arrive in their order. One is lost only when the receiver has no
// mailbox, or when it was sent without waiting and the mailbox is full. The sender is told.
#pragma once

#include <cstdint>

struct px_queue;
struct tx_queue;

enum AGMSG : std::uint32_t {
#define MESSAGE_TYPE(name, value) name = value,
#include "common/system/router/messages.def"

    // The logs don't know these by name.
    MSG_SCAN_MERGE_INPUT = 32,
    MSG_WPS_START = 67,
    MSG_WPS_STOP = 68,
    MSG_SCAN_DATABLOB = 100,
    MSG_IPAGE_DONE = 221,
};

// The action in param1 of request and answer messages, such as MSG_CANCELJOB.
enum DOACTION : std::uint32_t {
#define REQUEST_KIND(name, value) name = value,
#include "common/system/router/messages.def"
};

enum MODULE_ID : std::uint32_t {
#define MODULE(id, value, name) id = value,
#include "common/system/router/modules.def"

    NUMBERIDS = 104,
    no_module = 0x7FFFFFFF,
};

// Ownership of what param3 points to passes with the message, as its type defines.
struct MESSAGE {
    std::uint32_t msgType;
    std::uint32_t param1;
    std::uint32_t param2;
    void *param3;
};

constexpr unsigned message_words = sizeof(MESSAGE) / sizeof(std::uint32_t);

// --- sending: the message is copied. All return 0, or a negative value when it wasn't delivered.

constexpr int router_no_mailbox = -1;
constexpr int router_mailbox_full = -2;

// Waits for room as long as it takes.
int router_send_msg(MODULE_ID module, const MESSAGE *message);
// For interrupt handlers, and other callers that may not block. A lost message is logged.
int router_send_msg_nowait(MODULE_ID module, const MESSAGE *message);
// Like router_send_msg_nowait(), but doesn't log a failure. For callers that retry.
int router_try_send_msg(MODULE_ID module, const MESSAGE *message);

// --- receiving: a module has one mailbox, a kernel queue or a POSIX message queue

// Returns 0, or -1 when the module has a kernel queue already. With a POSIX queue it halts.
int router_register_queue(MODULE_ID module, tx_queue *queue);
// Returns the module's id. Replaces a kernel queue; with a POSIX queue it halts.
int router_register_mailbox(MODULE_ID module, px_queue *queue);
// For queues of either kind. Returns 0, also when the module has none.
int router_unregister_queue(MODULE_ID module);

// A module's name, for the logs.
const char *router_module_name(MODULE_ID module);

void router_init();
