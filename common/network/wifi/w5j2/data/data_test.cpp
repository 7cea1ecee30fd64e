#include <gmock/gmock.h>

#include "common/network/wifi/w5j2/data/data_parts.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A frame's priority serves as its name.
class W5j2Reordering : public testing::Test {
protected:
    // Returns the names of the frames that are due then.
    std::vector<int> put(wlan_reorder_window &window, std::uint16_t sequence, std::uint8_t name)
    {
        auto frame = std::make_unique<dlan_buffer_rec>();
        frame->priority = name;
        wlan_reorder_window::frames due;
        was_taken = window.put(sequence, frame, due);
        return names(due);
    }

    static std::vector<int> names(const wlan_reorder_window::frames &due)
    {
        std::vector<int> names;
        for (const dlan_buffer &frame : due)
            names.push_back(frame->priority);
        return names;
    }

    bool was_taken = false;
};

TEST_F(W5j2Reordering, waits_for_a_missing_frame)
{
    wlan_reorder_window window{4094, 16};
    EXPECT_THAT(put(window, 4095, 2), IsEmpty());
    EXPECT_THAT(put(window, 0, 3), IsEmpty());
    EXPECT_THAT(put(window, 0, 9), IsEmpty());
    EXPECT_FALSE(was_taken);
    EXPECT_THAT(put(window, 4094, 1), ElementsAre(1, 2, 3));
    EXPECT_EQ(window.start(), 1);
    EXPECT_THAT(put(window, 4094, 9), IsEmpty());
    EXPECT_FALSE(was_taken);
}

TEST_F(W5j2Reordering, gives_up_what_lies_before_the_window)
{
    wlan_reorder_window window{4090, 16};
    EXPECT_THAT(put(window, 4092, 2), IsEmpty());
    EXPECT_THAT(put(window, 4095, 5), IsEmpty());
    EXPECT_THAT(put(window, 12, 7), ElementsAre(2));  // the window is 4093 to 12 now
    EXPECT_EQ(window.start(), 4093);
    wlan_reorder_window::frames due;
    window.give_up_missing(due);
    EXPECT_THAT(names(due), ElementsAre(5, 7));
    EXPECT_EQ(window.start(), 13);
}

TEST_F(W5j2Reordering, passes_over_frames_that_the_module_took)
{
    wlan_reorder_window window{100, 16};
    wlan_reorder_window::frames due;
    EXPECT_THAT(put(window, 102, 3), IsEmpty());
    window.skip(100, due);
    window.skip(101, due);
    EXPECT_THAT(names(due), ElementsAre(3));
    EXPECT_EQ(window.start(), 103);
}

// When there are as many sessions as may be, a new one waits until another has ended.
TEST(W5j2BlockAck, gives_a_session_up_when_the_one_before_it_cannot_be_ended)
{
    constexpr wifi_address peer{2, 0, 0, 0, 0, 9};
    // Result 1 | peer | parameters: the printer wanted to end its session of priority 0 | ...
    const std::uint8_t refusal[] = {1, 2, 0, 0, 0, 0, 9, 0x00, 0x08, 0, 0, 0};
    std::vector<wlan_ba_tx_session> &sessions = wlan_data_of(dlan_station()).ba_tx;
    sessions = {{.tid = 0, .peer = peer, .is_established = true}, {.tid = 5, .peer = peer}};
    wlan_find_station_command(WLAN_CMD_DELBA)
        ->answer(dlan_station(), byte_reader{refusal}, nullptr);
    ASSERT_EQ(sessions.size(), 1u);
    EXPECT_EQ(sessions[0].tid, 0);
}

TEST(W5j2Wmm, follows_the_access_points_order)
{
    const std::uint8_t element[] = {
        0x00, 0x50, 0xF2, 2, 1, 1, 0, 0,  // OUI, type, subtype, version, QoS info, reserved
        0x03, 0xA4, 0,    0,              // best effort
        0x21, 0x00, 0,    0,              // background, with the shortest delay
        0x42, 0x43, 0,    0,              // video
        0x62, 0x43, 0,    0,              // voice, with the same delay
    };
    wlan_wmm wmm;
    wmm.rank_access_categories(element);
    EXPECT_THAT(wmm.ac_order, ElementsAre(WLAN_AC_BK, WLAN_AC_VO, WLAN_AC_VI, WLAN_AC_BE));
    wmm.rank_access_categories({});
    EXPECT_THAT(wmm.ac_order, ElementsAre(WLAN_AC_VO, WLAN_AC_VI, WLAN_AC_BE, WLAN_AC_BK));
}

TEST(W5j2Wmm, uses_a_lower_category_while_one_is_closed)
{
    wlan_wmm wmm;
    EXPECT_EQ(wmm.effective_tid(5), 5);
    wmm.ac_state[WLAN_AC_VI].is_blocked = true;
    EXPECT_EQ(wmm.effective_tid(5), 3);  // best effort
    wmm.ac_state[WLAN_AC_BE].needs_admission = true;
    EXPECT_EQ(wmm.effective_tid(5), 2);  // background
}

}  // namespace
