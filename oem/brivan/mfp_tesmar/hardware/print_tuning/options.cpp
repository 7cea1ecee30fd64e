#include "oem/brivan/mfp_tesmar/hardware/print_tuning/options.h"

#include <cstring>

#include "common/base/shell/cmd.h"

int run_tuning_option(std::span<const tuning_option> options, const char *title, int argc,
                      char **argv)
{
    std::span words{argv, static_cast<std::size_t>(argc)};
    for (const tuning_option &option : options) {
        if (argc > 1 && std::strcmp(argv[1], option.name) == 0) {
            option.carry_out(tuning_arguments{words.subspan(2)});
            return CMD_OK;
        }
    }
    cmd_printf("%s", title);
    for (const tuning_option &option : options)
        cmd_printf("    %s\n", option.usage);
    return CMD_ERROR;
}
