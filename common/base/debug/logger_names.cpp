#include "common/base/debug/logger_names.h"

#include <cstring>

#include "common/base/debug/assert.h"

const char *const debug_logger_module_idx_names[LOG_MODULES] = {
    "PRINT",      "CNTRL_PANEL", "USB_DEVICE",  "NVRAM",   "SYSTEM", "NETWORK", "GPIO",
    "SCAN",       "ENGINE",      "DPRINTF",     "DEVICES", "VIDEO",  "JBIG",    "HTTP",
    "FILESYSTEM", "GENERATORS",  "CONSUMABLES", "VPI",     "FAX",    "JPEG",    "URF",
};

const char *const debug_logger_level_names[LOG_LEVELS] = {
    "LOG_CRIT", "LOG_ERR",   "LOG_WARNING", "LOG_NOTICE",
    "LOG_INFO", "LOG_DEBUG", "LOG_DEBUG_M", "LOG_DEBUG_H",
};

namespace {

const char *submodule_names[LOG_MODULES][LOG_SUBMODULES];

struct default_submodule {
    logger_module_t module;
    unsigned submodule;
    const char *name;
};

// The printer doesn't use this table: see logger_register_default_submodules() in logger.h.
constexpr default_submodule default_submodules[] = {
    {LOG_PRINT, 0, "main"},        {LOG_PRINT, 6, "PTH"},         {LOG_PRINT, 12, "JM"},
    {LOG_PRINT, 13, "PM"},         {LOG_PRINT, 14, "EM"},         {LOG_PRINT, 15, "consumable"},
    {LOG_PRINT, 16, "motors"},     {LOG_PRINT, 17, "zj"},         {LOG_PRINT, 18, "pip"},
    {LOG_PRINT, 19, "zxdrawer"},   {LOG_PRINT, 20, "print_test"}, {LOG_CNTRL_PANEL, 0, "main"},
    {LOG_USB_DEVICE, 0, "main"},   {LOG_NVRAM, 0, "main"},        {LOG_SYSTEM, 0, "main"},
    {LOG_SYSTEM, 7, "audio"},      {LOG_SYSTEM, 9, "logger"},     {LOG_SYSTEM, 11, "spi"},
    {LOG_SYSTEM, 12, "sjm"},       {LOG_SYSTEM, 13, "rm"},        {LOG_SYSTEM, 14, "cm"},
    {LOG_SYSTEM, 15, "PT"},        {LOG_SYSTEM, 24, "mlim"},      {LOG_SYSTEM, 25, "mem"},
    {LOG_SYSTEM, 26, "statusmgr"}, {LOG_GPIO, 0, "main"},         {LOG_SCAN, 0, "main"},
    {LOG_ENGINE, 0, "main"},       {LOG_DPRINTF, 0, "main"},      {LOG_DEVICES, 0, "main"},
    {LOG_DEVICES, 3, "nand"},      {LOG_DEVICES, 15, "timer"},    {LOG_DEVICES, 16, "spi"},
    {LOG_DEVICES, 17, "pip"},      {LOG_DEVICES, 19, "jbig"},     {LOG_VIDEO, 0, "main"},
    {LOG_JBIG, 0, "main"},         {LOG_HTTP, 0, "main"},         {LOG_FILESYSTEM, 0, "main"},
    {LOG_GENERATORS, 0, "main"},   {LOG_CONSUMABLES, 0, "main"},  {LOG_FAX, 0, "main"},
    {LOG_VPI, 0, "main"},          {LOG_JPEG, 21, "JPEG"},
};

bool begins_with(const char *name, const char *text)
{
    return name && std::strncmp(name, text, std::strlen(text)) == 0;
}

}  // namespace

int logger_find_module(const char *text)
{
    int named = 0;
    for (int index = 0; index < static_cast<int>(LOG_MODULES); ++index) {
        const char *name = debug_logger_module_idx_names[index];
        if (!name)
            continue;
        ++named;
        bool differs = !begins_with(name, text);
        LOG_LINE(logger_log_id, LOG_NOTICE, "LOGGER: find %s %s %d %d %d %d \n", name, text, index,
                 std::strlen(name), std::strlen(text), differs);
        if (!differs)
            return index;
    }
    return -named;
}

int logger_find_level(const char *text)
{
    if (begins_with(text, "off"))
        return logger_level_off;
    for (int level = 0; level < static_cast<int>(LOG_LEVELS); ++level)
        if (begins_with(debug_logger_level_names[level], text))
            return level;
    return -static_cast<int>(LOG_LEVELS);
}

int logger_find_submodule(int module, const char *text)
{
    if (!text)
        return -1;
    for (int submodule = 0; submodule < static_cast<int>(LOG_SUBMODULES); ++submodule)
        if (begins_with(submodule_names[module][submodule], text))
            return submodule;
    return -1;
}

const char *logger_submodule_name(unsigned module, unsigned submodule)
{
    return submodule_names[module][submodule];
}

int logger_register_submodule(unsigned module_index, unsigned submodule, const char *name)
{
    DBG_ASSERT_TEXT_VALUE("module_index >= 0 && module_index < 32", module_index < LOG_MODULES,
                          module_index);
    DBG_ASSERT_VALUE(submodule < LOG_SUBMODULES, submodule);
    DBG_ASSERT(debug_logger_module_idx_names[module_index] != 0);
    const char **names = submodule_names[module_index];
    if (names[submodule])
        return -1;
    names[submodule] = name;
    return 0;
}

void logger_register_default_submodules()
{
    for (const auto &[module, submodule, name] : default_submodules)
        logger_register_submodule(module, submodule, name);
}
