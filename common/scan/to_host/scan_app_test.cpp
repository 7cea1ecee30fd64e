// scan_app_test.cpp: sessions of scanning hosts with the whole printer. The scanner makes up its
// pages.
#include "common/scan/to_host/scan_app.h"

#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/to_host/push_scan.h"
#include "common/scan/to_host/scan_wire.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

using namespace testing;

namespace {

// A program on a computer, at a port that is always open.
class scanning_host : public host {
public:
    // The printer sees a connection only while there is something to read. If it closes the pipe
    // with bytes still waiting in `data`, the pipe is connected again at once, so a request sent
    // just before the close isn't lost. With nothing waiting, the next send_bytes() connects.
    explicit scanning_host(port_id id = port_usb, pipe_type type = e_Scan) : host{{}, id, type}
    {
        has_left = false;
        when_closed = [this] {
            is_connected_ = !data.empty();
            if (is_connected_)
                PipeConnect(pipe, false);
        };
    }

    void send_bytes(std::string_view bytes)
    {
        // Stored before the connection is announced, so that the printer finds the bytes when it
        // looks.
        data += bytes;
        if (!std::exchange(is_connected_, true))
            PipeConnect(pipe, false);
    }

    void ask(std::uint32_t message, std::uint32_t cookie = scan_pkt_cookie)
    {
        send_record(scan_pkt_header_t{.cookie = cookie, .message = message});
    }

    void set(const scan_job_settings_t &settings)
    {
        ask(SetScanJobSettings);
        send_record(settings);
    }

    // The next message, taken out of what has come, or none. `body` keeps what belongs to it.
    std::optional<scan_pkt_header_t> next()
    {
        // Nothing is taken out of `answer` until the header and all its `datalength` bytes have
        // come, so half a message gives none and stays for the next call. With datalength 10, the
        // header and the 10 bytes after it are erased.
        byte_reader in{as_byte_span(answer)};
        auto header = scan_wire_read<scan_pkt_header_t>(in);
        if (in.failed() || answer.size() < sizeof header + header.datalength)
            return std::nullopt;
        EXPECT_EQ(header.cookie, scan_pkt_cookie);
        body = answer.substr(sizeof header, header.datalength);
        answer.erase(0, sizeof header + header.datalength);
        return header;
    }

    bool is_served() const { return is_connected_; }

    std::string body;

private:
    template <typename Record>
    void send_record(const Record &record)
    {
        // The buffer has the size of the struct, so the wire form must be exactly as long.
        std::uint8_t bytes[sizeof record];
        byte_writer out{bytes};
        scan_wire_write(out, record);
        send_bytes(as_text(bytes));
    }

    bool is_connected_ = false;
};

constexpr int from_glass = scan_wire_flatbed << scan_wire_source_bit,
              from_feeder_by_hand = scan_wire_feeder_by_hand << scan_wire_source_bit;
constexpr scan_job_settings_t small_page{
    .resolution = 75,
    .flags = from_glass,
    .window = {.top = 0, .left = 0, .bottom = 300, .right = 400}};
// The window counts hundredths of an inch: 300 / 100 * 75 dpi makes 225 rows, and 400 / 100 * 75
// dpi makes 300 pixels.
constexpr int small_page_rows = 225, small_page_pixels = 300;  // 3 inches high, 4 wide
// Without a window and at 600 dpi, the scan lasts long enough to be interrupted on its way.
constexpr scan_job_settings_t long_scan{.resolution = 600, .flags = from_glass};

}  // namespace

