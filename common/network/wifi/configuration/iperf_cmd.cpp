// iperf_cmd.cpp: the command "iperf3".
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/network/wifi/configuration/wifi_cmd.h"
#include "ports/iperf3/iperf3_port.h"

namespace {

bool read_number(const char *text, std::uint32_t most, std::uint32_t &number)
{
    return str_to_u32(text, &number) == 0 && number >= 1 && number <= most;
}

bool read_plan(int argc, char **argv, iperf3_plan &plan)
{
    constexpr std::uint32_t most_ports = 65535, most_seconds = 3600;
    for (int i = 1; i < argc; ++i) {
        std::string_view option = argv[i];
        std::uint32_t number;
        if (option == "-R") {
            plan.receives = true;
            continue;
        }
        if (++i == argc)
            return false;
        if (option == "-c")
            plan.server = argv[i];
        else if (option == "-p" && read_number(argv[i], most_ports, number))
            plan.port = static_cast<std::uint16_t>(number);
        else if (option == "-t" && read_number(argv[i], most_seconds, number))
            plan.seconds = number;
        else
            return false;
    }
    return !plan.server.empty();
}

int run_iperf(int argc, char **argv)
{
    iperf3_plan plan;
    if (!read_plan(argc, argv, plan))
        return CMD_USAGE_ERROR;
    auto print = [](std::string_view text) {
        cmd_printf("%.*s", static_cast<int>(text.size()), text.data());
    };
    if (iperf3_port_run(plan, print))
        return CMD_OK;
    cmd_printf("No measurement. Is iperf3 installed, and does \"iperf3 -s\" run on %s?\n",
               plan.server.c_str());
    return CMD_ERROR;
}

}  // namespace

void iperf_register_cmd()
{
    cmd_register("iperf3", "iperf test network",
                 "-c <server> [-p <port>] [-t <seconds>] [-R: the printer receives]", nullptr,
                 run_iperf);
}
