#include "common/network/link/ethernet/net_eth.h"

#include "common/network/interface/interface_fixture.h"
#include "common/network/link/ethernet/awake_estimator.h"
#include "common/network/raw_socket/raw_socket.h"
#include "common/network/wifi/frames/ethernet.h"
#include "kits/tcpip/diagnostics.h"
#include "testing/command.h"

using machine::ip;
using testing::HasSubstr;
using testing::IsEmpty;

class NetEth : public interface_test {
protected:
    static constexpr std::uint16_t unwanted_type = 0x1234;

    void SetUp() override
    {
        interface_test::SetUp();
        ASSERT_TRUE(wait_for(NET_IFACE_STATUS_IPV6_GLOBAL_CONFIGURED, 30s));
        take_events();
    }

    machine::frame frame_of_type(std::uint16_t type, std::size_t size = 60) const
    {
        machine::frame bytes;
        machine::append(bytes, lan.printer().mac);
        machine::append(bytes, lan.server.mac);
        machine::append_be16(bytes, type);
        bytes.resize(size, 0x5A);
        return bytes;
    }

    bool reaches_stack(const machine::frame &bytes)
    {
        auto count = [&] {
            return tcpip_interface_counters(tcpip_interface_by_index(index)).in.octets;
        };
        std::uint32_t before = count();
        lan.send(bytes);
        board.run_for(1ms);
        return count() != before;
    }

    void fall_asleep(pwr_wake_type_t type)
    {
        SysInitSetStage4();
        board.run_for(1s);
        pwr_schema_set_wake_type(type);
        pwr_mgr_request_power_down(PWR_CAUSE_IDLE);
    }

    // The test's own thread wakes the core whenever it runs, so steps that must find it asleep are
    // events of the board. They follow each other by 10 ms.
    void after(std::chrono::seconds time, const std::vector<std::function<void()>> &steps)
    {
        std::deque<machine::event> events;
        std::chrono::milliseconds step_time = time;
        for (const auto &step : steps) {
            events.emplace_back(step).after(step_time);
            step_time += 10ms;
        }
        board.run_for(time + 1s);
    }

    const std::function<void()> expect_sleep = [this] {
        EXPECT_TRUE(board.low_power().core_sleeps());
    };
    const std::function<void()> ping = [this] { send_ping(); };
    const std::function<void()> expect_answer = [this] { EXPECT_TRUE(ping_answered); };
};

TEST_F(NetEth, passes_other_protocols_to_the_raw_sockets_and_loses_no_buffer)
{
    int socket = raw_socket_open(wifi_eapol_type);
    for (int i = 0; i < 300; ++i) {  // more than there are buffers
        EXPECT_FALSE(reaches_stack(frame_of_type(wifi_eapol_type)));
        EXPECT_FALSE(reaches_stack(frame_of_type(unwanted_type)));
        EXPECT_FALSE(reaches_stack(frame_of_type(ETH_TYPE_ARP, 1600))) << "too long for a buffer";
    }
    machine::frame received(100);
    received.resize(raw_socket_recv(socket, received));
    EXPECT_EQ(received, frame_of_type(wifi_eapol_type));
    EXPECT_TRUE(answers_ping());
}

TEST_F(NetEth, frees_raw_frames_whether_they_leave_or_not)
{
    int socket = raw_socket_open(wifi_eapol_type);
    std::uint32_t free_before = mem_get_free_size();
    int refused = 0;
    for (int i = 0; i < 100; ++i) {
        if (raw_socket_send(socket, frame_of_type(ETH_TYPE_ARP, 1514)) < 0)
            ++refused;
    }
    EXPECT_GT(refused, 0);
    board.run_for(100ms);
    EXPECT_EQ(mem_get_free_size(), free_before);
}

TEST_F(NetEth, drops_a_wrong_checksum_unless_a_routing_header_explains_it)
{
    // A routing header of that type, and a UDP datagram whose checksum is wrong.
    auto routed = [&](std::uint8_t routing_type) {
        constexpr std::uint8_t routing_header = 43;
        machine::bytes payload = {machine::protocol_udp, 0, routing_type, 0, 0, 0, 0, 0};
        payload.resize(24, 1);
        return write_frame(machine::ip_packet{
            lan.server6, {lan.printer().mac, ip("fe80::2")}, routing_header, payload});
    };
    // With a source route, type 0, the hardware can't tell whether the checksum is right.
    EXPECT_TRUE(reaches_stack(routed(0)));
    EXPECT_FALSE(reaches_stack(routed(2)));

    machine::frame udp =
        write_frame(machine::datagram{lan.server, lan.printer(9), machine::bytes(40)});
    EXPECT_TRUE(reaches_stack(udp));
    udp.back() ^= 1;
    EXPECT_FALSE(reaches_stack(udp));
}

