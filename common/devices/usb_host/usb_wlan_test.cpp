/*
 * Tests the class driver through a transport that writes down what it is told: the names of its
 * calls go to driver.calls, the ends of transfers to driver.ended. A test plugs, busies or unplugs
 * a simulated module, lets the board's time run until the expected record is there, and compares.
 * The records live outside the fixture, so a test that waits for the same call twice clears them
 * in between.
 */
#include "common/devices/usb_host/usb_wlan.h"

#include <cstring>

#include "common/devices/usb_host/usb_host_fixture.h"

namespace {

struct ended_transfer {
    int error;
    unsigned pipe;
    void *context;
};

struct {
    std::vector<std::string> calls;
    std::vector<ended_transfer> ended;
    int suspend_result = 0;
    // Makes start() pull the module out before it returns.
    bool leaves_at_start = false;
} driver;

// Returns 0 so that start() can pass it on as its own success.
int note(const char *call)
{
    driver.calls.push_back(call);
    return 0;
}

constexpr std::uint8_t most_transfers = 6;
constexpr wlan_pipe_plan pipes[] = {
    {.endpoint = 1, .direction = RTU_IN, .max_pending = most_transfers},
    {.endpoint = 2, .direction = RTU_OUT, .max_pending = most_transfers}};
constexpr std::uint8_t in_pipe = 1, out_pipe = 2;  // as the table numbers them

constexpr wlan_transport transport = {
    .chip = WIFI_CHIP_ARVO2100,
    .thread_name = "arvo_wlan_complete",
    .pipes = pipes,
    .packet_size_pipe = out_pipe,
    .start =
        [](wlan_card_type) {
            if (driver.leaves_at_start)
                machine::usb_host_port::installed()->unplug();
            return note("start");
        },
    .complete = [](const rtu_message &message, unsigned pipe,
                   void *context) { driver.ended.push_back({message.ErrorCode, pipe, context}); },
    .stop = [] { note("stop"); },
    .removed = [] { note("removed"); },
    .suspend =
        [] {
            note("suspend");
            return driver.suspend_result;
        },
    .resume = [] { note("resume"); },
};

class WlanClassDriver : public usb_host_test {
protected:
    void SetUp() override
    {
        // A transport has to be registered before the port starts, so this precedes the base
        // class.
        wlan_register_transport(transport);
        usb_host_test::SetUp();
        board.usb_host().plug(module);
        switch_module_on();
        ASSERT_TRUE(wait_for("start"));
        board.run_for(1ms);  // remote wake-up is switched on
    }

    // Looks at the latest call alone, so an equal one left from before would satisfy it at once.
    testing::AssertionResult wait_for(const std::string &call)
    {
        return board.wait_until(
            [&] { return !driver.calls.empty() && driver.calls.back() == call; });
    }

