// logger_cmd.cpp: the "logger" commands.
#include <cstring>

#include "common/base/debug/logger_names.h"
#include "common/base/debug/memlog.h"
#include "common/base/shell/cmd.h"

namespace {

// --- names that don't exist

int logger_print_invalid_level(const char *text)
{
    // The three functions here list the valid names and return CMD_USAGE_ERROR, so that callers
    // can pass the result straight on.
    cmd_printf("level %s is invalid : ", text);
    for (const char *name : debug_logger_level_names)
        cmd_printf("%s ", name);
    cmd_printf("\n");
    return CMD_USAGE_ERROR;
}

int logger_print_invalid_module(const char *text)
{
    cmd_printf("module %s is invalid : ", text);
    // Places in the table without a module hold null and are skipped.
    for (const char *name : debug_logger_module_idx_names)
        if (name)
            cmd_printf("%s ", name);
    cmd_printf("\n");
    return CMD_USAGE_ERROR;
}

// `module` must be the index of a module with a name, as logger_find_module() returns it.
int logger_print_invalid_submodule(unsigned module, const char *text)
{
    cmd_printf("%s submodule [%s] is invalid : ", debug_logger_module_idx_names[module], text);
    for (unsigned submodule = 0; submodule < LOG_SUBMODULES; ++submodule)
        if (const char *name = logger_submodule_name(module, submodule))
            cmd_printf("%s ", name);
    cmd_printf("\n");
    return CMD_USAGE_ERROR;
}

// --- set

// `submodules` has their bits. The level may be logger_level_off.
void set_level(std::uint32_t module, std::uint32_t submodules, int level)
{
    if (level != logger_level_off) {
        // The level fits below the submodule bits. Submodule 3 at level 2 makes 0x100 | 2 = 0x102,
        // which sets bit 0x100 in words 0 to 2 and clears it in the rest.
        logger_set_module_level(module, submodules | static_cast<std::uint32_t>(level));
        return;
    }
    // "off" isn't a level that logger_set_module_level() could take, as even level 0 still prints.
    // The bits are cleared in every word instead, and other submodules keep theirs.
    for (std::uint32_t &word : logger_levels[module])
        word &= ~submodules;
}

int set(int argc, char **argv)
{
    // The command itself counts as one, so 2 to 4 mean one to three arguments. The level is the
    // last of them.
    switch (argc) {
    case 2:
        return logger_set_1(argv[1]);
    case 3:
        return logger_set_2(argv[1], argv[2]);
    case 4:
        return logger_set_3(argv[1], argv[2], argv[3]);
    default:
        return CMD_USAGE_ERROR;
    }
}

// --- show. Submodules without a name, and the level at which printing ends, are only logged.

void logger_show_submodules(unsigned module, unsigned level)
{
    for (unsigned submodule = 0; submodule < LOG_SUBMODULES; ++submodule) {
        const char *name = logger_submodule_name(module, submodule);
        // The bit says whether this submodule prints at this level.
        bool prints = logger_levels[module][level] & logger_submodule_bit(submodule);
        if (prints && name)
            cmd_printf(" %s", name);
        else if (prints)
            LOG_LINE(logger_log_id, LOG_NOTICE, "LOGGER:         submodule %i\n", submodule);
        else if (level == 0 && name)
            cmd_printf(" -[%s]", name);
    }
}

int logger_show_module(const char *text)
{
    int found = logger_find_module(text);
    if (found < 0)
        return logger_print_invalid_module(text);
    auto module = static_cast<unsigned>(found);
    const auto &words = logger_levels[module];
    cmd_printf("%s\n", debug_logger_module_idx_names[module]);
    for (unsigned level = 0; level < LOG_LEVELS; ++level) {
        const char *name = debug_logger_level_names[level];
        // The words above an empty one are empty too, since a submodule that prints at a level
        // also prints at those below it. The loop can end here.
        if (words[level] == 0) {
            LOG_LINE(logger_log_id, LOG_NOTICE, "LOGGER:    - %s\n", name);
            break;
        }
        if (words[level] == LOG_ALL) {
            // Levels at which everything prints share a line.
            bool line_goes_on = level + 1 < LOG_LEVELS && words[level + 1] == LOG_ALL;
            // With words 0 to 2 full, this makes one line: the star comes with level 0, and the
            // line ends after the third name.
            cmd_printf("%s %s%s", level == 0 ? "   *" : "", name, line_goes_on ? "" : "\n");
            continue;
        }
        // Only some submodules print at this level, so it gets a line of its own with their names.
        cmd_printf("   + %s: ", name);
        logger_show_submodules(module, level);
        cmd_printf("\n");
    }
    return CMD_OK;
}

int show(int argc, char **argv)
{
    if (argc == 2)
        return logger_show_module(argv[1]);
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // Each name goes through the same lookup as a typed one. Modules without a name are left out.
    for (const char *name : debug_logger_module_idx_names)
        if (name)
            logger_show_module(name);
    return CMD_OK;
}

// --- reset

void dump_whole_module(unsigned module)
{
    const char *name = debug_logger_module_idx_names[module];
    // Searches downwards for the highest level at which the whole module prints. The test comes
    // before the decrement, so the unsigned counter still ends properly after level 0.
    for (unsigned level = LOG_LEVELS; level-- > 0;) {
        if (logger_levels[module][level] == LOG_ALL) {
            cmd_printf("logger_set_2( \"%s\", \"%s\" ); \n", name, debug_logger_level_names[level]);
            return;
        }
    }
    // Nothing prints at all. When level 0 is only partly filled, no line is made here and
    // dump_submodules() describes the module alone.
    if (logger_levels[module][0] == 0)
        cmd_printf("logger_set_2( \"%s\", \"off\" ); \n", name);
}

void dump_submodules(unsigned module, unsigned level)
{
    std::uint32_t word = logger_levels[module][level];
    // Above the last level nothing prints, so 0 stands for the word that would follow.
    std::uint32_t next = level + 1 < LOG_LEVELS ? logger_levels[module][level + 1] : 0;
    // The line of dump_whole_module() covers these submodules already.
    if (word == LOG_ALL)
        return;
    for (unsigned submodule = 0; submodule < LOG_SUBMODULES; ++submodule) {
        const char *name = logger_submodule_name(module, submodule);
        // Picks the submodules whose highest level this is: set here but not in the next word. By
        // default, word 1 is full and word 2 is 0x20, so submodule 0 gets a line at level 2.
        if (name && (word & ~next & logger_submodule_bit(submodule)))
            cmd_printf("logger_set_3( \"%s\", \"%s\", \"%s\" ); \n",
                       debug_logger_module_idx_names[module], name,
                       debug_logger_level_names[level]);
    }
}

// Prints the calls that would restore the present settings.
void logger_dump_settings()
{
    // The calls for whole modules must be printed first. Each sets every submodule, so it would
    // undo any logger_set_3() that was replayed before it.
    for (unsigned module = 0; module < LOG_MODULES; ++module)
        if (debug_logger_module_idx_names[module])
            dump_whole_module(module);
    for (unsigned module = 0; module < LOG_MODULES; ++module)
        for (unsigned level = 0; level < LOG_LEVELS; ++level)
            dump_submodules(module, level);
}

int reset(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // Must come before the defaults are applied, which overwrite the settings it prints.
    logger_dump_settings();
    logger_config_defaults();
    return CMD_OK;
}

// --- timestamp

int set_timestamp(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    const char *unit = argv[1];
    // Only the first letters are compared, so "usecs" is accepted as well, while a shorter "us" is
    // not.
    if (std::strncmp(unit, "usec", 4) == 0) {
        logger_set_timestamp(true, true);
        cmd_append_result("usec");
        return CMD_OK;
    }
    if (std::strncmp(unit, "tick", 4) == 0) {
        logger_set_timestamp(true, false);
        cmd_append_result("tick");
        return CMD_OK;
    }
    if (std::strncmp(unit, "off", 3) == 0) {
        // Keeps the unit that was chosen before and changes only the switch.
        logger_set_timestamp(false, logger_timestamp_usec());
        cmd_append_result("off");
        return CMD_OK;
    }
    return CMD_USAGE_ERROR;
}

// "logger" itself has no handler and only heads the group.
constexpr cmd_definition commands[] = {
    {"logger", nullptr, nullptr, nullptr, nullptr},
    {"logger set",
     "Set a logging level for all modules or, optionally, a module and, optionally, its submodules",
     "[<module>] [<submodule>] <level>",
     "Missing submodule sets all submodules, missing module set all modules to the log level "
     "provided, or \"off\" ",
     set},
    {"logger show", "Show all modules logger levels, or optionally specify a single module to show",
     "[<module>]", "module is optional as a string", show, cmd_harmless},
    {"logger timestamp", "Enable OS tick, uSecond timestamp or disable", "<tick|usec|off>",
     "tick means log with the OS timer tick timestamp, usec means log with a microsecond tick "
     "timestamp, off disables timestamps when logging",
     set_timestamp},
    {"logger reset",
     "resets module logging to logger_config defaults, dumps previous settings as program", nullptr,
     nullptr, reset},
};

}  // namespace

