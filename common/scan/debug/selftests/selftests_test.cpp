// selftests_test.cpp: the scanner's self-tests pass on the simulated board, alone and on the scan
// task of the whole printer, and can be cancelled.
#include "common/devices/cpu/cpu_support.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/debug/selftests/cisxtest.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/debug/selftests/pietest.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/debug/selftests/test_rows.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/sensor/start_scan_blocks.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanmem.h"
#include "testing/printer_fixture.h"

// Calls the self-tests directly from the test body, with the scan blocks started on the simulated
// board.
class ScanSelfTests : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_scan_blocks();
        icetest_onetime_init();
    }
};

// The free memory and the empty queue show that the tests give back their buffers and take their
// messages. icetest_simple() runs at both ends, to show that the others leave its path usable.
TEST_F(ScanSelfTests, pass_one_after_another)
{
    std::uint32_t free_memory = scanmem_get_free();
    EXPECT_EQ(icetest_simple(), SCANERR_NONE);
    EXPECT_EQ(picdma_descrip_test(), SCANERR_NONE);
    EXPECT_EQ(pic_run_tests(), SCANERR_NONE);
    EXPECT_EQ(cisx_test(), SCANERR_NONE);
    pictest_prnudsnu();
    EXPECT_EQ(icetest_simple(), SCANERR_NONE);
    EXPECT_EQ(scanmem_get_free(), free_memory);
    EXPECT_EQ(scos_mq_num_msgs(scantask_get_msgq()), 0u);
}

// The segments deliver their samples in turn, each beginning with its dummies. Joined, they must
// give 200 + 240 + 160 = 600 pixels, where pixel i has the value i. The second segment starts at
// pixel 200 and the third at 440. The third has five dummies, so its fourth sample is still 0xCCCC
// while the other two already send data.
TEST_F(ScanSelfTests, see_the_segments_of_a_sensor_joined)
{
    constexpr std::uint32_t rows = 4, pixels = 600;
    constexpr cisxsensor sensor = {.num_segments = 3,
                                   .segments = {{.num_dummy = 3, .num_data = 200},
                                                {.num_dummy = 3, .num_data = 240},
                                                {.num_dummy = 5, .num_data = 160}}};
    std::vector<std::uint16_t> line = bufsensor_run(sensor);
    auto length = static_cast<std::uint32_t>(line.size());
    // Three dummies of each segment, and then the first data pixels of the first two.
    EXPECT_THAT(std::vector(line.begin(), line.begin() + 12),
                testing::ElementsAre(0xAAAA, 0xBBBB, 0xCCCC, 0xAAAA, 0xBBBB, 0xCCCC, 0xAAAA, 0xBBBB,
                                     0xCCCC, 0, 200, 0xCCCC));

    // One buffer takes all four rows. A row has 1200 bytes of pixels, rounded up to what the DMA
    // needs.
    pictest_run run{.buffers_per_channel = 1,
                    .total_rows = rows,
                    .rows_per_buffer = rows,
                    .bytes_per_row = ice_dma_align_up(2 * pixels)};
    pictest_set_colors(SCAN_CMODE_MONO, run);
    // Set up from the far end: the output to memory first, then CISX, and the source of the rows
    // last, so that the later stages are ready when the first row comes.
    ASSERT_EQ(pictest_setup_dma(run), SCANERR_NONE);
    ASSERT_EQ(cisx_open(SCAN_CMODE_MONO, sensor, 1), SCANERR_NONE);
    cisx_start();
    icetest_setup();
    // A sample travels as a 32-bit word, hence 4 bytes for each.
    ASSERT_EQ(icetest_idma_open(1, rows, 4 * length), 1);
    test_rows_fill_input(rows, rows, length, [&](std::span<std::uint32_t> words, std::uint32_t) {
        // The words may span several rows; the remainder makes each row begin again with the first
        // sample of the line.
        for (std::uint32_t i = 0; i < words.size(); ++i)
            words[i] = icetest_pixel(ICETEST_MONO, i % length, length - 1, line[i % length]);
    });
    icetest_enable_path(true);
    icetest_idma_enable();
    ice_dma_launch(icetest_idma_manager(), 0);
    icetest_idma_channel_start();

    scan_msg_t message;
    // Other messages may come first and are passed over. A second without any fails the test.
    do
        ASSERT_EQ(scos_mq_recv_timeout(scantask_get_msgq(), message, 1'000'000), SCANERR_NONE);
    while (message.msgType != PIC_WDMA_MSG_DATA);
    auto *samples = reinterpret_cast<std::uint16_t *>(static_cast<icebuf *>(message.param3)->data);
    // Rows begin bytes_per_row / 2 samples apart, which may be more than the 600 pixels that are
    // compared.
    for (std::uint32_t row = 0; row < rows; ++row) {
        for (std::uint32_t i = 0; i < pixels; ++i)
            ASSERT_EQ(samples[row * run.bytes_per_row / 2 + i], i) << "row " << row;
    }
}

