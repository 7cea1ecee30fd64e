// logger.h: which diagnostic lines are printed, by module, submodule and level.
#pragma once

#include <cstdint>

#include "common/debug/dbg.h"

enum logger_module_t : std::uint32_t {
    LOG_PRINT,
    LOG_CNTRL_PANEL,
    LOG_USB_DEVICE,
    LOG_NVRAM,
    LOG_SYSTEM,
    LOG_NETWORK,
    LOG_GPIO,
    LOG_SCAN,
    LOG_ENGINE,
    LOG_DPRINTF,
    LOG_DEVICES,
    LOG_VIDEO,
    LOG_JBIG,
    LOG_HTTP,
    LOG_FILESYSTEM,
    LOG_GENERATORS,
    LOG_CONSUMABLES,
    LOG_VPI,
    LOG_FAX,
    LOG_JPEG,
    LOG_URF,
    LOG_MODULES = 32,
};

enum logger_level_t : std::uint32_t {
    LOG_CRIT,
    LOG_ERR,
    LOG_WARNING,
    LOG_NOTICE,
    LOG_INFO,
    LOG_DEBUG,
    LOG_DEBUG_M,
    LOG_DEBUG_H,
    LOG_LEVELS,
};

// Module in bits 0 to 4, one bit a submodule above.
using logger_log_id_t = std::uint32_t;

constexpr logger_log_id_t logger_id(logger_module_t module, unsigned submodule = 0)
{
    return module | 1u << (submodule + 5);
}

// For each module and level, the submodules that print.
extern std::uint32_t logger_levels[LOG_MODULES][LOG_LEVELS];

inline bool logger_enabled(logger_log_id_t id, logger_level_t level)
{
    return (logger_levels[id % LOG_MODULES][level] & id & ~(LOG_MODULES - 1u)) != 0;
}

// Prints a line to the console when its module and submodule print at that level:
//     LOG_LINE(log_id, LOG_ERR, "bspi: %s failed\n", name);
#define LOG_LINE(id, level, ...)                                                                   \
    (logger_enabled(id, level) ? static_cast<void>(dbg_printf(__VA_ARGS__)) : static_cast<void>(0))
