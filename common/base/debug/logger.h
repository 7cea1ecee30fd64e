// logger.h: which diagnostic lines are printed, by module, submodule and level.
#pragma once

#include <cstdint>

#include "common/base/debug/dbg.h"

// As the command "logger" names them. GPIO, VPI, FAX and URF have no lines.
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
    LOG_MODULES = 32,  // how many there may be
};

// The most severe first. Those at the end are for more and more detail.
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

constexpr std::uint32_t logger_submodule_bit(unsigned submodule)
{
    return 1u << (submodule + 5);
}

constexpr unsigned LOG_SUBMODULES = 27;
// Every submodule of a module.
constexpr std::uint32_t LOG_ALL = 0xFFFFFFE0;

constexpr logger_log_id_t logger_id(logger_module_t module, unsigned submodule = 0)
{
    return module | logger_submodule_bit(submodule);
}

// For each module and level, the submodules that print: the same bits as in a log id.
extern std::uint32_t logger_levels[LOG_MODULES][LOG_LEVELS];

inline bool logger_enabled(logger_log_id_t id, logger_level_t level)
{
    return (logger_levels[id % LOG_MODULES][level] & id & LOG_ALL) != 0;
}

// Prints a line to the console when its module and submodule print at that level:
//     LOG_LINE(log_id, LOG_ERR, "bspi: %s failed\n", name);
#define LOG_LINE(id, level, ...)                                                                   \
    (logger_enabled(id, level) ? static_cast<void>(dbg_printf(__VA_ARGS__)) : static_cast<void>(0))

// Prints what a command answers on the debug console instead of to its caller.
#define LOG_ANSWER(...) LOG_LINE(logger_id(LOG_DPRINTF), LOG_WARNING, __VA_ARGS__)

// --- setting levels. A module may be given by any of its log ids.

// `value` is a level with submodule bits. Those submodules print up to that level and no further.
void logger_set_module_level(logger_log_id_t module, std::uint32_t value);
// Nothing of the module prints any more.
void logger_clear_module(logger_log_id_t module);

// Registers a submodule's name for the commands; the text is not copied. Returns 0, or a negative
// value when it has a name already.
int logger_register_submodule(unsigned module_index, unsigned submodule, const char *name);
// Registers a standard set of names. The printer doesn't call it: its modules register their own.
void logger_register_default_submodules();

// What the command "logger set" does with one to three arguments: the names may be cut short, and
// "off" is a level too. Return 0; or CMD_USAGE_ERROR for an unknown name, after printing those that
// exist.
int logger_set_1(const char *level);
int logger_set_2(const char *module, const char *level);
int logger_set_3(const char *module, const char *submodule, const char *level);

// Applies the product's default levels.
void logger_config_defaults();

// --- time stamps of printed lines, in microseconds or kernel ticks

void logger_set_timestamp(bool on, bool usec);
bool logger_timestamp_on();
bool logger_timestamp_usec();

// --- start-up

// Sets up the memory log.
void logger_init();
// Applies the product's default levels and registers "logger", "slog" and "slogmem".
void logger_cmd_init();