// Goes through all 32 places, those without a name included. An unknown level returns before
// anything changes.
int logger_set_1(const char *level_text)
{
    int level = logger_find_level(level_text);
    if (level < 0)
        return logger_print_invalid_level(level_text);
    for (std::uint32_t module = 0; module < LOG_MODULES; ++module)
        set_level(module, LOG_ALL, level);
    return CMD_OK;
}

int logger_set_2(const char *module_text, const char *level_text)
{
    // Both names are looked up before anything is set, so a mistake in either leaves the levels as
    // they were. If both are wrong, the module is the one reported.
    int module = logger_find_module(module_text);
    int level = logger_find_level(level_text);
    if (module < 0)
        return logger_print_invalid_module(module_text);
    if (level < 0)
        return logger_print_invalid_level(level_text);
    set_level(static_cast<std::uint32_t>(module), LOG_ALL, level);
    return CMD_OK;
}

int logger_set_3(const char *module_text, const char *submodule_text, const char *level_text)
{
    int module = logger_find_module(module_text);
    int level = logger_find_level(level_text);
    // Logged before the checks, so a failed lookup shows up here as a negative number.
    LOG_LINE(logger_log_id, LOG_NOTICE, "LOGGER: logger_set_3: %s %s %s %d %d \n", module_text,
             submodule_text, level_text, module, level);
    if (module < 0)
        return logger_print_invalid_module(module_text);
    // Submodule names belong to a module, so this lookup has to wait until the module is known to
    // be valid.
    int submodule = logger_find_submodule(module, submodule_text);
    if (submodule < 0)
        return logger_print_invalid_submodule(static_cast<unsigned>(module), submodule_text);
    if (level < 0)
        return logger_print_invalid_level(level_text);
    set_level(static_cast<std::uint32_t>(module),
              logger_submodule_bit(static_cast<unsigned>(submodule)), level);
    return CMD_OK;
}

void logger_cmd_init()
{
    // The levels are in place before the commands that show or change them are registered.
    logger_config_defaults();
    cmd_register_all(commands);
    memlog_cmd_register();
}
