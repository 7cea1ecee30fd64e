/*
 * Tests the eSCL service from outside: clients post jobs over HTTP, fetch pages, delete jobs and
 * read the scanner's status from a simulated printer. Most tests use generated pictures, which
 * makes the expected page sizes easy to compute from the settings. Others run with a scan
 * mechanism, where several sheets and the slow end of a scan matter, and a storm test lets clients
 * leave at random moments. Since the scanner takes one job at a time, tests wait for it to be free
 * wherever a job that is still running would spoil the next step.
 */
#include <list>

#include "common/base/memory/memory.h"
#include "common/copy/application/copyapp.h"
#include "common/scan/manager/scanman_parts.h"
#include "common/services/escl/escl_fixture.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_table.h"
#include "testing/storm.h"

using namespace testing;

namespace {

// Width and height, from the frame header of a JPEG file. The printer sends a new line behind each
// file.
std::pair<int, int> size_of(const std::string &jpeg)
{
    // FF C0 starts the header of a baseline frame. After the marker come two bytes of length and
    // one of precision, so the height is at offset 5 and the width at 7, each with its high byte
    // first.
    std::size_t frame = jpeg.find("\xFF\xC0");
    // A picture that lacks its start, its end or the new line gives 0 x 0, so a page that was cut
    // short fails the comparison of sizes too.
    if (!jpeg.starts_with("\xFF\xD8") || frame == jpeg.npos || !jpeg.ends_with("\xFF\xD9\r\n"))
        return {};
    auto number = [&](std::size_t at) {
        // The casts matter where char is signed: the low byte of a height of 150 is 0x96, which
        // would otherwise count as negative.
        return static_cast<std::uint8_t>(jpeg[frame + at]) * 256 +
               static_cast<std::uint8_t>(jpeg[frame + at + 1]);
    };
    constexpr std::size_t height_offset = 5, width_offset = 7;
    return {number(width_offset), number(height_offset)};
}

class Escl : public escl_test {};

TEST_F(Escl, brings_a_page_to_its_client)
{
    // Both ports are tried because the scheme in the job's URI has to follow the connection, while
    // host and port are repeated as the client wrote them.
    for (std::uint16_t port : {http_port, https_port}) {
        escl_client client{port};
        client.host = "localhost:8080";
        ASSERT_EQ(client.post_job({.dpi = 150}), 201);
        EXPECT_THAT(client.job_uri,
                    StartsWith(port == https_port ? "https://localhost:8080/eSCL/ScanJobs/"
                                                  : "http://localhost:8080/eSCL/ScanJobs/"));
        http_answer answer = client.next_document();
        EXPECT_EQ(answer.status, 200);
        EXPECT_EQ(answer.field("Content-Type"), "image/jpeg");
        // 1200 x 600 units of 1/300 inch are 4 x 2 inch, which makes 600 x 300 pixels at 150 dpi.
        EXPECT_EQ(size_of(answer.body), (std::pair{600, 300}));
        EXPECT_EQ(client.next_document().status, 404);
        EXPECT_THAT(client.status(),
                    AllOf(HasSubstr("<pwg:State>Idle<"), HasSubstr("<pwg:ImagesCompleted>1<"),
                          HasSubstr("<pwg:ImagesToTransfer>0<"),
                          HasSubstr("<pwg:JobStateReason>JobCompletedSuccessfully<")));
        EXPECT_EQ(client.delete_job(), 404) << "it has ended";
    }
}

TEST_F(Escl, leaves_out_what_lies_beyond_the_glass)
{
    escl_client client;
    // The region would end at 1350 + 2550 = 3900, but the glass ends at 2550. That leaves 1200
    // units, or 300 pixels at 75 dpi; the height of 600 units gives 150.
    ASSERT_EQ(client.post_job({.width = 2550, .left = 1350}), 201);
    EXPECT_EQ(size_of(client.next_document().body), (std::pair{300, 150}));
}

TEST_F(Escl, gives_one_pdf_document)
{
    put_two_sheets_into_the_feeder();
    escl_client client;
    ASSERT_EQ(client.post_job({.source = "Feeder", .format = "application/pdf"}), 201);
    http_answer answer = client.next_document();
    EXPECT_EQ(answer.field("Content-Type"), "application/pdf");
    EXPECT_TRUE(answer.body.starts_with("%PDF-1.7"));
    // The first line end belongs to the PDF file itself, the second is the one that the service
    // sends behind each document.
    EXPECT_TRUE(answer.body.ends_with("%%EOF\r\n\r\n"));
    // PDF counts in points, 72 to the inch: 4 x 72 = 288 and 2 x 72 = 144.
    EXPECT_THAT(answer.body, HasSubstr("/MediaBox [0 0 288.00 144.00 ]")) << "4 x 2 inch";
    EXPECT_EQ(client.next_document().status, 404);
    // Both sheets came in the single document, so the status must not count one as still waiting,
    // although there was only one transfer.
    EXPECT_THAT(client.status(), HasSubstr("<pwg:ImagesToTransfer>0<"));
}

TEST_F(Escl, is_free_while_a_page_waits_for_a_client_that_may_have_gone)
{
    escl_client client;
    auto scan_a_page = [&] {
        put_two_sheets_into_the_feeder();
        ASSERT_EQ(client.post_job({.source = "Feeder"}), 201);
        // The start must be seen first. Otherwise the wait for a free scanner could succeed before
        // the scan has even begun.
        ASSERT_TRUE(wait_until([] { return scanman_get_state() != SMSTATE_IDLE; }));
        ASSERT_TRUE(wait_for_scanner());
        // The job is still active, but nobody has fetched a page of it, so it doesn't make the
        // scanner look busy.
        EXPECT_THAT(client.status(),
                    AllOf(HasSubstr("<pwg:State>Idle<"), HasSubstr("ScannerAdfLoaded"),
                          HasSubstr("<pwg:ImagesToTransfer>1<"),
                          HasSubstr("<pwg:JobStateReason>JobTransferring<")));
    };
    auto expect_end = [](const char *reason) {
        EXPECT_THAT(escl_client{}.status(),
                    AllOf(HasSubstr("<pwg:State>Idle<"), HasSubstr(reason)));
    };
    // The waiting page meets its three possible ends in turn: it is fetched, its job is deleted,
    // or its time runs out. Each must show up as a reason of its own.
    scan_a_page();
    EXPECT_EQ(client.next_document().status, 200);
    expect_end("JobCompletedSuccessfully");
    scan_a_page();
    EXPECT_EQ(client.delete_job(), 200);
    expect_end("JobCanceledByUser");
    scan_a_page();
    board.run_for(70s);  // longer than a page waits for its client
    expect_end("JobTimedOut");
}

// Programs made with Electron call themselves browsers.
TEST_F(Escl, gives_its_page_to_a_program_that_calls_itself_a_browser)
{
    escl_client client;
    client.host = "localhost";
    ASSERT_EQ(client.post_job(), 201);
    EXPECT_EQ(client.get(client.job_path + "/NextDocument", "User-Agent: Gecko\r\n").status, 200);
}

TEST_F(Escl, is_busy_while_another_protocol_scans)
{
    test_client browser{http_port};
    // The request is only written here and its answer read further below, so that the test can go
    // on while this scan is running.
    browser.write("POST /dev/scan?dpi=600 HTTP/1.1\r\nHost: printer\r\nContent-Length: 0\r\n\r\n");
    ASSERT_TRUE(wait_until([] { return scanman_get_state() == SMSTATE_SCANNING; }));
    escl_client client;
    EXPECT_THAT(client.status(), HasSubstr("<pwg:State>Processing<"));
    EXPECT_EQ(client.post_job(), 503);
    // The refused eSCL job must not have disturbed the scan that was already under way.
    EXPECT_EQ(browser.read_answer().status, 200);
    ASSERT_TRUE(wait_for_scanner());
    EXPECT_THAT(client.status(), HasSubstr("<pwg:State>Idle<"));
}

TEST_F(Escl, refuses_what_it_cannot_do_now)
{
    escl_client client;
    EXPECT_EQ(client.post_job({.source = "Feeder"}), 409) << "it is empty";
    EXPECT_THAT(client.status(), HasSubstr("ScannerAdfEmpty"));
    put_two_sheets_into_the_feeder();
    EXPECT_THAT(client.status(), HasSubstr("ScannerAdfLoaded"));
    // The sheets stay in the feeder. The open cover alone must cause the refusal, and it takes
    // precedence over "loaded" in the status.
    order("open feeder");
    board.run_for(1s);
    EXPECT_EQ(client.post_job({.source = "Feeder"}), 409);
    EXPECT_THAT(client.status(), AllOf(HasSubstr("Stopped"), HasSubstr("ScannerAdfDoorOpen")));
    order("close feeder");

    ASSERT_EQ(client.post_job(), 201);
    // The job posted just before has the scanner, so a second client is turned away, and the first
    // must still get its page.
    EXPECT_EQ(escl_client{}.post_job(), 503);
    EXPECT_EQ(client.next_document().status, 200);

    EXPECT_EQ(client.get("/eSCL/ScanJobs").status, 404);
    EXPECT_EQ(client.get("/eSCL/ScanJobs/99/NextDocument").status, 404);
    EXPECT_EQ(client.get("/eSCL/Other").status, 404);
    EXPECT_EQ(client.post("/eSCL/ScannerStatus", "").status, 405);
    // This body is one byte longer than 64 KiB.
    EXPECT_EQ(client.post("/eSCL/ScanJobs", std::string(64 * 1024 + 1, ' ')).status, 413);
}

// Settings that no scan can have end the job, and nothing else.
TEST_F(Escl, survives_unfit_settings)
{
    // The region is made to fit before the job is created: the width of 2'000'000'000 becomes 2550
    // and the height of -5 becomes 120. The resolution isn't clamped there, so odd values travel
    // on into the job.
    for (escl_wish wish : {escl_wish{.dpi = 99999}, escl_wish{.dpi = 0}, escl_wish{.dpi = -75},
                           escl_wish{.width = 2'000'000'000, .height = -5}}) {
        escl_client client;
        // Being refused, getting a page and getting none are all acceptable here. What counts is
        // that the scanner becomes free again and the ordinary job at the end succeeds.
        if (client.post_job(wish) == 201) {
            EXPECT_THAT(client.next_document().status, AnyOf(200, 404));
        }
        ASSERT_TRUE(wait_for_scanner());
    }
    escl_client client;
    ASSERT_EQ(client.post_job(), 201);
    EXPECT_EQ(client.next_document().status, 200);
}

TEST_F(Escl, cancels_a_job)
{
    escl_client client;
    // This is a large page: 2550 x 3500 units at 600 dpi are 5100 x 7000 pixels, about 107 million
    // bytes in 24-bit colour.
    ASSERT_EQ(client.post_job({.color = "RGB24", .dpi = 600, .width = 2550, .height = 3500}), 201);
    // The answer comes only after the wait for the scanner, which is why the new job below can
    // follow without a wait of its own.
    EXPECT_EQ(client.delete_job(), 200);
    // The job is still in the list, but there is no image to be had from it any more.
    EXPECT_EQ(client.next_document().status, 404);
    EXPECT_THAT(client.status(), HasSubstr("<pwg:JobState>Canceled<"));
    ASSERT_EQ(client.post_job(), 201) << "the scanner is free again";
    EXPECT_EQ(client.next_document().status, 200);
}

// The client learns of a jam from its page, which breaks off, and deletes the job before the
// scanner has let go of it.
TEST_F(Escl, tells_that_the_scanner_has_ended_the_job)
{
    constexpr struct {
        // The failure given to the scan manager decides the reason that clients read: lack of
        // memory has its own row in the table of states, while a plain cancel falls to the general
        // row for aborted jobs.
        SCANERR failure;
        const char *reason;
    } cases[] = {{SCANERR_NONE, "JobCanceledAtDevice"},
                 {SCANERR_OUT_OF_MEMORY, "ResourcesAreNotReady"}};
    scan_set_debug_flags(0);  // a real scan lasts long enough to be broken off
    escl_client client;
    for (const auto &[failure, reason] : cases) {
        ASSERT_EQ(client.post_job({.color = "RGB24", .dpi = 600, .width = 2550, .height = 3500}),
                  201);
        ASSERT_TRUE(wait_until([] { return scanman_get_state() == SMSTATE_SCANNING; }));
        scanman_cancel_job(failure);
        void *data;
        std::int32_t length;
        // Takes the pieces as a client's request would, until the broken job yields no more. Each
        // piece belongs to the caller, who has to free it.
        while (smjob_retrieve_image(client.job_id(), &data, &length, -1) == SMJOB_OK)
            mem_free(data);
        // This late cancel must not turn the job from aborted into canceled, which would blame the
        // user for what the device did.
        smjob_cancel(client.job_id());
        board.run_for(1s);
        EXPECT_THAT(client.status(),
                    AllOf(HasSubstr("<pwg:JobState>Aborted<"),
                          HasSubstr(std::string{"<pwg:JobStateReason>"} + reason + "<")));
        // The next case needs a free scanner, or its job would be refused with 503.
        ASSERT_TRUE(wait_for_scanner());
    }
}

// --- a scanner that moves: it scans several sheets, and takes its time to end

class EsclMechanism : public escl_test {
protected:
    // Set in the constructor because SetUp() already reads it to choose between a real mechanism
    // and generated pictures.
    EsclMechanism() { has_scan_mechanism = true; }
};

// Clients leave pages behind when the scanner seems to be done with their job.
TEST_F(EsclMechanism, is_busy_from_the_first_page_that_is_fetched_to_the_last)
{
    put_two_sheets_into_the_feeder();
    escl_client client;
    ASSERT_EQ(client.post_job({.source = "Feeder"}), 201);
    // JPEG brings one sheet per request. After the first, one page has been transferred and
    // another waits, so the job counts as being at work; after the second it is complete.
    for (const char *state : {"<pwg:State>Processing<", "<pwg:State>Idle<"}) {
        EXPECT_EQ(client.next_document().status, 200);
        // The scanner itself is free at this point, so a "Processing" in the status can only come
        // from the job.
        ASSERT_TRUE(wait_for_scanner());
        EXPECT_THAT(client.status(), HasSubstr(state));
    }
}

TEST_F(EsclMechanism, is_idle_as_soon_as_the_last_scan_only_has_to_end)
{
    auto is_ending = [] { return scanman_get_state() == SMSTATE_ENDING; };
    // The second round posts its job while the scan of the first may still be ending, so that job
    // has to be accepted in this state as well.
    for (int i = 0; i < 2; ++i) {
        escl_client client;
        ASSERT_EQ(client.post_job(), 201);
        EXPECT_EQ(client.next_document().status, 200);
        ASSERT_TRUE(wait_until(is_ending));
        EXPECT_THAT(client.status(), HasSubstr("<pwg:State>Idle<"));
        // Looked at again after the status was read, to be sure that "Idle" was told while the
        // scan was still ending and not after it had finished.
        EXPECT_TRUE(is_ending());
    }
    // A copy, too, must be able to start at this point.
    EXPECT_TRUE(copyapp_start_job());
}

// --- clients that leave, cancel or fall silent at any moment

class EsclStorm : public storm_test<escl_test> {
protected:
    void run_round(unsigned) override
    {
        // About one client in eight uses the encrypted port.
        escl_client client{below(8) == 0 ? https_port : http_port};
        escl_wish wish{.color = below(2) ? "RGB24" : "Grayscale8",
                       .format = below(4) ? "image/jpeg" : "application/pdf",
                       .dpi = below(2) ? 75 : 300,
                       .width = 2550,
                       .height = 3300};
        bool is_posted = client.post_job(wish) == 201;
        // A job may be refused only while silent clients from earlier rounds are still around,
        // since their unfinished requests can hold the scanner.
        EXPECT_TRUE(is_posted || !lingering.empty());
        run_for_up_to(2s);
        // Three out of four accepted jobs are asked for their page; the others are left waiting
        // for a client.
        bool has_asked = is_posted && below(4) != 0;
        if (has_asked) {
            // The request is written without reading the answer, so that what follows can hit the
            // transfer at any point.
            client.write("GET " + client.job_path +
                         "/NextDocument HTTP/1.1\r\nHost: printer\r\n\r\n");
            run_for_up_to(2s);
        }
        // The four endings are equally likely: the connection is dropped, the job is deleted, the
        // answer is read to its end, or the client falls silent with its connection open.
        switch (below(4)) {
        case 0:
            client.socket.reset();
            break;
        case 1:
            if (is_posted) {
                // The delete comes from a second client, because the first one's connection may be
                // busy with the page.
                escl_client other;
                other.job_path = client.job_path;
                EXPECT_THAT(other.delete_job(), AnyOf(200, 404));
            }
            break;
        case 2:
            if (has_asked) {
                // The page may arrive, the job may have nothing to give, or the first piece may
                // not be ready in time, which gives 503.
                EXPECT_THAT(client.read_answer().status, AnyOf(200, 404, 503));
            }
            break;
        case 3:
            lingering.push_back(std::move(client));
            break;
        }
        // What nobody fetches is given up after 61 s.
        ASSERT_TRUE(wait_for_scanner(70s));
        // At most three silent clients are carried into the next round. The fourth pushes out the
        // oldest, whose connection ends with it.
        if (lingering.size() > 3)
            lingering.pop_front();
    }

    // The table of jobs keeps finished scans until others need their slots.
    void come_to_rest() override
    {
        // The silent clients go first, so that no request of theirs is left waiting while the jobs
        // are cleared out.
        lingering.clear();
        smjob_job_ticket ticket{.job_type = SMJOB_TYPE_SCAN};
        for (std::uint32_t i = 0; i < smjob_slots; ++i)
            smjob_cancel(smjob_create(&ticket, nullptr, 0, nullptr));
        // This is longer than the 61 s after which an unfetched page is given up, so jobs from the
        // last round can end as well.
        board.run_for(100s);
    }

    std::list<escl_client> lingering;
};

TEST_F(EsclStorm, leaves_nothing_behind)
{
    run_rounds();
    // After all rounds, an ordinary job must still be accepted and bring a whole page of the
    // default size, 300 x 150 pixels.
    escl_client client;
    ASSERT_EQ(client.post_job(), 201);
    EXPECT_EQ(size_of(client.next_document().body), (std::pair{300, 150}));
}

}  // namespace
