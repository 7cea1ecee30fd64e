// memlog_cmd.cpp: the "slog" and "slogmem" commands.
#include "common/base/debug/memlog.h"
#include "common/base/debug/memlog_filter.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "kits/tcpip/sockets.h"

namespace {

void dump_to_console()
{
    logger_memlog_dump();
}

template <void (*action)(std::uint32_t number)>
int with_number(int argc, char **argv)
{
    std::uint32_t number;
    if (argc != 2 || str_to_u32(argv[1], &number) != 0)
        return CMD_USAGE_ERROR;
    action(number);
    return CMD_OK;
}

int report_and_close(const char *call, int socket)
{
    cmd_printf("ERROR: %s() failed: %s\n", call, tcpip_strerror(tfGetSocketError(socket)));
    tfClose(socket);
    return CMD_ERROR;
}

// Connects to the address and sends the log.
int send_to_address(int argc, char **argv)
{
    constexpr std::uint16_t port = 50310;
    if (argc != 2)
        return CMD_USAGE_ERROR;
    tm_sockaddr receiver{.ipv4 = tfInetAddr(argv[1]), .port = port};
    if (receiver.ipv4 == TM_INADDR_NONE) {
        cmd_printf("ERROR: invalid ip address: %s\n", argv[1]);
        return CMD_ERROR;
    }
    int socket = tfSocket(TM_AF_INET, TM_SOCK_STREAM, TM_IP_PROTOTCP);
    if (socket < 0) {
        cmd_printf("ERROR: failed to open socket\n");
        return CMD_ERROR;
    }
    if (tfConnect(socket, receiver) != 0)
        return report_and_close("connect", socket);
    cmd_printf("ipdump socket opened...sending...");
    if (logger_memlog_dump(socket) != 0)
        return report_and_close("send", socket);
    tfClose(socket);
    cmd_printf("done\n");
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
    {"slog clr", "clear the serial log", nullptr, nullptr,
     cmd_without_arguments<logger_memlog_clear>},
    {"slog dump", "dump the serial log to the terminal", nullptr, nullptr,
     cmd_without_arguments<dump_to_console>},
    {"slog ip", "dump serial log to ip address", nullptr, nullptr, send_to_address},
    {"slogmem", nullptr, nullptr, nullptr, nullptr},
    {"slogmem all", "disable / clear filters on memory dump", nullptr, nullptr,
     cmd_without_arguments<memlog_clear_filters>},
    {"slogmem size", "filter memory dump larger than size", "<bytes>", nullptr,
     with_number<memlog_filter_by_size>},
    // In whole seconds, whatever the usage says.
    {"slogmem time", "filter memory dump after given time", "<seconds/10>", nullptr,
     with_number<memlog_filter_by_time>},
    {"slogmem free", "filter memory dump for free chunks", nullptr, nullptr,
     cmd_without_arguments<memlog_filter_free_blocks>},
    {"slogmem addfile", "filter memory dump for upto 20 filename ", "<filename>", nullptr,
     add_file},
};

}  // namespace

void memlog_cmd_register()
{
    cmd_register_all(commands);
}
