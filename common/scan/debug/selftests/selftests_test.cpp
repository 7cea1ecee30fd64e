#include "common/base/memory/mlimiter.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/debug/selftests/cisxtest.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanmem.h"
#include "testing/printer_test.h"

class ScanSelfTests : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        scanmem_init();
        scands_init();
        mlimiter_start(scanmem_limiter());
        scos_mq_init(scantask_get_msgq(), "/scantask", 200);
        pic_onetime_init();
        cisx_onetime_init();
        icetest_onetime_init();
    }
};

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

TEST_F(ScanSelfTests, end_when_they_are_cancelled)
{
    std::uint32_t free_memory = scanmem_get_free();
    for (int i = 0; i < 2; ++i) {
        scantask_msg_send_nowait({.msgType = SMSG_CANCEL});
        EXPECT_EQ(cisx_test(), SCANERR_NONE);
        EXPECT_EQ(scanmem_get_free(), free_memory);
    }
    EXPECT_EQ(pic_run_tests(), SCANERR_NONE);
}

TEST_F(ScanSelfTests, know_the_shading_arithmetic)
{
    prnudsnu_config config = pic_prnudsnu_config_init();
    config.prnu_mult = 64;
    config.prnu_shift = 1;
    EXPECT_EQ(pic_prnudsnu_model(1000, 0, 0, 0, config), 1000);
    EXPECT_EQ(pic_prnudsnu_model(1000, 1024, 0, 0, config), 2000);
    EXPECT_EQ(pic_prnudsnu_model(60000, 1024, 0, 0, config), 0xFFFF);
    config.dsnu_mult = 32;
    config.dsnu_shift = 1;
    EXPECT_EQ(pic_prnudsnu_model(1600, 0, 100, 0, config), 0);
    EXPECT_EQ(pic_prnudsnu_model(1610, 0, 100, 0, config), 10);
}

// On the scan task of the whole printer.
class ScannerSelfTests : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        scantest_register(SCANTEST_AFE, scantest_with_data);
        ASSERT_TRUE(wait_until([] {
            std::int32_t state = 0;
            return scands_get("scanner_state", state) == SCANERR_NONE && state == SCANNER_READY;
        }));
    }

    void start(scan_test_id test)
    {
        std::uint32_t request;
        ASSERT_EQ(scantask_add_request(
                      {.msgType = SMSG_DEBUG, .param1 = SCAN_DBGMSG_TEST, .param2 = test}, request),
                  SCANERR_NONE);
        request_ = request;
    }
    [[nodiscard]] bool ends()
    {
        return wait_until(
            [&] { return scan_task_queue_status(request_) == scan_request_status::unknown; });
    }

private:
    std::uint32_t request_ = 0;
};

TEST_F(ScannerSelfTests, run_between_scans)
{
    for (scan_test_id test : {SCANTEST_SENSOR, SCANTEST_PIC, SCANTEST_AFE, SCANTEST_CISX,
                              SCANTEST_ICETEST, SCANTEST_SENSOR}) {
        start(test);
        EXPECT_TRUE(ends()) << test;
    }
}

TEST_F(ScannerSelfTests, keep_the_sensor_running_until_a_cancel)
{
    start(SCANTEST_FINGER);
    board.run_for(60s);
    scantask_send_cancel();
    EXPECT_TRUE(ends());
    scands_set("fingertest_cmode", 3);
    start(SCANTEST_FINGER);
    EXPECT_TRUE(ends()) << "it refuses the colour mode";
}
