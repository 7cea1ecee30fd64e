#include "common/system/statistics/statistics.h"

#include "common/system/platform/platform.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

class Statistics : public power_test {};

TEST_F(Statistics, count_the_hours_of_all_runs)
{
    for (std::uint32_t hours_before : {0, 1}) {
        run([=](test_board &board) {
            start_settings_store();
            plat_vars_init();
            statistics_config_init();
            board.run_for(100min);  // only whole hours are kept
            std::uint32_t hours;
            plat_get_uptime(&hours);
            EXPECT_EQ(hours, hours_before + 1);
        });
    }
}
