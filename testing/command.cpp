/*
 * Runs command lines in one shell context, which the first call creates and later calls share, and
 * gathers the printed pieces.
 */
#include "testing/command.h"

#include "common/base/shell/context.h"

std::string run_command(const char *line)
{
    static cmd_context_t *context = cmd_context_create("test", cmd_serial_user);
    std::string output;
    auto keep = [](void *text, const char *piece, std::uint32_t length) {
        static_cast<std::string *>(text)->append(piece, length);
    };
    cmd_context_exec(context, line, keep, &output);
    return output;
}
