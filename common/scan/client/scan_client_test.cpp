// scan_client_test.cpp: the scans of a client from request to end, the area that they have on the
// glass and on sheets, and the queue in which their pages wait.
#include "common/scan/client/scan_client.h"

#include "common/base/threads/threads.h"
#include "common/scan/client/page_queue.h"
#include "common/scan/client/scan_area.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/to_host/scan_wire.h"
#include "machine/scanner/scan_mechanism.h"

namespace {

// Passed as it is or negated, so that a call shows whether the request may queue behind another
// job or has to be refused at once.
constexpr bool waits_its_turn = true;  // for request()

// Scans one page, or more, and remembers what was called.
class test_application : public scan_client {
public:
    // The queue is registered with the router under this id, and the grant is asked for under it,
    // so the messages of a job arrive in this object's own queue.
    static constexpr MODULE_ID id = SMJOB_SCAN_APP_ID;

    test_application() : scan_client{id, resource_network_scan}
    {
        // The size goes in as bytes although the storage is declared in words: room for 20
        // messages.
        tx_queue_create(queue_, "application", message_words, storage_, sizeof storage_);
        // The router keeps working with the address of a member, so the object must stay where it
        // is for as long as messages can come.
        router_register_queue(id, &queue_);
        rm_register_resource(resource_network_scan, id);
    }

    // Handles messages until one of that type was handled, or the job has ended.
    bool run_until(std::uint32_t type)
    {
        // The loop looks at the type before anything was received, so the message starts out
        // zeroed.
        MESSAGE message{};
        // The type is compared after handle() has run, so the caller goes on when the application
        // has already reacted to that message. An end stops the loop too: a result of true doesn't
        // prove that the message ever came.
        while (message.msgType != type && ends.empty()) {
            // The minute counts anew for each message. Only a full minute of silence gives false.
            if (tx_queue_receive(queue_, &message, 60 * TX_TICKS_PER_SECOND) != TX_SUCCESS)
                return false;
            EXPECT_TRUE(handle(message));
        }
        return true;
    }

    // Leaves by an end in ends or by a minute of silence. An end that is still recorded from an
    // earlier job makes it return before it handles anything, so ends must be cleared before the
    // next request.
    void run_until_end()
    {
        constexpr std::uint32_t no_message = MSG_LAST_MSG;  // none has this type
        ASSERT_TRUE(run_until(no_message)) << "the job never ended";
    }

    // No second end follows.
    void expect_silence()
    {
        // Reads on until a whole second passes without a message, so that a late one still has the
        // chance to cause a second end. What handle() answers doesn't matter here.
        MESSAGE message;
        while (tx_queue_receive(queue_, &message, TX_TICKS_PER_SECOND) == TX_SUCCESS)
            handle(message);
        EXPECT_EQ(ends.size(), 1u);
    }

    // Called at each grant, not at the request, so a test can look at the scanner's state at that
    // moment or give back settings that are wrong or null.
    std::function<scanvar *()> make_settings = scanplat_new_smjob_mono_scan_scanvar;
    // Counted down by pass_ended() and not set back. With 2, the first pass leaves 1 and starts
    // again, the second leaves 0 and finishes; a later job goes to -1 and finishes after one pass.
    int passes = 1;
    // With false the grant is left unused, and the test calls start() itself.
    bool starts_at_once = true;

    // Sums up all rows since it was last cleared, over every page and pass.
    std::uint32_t bytes = 0;
    int pages = 0;
    std::vector<scan_end> ends;
    SCANERR reason = SCANERR_NONE;
    int interruptions = 0;

private:
    void granted(const job_resources &) override
    {
        // The wait comes before the settings are made. The test at power-on depends on this order:
        // its maker reads the scanner's state and expects it to be past SMSTATE_NONE.
        wait_for_self_test();
        if (starts_at_once)
            start(make_settings());
    }
    // Has to come before the first rows, which carry a count of rows only; their bytes are worked
    // out from this size.
    void page_size(const scan_page_size &size) override { size_ = size; }
    void page_begins() override {}
    void rows(scan_rows rows) override
    {
        bytes += rows.rows * size_.bytes_per_row();
        // The rows belong to the application once it gets them. Without this the comparisons of
        // free memory after a scan would fail.
        mem_free(rows.data);
    }
    void page_ends() override { ++pages; }
    void pass_ended() override
    {
        // Only a pass that came to its end gets here, and the job stays open until one of the two
        // is called. start_again() scans within the same job, without a new request.
        if (--passes > 0)
            start_again();
        else
            finish();
    }
    void ended(scan_end how) override
    {
        // Each end is appended rather than stored, so that a second one shows up in the tests as a
        // longer list.
        ends.push_back(how);
        reason = failure();
    }
    void interrupted() override { ++interruptions; }

