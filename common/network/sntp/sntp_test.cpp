/*
 * Tests the client on a simulated printer whose clock and LAN server the tests control. The
 * registered clock reads `ticks`, which moves only when a test changes it, so every gain or loss
 * against the server is exact. Tests advance the board's time, collect the requests sent to port
 * 123, and answer them with replies built from those requests.
 */
#include "common/network/sntp/sntp.h"

#include <algorithm>

#include "common/network/sntp/network_time.h"
#include "common/network/sntp/sntp_clock.h"
#include "kits/tcpip/diagnostics.h"
#include "testing/loopback.h"
#include "testing/network_fixture.h"

using machine::bytes;
using machine::datagram;

namespace {

constexpr std::uint32_t server_time = 4'000'000'000;  // in October 2026, counted from 1900

std::uint64_t ticks = 0;
unsigned updates = 0;

class Sntp : public network_test {
protected:
    void SetUp() override
    {
        // Leads the client's look-up of its default server to the LAN's server, whose replies then
        // come from the expected address.
        lan.dns.hosts["pool.ntp.org"] = lan.server.address;
        network_test::SetUp();
        board.run_for(3s);
    }

    int add_clock()
    {
        return sntp_register_clock(100, [] { return ticks; }, [] { ++updates; }, &handle);
    }

    std::vector<datagram> take_requests()
    {
        board.run_for(50ms);
        // Drops other traffic, such as the DNS queries of the look-up. Emptying the list means
        // that each request is returned only once.
        std::erase_if(lan.datagrams, [](const datagram &sent) { return sent.to.port != 123; });
        return std::exchange(lan.datagrams, {});
    }

    static datagram reply_to(const datagram &request, std::uint32_t seconds)
    {
        bytes reply{0x1C, 2};  // version 3, of a server; stratum 2
        reply.resize(sntp_originate_offset);
        // Echoes the request's transmit time as the originate time, without which
        // sntp_take_reply() refuses the reply.
        machine::append(reply, std::span{request.data}.subspan(sntp_transmit_offset));
        for (std::uint32_t word : {seconds, 0u, seconds, 0u})  // receive and transmit time
            machine::append_be32(reply, word);
        // Sender and receiver change places, so the reply comes from the very address and port
        // that were asked.
        return {request.to, request.from, reply};
    }

    void answer(std::uint32_t seconds)
    {
        std::vector<datagram> requests = take_requests();
        // Exactly one, even when several clocks wait, because the next request starts only after
        // the reply.
        ASSERT_EQ(requests.size(), 1u);
        lan.send(reply_to(requests[0], seconds));
        board.run_for(10ms);
    }