TEST_F(ScanSelfTests, end_when_they_are_cancelled)
{
    std::uint32_t free_memory = scanmem_get_free();
    for (int i = 0; i < 2; ++i) {
        // The cancel is in the queue before the test starts. The second round, and pic_run_tests()
        // below, show that a cancelled test leaves nothing that disturbs the next.
        scantask_msg_send_nowait({.msgType = SMSG_CANCEL});
        EXPECT_EQ(cisx_test(), SCANERR_NONE);
        EXPECT_EQ(scanmem_get_free(), free_memory);
    }
    EXPECT_EQ(pic_run_tests(), SCANERR_NONE);
}

TEST_F(ScanSelfTests, end_when_memory_is_short)
{
    const std::uint32_t free_memory = scanmem_get_free();
    std::vector<void *> others;
    // Each round takes blocks of 64 KiB until at most the given number of MiB plus 64 KiB is free.
    // The blocks are kept between rounds, so each one starts from the shortage of the last.
    for (std::uint32_t left : {16u, 4u, 1u, 0u}) {
        while (scanmem_get_free() > left * MiB + 64 * KiB) {
            // A refused block ends the filling early, and the round runs with whatever is left.
            void *block = mem_malloc_for(scanmem_limiter(), 64 * KiB);
            if (!block)
                break;
            others.push_back(block);
        }
        EXPECT_EQ(pic_run_tests(), SCANERR_NONE) << left;
        // The result isn't compared. What counts is that the test returns, and that the memory
        // adds up at the end.
        cisx_test();
    }
    for (void *other : others)
        scanmem_free(other);
    EXPECT_EQ(scanmem_get_free(), free_memory);
    EXPECT_EQ(pic_run_tests(), SCANERR_NONE);
}

// With this configuration, a prnu of 1024 doubles the pixel and 0 leaves it alone. 60000 doubled
// would be 120000 and stops at 0xFFFF. A dsnu of 100 takes off 100 * 16 = 1600, so 1600 becomes 0
// and 1610 becomes 10.
TEST_F(ScanSelfTests, know_the_shading_arithmetic)
{
    const prnudsnu_config config = pictest_scan_config();
    auto corrected = [&](std::uint32_t pixel, std::uint32_t prnu, std::uint32_t dsnu) {
        constexpr std::uint8_t no_quad = 0;
        return pic_prnudsnu_model(pixel, prnu, dsnu, no_quad, config);
    };
    EXPECT_EQ(corrected(1000, 0, 0), 1000);
    EXPECT_EQ(corrected(1000, 1024, 0), 2000);
    EXPECT_EQ(corrected(60000, 1024, 0), 0xFFFF);
    EXPECT_EQ(corrected(1600, 0, 100), 0);
    EXPECT_EQ(corrected(1610, 0, 100), 10);
}

