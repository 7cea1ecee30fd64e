#include "common/network/ttcp/ttcp.h"

#include "common/base/debug/console.h"
#include "common/base/shell/service_access.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/system/pipes/acl.h"
#include "testing/command.h"
#include "testing/network_fixture.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr std::uint16_t port = 5001;
constexpr int nearly_the_wires_speed = 11'000;  // in KB/s; the wire has 100 Mbit/s

class Ttcp : public network_test {
protected:
    void SetUp() override
    {
        network_test::SetUp();
        dbg_uart_output_enable();
    }

    std::string run(const char *command)
    {
        run_command(command);
        board.run_for(500ms);
        return board.take_console();
    }

    static int kilobytes_per_second(const std::string &console)
    {
        constexpr std::string_view before = "seconds = ";
        std::size_t start = console.find(before);
        return start == console.npos ? 0 : std::stoi(console.substr(start + before.size()));
    }

    // The peer takes one connection.
    void start_sink()
    {
        start_test_thread(
            [this] { received = test_socket::listen(port, peer_name).accept().read_to_end(); });
    }

    std::string received;
};

TEST_F(Ttcp, transmits_its_pattern_at_the_speed_of_the_wire)
{
    start_sink();
    std::string console = run("ttcp tcp_transmit 192.168.7.2 5001 256 8192");
    EXPECT_THAT(console, HasSubstr("2097152 bytes in 0.1"));
    EXPECT_GT(kilobytes_per_second(console), nearly_the_wires_speed);
    EXPECT_EQ(received.size(), 256 * 8192u);
    EXPECT_THAT(received.substr(8192, 200), StartsWith("TCP-UDP TEST PATTERN 1 !\"#"));
    EXPECT_THAT(received.substr(0, 200), HasSubstr("}~ !"));
}

TEST_F(Ttcp, receives_at_the_speed_of_the_wire)
{
    start_test_thread([] {
        tx_thread_sleep(50);
        connect(port).write(std::string(2'000'000, 'x'));
    });
    std::string console = run("ttcp tcp_receive 0 5001 0 8192");
    EXPECT_THAT(console, HasSubstr("TCP <- 192.168.7.2:"));
    EXPECT_THAT(console, HasSubstr("2000000 bytes in "));
    EXPECT_GT(kilobytes_per_second(console), nearly_the_wires_speed);
}

TEST_F(Ttcp, frames_datagrams_with_markers_and_loses_none)
{
    test_socket::udp().send_to({.ipv4 = tm_ipv4(192, 168, 7, 1), .port = 9}, "fills the ARP cache");
    board.run_for(10ms);
    run("ttcp udp_transmit 192.168.7.1 5001 5000 3");
    // A marker of 4 bytes, the buffers, and the end marker with its four spare ones. A buffer is
    // longer than a marker, though the command asks for 3 bytes.
    std::string sizes;
    for (const machine::datagram &sent : lan.datagrams)
        sizes += sent.to.port == port ? std::to_string(sent.data.size()) : "";
    EXPECT_TRUE(sizes == "4" + std::string(5000, '5') + "44444") << sizes.size();
}

TEST_F(Ttcp, counts_the_datagrams_between_the_markers)
{
    start_test_thread([] {
        tx_thread_sleep(50);
        test_socket sender = test_socket::udp(0, peer_name);
        for (std::size_t size : {4, 8192, 100, 1, 100})
            sender.send_to(printer_port(port), std::string(size, 'x'));
    });
    EXPECT_THAT(run("ttcp udp_receive 0 5001 0 8192"), HasSubstr("8292 bytes in "));
}

TEST_F(Ttcp, reports_failures_and_survives_an_empty_test)
{
    EXPECT_THAT(run("ttcp tcp_transmit 127.0.0.1 5001 1 1"),
                HasSubstr("Connect Error " + std::to_string(TM_ECONNREFUSED)));
    EXPECT_THAT(run("ttcp tcp_transmit 127.0.0.1 5001 1 4000000000"), HasSubstr("malloc Failed"));
    start_sink();
    EXPECT_THAT(run("ttcp tcp_transmit 192.168.7.2 5001 0 0"), HasSubstr("0 bytes in 0.01"));
}

TEST_F(Ttcp, runs_a_test_for_an_acl_command)
{
    service_access_set(true);
    start_sink();
    // Transmit by TCP, to the usual port; two buffers of the usual length; to 192.168.7.2.
    host &pc = send(enter_acl + acl_block(acl_throughput_test, 0x00010000, 0x00020000, 0xC0A80702));
    board.run_for(2s);
    const std::string done =
        big_endian(acl_prefix, 2) + big_endian(acl_throughput_test, 2) + big_endian(1, 2);
    EXPECT_THAT(pc.answer, StartsWith(done));
    EXPECT_EQ(received.size(), 2 * 8192u);
    EXPECT_THAT(board.take_console(), HasSubstr("TTCP Cmd successful"));
}

}  // namespace