    scan_page_size size_{};
    tx_queue queue_;
    std::uint32_t storage_[20 * message_words];
};

using testing::ElementsAre;

}  // namespace

// Starts each test with a scanner that has settled, so that what a test measures, free memory
// above all, isn't disturbed by the scanner's own start.
class ScanClient : public scan_test {
protected:
    void SetUp() override
    {
        // The base brings up the board and the modules, which the application's constructor needs
        // for its queue and its registrations.
        scan_test::SetUp();
        application = new test_application;  // never deleted: a scan_client lasts forever
        wait_for_scanner();
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    void expect_good_scan()
    {
        // An old end would stop run_until_end() at once, and old bytes could hide a scan that
        // brought none.
        application->ends.clear();
        application->bytes = 0;
        ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
        application->run_until_end();
        EXPECT_THAT(application->ends, ElementsAre(scan_end::completed));
        EXPECT_GT(application->bytes, 1'000'000u) << "the rows of a page";
        // The application hears of the end before the scanner is at rest, so the jobs are counted
        // only after this wait.
        wait_for_scanner();
        EXPECT_EQ(sjm_get_active_job_count(), 0u);
    }

    test_application *application;
};

using ScanClientAtPowerOn = scan_test;

// Uses the plain fixture, since SetUp() of ScanClient waits for the scanner and the request would
// then never meet the self test.
TEST_F(ScanClientAtPowerOn, begins_when_the_scanner_has_tested_itself)
{
    auto *application = new test_application;
    // Stays SMSTATE_NONE unless the maker runs, so the last check also fails if no settings were
    // ever asked for.
    smstate state = SMSTATE_NONE;
    application->make_settings = [&] {
        state = scanman_get_state();
        return scanplat_new_smjob_mono_scan_scanvar();
    };
    scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
    application->run_until_end();
    EXPECT_NE(state, SMSTATE_NONE);
}

TEST_F(ScanClient, scans_twice_in_one_job)
{
    // Taken after SetUp(), so what the application itself holds is in both figures and only a leak
    // of the job makes a difference.
    std::uint32_t free_before = mem_get_free_size();
    application->passes = 2;
    expect_good_scan();
    EXPECT_EQ(application->pages, 2);
    EXPECT_EQ(mem_get_free_size(), free_before);
    // A job of two passes must leave the client ready for an ordinary one.
    expect_good_scan();
}

struct end_case {
    // Becomes part of the test's name, so it has to be unique and may hold only letters, digits
    // and underscores.
    const char *name;
    std::uint32_t after = 0;  // the message that the application handles before; 0: none
    bool by_panel = false;    // else by the application
};

class ScanClientCancel : public ScanClient, public testing::WithParamInterface<end_case> {};

// The cases follow the messages of a job in their order, so that the cancel meets each stage once;
// the panel's cancel is tried at two of them.
INSTANTIATE_TEST_SUITE_P(
    Stages, ScanClientCancel,
    testing::Values(
        end_case{.name = "before_the_grant"},
        end_case{.name = "with_the_grant_alone", .after = MSG_RESOURCES},
        end_case{.name = "with_the_start_on_its_way", .after = MSG_ACKRECIPE},
        end_case{.name = "before_the_page", .after = MSG_SCAN_SIZE},
        end_case{.name = "in_the_page", .after = MSG_SCAN_PLANEDATA},
        end_case{.name = "after_the_page", .after = MSG_SCAN_PAGEEND},
        end_case{.name = "by_the_panel_at_the_start", .after = MSG_ACKRECIPE, .by_panel = true},
        end_case{
            .name = "by_the_panel_in_the_page", .after = MSG_SCAN_PLANEDATA, .by_panel = true}),
    [](const auto &info) { return info.param.name; });

TEST_P(ScanClientCancel, ends_the_job_once_and_frees_all)
{
    std::uint32_t free_before = mem_get_free_size();
    ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
    if (GetParam().after) {
        // If the job had already ended by itself, this would pass as well, but the list of ends
        // below would then not hold the one cancel.
        ASSERT_TRUE(application->run_until(GetParam().after));
    }
    // The panel goes through the job manager and the application through its own method. Both ways
    // must lead to the same single end.
    if (GetParam().by_panel)
        sjm_cancel_current_job();
    else
        application->cancel();
    application->run_until_end();
    EXPECT_THAT(application->ends, ElementsAre(scan_end::cancelled));
    // How often the application is told depends on the stage, so only the least number is fixed.
    EXPECT_GE(application->interruptions, 1);
    // Comes before the next scan, which clears ends.
    application->expect_silence();
    wait_for_scanner();
    // Buffers may be on their way until the scanner has settled, so the memory is compared only
    // after the wait.
    EXPECT_EQ(mem_get_free_size(), free_before);
    expect_good_scan();
}

TEST_F(ScanClient, waits_while_another_scans_or_is_refused)
{
    // The fixture's own client takes the scanner here and keeps it until its grant is returned
    // further down.
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));

    ASSERT_TRUE(application->request(ejob_SmJobScanApp, !waits_its_turn));
    // No message has been handled since the first request, so that one is still open and the
    // second is turned down by the return value. The first was accepted and gets its refusal
    // later, as an end.
    EXPECT_FALSE(application->request(ejob_SmJobScanApp, !waits_its_turn)) << "one at a time";
    application->run_until_end();
    EXPECT_THAT(application->ends, ElementsAre(scan_end::refused));

    application->ends.clear();
    ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
    // Gives the other threads time to put the request in line, so that the cancel meets a job that
    // waits and not one that has just been sent.
    board.run_for(1s);
    application->cancel();  // while it waits
    application->run_until_end();
    EXPECT_THAT(application->ends, ElementsAre(scan_end::cancelled));

    application->ends.clear();
    ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
    board.run_for(1s);
    // Finishing the scan and giving back the grant are two steps. The waiting job can run to its
    // end only after them.
    client->finish();
    client->return_grant();
    application->run_until_end();
    EXPECT_THAT(application->ends, ElementsAre(scan_end::completed));
}

