// memlog_cmd.cpp: the "slog" and "slogmem" commands.
#include <cstdlib>

#include "common/cmd/cmd.h"
#include "common/debug/assert.h"
#include "common/debug/memlog.h"
#include "common/debug/memlog_filter.h"

namespace {

// A handler that wants no arguments.
template <void (*action)()>
int alone(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    action();
    return CMD_OK;
}

template <void (*action)(int number)>
int with_number(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    action(std::atoi(argv[1]));
    return CMD_OK;
}

int add_file(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    memlog_filter_by_file(argv[1]);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"slog", nullptr, nullptr, nullptr, nullptr},
    {"slog clr", "clear the serial log", nullptr, nullptr, alone<logger_memlog_clear>},
    {"slog dump", "dump the serial log to the terminal", nullptr, nullptr,
     alone<logger_memlog_dump>},
    {"slogmem", nullptr, nullptr, nullptr, nullptr},
    {"slogmem all", "disable / clear filters on memory dump", nullptr, nullptr,
     alone<memlog_clear_filters>},
    {"slogmem size", "filter memory dump larger than size", "<bytes>", nullptr,
     with_number<memlog_filter_by_size>},
    {"slogmem time", "filter memory dump after given time", "<seconds/10>", nullptr,
     with_number<memlog_filter_by_time>},
    {"slogmem free", "filter memory dump for free chunks", nullptr, nullptr,
     alone<memlog_filter_free_blocks>},
    {"slogmem addfile", "filter memory dump for upto 20 filename ", "<filename>", nullptr,
     add_file},
};

}  // namespace

void memlog_cmd_register()
{
    for (const cmd_definition &command : commands) {
        int cmd_res = cmd_register(command);
        DBG_ASSERT_VALUE(cmd_res == CMD_OK, cmd_res);
    }
}
