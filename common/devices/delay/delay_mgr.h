// delay_mgr.h: the delay manager: its thread serves the timers of delay_msec.h, and tells modules
// when a number of kernel ticks has passed.
#pragma once

#include <cstdint>

#include "common/system/router/router.h"

// How many subscriptions all modules together may have. One more halts the firmware.
constexpr unsigned MAX_SUBSCRIPTIONS = 10;

// Sends MSG_DELAY_NOTIFY, with the parameter in param1, to the module after so many ticks, once or
// periodically. When the mailbox is full, it is sent one period later.
void delay_mgr_subscribe(MODULE_ID module, std::uint32_t ticks, bool repeat,
                         std::uint32_t parameter);
// Returns 1, or 0 when the module has no such subscription.
int delay_mgr_unsubscribe(MODULE_ID module, std::uint32_t parameter);

void delay_mgr_init();