class ScanApp : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_until_scans_end());
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
        computer.emplace();
    }

    // Both the scan manager and the job manager have to be at rest. The long limit also covers a
    // silent host, which the printer gives up only after a while.
    [[nodiscard]] testing::AssertionResult wait_until_scans_end()
    {
        return wait_until(
            [] { return scanman_get_state() == SMSTATE_IDLE && sjm_get_active_job_count() == 0; },
            150s);
    }

    // Passes over other messages.
    scan_pkt_header_t wait_for(scanning_host &from, std::uint32_t message)
    {
        std::optional<scan_pkt_header_t> header;
        bool came = wait_until([&] {
            // Only messages that are passed over are counted, not the awaited one. When `answer`
            // runs dry, `header` is empty and the next poll goes on from there.
            while ((header = from.next()) && header->message != message)
                ++others[header->message];
            return header.has_value();
        });
        EXPECT_TRUE(came) << "no message " << message;
        // The made-up status equals none that a test expects, so a comparison after a timeout
        // fails too.
        return header.value_or(scan_pkt_header_t{.status = ~0u});
    }

    std::uint32_t status_of(scanning_host &asked, std::uint32_t request)
    {
        // An answer bears the number of its request, so the same value is sent and waited for.
        asked.ask(request);
        return wait_for(asked, request).status;
    }

    std::uint32_t set(scanning_host &by, const scan_job_settings_t &settings)
    {
        by.set(settings);
        return wait_for(by, SetScanJobSettings).status;
    }

    void start(scanning_host &by, const scan_job_settings_t &settings)
    {
        // A failed ASSERT_EQ leaves only this function; the calling test goes on behind it.
        ASSERT_EQ(status_of(by, LockScanResource), e_Success);
        ASSERT_EQ(set(by, settings), e_Success);
        ASSERT_EQ(status_of(by, StartScanJob), e_Success);
        wait_for(by, e_StartJob);
    }

    void release(scanning_host &by)
    {
        EXPECT_EQ(status_of(by, ReleaseScanResource), e_Success);
        EXPECT_TRUE(wait_until_scans_end());
        // The job can be over before the pipe is closed, so both are awaited before another
        // session begins.
        EXPECT_TRUE(wait_until([&] { return !by.is_served(); }, 150s));
    }

    void expect_good_scan(scanning_host &by)
    {
        start(by, small_page);
        wait_for(by, e_ScanData);
        wait_for(by, e_EndJob);
        release(by);
    }

    // Cancels the scan of a host that takes nothing more.
    void cancel_paused_scan()
    {
        start(*computer, long_scan);
        wait_for(*computer, e_ScanData);
        computer->takes_nothing = true;
        // Time for the printer to get stuck with data that the host doesn't take, so that the
        // cancel meets a session that can't send.
        board.run_for(4s);
        sjm_cancel_current_job();
        ASSERT_TRUE(wait_until_scans_end());
    }

    std::map<std::uint32_t, int> others;  // the messages that were passed over
    std::optional<scanning_host> computer;
};

TEST_F(ScanApp, brings_pages_strip_by_strip)
{
    start(*computer, small_page);
    wait_for(*computer, e_StartSheet);
    wait_for(*computer, e_StartPage);
    std::uint32_t rows = 0;
    // wait_for() would pass over a stray message, so the loop reads them one by one: until
    // e_EndPage, each has to be e_ScanData.
    for (;;) {
        auto header = computer->next();
        if (!header) {
            board.run_for(10ms);
            continue;
        }
        if (header->message != e_ScanData) {
            EXPECT_EQ(header->message, e_EndPage);
            break;
        }
        byte_reader in{as_byte_span(computer->body)};
        auto info = scan_wire_read<scan_data_info_t>(in);
        EXPECT_EQ(info.data_type, SCAN_DATA_TYPE_RGB);
        // Strips follow each other without gap or overlap: after two strips of 16 rows, the third
        // has to begin at row 32.
        EXPECT_EQ(info.row, rows);
        EXPECT_EQ(info.bytes_per_pixel, 3);
        EXPECT_NEAR(info.pixels, small_page_pixels, 30);
        // Rows come with their padding: 300 pixels padded to 304 would take 912 bytes a row.
        EXPECT_EQ(computer->body.size(), sizeof info + info.rows * info.padded_pixels * 3);
        rows += info.rows;
    }
    EXPECT_NEAR(rows, small_page_rows, 10);
    wait_for(*computer, e_EndSheet);
    wait_for(*computer, e_EndJob);
    release(*computer);
}

TEST_F(ScanApp, brings_a_page_as_one_file_and_always_so_over_wifi)
{
    scanning_host phone{port_wifi};
    scan_job_settings_t remote = small_page;
    remote.RemoteScan = 1;
    for (scanning_host *by : {&*computer, &phone}) {
        // The computer has to ask for a file with RemoteScan, while the phone sends the plain
        // settings and gets one because of its port.
        start(*by, by == &phone ? small_page : remote);
        auto header = wait_for(*by, e_ScanData);
        int progress = 0;
        // A message with no more than the scan_data_info_t only reports progress. The first longer
        // one has the whole file behind that record.
        while (header.datalength == sizeof(scan_data_info_t)) {
            ++progress;
            header = wait_for(*by, e_ScanData);
        }
        EXPECT_GT(progress, 3);
        const std::string file = by->body.substr(sizeof(scan_data_info_t));
        // The length is given because the literal contains zero bytes, at the first of which it
        // would end otherwise. 0x4B is 75, once for each direction.
        EXPECT_EQ(file.substr(0, 20),
                  std::string_view("\xFF\xD8\xFF\xE0\0\x10JFIF\0\1\1\1\0\x4B\0\x4B\0\0", 20))
            << "the JFIF header, with 75 dpi";
        picture page = picture::of_jpeg(file);
        EXPECT_THAT(file, EndsWith("\xFF\xD9"));
        EXPECT_EQ(page.planes, 3);
        EXPECT_NEAR(page.height, small_page_rows, 10);
        wait_for(*by, e_EndJob);
        release(*by);
    }
}