TEST_F(NetEth, changes_its_speed_without_disturbing_the_interface)
{
    EXPECT_EQ(net_eth_set_var_speed(eth_link_option{ETH_LINK_1000_FULL + 1}), NET_ETH_FAIL);
    EXPECT_EQ(net_eth_set_var_speed(ETH_LINK_10_HALF), NET_ETH_OK);
    board.run_for(5s);
    static_assert(ETH_LINK_10_HALF == 1);
    EXPECT_THAT(run_command("eth link status"), HasSubstr("Link up=1 status=0x00000001"));
    EXPECT_THAT(take_events(), IsEmpty());
    EXPECT_TRUE(answers_ping());
}

TEST_F(NetEth, configures_anew_after_its_power_was_off)
{
    run_command("eth power off");
    EXPECT_FALSE(answers_ping());
    lan.dhcp.address = ip("192.168.7.21");
    run_command("eth power on");
    board.run_for(10s);
    EXPECT_TRUE(answers_ping());
}

TEST_F(NetEth, lets_the_printer_sleep_while_its_power_is_off)
{
    run_command("eth power off");
    fall_asleep(PWR_WAKE_TYPE_ALL);
    after(10s, {expect_sleep});
    pwr_mgr_request_state(pwr_mgr_full_wake);
    board.run_for(10s);
    EXPECT_TRUE(answers_ping());
}

TEST_F(NetEth, answers_at_once_in_light_sleep)
{
    fall_asleep(PWR_WAKE_TYPE_REDUCED);
    after(10s, {ping, expect_answer});
}

TEST_F(NetEth, wakes_the_core_for_its_own_frames_only)
{
    auto ask_for_another = [this] { lan.claim(ip("192.168.7.99")); };
    fall_asleep(PWR_WAKE_TYPE_ALL);
    for (int round = 0; round < 3; ++round)
        after(60s, {ask_for_another, expect_sleep, ping, expect_answer});
    EXPECT_THAT(take_events(), IsEmpty());
}

TEST_F(NetEth, follows_the_cable_while_the_core_sleeps)
{
    fall_asleep(PWR_WAKE_TYPE_ALL);
    after(10s, {expect_sleep, [this] { board.ethernet().unplug(); }});
    lan.dhcp.address = ip("192.168.7.21");
    machine::event plug{[this] {
        expect_sleep();
        board.ethernet().plug();
    }};
    plug.after(30s);
    after(60s, {expect_sleep, ping, expect_answer});
}

TEST_F(NetEth, keeps_its_lease_through_a_long_sleep)
{
    lan.dhcp.lease_s = 600;
    net_iface_var_restore_defaults(index, NET_IFACE_VAR_ALL);  // restarts, for a new lease
    board.run_for(30s);
    take_events();
    fall_asleep(PWR_WAKE_TYPE_ALL);
    after(2000s, {expect_sleep, ping, expect_answer});
    EXPECT_THAT(take_events(NET_IFACE_EVENT_IPV4), IsEmpty());
}

TEST_F(NetEth, keeps_its_dhcpv6_lease_through_a_long_sleep)
{
    lan.dhcp6.serves = true;
    lan.dhcp6.preferred_s = 300;
    lan.dhcp6.valid_s = 600;
    net_iface_var_restore_defaults(index, NET_IFACE_VAR_ALL);  // restarts, for a new lease
    board.run_for(30s);
    lan.dhcp6.heard.clear();
    fall_asleep(PWR_WAKE_TYPE_ALL);
    after(2000s, {expect_sleep});
    board.run_for(5s);
    EXPECT_THAT(lan.dhcp6.heard, testing::Not(IsEmpty()));
    EXPECT_THAT(lan.dhcp6.heard, testing::Not(testing::Contains(machine::dhcp6_server::solicit)));
}

TEST(AwakeEstimator, shortens_the_wake_ups_on_a_busy_network)
{
    // For a wake-up 4 s after the printer was awake and asleep for that long.
    auto wake_time_after = [](std::uint32_t awake_ticks, std::uint32_t asleep_ticks) {
        awake_estimator estimator;
        estimator.reset({UINT32_MAX, 0});  // the tick count wraps next
        estimator.update({awake_ticks - 1, asleep_ticks});
        return estimator.wake_time_ms({awake_ticks - 1, asleep_ticks + 400});
    };
    EXPECT_NEAR(wake_time_after(363, 637), 4000 * 363 / 637, 20) << "36.3% of the time awake again";
    EXPECT_EQ(wake_time_after(900, 100), 1000u) << "the shortest";
    EXPECT_EQ(wake_time_after(1, 8'640'000), 5000u) << "the longest, after a day asleep";
}