// On the scan task of the whole printer.
class ScannerSelfTests : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        scantest_register(SCANTEST_AFE, scantest_with_data);  // which has no id of its own
        // Requests are sent only once the scanner reports that it is ready.
        ASSERT_TRUE(wait_until([] {
            std::int32_t state = 0;
            return scands_get("scanner_state", state) == SCANERR_NONE && state == SCANNER_READY;
        }));
    }

    // request_ remembers a single request, so wait for ends() before starting another test.
    void start(scan_test_id test)
    {
        ASSERT_EQ(
            scantask_add_request(
                {.msgType = SMSG_DEBUG, .param1 = SCAN_DBGMSG_TEST, .param2 = test}, request_),
            SCANERR_NONE);
    }
    // The status of a request becomes unknown when the scan task has finished with it. This shows
    // that the test has ended, not what it returned.
    [[nodiscard]] testing::AssertionResult ends()
    {
        return wait_until(
            [&] { return scan_task_queue_status(request_) == scan_request_status::unknown; });
    }

private:
    std::uint32_t request_ = 0;
};

TEST_F(ScannerSelfTests, end_on_the_scan_task)
{
    // The sensor's test comes first and last, to show that it still runs after the others.
    for (scan_test_id test : {SCANTEST_SENSOR, SCANTEST_PIC, SCANTEST_PIE, SCANTEST_AFE,
                              SCANTEST_CISX, SCANTEST_ICETEST, SCANTEST_SENSOR}) {
        start(test);
        EXPECT_TRUE(ends()) << test;
    }
}

// Rows go on coming until the scan task has noticed.
TEST_F(ScannerSelfTests, can_be_cancelled_while_rows_come)
{
    // A lower number is a higher priority in ThreadX, so this thread can send its cancel while the
    // scan task is busy.
    constexpr unsigned above_the_scan_task = 5;
    unsigned previous;
    tx_thread_priority_change(*tx_thread_identify(), above_the_scan_task, &previous);
    for (scan_test_id test : {SCANTEST_PIC, SCANTEST_CISX}) {
        // Cancels after 0, 200, and so on up to 2800 microseconds, which makes 15 different
        // moments for each test.
        for (auto moment = 0us; moment < 3ms; moment += 200us) {
            start(test);
            board.run_for(moment);
            scantask_send_cancel();
            // Spinning keeps this thread on the CPU, so time passes on the board before the scan
            // task can answer the cancel.
            cpu_spin_delay_usec(200);
            EXPECT_TRUE(ends()) << test;
        }
    }
}

// The scan task goes on.
TEST_F(ScannerSelfTests, may_be_unable_to_run)
{
    // Takes the place of scantest_with_data() under the free number.
    scantest_register(SCANTEST_AFE, [] { return SCANERR_HARDWARE; });
    start(SCANTEST_AFE);
    EXPECT_TRUE(ends());
}

TEST_F(ScannerSelfTests, try_the_tables_and_the_dma_of_the_enhancement)
{
    // These tests have no number of their own, so they borrow the free one. That puts them on the
    // scan task, whose queue pie_dma_test() reads.
    scantest_register(SCANTEST_AFE, [] {
        pie_bde_test_memory();
        pie_csc_test_memory();
        pie_tcns_test_memory();
        for (std::uint32_t bits : {8u, 16u}) {
            for (scan_pieout pieout : {PIE_PIXEL_XRGB, PIE_PIXEL_RGBX, PIE_PIXEL_RGB})
                EXPECT_EQ(pie_dma_test(SCAN_CMODE_COLOR, bits, pieout), SCANERR_NONE);
            EXPECT_EQ(pie_dma_test(SCAN_CMODE_MONO, bits, PIE_PIXEL_MONO), SCANERR_NONE);
        }
        return SCANERR_NONE;
    });
    start(SCANTEST_AFE);
    EXPECT_TRUE(ends());
}

TEST_F(ScannerSelfTests, keep_the_sensor_running_until_a_cancel)
{
    start(SCANTEST_FINGER);
    // The finger test doesn't end by itself, so it gets a minute of the board's time before the
    // cancel.
    board.run_for(60s);
    scantask_send_cancel();
    EXPECT_TRUE(ends());
    scands_set("fingertest_cmode", 3);  // neither grey nor colour
    start(SCANTEST_FINGER);
    EXPECT_TRUE(ends()) << "it refuses the colour mode";
}