    bulk_module module{0x007A, 0x8888};  // says that it is an ARVO2100
    char buffer[600] = {};
    // Its address is what matters: transfers carry it as their context.
    int mark = 0;
};

TEST_F(WlanClassDriver, gives_each_transfer_its_context_back)
{
    EXPECT_EQ(wifi_usb_get_chip_type(), WIFI_CHIP_ARVO2100);
    ASSERT_EQ(wlan_start_transfer(in_pipe, buffer, sizeof buffer, &mark), 0);
    // A short packet ends a bulk read, so the 600 bytes needn't fill.
    module.say("frame");
    ASSERT_TRUE(board.wait_until([] { return driver.ended.size() == 1; }));
    EXPECT_EQ(driver.ended[0].error, 0);
    EXPECT_EQ(driver.ended[0].pipe, in_pipe);
    EXPECT_EQ(driver.ended[0].context, &mark);
}

TEST_F(WlanClassDriver, avoids_transfers_of_whole_packets)
{
    constexpr std::uint32_t packet_size = 512;  // of the bulk_module
    // 512 bytes fill a packet exactly and become 513; 511 end in a short packet anyway and stay.
    EXPECT_EQ(wlan_transfer_length(packet_size), packet_size + 1);
    EXPECT_EQ(wlan_transfer_length(packet_size - 1), packet_size - 1);
}

TEST_F(WlanClassDriver, gives_up_a_synchronous_transfer_in_time)
{
    std::uint32_t actual;
    module.is_busy = true;
    EXPECT_EQ(wlan_bulk_msg(out_pipe, buffer, 10, &actual, 100), -1);
    module.is_busy = false;
    // The same call now succeeds, so the transfer given up before doesn't block the pipe.
    EXPECT_EQ(wlan_bulk_msg(out_pipe, buffer, 10, &actual, 100), 0);
    EXPECT_EQ(actual, 10);
}

TEST_F(WlanClassDriver, sends_requests_of_the_vendor)
{
    // Bit 7 means device to host, and the value 2 in bits 5 and 6 a vendor request.
    constexpr std::uint8_t vendor_in = 0xC0;
    std::uint8_t answer[2];
    EXPECT_EQ(wlan_control_msg(vendor_in, bulk_module::known_request, 0, 0, answer, sizeof answer),
              2);
}

TEST_F(WlanClassDriver, cancels_a_transfer_that_never_ends)
{
    // The endpoint of out_pipe.
    board.usb_host().fail_next({.number = 2, .is_in = false}, machine::usb_status::no_answer);
    ASSERT_EQ(wlan_start_transfer(out_pipe, buffer, 10, &mark), 0);
    // The limit is ten seconds: after 9 the transfer must still be pending, after 12 it has been
    // cancelled.
    board.run_for(9s);
    EXPECT_TRUE(driver.ended.empty());
    board.run_for(3s);
    ASSERT_EQ(driver.ended.size(), 1);
    EXPECT_EQ(driver.ended[0].error, RTU_ERROR_CANCELED);
}

TEST_F(WlanClassDriver, is_pulled_out_in_the_middle_and_comes_back)
{
    for (int round = 0; round < 20; ++round) {
        driver = {};
        for (int i = 0; i < most_transfers; ++i)
            ASSERT_EQ(wlan_start_transfer(in_pipe, buffer + i, 10, &mark), 0);
        board.usb_host().unplug();
        ASSERT_TRUE(wait_for("removed"));
        // Transfers cut off by the unplugging still end through complete(), so no context is lost.
        EXPECT_EQ(driver.ended.size(), most_transfers);
        EXPECT_EQ(wlan_start_transfer(in_pipe, buffer, 10, &mark), -1);
        board.usb_host().plug_again();
        ASSERT_TRUE(wait_for("start"));
    }
}

TEST_F(WlanClassDriver, works_after_the_module_left_as_soon_as_it_had_come)
{
    board.usb_host().unplug();
    ASSERT_TRUE(wait_for("removed"));
    // Also clears the first "removed", which the next wait would otherwise take for the new one.
    driver = {.leaves_at_start = true};
    board.usb_host().plug_again();
    ASSERT_TRUE(wait_for("removed"));
    // Resets leaves_at_start too, or the module would leave again.
    driver = {};
    board.usb_host().plug_again();
    ASSERT_TRUE(wait_for("start"));
    ASSERT_EQ(wlan_start_transfer(out_pipe, buffer, 10, &mark), 0);
    EXPECT_TRUE(board.wait_until([] { return driver.ended.size() == 1; }));
}

TEST_F(WlanClassDriver, suspends_the_port_and_is_woken)
{
    // Static, because the plain function pointer needs a lambda without captures.
    static unsigned wakes = 0;
    ASSERT_EQ(wlan_start_transfer(in_pipe, buffer, sizeof buffer, &mark), 0);
    ASSERT_EQ(wlan_usb_suspend([] { ++wakes; }), 0);
    EXPECT_TRUE(module.is_suspended);
    module.say("wake up");
    ASSERT_TRUE(board.wait_until([] { return wakes == 1; }));
    // With a callback the port stays suspended until wlan_usb_resume(), so the read hasn't ended
    // yet.
    EXPECT_TRUE(driver.ended.empty());
    wlan_usb_resume();
    ASSERT_TRUE(board.wait_until([] { return driver.ended.size() == 1; }));
    EXPECT_TRUE(wlan_pipe_was_suspended(in_pipe));
    EXPECT_FALSE(wlan_pipe_was_suspended(in_pipe));

    driver.suspend_result = -1;
    EXPECT_EQ(wlan_usb_suspend(nullptr), -1);
    EXPECT_FALSE(module.is_suspended);
}

}  // namespace
