// ttcp.cpp: the two ways to start a test. The shell runs it in its own thread; an ACL command
// queues it for the test's thread.
#include "common/network/ttcp/ttcp.h"

#include <cstring>

#include "common/base/bytes/byte_order.h"
#include "common/base/bytes/byte_reader.h"
#include "common/base/debug/dbg.h"
#include "common/base/debug/memlog.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/base/threads/threads.h"
#include "common/network/threads/net_thread.h"
#include "common/network/ttcp/ttcp_transfer.h"
#include "common/system/pipes/acl.h"
#include "kits/tcpip/address.h"

namespace {

constexpr std::uint16_t default_port = 5001;
constexpr std::uint16_t default_buffer_count = 1024;
constexpr std::uint16_t default_buffer_length = 8192;

struct {
    net_queue<ttcp_options, 1> queue;
    tx_thread thread;
} ttcp;

void run_queued_tests(std::uintptr_t)
{
    for (;;) {
        logger_memlog_printf("  TTCP Waiting for Cmd...:\n");
        ttcp_options options = ttcp.queue.receive();
        dbg_printf("  TTCP Cmd Received\n");
        if (int result = ttcp_run(options))
            dbg_printf("  TTCP Cmd error: %d\n", result);
        else
            dbg_printf("  TTCP Cmd successful\n");
    }
}

// Parameters: kind, port, number of buffers and their length in 16 bits each, and the peer's
// address. 0 stands for the usual port, number or length.
int queue_test(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    byte_reader in{{block, acl_block_size}};
    in.skip(acl_parameters_offset);
    auto next_or = [&](std::uint16_t usual) {
        std::uint16_t given = in.be16();
        return given != 0 ? given : usual;
    };
    ttcp_options options{.kind = static_cast<ttcp_kind>(in.be16()),
                         .port = next_or(default_port),
                         .buffer_count = next_or(default_buffer_count),
                         .buffer_length = next_or(default_buffer_length),
                         .remote_addr = cpu_to_be32(in.be32())};
    dbg_printf("  TTCP Send Cmd\n");
    bool is_queued = ttcp.queue.send(options) == TX_SUCCESS;
    acl_send_status(pipe, acl_throughput_test, is_queued);
    return is_queued ? 0 : -1;
}

template <ttcp_kind kind>
int ttcp_cmd_proc(int argc, char **argv)
{
    std::uint32_t port, buffer_count, buffer_length;
    if (argc != 5 || str_to_u32(argv[2], &port) != 0 || port > UINT16_MAX ||
        str_to_u32(argv[3], &buffer_count) != 0 || str_to_u32(argv[4], &buffer_length) != 0)
        return CMD_USAGE_ERROR;
    const char *test = argv[0] + std::strlen("ttcp ");
    dbg_printf("%s: %s %s %s %s %s\n", __func__, test, argv[1], argv[2], argv[3], argv[4]);
    ttcp_run(
        {kind, static_cast<std::uint16_t>(port), buffer_count, buffer_length, tfInetAddr(argv[1])});
    return CMD_OK;
}

constexpr const char *usage = "remote_addr port_num num_buffers buffer_size";
constexpr cmd_definition commands[] = {
    {"ttcp", "run ttpc transmit and receive throughput tests", nullptr, nullptr, nullptr},
    {"ttcp tcp_receive", "ttcp receive test", usage, "start the ttcp receive test",
     ttcp_cmd_proc<ttcp_kind::tcp_receive>},
    {"ttcp tcp_transmit", "ttcp transmit test", usage, "start the ttcp transmit test",
     ttcp_cmd_proc<ttcp_kind::tcp_transmit>},
    {"ttcp udp_receive", "udp receive test", usage, "start the udp receive test",
     ttcp_cmd_proc<ttcp_kind::udp_receive>},
    {"ttcp udp_transmit", "udp transmit test", usage, "start the udp transmit test",
     ttcp_cmd_proc<ttcp_kind::udp_transmit>},
};

bool start_thread()
{
    if (tx_status status = ttcp.queue.create("TTCP_MsgQ")) {
        dbg_printf("  TTCP Create Message Queue Error status 0x%X\n", status);
        return false;
    }
    tx_status status = threads_start(ttcp.thread, "TTCP (network test)", run_queued_tests);
    if (status != TX_SUCCESS)
        dbg_printf("  TTCP Thread Create Error status 0x%X\n", status);
    return status == TX_SUCCESS;
}

}  // namespace

void ttcp_init()
{
    if (!start_thread()) {
        dbg_printf("  TTCP Thread NOT started!!!\n");
        return;
    }
    acl_register_cmd(acl_throughput_test, queue_test, 0);
    cmd_register_all(commands);
}