// --- requests

TEST_F(ScanApp, answers_what_it_cannot_do)
{
    EXPECT_EQ(status_of(*computer, e_ScanData), e_Unsupported);
    computer->ask(LockScanResource, scan_pkt_cookie + 1);
    EXPECT_EQ(wait_for(*computer, LockScanResource).status, e_Unsupported);
    // Without the scanner, the start is still answered with success, and the refusal follows as
    // e_AbortJob.
    EXPECT_EQ(status_of(*computer, StartScanJob), e_Success);
    EXPECT_EQ(wait_for(*computer, e_AbortJob).status, e_Success);
    EXPECT_EQ(set(*computer, small_page), e_Fail);
    EXPECT_EQ(status_of(*computer, GetPlatformString), e_Success);
    EXPECT_THAT(computer->body, StartsWith("endian: LSB\r\nadf: "));

    ASSERT_EQ(status_of(*computer, LockScanResource), e_Success);
    EXPECT_EQ(status_of(*computer, LockScanResource), e_Fail);
    scanning_host second{port_network};
    // The second host is turned away with a busy answer to LockScanResource, although it has asked
    // for something else.
    second.ask(GetPlatformString);
    EXPECT_EQ(wait_for(second, LockScanResource).status, e_Busy);
    second.has_left = true;
    EXPECT_TRUE(wait_until([&] { return !second.is_served(); }));

    scan_job_settings_t senseless = small_page;
    senseless.gamma = 9;
    // Bad settings end the job, but the host still has to release the scanner. The good scan
    // afterwards shows that nothing of the failed session is left.
    EXPECT_EQ(set(*computer, senseless), e_BadValue);
    EXPECT_EQ(wait_for(*computer, e_AbortJob).status, e_Success);
    release(*computer);
    expect_good_scan(*computer);
}

TEST_F(ScanApp, goes_on_when_the_next_request_comes_at_once)
{
    start(*computer, long_scan);
    wait_for(*computer, e_StartPage);
    for (int i = 0; i < 2; ++i) {  // during the scan, then before another has begun
        // Both requests are sent together, so the lock already waits while the old job is being
        // ended. The printer has to finish that job before it reads on; otherwise the lock would
        // be refused like a second one in the same session.
        computer->ask(ReleaseScanResource);
        computer->ask(LockScanResource);
        EXPECT_EQ(wait_for(*computer, ReleaseScanResource).status, e_Success);
        EXPECT_EQ(wait_for(*computer, LockScanResource).status, e_Success);
    }
    release(*computer);
}

// The panel shows a notice each time, and the next key only ends that.
TEST_F(ScanApp, tells_the_panel_only_once_of_an_empty_feeder_while_a_host_goes_on_asking)
{
    // Static, because the observer's callback is a plain function pointer, and its lambda can't
    // capture a local variable.
    static int notices = 0;
    Observer_t panel{.update = [](Observer_t *, Subject_t *) {
        if (scanapp_get_event() == SCANAPP_NO_PAPER)
            ++notices;
    }};
    scanapp_attach_observer(&panel);
    // The questions go on for at least 100 s, longer than the pause of 60 s below. So it is the
    // silence between two questions that brings a new notice, not the time since the last notice.
    for (int i = 0; i < 50; ++i) {
        EXPECT_EQ(status_of(*computer, GetADFStatus), e_Success);
        board.run_for(2s);
    }
    EXPECT_EQ(notices, 1);
    board.run_for(60s);
    status_of(*computer, GetADFStatus);
    EXPECT_EQ(notices, 2);
}

TEST_F(ScanApp, leaves_the_scanner_to_others_while_a_host_drips_a_file)
{
    ASSERT_EQ(status_of(*computer, LockScanResource), e_Success);
    computer->send_bytes("#!siq\n");
    // One byte each 1.5 s, for 30 s, keeps the file coming without an end. The cancel then has to
    // free the job within a second, without waiting for the rest of the file.
    for (int i = 0; i < 20; ++i) {
        board.run_for(1500ms);
        computer->send_bytes("#");
    }
    sjm_cancel_current_job();
    EXPECT_TRUE(board.wait_until([] { return sjm_get_active_job_count() == 0; }, 1s));
}

