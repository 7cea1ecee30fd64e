/*
 * Holds the table that LOG_LINE consults before printing, and the time stamp settings. Each word
 * has one bit a submodule, and setting a level fills the words up to it and empties those above.
 * The defaults are built from such calls, where later ones override earlier ones.
 */
#include "common/base/debug/logger.h"

#include <initializer_list>

#include "common/base/debug/memlog.h"

std::uint32_t logger_levels[LOG_MODULES][LOG_LEVELS];

namespace {

struct {
    bool on;
    bool usec;
} timestamp;

}  // namespace

void logger_set_module_level(logger_log_id_t module, std::uint32_t value)
{
    // The submodule bits are multiples of 32 and drop out of the remainder. LOG_ALL | LOG_ERR
    // gives 1: words 0 and 1 gain all bits, words 2 to 7 lose them.
    std::uint32_t highest = value % LOG_LEVELS;
    std::uint32_t submodules = value & LOG_ALL;
    for (std::uint32_t level = 0; level < LOG_LEVELS; ++level) {
        std::uint32_t &word = logger_levels[module % LOG_MODULES][level];
        word = level <= highest ? word | submodules : word & ~submodules;
    }
}

void logger_clear_module(logger_log_id_t module)
{
    for (std::uint32_t &word : logger_levels[module % LOG_MODULES])
        word = 0;
}

void logger_config_defaults()
{
    for (std::uint32_t module = 0; module < LOG_MODULES; ++module) {
        logger_set_module_level(module, LOG_ALL | LOG_ERR);
        // Touches submodule 0 alone, so the others stay at LOG_ERR from the call before.
        logger_set_module_level(module, logger_submodule_bit(0) | LOG_WARNING);
    }
    for (auto module : {LOG_USB_DEVICE, LOG_PRINT, LOG_VIDEO, LOG_JBIG, LOG_NVRAM})
        logger_set_module_level(module, LOG_ALL | LOG_WARNING);
    logger_set_module_level(LOG_GENERATORS, LOG_ALL | LOG_ERR);  // no warnings of submodule 0
    logger_set_module_level(LOG_NETWORK, LOG_ALL | LOG_NOTICE);
    // No line belongs to these two submodules. Their level only shows in "logger show".
    logger_set_module_level(LOG_DEVICES,
                            logger_submodule_bit(10) | logger_submodule_bit(11) | LOG_NOTICE);
    logger_set_timestamp(false, true);
}

void logger_set_timestamp(bool on, bool usec)
{
    timestamp = {on, usec};
}

bool logger_timestamp_on()
{
    return timestamp.on;
}

bool logger_timestamp_usec()
{
    return timestamp.usec;
}

void logger_init()
{
    memlog_init();
}
