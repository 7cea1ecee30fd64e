// watch.h: shows tests the messages that pass the router. See testing/message_history.h.
#pragma once

#include "common/system/router/router.h"

// Called in the sender's context with result 0 before a message is delivered, and once more with
// the negative result when it wasn't.
using router_watcher = void (*)(MODULE_ID to, const MESSAGE &message, int result);

void router_set_watcher(router_watcher watcher);
