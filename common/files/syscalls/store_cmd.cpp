// store_cmd.cpp: "cmd store", which redirects a command's output to a file. With "+" before its
// name, the output is appended.
#include "common/base/shell/builtin.h"
#include "common/base/shell/cmd.h"
#include "common/base/shell/context.h"
#include "common/files/syscalls/gloss.h"

namespace {

struct output_file {
    int descriptor;
    // Goes false at the first short or failed write and is not set back, so one lost piece fails
    // the whole command.
    bool is_whole = true;
};

void write_output(void *user_data, const char *text, std::uint32_t length)
{
    auto &file = *static_cast<output_file *>(user_data);
    if (gloss_write(file.descriptor, text, length) != static_cast<int>(length))
        file.is_whole = false;
}

}  // namespace

int cmd_store(int argc, char **argv)
{
    if (argc != 3)
        return CMD_USAGE_ERROR;
    bool appends = argv[1][0] == '+';
    // With "+log.txt" the file log.txt is opened for appending; with "log.txt" it is truncated
    // first.
    const char *name = appends ? argv[1] + 1 : argv[1];  // without the "+"
    output_file file{gloss_open(name, gloss_write_only | gloss_create |
                                          (appends ? gloss_append : gloss_truncate))};
    if (file.descriptor < 0) {
        cmd_printf("Failed to open file %s\n", name);
        return CMD_ERROR;
    }
    bool ran = cmd_context_redirect(argv[2], write_output, &file);
    // The close stands first in the condition so that it runs even after a lost write. A write
    // failure is reported ahead of the command's own result, which counts only once the file is
    // complete.
    if (gloss_close(file.descriptor) != 0 || !file.is_whole) {
        cmd_printf("Failed to write file %s\n", name);
        return CMD_ERROR;
    }
    return ran ? CMD_OK : CMD_ERROR;
}