TEST_F(ScanApp, lets_others_scan_beside_a_host_that_only_asks)
{
    scanning_host second{port_network};
    // Asking for the platform doesn't take the scanner, so the second host can still lock it.
    EXPECT_EQ(status_of(*computer, GetPlatformString), e_Success);
    EXPECT_EQ(status_of(second, LockScanResource), e_Success);

    // The second host keeps the scanner, and only asks. Returns what the first one is told
    // meanwhile.
    auto ask_now_and_then = [&](std::uint32_t wish) {
        // Up to five rounds of 50 s, ended early by any answer but e_Busy. The second host asks in
        // each round, so it never falls silent. The first one's refusal comes as LockScanResource
        // whatever its wish was, so that is the message to wait for.
        std::uint32_t status = e_Busy;
        for (int i = 0; i < 5 && status == e_Busy; ++i) {
            board.run_for(50s);
            // Somebody connects in vain, but doesn't ask for the scanner.
            host_places::scan_connection.want();
            second.ask(GetADFStatus);
            computer->ask(wish);
            status = wait_for(*computer, LockScanResource).status;
        }
        return status;
    };
    EXPECT_EQ(ask_now_and_then(GetADFStatus), e_Busy) << "nobody wants to scan";
    EXPECT_EQ(status_of(*computer, LockScanResource), e_Busy);
    EXPECT_EQ(ask_now_and_then(GetADFStatus), e_Busy) << "somebody has tried once";
    // Only now does the first host ask for the scanner again and again, and that takes it from a
    // host that holds it without scanning. Neither other questions nor the single try above were
    // enough.
    EXPECT_EQ(ask_now_and_then(LockScanResource), e_Success);
}

// --- ends before the end

enum class stage { locked, prepared, scanning, done };
enum class cut { host_cancels, panel_cancels, host_releases, host_goes, host_is_silent };

class ScanAppEnds : public ScanApp, public WithParamInterface<std::tuple<stage, cut>> {};

std::string name_of_end(const TestParamInfo<ScanAppEnds::ParamType> &info)
{
    // Indexed by the enumerators' values, so both lists have to keep the order of `stage` and
    // `cut`. For example, stage::scanning and cut::host_goes give "scanning_host_goes".
    constexpr const char *stages[] = {"locked", "prepared", "scanning", "done"};
    constexpr const char *cuts[] = {"host_cancels", "panel_cancels", "host_releases", "host_goes",
                                    "host_is_silent"};
    const auto [reached, how] = info.param;
    return std::string{stages[int(reached)]} + "_" + cuts[int(how)];
}

// Four stages with five ways to end make 20 tests.
INSTANTIATE_TEST_SUITE_P(Stages, ScanAppEnds,
                         Combine(Values(stage::locked, stage::prepared, stage::scanning,
                                        stage::done),
                                 Values(cut::host_cancels, cut::panel_cancels, cut::host_releases,
                                        cut::host_goes, cut::host_is_silent)),
                         name_of_end);

TEST_P(ScanAppEnds, free_the_scanner_and_all_memory)
{
    const auto [reached, how] = GetParam();
    // A whole scan comes first, so that memory which is allocated once and then kept isn't taken
    // for a leak.
    expect_good_scan(*computer);
    const std::uint32_t free_before = mem_get_free_size();

    ASSERT_EQ(status_of(*computer, LockScanResource), e_Success);
    // The comparisons rely on the order of `stage`: `done` passes through the settings and the
    // start as well. Only `scanning` takes the long scan, so that the end comes in the middle of a
    // page.
    if (reached >= stage::prepared) {
        ASSERT_EQ(set(*computer, reached == stage::scanning ? long_scan : small_page), e_Success);
    }
    if (reached >= stage::scanning) {
        computer->ask(StartScanJob);
        wait_for(*computer, reached == stage::done ? e_EndJob : e_StartPage);
    }
    switch (how) {
    case cut::host_cancels:
        computer->ask(CancelScanJob);
        // At the other stages no e_AbortJob is demanded; release() passes over one that comes.
        if (reached == stage::scanning)
            wait_for(*computer, e_AbortJob);
        release(*computer);
        break;
    case cut::panel_cancels:
        sjm_cancel_current_job();
        ASSERT_TRUE(wait_until_scans_end()) << "before the host releases it";
        release(*computer);
        break;
    case cut::host_releases:
        release(*computer);
        break;
    case cut::host_goes:
        computer->has_left = true;
        ASSERT_TRUE(wait_until_scans_end());
        // The same host is needed again for the good scan at the end.
        computer->has_left = false;
        break;
    case cut::host_is_silent:
        // Nothing is sent here, so the printer has to give up the host by itself.
        ASSERT_TRUE(wait_until_scans_end());
        break;
    }
    EXPECT_TRUE(wait_until([&] { return !computer->is_served(); }, 150s));
    // Messages left over from the ended session would otherwise be read as answers in the next
    // one.
    computer->answer.clear();
    EXPECT_NEAR(mem_get_free_size(), free_before, 1000);
    expect_good_scan(*computer);
}

