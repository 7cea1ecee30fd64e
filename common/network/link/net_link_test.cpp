#include "common/network/link/net_link_logical.h"

#include "common/network/link/scripted_link_fixture.h"
#include "common/network/timers/net_timer.h"
#include "testing/board_fixture.h"
#include "testing/loopback.h"

using testing::ElementsAre;
using testing::IsEmpty;

// The logical links of `scripted_links`, and the indexes of its rows.
constexpr net_link_handle_t main_link = net_iface_main_slot;
constexpr net_link_handle_t access_point_link = net_iface_access_point_slot;
constexpr unsigned ethernet_index = 1, station_index = 2, access_point_index = 3;

// A link counts as up after 2 s, and the cable's as down after 2.2 s. The station is switched on
// when the cable isn't up 4 s after the start.
class NetLink : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        net_utils_init();
        start_test_thread([] {
            for (;;) {
                net_timer_process();
                tx_thread_sleep(5);
            }
        });
    }

    void start()
    {
        ASSERT_EQ(net_link_init(scripted_links), 0);
        net_link_register_notify(
            main_link,
            [](net_link_event_t event, void *self) {
                static_cast<NetLink *>(self)->events_.push_back(event);
            },
            this);
    }

    // What the interface manager is told within that time.
    std::vector<net_link_event_t> events_within(std::chrono::milliseconds time)
    {
        board.run_for(time);
        return std::exchange(events_, {});
    }

    void start_with_cable()
    {
        start();
        scripted_ethernet::report(NET_LINK_EVENT_UP);
        ASSERT_THAT(events_within(1950ms), IsEmpty());
        ASSERT_THAT(events_within(150ms), ElementsAre(NET_LINK_EVENT_UP));
    }

private:
    std::vector<net_link_event_t> events_;
};

TEST_F(NetLink, groups_the_links_and_leaves_out_one_that_fails)
{
    static net_link_config_row_t rows[] = {scripted_links[0], scripted_links[1], scripted_links[2]};
    rows[1].init = [](net_link_api_funcs_t *) { return -1; };
    ASSERT_EQ(net_link_init(rows), 0);
    EXPECT_EQ(net_link_get_next_logical_link(NET_LINK_INVALID_HANDLE), main_link);
    EXPECT_EQ(net_link_get_next_logical_link(main_link), access_point_link);
    EXPECT_EQ(net_link_get_next_logical_link(access_point_link), NET_LINK_INVALID_HANDLE);

    char name[3];
    EXPECT_EQ(net_link_get_name(access_point_index, name, sizeof name), 0);
    EXPECT_STREQ(name, "ua") << "cut to the buffer";
    for (unsigned absent : {0u, station_index, NET_MAX_INTERFACES + 1})
        EXPECT_EQ(net_link_get_name(absent, name, sizeof name), NET_LINK_NOT_FOUND);
    net_link_get_bindings(main_link).open(nullptr);
    EXPECT_THAT(link_requests, ElementsAre("ethernet open")) << "a single link is called directly";
}

TEST_F(NetLink, refuses_two_links_of_one_name)
{
    static const net_link_config_row_t rows[] = {scripted_links[0], scripted_links[0]};
    EXPECT_EQ(net_link_init(rows), NET_LINK_DUPLICATE_NAME);
}

TEST_F(NetLink, hides_a_link_that_is_up_only_briefly)
{
    start();
    scripted_ethernet::report(NET_LINK_EVENT_UP);
    board.run_for(500ms);
    EXPECT_TRUE(net_link_is_connected());
    scripted_ethernet::report(NET_LINK_EVENT_DOWN);
    EXPECT_THAT(events_within(10s), IsEmpty());
    EXPECT_FALSE(net_link_is_connected());
}

TEST_F(NetLink, hides_a_short_loss_of_the_cable_and_reports_a_long_one)
{
    start_with_cable();
    scripted_ethernet::report(NET_LINK_EVENT_DOWN);
    board.run_for(1s);
    scripted_ethernet::report(NET_LINK_EVENT_UP);
    EXPECT_THAT(events_within(10s), IsEmpty());
    EXPECT_THAT(link_requests, IsEmpty()) << "the station stays off";

    scripted_ethernet::report(NET_LINK_EVENT_DOWN);
    EXPECT_THAT(events_within(2150ms), IsEmpty());
    EXPECT_THAT(events_within(150ms), ElementsAre(NET_LINK_EVENT_DOWN));
    EXPECT_THAT(link_requests, ElementsAre("WLAN enable"));
}

TEST_F(NetLink, prefers_the_cable_to_the_station)
{
    start();
    board.run_for(4100ms);
    scripted_wlan::report(NET_LINK_EVENT_UP);
    EXPECT_THAT(events_within(3s), ElementsAre(NET_LINK_EVENT_UP));
    EXPECT_EQ(net_link_get_active_link(main_link), station_index);

    scripted_ethernet::report(NET_LINK_EVENT_UP);
    EXPECT_THAT(events_within(3s), ElementsAre(NET_LINK_EVENT_RESET));
    EXPECT_EQ(net_link_get_active_link(main_link), ethernet_index);
    scripted_wlan::report(NET_LINK_EVENT_DOWN_PENDING);
    scripted_wlan::report(NET_LINK_EVENT_DOWN);
    EXPECT_THAT(events_within(3s), IsEmpty());
    EXPECT_THAT(link_requests, ElementsAre("WLAN enable", "WLAN disable", "WLAN down ack"));
}

TEST_F(NetLink, keeps_the_cable_when_another_link_changes_during_its_short_loss)
{
    start_with_cable();
    scripted_wlan::report(NET_LINK_EVENT_UP);
    board.run_for(3s);
    scripted_ethernet::report(NET_LINK_EVENT_DOWN);
    scripted_wlan::report(NET_LINK_EVENT_DOWN);
    scripted_ethernet::report(NET_LINK_EVENT_UP);
    EXPECT_THAT(events_within(5s), IsEmpty());
    EXPECT_EQ(net_link_get_active_link(main_link), ethernet_index);
}

TEST_F(NetLink, ends_in_the_last_state_after_a_flood_of_events)
{
    start_with_cable();
    // More urgent than "netLink", so that the events pile up in its mailbox.
    unsigned unused;
    tx_thread_priority_change(self, 1, &unused);
    for (int i = 0; i < 200; ++i) {
        scripted_ethernet::report(NET_LINK_EVENT_RESET);
        scripted_ethernet::report(NET_LINK_EVENT_UP);
        scripted_ethernet::report(NET_LINK_EVENT_DOWN);
    }
    EXPECT_THAT(events_within(3s), ElementsAre(NET_LINK_EVENT_RESET, NET_LINK_EVENT_DOWN));
}