TEST_F(ScanClient, fails_with_settings_that_fit_no_scan)
{
    std::uint32_t free_before = mem_get_free_size();
    // The first maker gives no settings at all, the second gives settings whose area starts 5000
    // hundredths of an inch to the side. Neither captures anything, so both convert to plain
    // function pointers.
    scanvar *(*makers[])() = {[]() -> scanvar * { return nullptr; },
                              [] {
                                  scanvar *settings = scanplat_new_smjob_mono_scan_scanvar();
                                  scanvar_set_document_source(*settings, SCAN_DOC_ADF);
                                  // Far beside the sensor.
                                  settings->user_area_hinch = {5000, 0, 100, 100};
                                  return settings;
                              }};
    for (auto make : makers) {
        application->ends.clear();
        application->make_settings = make;
        ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
        application->run_until_end();
        EXPECT_THAT(application->ends, ElementsAre(scan_end::failed));
        // Both mistakes must be told as wrong settings, so that they can be told apart from a
        // faulty scanner or want of memory, which also end as failed.
        EXPECT_EQ(application->reason, SCANERR_INVALID_PARAM);
        wait_for_scanner();
    }
    EXPECT_EQ(mem_get_free_size(), free_before);
    // The faulty maker is still in place and has to be replaced before a good scan. Colour shows
    // that recovery isn't bound to the mono settings.
    application->make_settings = scanplat_new_smjob_color_scan_scanvar;
    expect_good_scan();
}

TEST_F(ScanClient, fails_while_the_scanner_is_out_of_service)
{
    // Set before the request, so the job never finds a working scanner. It must end as failed, and
    // not as refused, which is kept for a busy scanner, a full line or the power going off.
    scan_set_hw_error(ScannerHWError_MotorMoveProblem);
    ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
    application->run_until_end();
    EXPECT_THAT(application->ends, ElementsAre(scan_end::failed));
}

TEST_F(ScanClient, takes_settings_that_come_after_the_end)
{
    application->starts_at_once = false;
    ASSERT_TRUE(application->request(ejob_SmJobScanApp, waits_its_turn));
    // The scanner is now granted, but nothing has been started, so finish() ends a job without a
    // scan.
    ASSERT_TRUE(application->run_until(MSG_ACKRECIPE));
    // No message is handled before the next check, so finish() has to report the end by itself.
    application->finish();
    EXPECT_THAT(application->ends, ElementsAre(scan_end::completed));
    // Measured before the settings are made. start() takes them over and must delete them even
    // though no job is left to use them.
    std::uint32_t free_before = mem_get_free_size();
    application->start(scanplat_new_smjob_mono_scan_scanvar());
    EXPECT_EQ(mem_get_free_size(), free_before);
}

