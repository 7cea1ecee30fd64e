// copy_log.h: the copier's lines on the console, from level 1 (mostly failures) to 3 (details).
#pragma once

#include <cstdint>

#include "common/base/debug/dbg.h"

// The highest level that is printed: see copyapp_set_debug_level().
std::int32_t copyapp_get_debug_level();

#define COPY_LOG(level, ...)                                                                       \
    do {                                                                                           \
        if (copyapp_get_debug_level() >= (level))                                                  \
            dbg_printf(__VA_ARGS__);                                                               \
    } while (0)
