// copy_log.h: the copier's lines on the console, from level 1 (rare) to 3.
#pragma once

#include <cstdint>

#include "common/base/debug/dbg.h"

std::int32_t copyapp_get_debug_level();

#define COPY_LOG(level, ...)                                                                       \
    do {                                                                                           \
        if (copyapp_get_debug_level() >= (level))                                                  \
            dbg_printf(__VA_ARGS__);                                                               \
    } while (0)