class ScanArea : public scan_test {
protected:
    // Set in the constructor because the fixture's SetUp() runs later and needs to know it.
    ScanArea() { has_mechanism = true; }  // it knows the glass
};

TEST_F(ScanArea, reaches_the_far_edges_of_the_glass)
{
    wait_for_scanner();
    scanvar *settings = scanplat_new_smjob_mono_scan_scanvar();
    // The region reaches to 910 across and 1220 down, further than the glass. Only the far edges
    // of the result are checked, as the near ones may be moved to the sensor's own origin.
    const scan_rectangle area = scan_area_for_sensor(*settings, {10, 20, 900, 1200});
    scanvar_delete(settings);
    // What lies beyond the bed's far margins is cut off: see the table in the product's bed.cpp.
    EXPECT_EQ(area.x + area.width, 862);
    EXPECT_EQ(area.y + area.height, 1169);
}

TEST_F(ScanArea, ends_at_the_edge_of_a_sheet_in_the_feeder)
{
    wait_for_scanner();
    scanvar *settings = scanplat_new_smjob_mono_scan_scanvar();
    scanvar_set_document_source(*settings, SCAN_DOC_ADF);
    // The sensor sees the region's left edge last. It stays where it is, however wide the region.
    auto left_edge = [=](std::int32_t width) {
        // Sensor coordinates run against the sheet's in the feeder, so the region's left edge is
        // the far end, x plus width, of the result.
        const scan_rectangle area = scan_area_for_sensor(*settings, {300, 0, width, 400});
        return area.x + area.width;
    };
    // From 300, a width of 850 would reach to 1150, while 550 ends at 850, the width of a Letter
    // sheet. What is cut off must come from the region's right side and leave the left edge alone.
    EXPECT_EQ(left_edge(850), left_edge(550));
    const std::int32_t widest = scan_job_settings_t{}.window.right;  // that hosts ask for
    EXPECT_EQ(scan_area_for_sensor(*settings, {0, 0, widest, 400}).width, widest);
    scanvar_delete(settings);
}

constexpr std::int32_t square_size = 10;  // in hundredths of an inch

// A Letter sheet, cut short, with a dark square around this place.
std::shared_ptr<const machine::picture> sheet_with_square(std::int32_t x, std::int32_t y)
{
    constexpr std::int32_t width = 850, height = 400, half = square_size / 2;
    std::vector<std::uint8_t> samples(width * height, 255);
    // The square covers 5 samples before the place and 4 after it: for x = 60, y = 50 these are
    // columns 55 to 64 and rows 45 to 54. Nothing is checked, so the place must lie at least 5
    // samples from each edge.
    for (std::int32_t row = y - half; row < y + half; ++row)
        std::fill_n(&samples[row * width + x - half], square_size, 0);
    auto sheet = std::make_shared<machine::picture>(width, height, 1, std::move(samples));
    // At 100 dpi one sample is a hundredth of an inch, so places on the sheet and in a region have
    // the same numbers.
    sheet->set_resolution(100);
    return sheet;
}

