// scan_commands_test.cpp: the debug command "scan" beside the scans of others.
#include "common/scan/debug/scancont.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/support/scands.h"

using testing::AllOf;
using testing::HasSubstr;

using ScanCommands = scan_test;

TEST_F(ScanCommands, print_the_settings_as_a_file_has_them)
{
    wait_for_scanner();
    shown();
    run("scan var new scan mono");
    run("scan set dpi 600");
    run("scan var print");
    EXPECT_THAT(shown(), AllOf(HasSubstr("gamma = "), HasSubstr("dpi = 600")));
}

class ScanCommandsWithSensor : public scan_test {
protected:
    ScanCommandsWithSensor() { has_mechanism = true; }
};

TEST_F(ScanCommandsWithSensor, scan_while_the_job_of_another_ends)
{
    wait_for_scanner();
    scan_continuous_start(1);
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    ASSERT_TRUE(board.wait_until([] {
        std::int32_t state = 0;
        scands_get("scanner_state", state);
        return state == SCANNER_SCANNING;
    }));
    board.run_for(100ms);
    client->finish();
    client->return_grant();
    EXPECT_TRUE(board.wait_until([] { return !scan_continuous_status().running; }));
}
