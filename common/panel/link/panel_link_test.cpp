/*
 * Runs the link, the key slot and the update of the controller's firmware against a simulated
 * controller. The PanelLink tests press keys or change the display, then check what the readers
 * get or the panel shows; the link works in its own thread, so they let time pass or poll first.
 * The PanelUpdate tests send an image in an ACL block, answer the question on the display and read
 * the firmware that the controller then holds.
 */
#include "common/panel/link/panel_link.h"

#include <bit>

#include "common/panel/display/panel_display.h"
#include "common/panel/link/panel_bus.h"
#include "common/panel/link/panel_keys.h"
#include "common/panel/link/panel_update.h"
#include "common/panel/screens/panel_fixture.h"
#include "common/panel/status/panel_events.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/system/power/pwr_mgr.h"
#include "machine/panel/panel_controller.h"
#include "testing/loopback.h"

class PanelLink : public still_panel_test {};

TEST_F(PanelLink, brings_every_key_in_its_order)
{
    for (std::uint8_t key : {KEY_COPY, KEY_UP, KEY_UP, KEY_OK})
        board.panel().press(key);
    std::vector<panel_key> read;
    auto read_all = [&] {
        if (panel_key key = panel_key_get_modal(); key != KEY_NONE)
            read.push_back(key);
        return read.size() == 4;
    };
    // At most one key waits, so the poll has to empty the slot before the link brings the next
    // one. KEY_UP comes twice to show that equal keys aren't merged.
    ASSERT_TRUE(wait_until(read_all, 2s));
    EXPECT_EQ(read, (std::vector{KEY_COPY, KEY_UP, KEY_UP, KEY_OK}));
}

TEST_F(PanelLink, leaves_reserved_keys_to_a_dialog)
{
    panel_keys_reserve(true);
    order("press ok");
    // The order matters: the first call must leave the key where it is, or the second would find
    // none.
    EXPECT_EQ(panel_key_get(), KEY_NONE);
    EXPECT_EQ(panel_key_get_modal(), KEY_OK);
}

TEST_F(PanelLink, gives_the_operator_time_to_see_what_a_key_does)
{
    start_test_thread([] {
        while (panel_key_get_modal() != KEY_OK)
            tx_thread_sleep(1);
        tx_thread_sleep(20);
        lcd_show_lines("Late", "");
    });
    EXPECT_THAT(order("press ok"), testing::StartsWith("Late"));
}

TEST_F(PanelLink, is_watched_by_an_operator_who_waits_for_a_text)
{
    start_test_thread([] {
        tx_thread_sleep(100);
        lcd_show_lines("Paper jam", "");
    });
    order("wait Paper jam");
    EXPECT_THAT(order("panel"), testing::StartsWith("Paper jam\n"));
}

TEST_F(PanelLink, shows_everything_again_after_a_reset_of_the_controller)
{
    auto has_top_line = [this] {
        constexpr unsigned x = 1, y = 4;  // in the bar of its "T"
        return board.panel().is_dark(x, y);
    };
    lcd_show_lines("Top", "Bottom");
    board.run_for(300ms);
    ASSERT_TRUE(has_top_line());
    panel_reset();
    // Checked at once, before the link has heard of the restart and sent the lines again.
    EXPECT_FALSE(has_top_line());
    board.run_for(300ms);
    // The test doesn't draw again, so this text comes from the link's own copy.
    EXPECT_THAT(order("panel"), testing::StartsWith("Top\nBottom\n"));
}

TEST_F(PanelLink, repeats_a_held_key_until_it_is_released)
{
    constexpr auto period = 610ms;  // 60 ticks, and one more
    board.panel().press(KEY_UP_HOLD);
    board.run_for(200ms);
    EXPECT_EQ(panel_key_repeat(panel_key_get_modal()), KEY_UP_HOLD);
    EXPECT_EQ(panel_key_repeat(KEY_NONE), KEY_NONE);
    board.run_for(period);
    EXPECT_EQ(panel_key_repeat(KEY_NONE), KEY_UP_HOLD);
    board.panel().press(KEY_OK);
    board.panel().press(KEY_HOLD_RELEASE);  // is lost, because OK still waits
    board.run_for(period);
    // The release has cleared `held` although the slot was full, so OK comes through and the
    // repetition has ended, though its period is over.
    EXPECT_EQ(panel_key_repeat(panel_key_get_modal()), KEY_OK);
    EXPECT_EQ(panel_key_repeat(KEY_NONE), KEY_NONE);
}

