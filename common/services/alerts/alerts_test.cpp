#include "common/services/alerts/alerts.h"

#include "common/base/debug/console.h"
#include "common/network/log/net_log.h"
#include "common/pages/status/print_status.h"
#include "testing/network_fixture.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// All alerts are switched off here, since libcurl needs the wall clock. So the log names those that
// would have been sent. alerts_client.py sends some.
class Alerts : public network_test {
protected:
    void SetUp() override
    {
        network_test::SetUp();
        dbg_uart_output_enable();
        logger_set_module_level(net_log_email, LOG_INFO | LOG_ALL);
    }

    // The kind of alert that the status causes, or an empty text.
    std::string alert_for(print_status status)
    {
        constexpr std::string_view announcement = "disabled for ";
        pec_set_printstatus(status_ready);
        board.take_console();
        pec_set_printstatus(status);
        board.run_for(500ms);
        std::string console = board.take_console();
        std::size_t start = console.find(announcement);
        if (start == console.npos)
            return "";
        start += announcement.size();
        return console.substr(start, console.find('\n', start) - start);
    }
};

TEST_F(Alerts, follow_the_print_status)
{
    EXPECT_THAT(alert_for(status_toner_low), HasSubstr("Toner Low"));
    EXPECT_THAT(alert_for(status_cartridge_life_end), HasSubstr("Toner life end"));
    EXPECT_THAT(alert_for(status_paper_out), HasSubstr("Paper Empty"));
    EXPECT_THAT(alert_for(status_jam_at_exit), HasSubstr("Paper Jam"));
    EXPECT_EQ(alert_for(status_cover_open), "");
}

// A sheet that doesn't come out of the tray counts as an empty tray.
TEST_F(Alerts, pause_before_they_repeat_themselves)
{
    EXPECT_THAT(alert_for(status_jam_at_feed), HasSubstr("Paper Empty"));
    EXPECT_EQ(alert_for(status_paper_out), "");
    board.run_for(5s);
    EXPECT_THAT(alert_for(status_paper_out), HasSubstr("Paper Empty"));
}

}  // namespace
