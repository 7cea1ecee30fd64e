#include "common/base/shell/service_access.h"

#include <string_view>

#include "common/base/shell/cmd.h"

namespace {

bool service_access = false;

int run_service(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    if (argc == 2) {
        std::string_view word = argv[1];
        if (word != "on" && word != "off")
            return CMD_USAGE_ERROR;
        service_access = word == "on";
    }
    cmd_printf("Service access is %s\n", service_access ? "on" : "off");
    return CMD_OK;
}

}  // namespace

bool service_access_is_on()
{
    return service_access;
}

void service_access_set(bool on)
{
    service_access = on;
}

void service_access_cmd_register()
{
    cmd_register("service", "Open all commands to print jobs and the HTTP console", "[on|off]",
                 "While it is on, whoever can print controls the printer, and the account that\n"
                 "runs it. It is off at every start.",
                 run_service);
}