TEST_F(PanelLink, reads_a_key_while_the_printer_saves_power)
{
    ASSERT_TRUE(wait_until([] { return pwr_mgr_get_state() == pwr_mgr_low_e; }, 1h));
    board.panel().press(KEY_OK);
    EXPECT_TRUE(wait_until([] { return panel_key_get_modal() == KEY_OK; }, 500ms));
}

TEST_F(PanelLink, takes_a_double_press_of_the_power_key_for_one)
{
    for (int i = 0; i < 3; ++i) {
        // The presses of a pair are 300 ms apart, so the second is refused; the next pair begins
        // 1.6 s after the last accepted press. Each read empties the slot, so KEY_NONE shows the
        // refusal.
        board.run_for(1s);
        for (panel_key expected : {KEY_PWRSAVE_WAKEUP, KEY_NONE}) {
            board.panel().press(KEY_PWRSAVE_WAKEUP);
            board.run_for(300ms);
            EXPECT_EQ(panel_key_get_modal(), expected) << i;
        }
    }
}

TEST_F(PanelLink, reads_the_version)
{
    panel_version_request();
    board.run_for(300ms);
    EXPECT_STREQ(panel_fw_version_text(), "1.5.0.0");  // what the simulated controller comes with
}

// --- new firmware for the controller

class PanelUpdate : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        panel_version_request();
        board.run_for(300ms);
    }

    // As a host sends it, with a parity byte that fits or doesn't.
    void send_image(const std::string &image, bool is_intact)
    {
        // The parity is 1 if the image has an odd number of set bits. The image below has 1227, so
        // 1 fits and 0 doesn't.
        unsigned ones = 0;
        for (unsigned char byte : image)
            ones += std::popcount(byte);
        // Four bytes, lowest first: a size of 307, or 0x133, becomes 0x33, 0x01, 0, 0. The upper
        // two are fixed, so an image may have at most 65535 bytes.
        std::string length{static_cast<char>(image.size()), static_cast<char>(image.size() >> 8), 0,
                           0};
        const char parity = ones % 2, wrong_parity = 1 - parity;
        send(enter_acl + acl_block(acl_panel_update) + length + image +
             (is_intact ? parity : wrong_parity));
    }

    [[nodiscard]] testing::AssertionResult is_asked()
    {
        return wait_until([&] { return order("panel").starts_with("Update firmware?\n"); });
    }

    std::string read_version()
    {
        // Taken from the start of the firmware in the controller, not from the text that the link
        // has kept.
        return {reinterpret_cast<const char *>(board.panel().firmware().data()), 7};
    }

    const std::string image = "1.5.2.7" + std::string(300, 'x');
};

TEST_F(PanelUpdate, stores_the_image)
{
    send_image(image, true);
    ASSERT_TRUE(is_asked());
    order("open");  // an error doesn't cover the question for long
    board.run_for(1s);
    ASSERT_TRUE(is_asked());
    order("press start");
    ASSERT_TRUE(
        wait_until([&] { return order("panel").starts_with("Update done\nPls Restart\n"); }));
    EXPECT_EQ(read_version(), "1.5.2.7");
}

TEST_F(PanelUpdate, refuses_a_damaged_image)
{
    send_image(image, false);
    // A damaged image raises the question, too; it is refused only after START.
    ASSERT_TRUE(is_asked());
    order("press start");
    ASSERT_TRUE(wait_until([&] { return order("panel").starts_with("Update canceled!\n"); }));
    EXPECT_NE(read_version(), "1.5.2.7");
}

TEST_F(PanelUpdate, is_the_users_choice)
{
    // The image is intact, so that STOP is what cancels the update.
    send_image(image, true);
    ASSERT_TRUE(is_asked());
    order("press stop");
    ASSERT_TRUE(wait_until([&] { return order("panel").starts_with("Update canceled!\n"); }));
    EXPECT_NE(read_version(), "1.5.2.7");
    EXPECT_TRUE(wait_until([&] { return order("panel").starts_with("100%"); })) << "the copy home";
}