TEST_F(ScanArea, is_found_on_a_sheet_in_the_feeder)
{
    wait_for_scanner();
    constexpr std::int32_t half_width = 20, half_height = 12;  // of the region around the square
    constexpr std::int32_t dots = 3;  // in a hundredth of an inch, at 300 dpi
    // Two opposite corners and the middle. An area that is shifted, or mirrored about the wrong
    // line, could still fit in the middle but would miss the square in a corner.
    constexpr struct {
        std::int32_t x, y;
    } places[] = {{60, 50}, {790, 350}, {425, 200}};
    for (const auto [x, y] : places) {
        board.scanner().document_feeder().load({sheet_with_square(x, y)});
        board.scanner().touch_levers();
        // The sheet must have been noticed in the feeder before a scan is asked for.
        board.run_for(100ms);
        scanvar *settings = scanplat_new_smjob_mono_scan_scanvar();
        scanvar_set_document_source(*settings, SCAN_DOC_ADF);
        scanvar_set_dpi(*settings, 300);
        // For the place 60, 50 this is the region {40, 38, 40, 24}, with the square in its middle.
        const scan_rectangle region = {x - half_width, y - half_height, 2 * half_width,
                                       2 * half_height};
        // The source has to be set before this call, since the area for a sheet in the feeder
        // differs from the one on the glass.
        scanvar_set_area(*settings, scan_area_for_sensor(*settings, region));
        ASSERT_TRUE(client->scan(settings));
        scanvar_delete(settings);

        const scanned_page &page = client->pages.at(0);
        const std::size_t rows = page.pixels.size() / page.size.bytes_per_row();
        EXPECT_EQ(rows, page.size.rows);
        // 24 hundredths of an inch at 300 dpi are 72 rows, and the scan may differ from that by
        // less than a strip or by one.
        EXPECT_NEAR(rows, dots * 2 * half_height, PIE_RDMA_MAX_ROWS) << "in whole strips";
        // The middle of the dark pixels is the middle of the square.
        double dark = 0, column_sum = 0, row_sum = 0;
        for (std::uint32_t row = 0; row < rows; ++row) {
            for (std::uint32_t column = 0; column < page.size.pixels; ++column) {
                if (static_cast<std::uint8_t>(page.row(row)[column]) >= 128)
                    continue;
                ++dark;
                column_sum += column;
                row_sum += row;
            }
        }
        // A millimetre is about 11.8 dots, and the square's side is 30. So about 900 dark pixels
        // are expected, give or take 90, with their middle near column 60 and row 36.
        constexpr double millimetre = 300 / 25.4, side = dots * square_size;
        EXPECT_NEAR(dark, side * side, 3 * side);
        EXPECT_NEAR(column_sum / dark, dots * half_width, 3 * millimetre);
        EXPECT_NEAR(row_sum / dark, dots * half_height, millimetre);
        wait_for_scanner();
    }
}

// --- the queue

class PageQueue : public board_test {
protected:
    static constexpr std::uint32_t room_for_three = 35;  // of the writer's pieces, in bytes

    // Writes pieces of 10 bytes in a thread of its own, until one isn't taken.
    void start_writer()
    {
        // The thread gets the fixture as a number, since its entry takes no pointer. put_copy()
        // blocks while the queue is full, so written stands still then.
        threads_start(writer, "writer",
                      [](std::uintptr_t self) {
                          auto &test = *reinterpret_cast<PageQueue *>(self);
                          while (test.queue->put_copy("0123456789", 10))
                              ++test.written;
                          test.has_given_up = true;
                      },
                      {.stack_size = 16384, .argument = reinterpret_cast<std::uintptr_t>(this)});
    }

    // Made by each test with the room it needs. A second emplace() destroys the first queue, so
    // the writer must have stopped by then.
    std::optional<page_queue> queue;
    tx_thread writer;
    int written = 0;
    bool has_given_up = false;
};

// Where the scanner had a buffer, there is still room for a smaller one.
TEST_F(PageQueue, leaves_the_scanner_the_room_of_its_buffers)
{
    constexpr std::uint32_t buffer_size = 200 * 1024;
    const std::string piece(60 * 1024, 'x');
    queue.emplace();
    // Allocated one after the other, so that freeing the first leaves a hole of 256000 bytes in
    // front of the second.
    mem_owner<void> buffer{mem_malloc(buffer_size * 5 / 4)}, next{mem_malloc(buffer_size)};
    buffer.reset();
    // The piece has 61440 bytes. Taken from the hole, it would leave 194560, too little for the
    // 204800 of the next buffer, so the queue has to find its room elsewhere.
    EXPECT_TRUE(queue->put_copy(piece.data(), piece.size()));
    buffer.reset(mem_malloc(buffer_size));
    // An address before the second block proves that the buffer went into the hole.
    EXPECT_LT(buffer.get(), next.get());
}

