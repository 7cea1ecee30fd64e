// scan_commands_test.cpp: the debug command "scan" beside the scans of others.
#include "common/scan/debug/scancont.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/support/scands.h"
#include "machine/scanner/scan_mechanism.h"

using testing::AllOf;
using testing::HasSubstr;

using ScanCommands = scan_test;

TEST_F(ScanCommands, print_the_settings_as_a_file_has_them)
{
    wait_for_scanner();
    shown();  // what the start has printed
    // Creates the settings that the next two commands change and print.
    run("scan var new scan mono");
    run("scan set dpi 600");
    run("scan var print");
    EXPECT_THAT(shown(), AllOf(HasSubstr("gamma = "), HasSubstr("dpi = 600")));
}

TEST_F(ScanCommands, refuse_a_depth_that_pixels_cannot_have)
{
    wait_for_scanner();
    run("scan var new scan mono");
    // The lowest byte of 264 is 8, which would do.
    EXPECT_THAT(run("scan set bpp 264"), HasSubstr("scanvar_set_bpp failed"));
}

TEST_F(ScanCommands, may_delete_what_the_scanner_has_stored)
{
    wait_for_scanner();
    // This fixture doesn't ask for a mechanism, so the scan is a fake one.
    run("scan config fakescan");
    // The scan below must succeed although this stored value is gone when it starts.
    run("scan ds delete scanner_state");
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    EXPECT_TRUE(client->scan(settings));
    scanvar_delete(settings);
}

class ScanCommandsWithSensor : public scan_test {
protected:
    ScanCommandsWithSensor() { has_mechanism = true; }

    // Polls the stored state until the scanner is scanning. The result is false when the board
    // gives up waiting, so tests assert it.
    [[nodiscard]] bool wait_for_scan()
    {
        return board.wait_until([] {
            // Set anew for each poll, so that no value is carried over from the one before.
            std::int32_t state = 0;
            scands_get("scanner_state", state);
            return state == SCANNER_SCANNING;
        });
    }
};

TEST_F(ScanCommandsWithSensor, scan_while_the_job_of_another_ends)
{
    wait_for_scanner();
    // One iteration, run on a thread of its own, so it overlaps with what the client does next.
    scan_continuous_start(1);
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    ASSERT_TRUE(wait_for_scan());
    // Lets the scan get under way, so that the client's job ends in the middle of it.
    board.run_for(100ms);
    client->finish();
    client->return_grant();
    // `running` falls only when the thread leaves its loop, so a scan that hung on the client's
    // end would fail here.
    EXPECT_TRUE(board.wait_until([] { return !scan_continuous_status().running; }));
}

// A scan reads the switches several times, so they may not change before its end.
TEST_F(ScanCommandsWithSensor, set_switches_for_the_next_scan)
{
    wait_for_scanner();
    // A black Letter sheet.
    constexpr unsigned dots_per_inch = 10, width = 85, height = 110, channels = 1;
    // The bytes are all zero, which is black. At 10 dots per inch, 85 by 110 dots make 8.5 by 11
    // inches.
    auto sheet = std::make_shared<machine::picture>(width, height, channels,
                                                    std::vector<std::uint8_t>(width * height));
    sheet->set_resolution(dots_per_inch);
    board.scanner().document_feeder().load({sheet});
    board.scanner().touch_levers();
    // Given before the scan starts, so this one runs with it.
    run("scan config nocal");
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    scanvar_set_document_source(*settings, SCAN_DOC_ADF);
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    client->start(settings);
    ASSERT_TRUE(wait_for_scan());
    // Changes the switches while the sheet is being scanned; the job must still come to its end.
    run("scan config none");
    EXPECT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
}
