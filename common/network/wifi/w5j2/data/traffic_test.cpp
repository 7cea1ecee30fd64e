// Frames between the printer and a computer on the LAN behind the access point.
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/card/w5j2_fixture.h"
#include "common/network/wifi/w5j2/data/data_parts.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

class W5j2Traffic : public w5j2_test {
protected:
    void SetUp() override
    {
        w5j2_test::SetUp();
        run_command("wifi sta ssid home");
        run_command("wifi sta wpa_passphrase home-network");
        ASSERT_TRUE(wait_for_address());
        computer.emplace("computer", tm_mac_addr{2, 0, 0, 0, 1, 9}, lan.peer_cable());
        computer->configure("192.168.7.9");
    }

    test_socket connect(std::uint16_t port)
    {
        const machine::ip_address &printer = lan.dhcp.address;
        return test_socket::connect(
            {.ipv4 = tm_ipv4(printer[0], printer[1], printer[2], printer[3]), .port = port},
            "computer");
    }

    // Sends `size` bytes each way. Returns the slower rate in kB/s.
    std::uint32_t exchange(std::size_t size)
    {
        test_socket server = test_socket::listen(7777);
        test_socket client = connect(7777);
        test_socket peer = server.accept();
        const std::string data(size, 'x');
        std::uint32_t slowest = UINT32_MAX;
        for (auto [from, to] : {std::pair{&client, &peer}, std::pair{&peer, &client}}) {
            std::uint32_t start = tx_time_get();
            start_test_thread([&, from = from] { from->write(data); });
            EXPECT_EQ(to->read(data.size()).size(), data.size());
            std::uint32_t ms = (tx_time_get() - start + 1) * TX_MSEC_PER_TICK;
            slowest = std::min(slowest, static_cast<std::uint32_t>(size) / ms);
        }
        return slowest;
    }

    // How long a new connection takes.
    std::uint32_t ms_to_answer()
    {
        std::uint32_t start = tx_time_get();
        EXPECT_TRUE(connect(80).is_open());
        return (tx_time_get() - start) * TX_MSEC_PER_TICK;
    }

    std::optional<lan_host> computer;
};

// The air carries 4.2 MB/s.
TEST_F(W5j2Traffic, reaches_three_megabytes_a_second)
{
    EXPECT_GE(exchange(6'000'000), 3000u);
}

TEST_F(W5j2Traffic, flows_in_a_session_of_block_acknowledgement)
{
    constexpr std::uint16_t immediate = 2, window = 64;
    std::array<std::uint8_t, 14> request{};  // the peer's, with fields as in WLAN_CMD_ADDBA_REQUEST
    constexpr std::uint8_t result = 0, token = 1;
    byte_writer out{request};
    out.u8(result);
    out.bytes(dlan_station().joined_bss.bssid);
    out.u8(token);
    out.le16(window << 6 | immediate);
    wlan_ba_peer_request(dlan_station(), request);
    dlan_run_main_loop();
    EXPECT_EQ(wlan_data_of(dlan_station()).ba_rx.size(), 1u);
    board.air().loss = 0.01;
    EXPECT_GT(exchange(200'000), 0u);
    EXPECT_EQ(wlan_data_of(dlan_station()).ba_rx.size(), 1u);
}

// Some frames may have come since the peer asked. Numbers begin anew after 4095.
TEST_F(W5j2Traffic, begins_a_session_after_the_frames_that_have_come)
{
    constexpr std::uint8_t tid = 5;
    constexpr struct {
        std::uint16_t last, asked, expected;
    } cases[] = {{7, 5, 8}, {4, 5, 5}, {2, 4090, 3}, {4090, 2, 2}};
    dlan_priv_rec &station = dlan_station();
    wifi_address peer = station.joined_bss.bssid;
    for (auto [last, asked, expected] : cases) {
        wlan_wmm_find_peer(station, peer)->last_received[tid] = last;
        wlan_rx_reorder_create(station, tid, peer, asked);
        EXPECT_EQ(wlan_rx_reorder_find(station, tid, peer)->window.start(), expected);
        wlan_rx_reorder_delete(station, tid, peer);
    }
}

// An access point has other sequence numbers for them.
TEST_F(W5j2Traffic, keeps_the_numbers_of_frames_for_all_out_of_sessions)
{
    dlan_priv_rec &station = dlan_station();
    const wlan_tx_peer *point = wlan_wmm_find_peer(station, station.joined_bss.bssid);
    auto last = point->last_received[0];
    test_socket::udp(0, "computer").send_to({.ipv4 = tm_ipv4(192, 168, 7, 255), .port = 9}, "all");
    board.run_for(1s);
    EXPECT_EQ(point->last_received[0], last);
}

TEST_F(W5j2Traffic, asks_another_network_for_sessions_that_the_last_one_declined)
{
    wlan_tid_ranks &best_effort = wlan_data_of(dlan_station()).ranks[0];
    best_effort.ampdu = wlan_no_aggregation;
    wlan_data_joined(dlan_station(), dlan_station().joined_bss);
    EXPECT_EQ(best_effort.ampdu, best_effort.user);
}

TEST_F(W5j2Traffic, knows_the_rates_of_both_directions)
{
    constexpr std::uint32_t mcs_7 = wlan_first_mcs_rate + 7;
    constexpr std::size_t tx_at = 4, rx_at = 8;
    dlan_request_rec rates{WLAN_REQ_DATA_RATE, DLAN_GET};
    ASSERT_EQ(wosl_request_ioctl(dlan_station_interface(), rates), DLAN_DONE);
    EXPECT_EQ(rates.get(tx_at), mcs_7);
    EXPECT_EQ(rates.get(rx_at), mcs_7);
}

// The module sleeps each time when the driver has told it which frame is the last.
TEST_F(W5j2Traffic, flows_while_the_module_naps_between_frames)
{
    constexpr std::uint32_t nap_ms = 20, none = 255;
    dlan_interface &station = dlan_station_interface();
    ASSERT_EQ(wosl_set_value(station, WLAN_REQ_SLEEP_PERIOD, nap_ms), DLAN_DONE);
    ASSERT_TRUE(wait_until([] { return dlan_adapter.tx_paused; }, 1s));
    EXPECT_GT(exchange(200'000), 0u);
    EXPECT_LE(ms_to_answer(), 300u);
    ASSERT_EQ(wosl_set_value(station, WLAN_REQ_SLEEP_PERIOD, none), DLAN_DONE);
    board.run_for(1s);
    EXPECT_FALSE(dlan_adapter.tx_paused);
    EXPECT_GT(exchange(200'000), 0u);
}

TEST_F(W5j2Traffic, is_quick_while_the_module_dozes)
{
    ASSERT_TRUE(wait_until([] { return dlan_adapter.power_state == DLAN_ASLEEP; }, 20s));
    EXPECT_LE(ms_to_answer(), 300u);
}

}  // namespace