TEST_F(PageQueue, keeps_pieces_and_page_ends_in_order)
{
    queue.emplace();
    EXPECT_EQ(queue->take(TX_NO_WAIT).kind, page_piece::nothing);
    EXPECT_TRUE(queue->put_copy("abc", 3));
    EXPECT_TRUE(queue->end_page());
    EXPECT_TRUE(queue->put_copy("de", 2));
    // The first end counts. After it the queue takes no more pieces, but those it already holds
    // can still be read.
    queue->end(scan_end::completed);
    queue->end(scan_end::failed);  // too late
    EXPECT_FALSE(queue->put_copy("f", 1));

    page_piece piece = queue->take(100);
    EXPECT_EQ(piece.kind, page_piece::data);
    EXPECT_EQ(std::string_view(static_cast<char *>(piece.bytes.get()), piece.length), "abc");
    EXPECT_EQ(queue->take(100).kind, page_piece::page_end);
    EXPECT_EQ(queue->take(100).length, 2u);
    // The end of the job isn't used up by reading it: a reader that asks again gets the same
    // answer instead of waiting.
    for (int i = 0; i < 2; ++i) {
        piece = queue->take(100);
        EXPECT_EQ(piece.kind, page_piece::job_end);
        EXPECT_EQ(piece.how, scan_end::completed);
    }
}

// The scanner is slow to say whether the page is right.
TEST_F(PageQueue, lets_the_reader_wait_for_the_end_of_a_page)
{
    queue.emplace();
    threads_start(writer, "writer",
                  [](std::uintptr_t filled) {
                      auto &pages = *reinterpret_cast<page_queue *>(filled);
                      tx_thread_sleep(TX_TICKS_PER_SECOND);
                      EXPECT_TRUE(pages.end_page());
                      tx_thread_sleep(TX_TICKS_PER_SECOND);
                      pages.end(scan_end::completed);
                  },
                  {.stack_size = 16384, .argument = reinterpret_cast<std::uintptr_t>(&*queue)});
    // The page's end is put in after one second, yet a reader that waits until 1.5 seconds must
    // still get nothing. It gets the page's end only in the second wait, which spans the job's end
    // at 2 seconds.
    EXPECT_EQ(queue->take(TX_TICKS_PER_SECOND * 3 / 2).kind, page_piece::nothing);
    EXPECT_EQ(tx_time_get(), TX_TICKS_PER_SECOND * 3 / 2) << "it waited as long as it was told";
    EXPECT_EQ(queue->take(TX_TICKS_PER_SECOND).kind, page_piece::page_end);
}

TEST_F(PageQueue, holds_the_writer_back_while_it_is_full)
{
    queue.emplace(room_for_three);
    start_writer();
    board.run_for(1s);
    // Three pieces are 30 bytes, and a fourth would make 40, more than the 35 there are. Taking
    // one leaves 20, so just one more fits.
    EXPECT_EQ(written, 3);
    EXPECT_EQ(queue->take(100).length, 10u);
    board.run_for(1s);
    EXPECT_EQ(written, 4);
    queue->end(scan_end::cancelled);
    board.run_for(1s);
    EXPECT_TRUE(has_given_up);
    // Unlike a completed job, a cancelled one drops its unread pieces, so the reader meets the end
    // at once. The writer that was held back is released with a refusal.
    EXPECT_EQ(queue->size(), 0u);
    EXPECT_EQ(queue->take(100).how, scan_end::cancelled);
}

TEST_F(PageQueue, gives_up_when_nobody_reads)
{
    queue.emplace(room_for_three);
    start_writer();
    // The writer is stuck after its third piece, almost from the start. Its patience must end
    // between 60 and 62 seconds, and the reader then finds a failed job.
    board.run_for(60s);
    EXPECT_FALSE(has_given_up);
    board.run_for(2s);
    EXPECT_TRUE(has_given_up);
    EXPECT_EQ(queue->take(100).how, scan_end::failed);

    // Replacing the queue is possible here because the writer has given up and no longer touches
    // the old one.
    queue.emplace();
    ASSERT_TRUE(queue->put_copy("abc", 3));
    queue->end(scan_end::completed);
    board.run_for(60s);
    // After the end no writer is waiting who could notice the silence, so somebody has to call
    // this from time to time. It does nothing until the same limit has passed, then drops what is
    // unread.
    queue->give_up_if_unread();
    EXPECT_FALSE(queue->is_used_up());
    board.run_for(2s);
    queue->give_up_if_unread();
    EXPECT_TRUE(queue->is_used_up());
    EXPECT_EQ(queue->size(), 0u);
}

TEST_F(PageQueue, waits_for_a_reader_with_a_slow_line)
{
    queue.emplace(room_for_three);
    start_writer();
    // A single piece taken shows that there is a reader, and the limit of about a minute no longer
    // applies, though the queue stays full for five.
    EXPECT_EQ(queue->take(100).kind, page_piece::data);
    board.run_for(5min);
    EXPECT_FALSE(has_given_up);
}
