/*
 * Times tcp_connect() and tcp_can_connect() against hosts that never answer, once with a cancel
 * and once until the timeout.
 */
#include "common/network/sockets/tcp_connect.h"

#include "testing/network_fixture.h"

namespace {

class TcpConnect : public network_test {
protected:
    void SetUp() override
    {
        lan.dhcp.dns = {machine::ip("192.168.7.9")};  // nobody is there
        network_test::SetUp();
        board.run_for(3s);  // as on a printer that has been on for a while
    }
};

TEST_F(TcpConnect, can_be_cancelled_whatever_it_waits_for)
{
    // The name keeps the call in the DNS lookup, as nobody answers for its server; the dotted
    // address gets past that and keeps it in the connecting.
    for (const char *silent_host : {"mail.lan.test", "192.168.7.8"}) {
        std::atomic<bool> is_cancelled = false;
        start_test_thread([&] {
            tx_thread_sleep(TX_TICKS_PER_SECOND);
            is_cancelled = true;
        });
        const std::uint32_t start = tx_time_get();
        EXPECT_EQ(tcp_connect(silent_host, 25, 30'000, &is_cancelled), -1);
        const std::uint32_t ticks = tx_time_get() - start;
        // The lower bound shows that the call really waited for the cancel after one second, the
        // upper one that it then ended within another, long before its 30 s.
        EXPECT_GE(ticks, TX_TICKS_PER_SECOND) << silent_host;
        EXPECT_LT(ticks, 2 * TX_TICKS_PER_SECOND) << silent_host;
    }
}

TEST_F(TcpConnect, gives_a_silent_host_up_after_its_time)
{
    for (const char *silent_host : {"mail.lan.test", "192.168.7.8"}) {
        const std::uint32_t start = tx_time_get();
        EXPECT_FALSE(tcp_can_connect(silent_host, 25, 1500));
        EXPECT_NEAR(tx_time_get() - start, 1.5 * TX_TICKS_PER_SECOND, 10) << silent_host;
    }
}

}  // namespace