    std::uint8_t handle = 0;
};

TEST_F(Sntp, only_follows_the_interface_without_a_clock)
{
    // Counts the client's socket, too, which is open although no clock is registered.
    unsigned sockets = tcpip_socket_count();
    order("unplug");
    board.run_for(5s);
    EXPECT_LT(tcpip_socket_count(), sockets);
    order("plug");
    board.run_for(10s);
    EXPECT_EQ(tcpip_socket_count(), sockets);
    EXPECT_TRUE(take_requests().empty());
}

TEST_F(Sntp, measures_how_far_a_clock_falls_behind)
{
    EXPECT_EQ(sntp_set_update_interval(14), -1);
    ASSERT_EQ(sntp_set_update_interval(15), 0);
    ticks = 500;
    ASSERT_EQ(add_clock(), 0);
    answer(server_time);
    for (std::uint32_t round : {1, 2}) {
        // 1400 ticks at 100 per second are 14 seconds, while the server's time advances by 15.
        ticks += 1400;  // a second too few
        board.run_for(15s);
        answer(server_time + 15 * round);
    }
    double offset, drift, epoch;
    sntp_get_offset(handle, &offset);
    sntp_get_drift(handle, &drift);
    sntp_get_epoch_time(handle, &epoch);
    EXPECT_NEAR(offset, 1, 0.001);
    // The server has counted 30 seconds since the epoch and the clock 28. The offset covers only
    // the last round, hence 1.
    EXPECT_NEAR(drift, 2, 0.001);
    EXPECT_EQ(epoch, server_time);
    EXPECT_EQ(updates, 3u);
}

TEST_F(Sntp, asks_again_after_replies_that_it_cannot_trust)
{
    add_clock();
    const datagram good = reply_to(take_requests().at(0), server_time);
    datagram wrong_origin = good, wrong_sender = good, too_short = good;
    // The clock isn't synced yet, so its request carried 0, and a 1 in the first byte can't match.
    wrong_origin.data[sntp_originate_offset] = 1;
    wrong_sender.from.address = machine::ip("192.168.7.66");
    // Leaves 44 bytes, which cuts off the fraction of the transmit time.
    too_short.data.resize(sntp_packet_size - 4);
    for (const datagram &bad : {wrong_origin, wrong_sender, too_short})
        lan.send(bad);
    // The bad replies must not end the wait: after the first two seconds the request is repeated,
    // and answer() finds it.
    board.run_for(2s);
    EXPECT_EQ(updates, 0u);
    answer(server_time);
    EXPECT_EQ(updates, 1u);
}

TEST_F(Sntp, asks_again_when_the_link_returns)
{
    add_clock();
    EXPECT_EQ(take_requests().size(), 1u);
    order("unplug");
    board.run_for(5s);
    // Discards what was sent before the link went, so that the last check sees only requests made
    // after its return.
    take_requests();
    order("plug");
    board.run_for(5s);
    EXPECT_FALSE(take_requests().empty());
}

// As after a scan to e-mail that failed because the cable was out.
TEST_F(Sntp, asks_for_a_clock_from_the_time_without_a_link_when_the_link_returns)
{
    order("unplug");
    board.run_for(5s);
    // Registration succeeds without a link, and the clock waits in the queue until the socket
    // opens.
    EXPECT_EQ(add_clock(), 0);
    EXPECT_TRUE(take_requests().empty());
    order("plug");
    board.run_for(5s);
    EXPECT_FALSE(take_requests().empty());
}

TEST_F(Sntp, updates_each_of_eight_clocks_with_its_own_reply)
{
    ASSERT_EQ(sntp_set_server("192.168.7.1"), 0);
    // From here on no name resolves, so the requests must use the address stored by
    // sntp_set_server().
    lan.dns.hosts.clear();
    for (unsigned count = 0; count < MAX_CLOCKS; ++count) {
        ASSERT_EQ(add_clock(), 0);
        // Each clock gets a different time, so a reply credited to the wrong clock would show in
        // its epoch.
        answer(server_time + count);
        double epoch;
        sntp_get_epoch_time(handle, &epoch);
        EXPECT_EQ(epoch, server_time + count);
    }
    EXPECT_EQ(add_clock(), -1);

    ASSERT_EQ(sntp_set_update_interval(15), 0);
    board.run_for(15s);
    // One poll queues all eight clocks, and each answer lets the next request out.
    for (unsigned count = 0; count < MAX_CLOCKS; ++count)
        answer(server_time + 15);
}

TEST_F(Sntp, tells_the_time_of_day)
{
    std::optional<std::time_t> time;
    // Runs in a thread of its own, so that the test can answer the request while network_time() is
    // still busy.
    start_test_thread([&] { time = network_time(); });
    answer(server_time);
    board.run_for(100ms);
    ASSERT_TRUE(time);
    // 4,000,000,000 less the 2,208,988,800 seconds between 1900 and 1970.
    EXPECT_EQ(*time, 1'791'011'200);  // `server_time`, counted from 1970
    // The test answers nothing during this hour, so the time has to advance by the printer's own
    // clock.
    board.run_for(1h);
    EXPECT_NEAR(*network_time(), *time + 3600, 1);
}

}  // namespace
