/*
 * Checks which power schema is chosen and which mode each driver then gets. The first test changes
 * the wake events and the scripted links step by step and compares schema names; each step builds
 * on the links left by the one before. The second test changes the wake type and reads the
 * drivers' modes back from the text of a shell command.
 */
#include "common/devices/asic/power/asic_pwr.h"
#include "common/network/interface/net_iface.h"
#include "common/network/link/scripted_link_fixture.h"
#include "common/system/power/power_manager_fixture.h"
#include "testing/command.h"

class PowerConfig : public power_manager_test {
protected:
    static std::string schema_for(std::uint32_t events)
    {
        pwr_schema_set_wake_on_events(events);
        const asic_power_schema *schema = nullptr;
        EXPECT_EQ(asic_pwr_get_power_schema(&schema), 0);
        return schema->name;
    }

    template <typename Link>
    void report(net_link_event_t event)
    {
        Link::report(event);
        // Lets the board run on, so that the event can take effect before the caller's next check.
        board.run_for(3s);
    }

    // The mode of a power driver, as the command shows it.
    static int mode_of(const std::string &driver)
    {
        std::string table = run_command("pwrmgr show");
        // The newline and the space make this match a whole name at the start of a line. sscanf
        // then skips the newline as white space and the name by %*s. The result stays -1 for a
        // driver that isn't listed.
        std::size_t line = table.find("\n" + driver + " ");
        int id, group, mode = -1;
        if (line != table.npos)
            std::sscanf(table.c_str() + line, "%*s %d %d %d", &id, &group, &mode);
        return mode;
    }
};

TEST_F(PowerConfig, chooses_the_schema_by_what_must_go_on_working)
{
    constexpr std::uint32_t all = pwr_wake_on_everything;
    EXPECT_EQ(schema_for(all), "usbd");
    net_iface_init(scripted_links);
    EXPECT_EQ(schema_for(all), "usbd");

    report<scripted_wlan>(NET_LINK_EVENT_UP);
    EXPECT_EQ(schema_for(all), "wifi 1/2W");
    // The Wi-Fi link is still up here: a link counts only while its wake event is set too.
    EXPECT_EQ(schema_for(all & ~PWR_WAKE_WIFI), "usbd");
    report<scripted_uap>(NET_LINK_EVENT_UP);
    EXPECT_EQ(schema_for(all), "wifi uap");
    report<scripted_ethernet>(NET_LINK_EVENT_UP);
    EXPECT_EQ(schema_for(all), "wifi eth");
    report<scripted_uap>(NET_LINK_EVENT_DOWN);
    // No event took scripted_wlan down, yet with Ethernet up and scripted_uap down the name has no
    // "wifi" left.
    EXPECT_EQ(schema_for(all), "eth");
    EXPECT_EQ(schema_for(all & ~PWR_WAKE_ETHERNET), "usbd");
}

TEST_F(PowerConfig, gives_each_driver_its_level)
{
    constexpr int on = pwr_mgr_on_e, low = pwr_mgr_reduced_power_e, lowest = pwr_mgr_lowest_power_e,
                  off = pwr_mgr_off_e;
    // A driver's level by pwr_wake_type_t, when only Ethernet may wake the printer.
    struct level_case {
        const char *driver;
        int reduced, all, chosen;
    };
    // For example, usbd stays on at reduced power, goes to its lowest level when everything may
    // wake the printer, and is off when only the chosen events may.
    static constexpr level_case cases[] = {
        {"usbd", on, lowest, off},     {"eth_", low, lowest, lowest}, {"wifi", on, lowest, off},
        {"cp__", low, lowest, lowest}, {"asic", low, lowest, lowest}, {"tick", on, off, off},
        {"uart", low, lowest, lowest}, {"intr", on, off, off},        {"eng_", off, off, off},
    };
    finish_start();
    pwr_schema_set_wake_on_events(PWR_WAKE_ETHERNET);
    auto expect = [](int level_case::*expected) {
        for (const level_case &row : cases)
            EXPECT_EQ(mode_of(row.driver), row.*expected) << row.driver;
    };
    // No wake type has been set yet, so this column is what holds after the start.
    expect(&level_case::reduced);
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    expect(&level_case::all);
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_CHOSEN);
    expect(&level_case::chosen);
    EXPECT_EQ(pwr_schema_set_wake_type(3), -1) << "no such type";
}
