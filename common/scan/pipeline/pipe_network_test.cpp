// pipe_network_test.cpp: rows that leave the pipeline for a developer's host, and rows that come
// from one.
#include <gmock/gmock.h>

#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/manager/scanlib_parts.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/pipeline/pipe_tap.h"
#include "common/scan/sensor/scan_lines_fixture.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scandbg.h"
#include "testing/loopback.h"

namespace {

using testing::Each;
using testing::HasSubstr;

// For the first channel: see pipe_tap.h and pipenet.h.
constexpr std::uint16_t tap_port = 50210, rows_port = 50420;

class pipe_network_test : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        // The mechanism stands still under the picture, so there is no white to calibrate with.
        scan_set_debug_flag(SCAN_CONFIG_NOCAL, true);
        board.scan().connect(glass);
        start_loopback();
        wait_for_scanner();
    }

    // Without a client, as "scan start" does.
    void start_scan()
    {
        settings = scanplat_new_mono_scan_scanvar();
        // The area is in hundredths of an inch: 424 * 300 / 100 gives the 1272 pixels.
        scanvar_set_area(*settings, {0, 0, 424, 300});  // 1272 by 900 pixels at 300 dpi
        std::uint32_t id;
        ASSERT_EQ(scantask_scan_start(settings, id), SCANERR_NONE);
        task = id;
    }
    // A task that the queue no longer knows has ended, whatever its result was.
    bool is_done() { return scan_task_queue_status(task) == scan_request_status::unknown; }

    test_glass glass;
    scanvar *settings = nullptr;
    std::uint32_t task = 0;
};

TEST_F(pipe_network_test, sends_a_stages_rows_to_a_host)
{
    pipe_tap_set_address(tm_ipv4(127, 0, 0, 1));
    pipe_set_pipetap(PIPETAP_PIE);
    // Listens before the scan starts, because it is the pipeline that connects to the host.
    test_socket host = test_socket::listen(tap_port);
    start_scan();
    test_socket rows = host.accept();
    const std::string header = rows.read_through("\r\n\r\n");
    EXPECT_THAT(header, HasSubstr("pipetap/2.0\r\n"));
    EXPECT_THAT(header, HasSubstr("data_type: mono\r\n"));
    EXPECT_THAT(header, HasSubstr("pixels_per_row: 1280\r\n")) << "whole units of the DMA";
    // 900 rows need 57 strips of 16, which makes 912; a mono pixel is one byte, so 1280 * 912 =
    // 1,167,360 bytes are due.
    EXPECT_EQ(rows.read_to_end().size(), 1280u * 912) << "900 rows, in whole strips of 16";
}

TEST_F(pipe_network_test, gives_up_a_host_that_stops_reading)
{
    pipe_tap_set_address(tm_ipv4(127, 0, 0, 1));
    pipe_set_pipetap(PIPETAP_PIC);
    test_socket host = test_socket::listen(tap_port);
    start_scan();
    // Never read, but kept in scope: the connection stays open while its buffers fill up, which is
    // the case under test. Closing it would be a different one.
    test_socket rows = host.accept();
    // The scan has to end by itself, with the host still connected and silent.
    EXPECT_TRUE(board.wait_until([this] { return is_done(); }, 60s));
}

// The rows go through PIE as if the sensor had sent them.
TEST_F(pipe_network_test, takes_rows_from_a_host)
{
    constexpr std::uint32_t width = 640;
    static constexpr std::uint32_t height = 160;
    // Static, because the two callbacks capture nothing and still have to reach these.
    static std::vector<SCANERR> results;
    static std::string received;
    static const std::uint32_t request = scandbg_next_msgid();
    scandbg_register_user_debug(request, [](std::uint32_t, std::uint32_t, void *param3) {
        auto *sv = static_cast<scanvar *>(param3);
        scanvar_push(sv);
        scanlib_begin_run(sv->scan_callback_fn);
        const pipe_rows rows = pipe_calc_rows(height);
        // Both results are recorded even when the start fails, so the wait for two entries below
        // ends and the check shows the error. What was set up before is undone in reverse order.
        results.push_back(pipe_start(width, rows, PIPE_FLAG_NETREAD));
        results.push_back(pipe_wait());
        pipe_close();
        scanlib_end_run();
        scanvar_pop();
        return SCANERR_NONE;
    });
    scanvar *sv = scanplat_new_mono_scan_scanvar();
    // The test expects the very value it sent, so nothing may correct the picture on its way.
    scanvar_disable_iq(*sv);
    scanvar_set_pixel_area(*sv, {0, 0, width, height});
    scanvar_set_callback(*sv, [](const scan_msg_t &message) {
        if (message.msgType == SMSG_PLANE_DATA) {
            const scan_rows rows = scan_rows_of(message);
            received.append(reinterpret_cast<char *>(rows.data), rows.rows * width);
            // The rows belong to the client once they are delivered, so they are freed here after
            // copying.
            mem_free(rows.data);
        }
        return SCANERR_NONE;
    });
    std::uint32_t id;
    scantask_add_request({.msgType = SMSG_DEBUG, .param1 = request, .param3 = sv}, id);
    // Gives the scan task time to take the request and open its port, to which the test connects
    // next.
    board.run_for(100ms);
    test_socket host = test_socket::connect(rows_port);
    ASSERT_TRUE(host.is_open());
    constexpr std::uint32_t bytes_per_pixel = 2;
    // Two equal bytes make a sample of 0x8080 in either byte order. 640 * 160 pixels are 204,800
    // bytes here, and 102,400 when they come back with one byte each.
    EXPECT_TRUE(host.write(std::string(bytes_per_pixel * width * height, '\x80')));
    // The second result comes after pipe_wait(), so the received rows are complete when they are
    // checked.
    ASSERT_TRUE(board.wait_until([] { return results.size() == 2; }));
    EXPECT_THAT(results, Each(SCANERR_NONE));
    EXPECT_EQ(received.size(), width * height);
    EXPECT_THAT(received, Each('\x80'));
}

}  // namespace