TEST_F(ScanApp, tells_a_host_that_has_paused_of_a_cancel)
{
    cancel_paused_scan();
    computer->takes_nothing = false;
    // The message couldn't be delivered while the host took nothing, so the printer has to keep it
    // until the host reads again.
    EXPECT_EQ(wait_for(*computer, e_AbortJob).status, e_Success);
    release(*computer);
}

TEST_F(ScanApp, serves_the_next_host_when_one_pauses_after_its_job_was_cancelled)
{
    cancel_paused_scan();
    // The first host still takes nothing and hasn't released the scanner, which mustn't keep out a
    // host at another port.
    scanning_host next{port_network};
    expect_good_scan(next);
}

TEST_F(ScanApp, serves_a_program_that_starts_again_after_its_job_was_cancelled)
{
    cancel_paused_scan();
    computer->takes_nothing = false;
    // The program begins with a new lock instead of a release. wait_for() passes over what is left
    // of the old job.
    expect_good_scan(*computer);
}

// --- more than one pass

TEST_F(ScanApp, asks_the_user_to_turn_the_sheets)
{
    scan_job_settings_t both_sides = small_page;
    both_sides.flags = from_feeder_by_hand;
    start(*computer, both_sides);
    wait_for(*computer, e_TurnOriginals);
    EXPECT_EQ(scanapp_get_event(), SCANAPP_WAITING_FOR_USER_INPUT);
    EXPECT_TRUE(scanapp_get_duplex_scan());
    // wait_for() counted the page's end while it waited for the question, so exactly one side has
    // been scanned by then.
    EXPECT_EQ(others[e_EndPage], 1);
    // The three rounds make the user 135 s late, and the job has to outlast that.
    for (int i = 0; i < 3; ++i) {  // he is slow, and presses START before they lie in the feeder
        board.run_for(45s);
        order("press start");
    }
    scanapp_user_feedback(scanapp_next_page);
    wait_for(*computer, e_TurnOriginalsDone);
    wait_for(*computer, e_EndJob);
    // The second pass has added the other side of the sheet.
    EXPECT_EQ(others[e_EndPage], 2);
    release(*computer);
}

TEST_F(ScanApp, ends_the_scan_when_a_print_job_hides_the_question_from_the_user)
{
    // Without paper, the print job stops at once and its paper-out status takes the panel, so
    // nobody can answer the question about the sheets.
    order("unload");
    test_job of_somebody_else{{test_page{}}};
    ASSERT_TRUE(wait_for_status(status_paper_out));
    scan_job_settings_t both_sides = small_page;
    both_sides.flags = from_feeder_by_hand;
    start(*computer, both_sides);
    wait_for(*computer, e_TurnOriginals);
    board.run_for(2min);
    // With no answer for two minutes the scan ends by itself, as a regular end with the pages it
    // has.
    wait_for(*computer, e_EndJob);
    // The print job still waits for paper, and the printer gets idle only after it has been
    // printed.
    order("load auto");
    release(*computer);
    ASSERT_TRUE(wait_until_idle());
}

TEST_F(ScanApp, refuses_push_scans_that_no_host_understands)
{
    push_scan_cmd_t wanted{.resolution = scan_300_dpi,
                           .color = scan_file_color::color,
                           .document_size = scan_file_size::a5,
                           .source = push_scan_automatic};
    // All other values are in range, so each refusal is due to the one value that was changed. The
    // command is put right again before the source is spoilt.
    wanted.command = push_scan_command + 1;
    EXPECT_EQ(usb_push_scan(wanted), -1);
    wanted.command = push_scan_command;
    wanted.source = push_scan_source{push_scan_automatic + 1};
    EXPECT_EQ(usb_push_scan(wanted), -1);
    // A refused command returns before the flag is touched.
    EXPECT_FALSE(scanapp_is_push_multipage());
}
