/*
 * Tests the job manager with a printer fixture, from the creation of jobs to their sheets and
 * their history. In the print tests a `job` is both the creator that is told of changes and the
 * sender of the data: submit() hands over the document with its receive function, and outcome()
 * waits for the end and gives the status as a text to compare. Bare jobs fill the table and the
 * history, and scan jobs are put into the table by hand. The last test checks the conversion of
 * tickets alone, without the fixture.
 */
#include "common/services/jobs/smjob.h"

#include <vector>

#include "common/base/threads/threads.h"
#include "common/files/ufs/ufs.h"
#include "common/services/channels/document_fixture.h"
#include "common/services/jobs/smjob_mgr.h"
#include "common/services/jobs/smjob_names.h"
#include "common/services/jobs/smjob_print_ticket.h"
#include "common/services/jobs/smjob_scan.h"
#include "common/services/jobs/smjob_table.h"
#include "common/services/jobs/values/smjob_values.h"
#include "testing/command.h"
#include "testing/kernel_start.h"
#include "testing/printer_fixture.h"

using namespace testing;

namespace {

smjob_job_ticket default_ticket(smjob_type_t type = SMJOB_TYPE_PRINT)
{
    smjob_job_ticket ticket;
    smjob_get_default_ticket(type, &ticket);
    return ticket;
}

// Has no status function and no document, so it only occupies a slot until it is cancelled or its
// time is over.
std::uint32_t create_bare_job()
{
    smjob_job_ticket ticket = default_ticket();
    return smjob_create(&ticket, nullptr, 0, nullptr);
}

// "state reason reason", or nothing for an unknown job. The state is an smjob_state_t without its
// "SMJOB_STATE_".
std::string status_of(std::uint32_t job_id)
{
    smjob_job_status status;
    if (smjob_get_status(job_id, &status) != SMJOB_OK)
        return {};
    constexpr std::string_view prefix = "SMJOB_STATE_";
    // Cuts by length alone, so each state's name has to begin with the prefix:
    // SMJOB_STATE_PENDING_HELD becomes "PENDING_HELD".
    std::string text{std::string_view{smjob_name(status.state)}.substr(prefix.size())};
    for (std::uint32_t i = 0; i < status.num_reasons; ++i)
        text += std::string{" "} + smjob_get_reason_keyword(status.reasons[i]);
    return text;
}

// The manager gets `this` as the user pointer for status and data, so an object must stay where it
// is until its destructor detaches the job.
struct job : test_sender {
    explicit job(std::uint32_t event_mask = SMJOB_EVENT_STATE)
    {
        smjob_job_ticket ticket = default_ticket();
        // Leaves the paper size to the document and the print settings.
        ticket.processing.print.media_size = media_size_default;
        id = smjob_create(&ticket, on_event, event_mask, this);
    }
    ~job() { smjob_detach(id); }

    void submit(std::string document = urf_document(), ending last = ends,
                const char *format = "image/urf")
    {
        // Data and ending are set before the document is added, since the interface's thread may
        // start to read right away.
        data = std::move(document);
        then = last;
        smjob_doc_ticket ticket;
        ASSERT_EQ(smjob_get_default_doc_ticket(id, &ticket), SMJOB_OK);
        smjob_set_text(ticket.format, format);
        // Without a capture the lambda can serve as a plain function pointer; the object comes
        // back through recv_user.
        ticket.recv_func = [](void *buffer, std::uint32_t size, std::uint32_t *ms, void *user) {
            return static_cast<job *>(user)->receive(buffer, size, ms);
        };
        ticket.recv_user = this;
        EXPECT_NE(smjob_add_document(id, &ticket, true), 0u);
    }

    static void on_event(std::uint32_t job_id, std::uint32_t events, void *user)
    {
        auto &told = static_cast<job *>(user)->told;
        // The manager stores a new status before it reports it, so status_of() already gives the
        // new one here. A request for data isn't a change of status and gets a text of its own.
        told.push_back(events & SMJOB_EVENT_RECV_DATA_REQUEST ? "your turn" : status_of(job_id));
    }

    std::uint32_t id;
    std::vector<std::string> told;
};

class NetworkJobs : public printer_test {
protected:
    std::string outcome(std::uint32_t job_id)
    {
        smjob_job_status status{};
        auto has_finished = [&] {
            // A job that is no longer known ends the wait as well, and its outcome is an empty
            // text.
            return smjob_get_status(job_id, &status) != 0 || smjob_is_finished(status.state);
        };
        EXPECT_TRUE(wait_until(has_finished, 200s));
        return status_of(job_id);
    }
};

const std::string completed = "COMPLETED job-completed-successfully";
const std::string canceled = "CANCELED job-canceled-by-user";

TEST_F(NetworkJobs, print_in_the_order_of_their_documents)
{
    job first, second;
    EXPECT_EQ(second.id, first.id + 1);
    EXPECT_EQ(status_of(first.id), "PENDING_HELD job-data-insufficient");
    // The job with the higher id gets its document first, and must therefore print first.
    second.submit(urf_document(2));
    first.submit();
    EXPECT_EQ(outcome(second.id), completed);
    // Just the two pages of the second job: nothing of the first one may be out yet.
    EXPECT_EQ(sheets.size(), 2u);
    EXPECT_EQ(outcome(first.id), completed);
    // The list begins with the queue, because smjob_mgr_add_job() sets the first status,
    // PENDING_HELD, without a report.
    EXPECT_THAT(first.told,
                ElementsAre("PENDING job-queued", "PROCESSING job-printing", completed));

    smjob_job_status status;
    smjob_get_status(second.id, &status);
    EXPECT_EQ(status.sheets_completed, 2u);
    EXPECT_EQ(status.koctets_processed, 1u);
    EXPECT_EQ(smjob_cancel(second.id), SMJOB_FAIL);
}

TEST_F(NetworkJobs, end_as_their_data_deserves)
{
    // The same whole document is sent with three endings: it completes without errors if it ends
    // properly, and with errors if its sender breaks off or falls silent. Three bytes and a break
    // give the job nothing to print, and it is aborted.
    const struct {
        std::string data;
        job::ending then;
        std::string expected;
    } cases[] = {
        {"unknown", job::ends, "ABORTED aborted-by-system unsupported-document-format"},
        {urf_document().substr(0, 99), job::ends,
         "ABORTED aborted-by-system document-format-error"},
        {urf_document(), job::ends, completed},
        {urf_document(), job::breaks, "COMPLETED job-completed-with-errors"},
        {urf_document(), job::stays_silent, "COMPLETED job-completed-with-errors"},
        {"UNI", job::breaks, "ABORTED aborted-by-system submission-interrupted"},
    };
    for (const auto &each : cases) {
        job sent;
        sent.submit(each.data, each.then);
        EXPECT_EQ(outcome(sent.id), each.expected);
    }
}

TEST_F(NetworkJobs, that_pause_make_way_for_those_that_wait)
{
    job silent, next;
    // The header is for two pages but only one follows, so the job has to wait for more.
    silent.submit(urf_header(2) + urf_page(), job::stays_silent);
    next.submit();
    EXPECT_EQ(outcome(next.id), completed);
    // Needs no wait: the interface has one job at a time, so this one must have ended before the
    // next could print.
    EXPECT_EQ(status_of(silent.id), "ABORTED aborted-by-system submission-interrupted");

    // All pages have come, but not the end of the data.
    job whole, last;
    whole.submit(urf_document(), job::stays_silent);
    last.submit();
    // One byte every 8 seconds keeps the sender from being quite silent. The other job must be
    // through after these 40 seconds all the same.
    for (int i = 0; i < 5; ++i) {
        board.run_for(8s);
        whole.data += '\n';
    }
    EXPECT_EQ(status_of(last.id), completed);
}

TEST_F(NetworkJobs, stop_without_paper_and_go_on)
{
    order("load a4 0");
    job sent;
    sent.submit();
    // Paper comes back only after the stop has been seen; otherwise the job might never miss it.
    ASSERT_TRUE(
        wait_until([&] { return status_of(sent.id) == "PROCESSING_STOPPED printer-stopped"; }));
    order("load auto");
    EXPECT_EQ(outcome(sent.id), completed);
    // The sheet that was held up is printed once, not again after the stop.
    EXPECT_EQ(sheets.size(), 1u);
}

TEST_F(NetworkJobs, can_be_cancelled_at_every_stage)
{
    auto cancel_after = [&](auto let_job_go_on) {
        // With the priority of the job's threads, so that the test can yield the core to them.
        unsigned priority;
        tx_thread_priority_change(*tx_thread_identify(), thread_needs{}.priority, &priority);
        job sent;
        sent.submit(urf_header(2) + urf_page(), job::stays_silent);
        let_job_go_on();
        // Cancels twice, as an impatient user might. The second result isn't checked, because the
        // job may or may not have finished by then.
        EXPECT_NE(smjob_cancel(sent.id), SMJOB_FAIL);
        smjob_cancel(sent.id);
        EXPECT_EQ(outcome(sent.id), canceled);
        EXPECT_EQ(sent.told.back(), canceled);
        // The reason for the cancelling may appear only with the final state. The space after
        // PROCESSING keeps PROCESSING_STOPPED out of the match.
        EXPECT_THAT(sent.told,
                    Not(Contains(AllOf(StartsWith("PROCESSING "), HasSubstr("by-user")))));
    };
    // Each time the test yields the core, the job goes one step further.
    for (int steps = 0; steps < 8; ++steps) {
        // Names the step in the message when a check in the lambda fails.
        SCOPED_TRACE(steps);
        cancel_after([=] {
            for (int i = 0; i < steps; ++i)
                tx_thread_relinquish();
        });
    }
    // Reaches the later stages, which take seconds of the board's time rather than a few switches
    // of threads.
    for (std::chrono::seconds time : {6s, 8s, 10s, 12s}) {
        SCOPED_TRACE(time.count());
        cancel_after([&] { board.run_for(time); });
    }
    // After twelve cancelled jobs the interface must still be able to print.
    job next;
    next.submit();
    EXPECT_EQ(outcome(next.id), completed);
}

TEST_F(NetworkJobs, wait_for_a_creator_that_wants_to_be_asked)
{
    // With this mask the creators hear of nothing but requests for data, so `told` has no states.
    job slow{SMJOB_EVENT_RECV_DATA_REQUEST}, gone{SMJOB_EVENT_RECV_DATA_REQUEST};
    slow.submit();
    gone.submit();
    board.run_for(5s);
    EXPECT_THAT(slow.told, ElementsAre("your turn"));
    // The document is untouched: nothing is read before the creator has said that it is ready.
    EXPECT_EQ(slow.data, urf_document());
    // The other job is still in the queue, and only the job that the interface has can be told of
    // data.
    EXPECT_EQ(smjob_notify_recv_data_ready(gone.id), SMJOB_FAIL);
    EXPECT_EQ(smjob_notify_recv_data_ready(slow.id), SMJOB_OK);
    EXPECT_EQ(outcome(slow.id), completed);

    // Time for the second job to get its turn and ask for data, which nobody answers. Detaching
    // its creator must then end it instead of blocking the interface.
    board.run_for(1s);
    smjob_detach(gone.id);
    EXPECT_EQ(outcome(gone.id), "ABORTED aborted-by-system submission-interrupted");
    EXPECT_EQ(gone.data, urf_document());
}

TEST_F(NetworkJobs, stay_queued_while_printing_is_off)
{
    run_command("smjob enable_print off");
    job sent;
    sent.submit();
    // Long enough for the job to have left the queue if printing were on.
    board.run_for(5s);
    EXPECT_THAT(run_command("smjob dump print"), HasSubstr("SMJOB_STATE_REASON_JOB_QUEUED"));
    run_command("smjob enable_print on");
    EXPECT_EQ(outcome(sent.id), completed);
}

TEST_F(NetworkJobs, without_documents_keep_others_out_for_ten_seconds_at_most)
{
    std::uint32_t oldest = create_bare_job();
    // Makes the first job clearly the one that has waited longest.
    board.run_for(100ms);
    std::uint32_t second = create_bare_job();
    // Starts at 2 for the two jobs above, so that all 256 slots are taken.
    for (std::uint32_t i = 2; i < smjob_slots; ++i)
        ASSERT_NE(create_bare_job(), 0u);
    EXPECT_FALSE(smjob_job_slot_available());
    EXPECT_EQ(create_bare_job(), 0u);
    // All the bare jobs have now waited for ten seconds or more, yet a new job may push out only
    // one of them.
    board.run_for(10s);
    EXPECT_NE(create_bare_job(), 0u);
    EXPECT_EQ(status_of(oldest), "CANCELED job-canceled-at-device");
    EXPECT_THAT(status_of(second), StartsWith("PENDING_HELD ")) << "one makes room for one";
    // Ten seconds of the wait have passed already; the rest brings the remaining jobs to their
    // deadline.
    board.run_for(std::chrono::seconds{smjob_multiple_operation_timeout_s - 10});
    EXPECT_TRUE(smjob_job_slot_available());
    EXPECT_EQ(status_of(second), "CANCELED job-canceled-at-device");
}

TEST_F(NetworkJobs, leave_a_bounded_history_with_the_newest)
{
    // Walks as a client would: 0 asks for the first job, and 0 comes back after the last.
    auto history = [] {
        std::vector<std::uint32_t> ids;
        std::uint32_t id = smjob_get_next_print_job(0);
        while (id != 0) {
            ids.push_back(id);
            id = smjob_get_next_print_job(id);
        }
        return ids;
    };
    std::uint32_t unfinished = create_bare_job(), newest = 0;
    // With the unfinished job 563 are created, so 51 must have been released. The unfinished one
    // is the oldest, but the purge has to pass it over.
    for (int i = 0; i < smjob_history_most + 50; ++i) {
        newest = create_bare_job();
        smjob_cancel(newest);
    }
    EXPECT_THAT(history(),
                AllOf(SizeIs(smjob_history_most), Contains(unfinished), Contains(newest)));

    // Time alone releases nothing; the purge comes with the next job that is added or done.
    board.run_for(std::chrono::seconds{smjob_history_s + 1});
    newest = create_bare_job();
    smjob_cancel(newest);
    // The first job is older than the 61 newest and stays as number 62, since its 300 seconds
    // begin only when it is done.
    EXPECT_THAT(history(), AllOf(SizeIs(smjob_history_always_kept + 1), Contains(unfinished),
                                 Contains(newest)));
}

TEST_F(NetworkJobs, keep_a_chain_of_documents)
{
    std::uint32_t job_id = create_bare_job();
    smjob_doc_ticket ticket{.name = "one"};
    std::uint32_t first = smjob_add_document(job_id, &ticket, false);
    smjob_set_text(ticket.name, std::string(300, 'x'));  // is cut to SMJOB_MAX_NAME_LEN
    std::uint32_t second = smjob_add_document(job_id, &ticket, false);

    EXPECT_EQ(smjob_get_num_documents(job_id), 2u);
    EXPECT_EQ(smjob_get_next_document(job_id, first), second);
    EXPECT_EQ(smjob_get_next_document(job_id, second), 0u);
    EXPECT_EQ(smjob_get_document_ticket(first, &ticket), SMJOB_OK);
    // The caller's ticket has changed since the first document was added, so this name must come
    // from the manager's own copy.
    EXPECT_STREQ(ticket.name, "one");
    EXPECT_EQ(smjob_get_next_doc_ticket(job_id, smjob_get_first_doc_ticket(job_id))->name,
              std::string(SMJOB_MAX_NAME_LEN - 1, 'x'));
    smjob_cancel(job_id);
    // A job that has ended takes no more documents, and 0 says so.
    EXPECT_EQ(smjob_add_document(job_id, &ticket, true), 0u);
}

// Bypasses smjob_create(), since there is no scanner to start.
std::uint32_t create_scan_job()
{
    // smjob_mgr_add_job() expects its caller to hold the lock.
    mutex_guard guard{smjob_lock};
    mem_owner<smjob_job_entry> scan{new (mem_system)
                                        smjob_job_entry{default_ticket(SMJOB_TYPE_SCAN)}};
    scan->scan = mem_owner<smjob_scan_job>{new (mem_system) smjob_scan_job};
    // The wait of 0 has no effect, as scan jobs get no deadline.
    return smjob_mgr_add_job(std::move(scan), 0);
}

TEST_F(NetworkJobs, hand_out_scan_data_page_by_page)
{
    std::uint32_t id = create_scan_job();
    auto retrieve = [=](std::int32_t timeout_ms) {
        void *data;
        std::int32_t length;
        int result = smjob_retrieve_image(id, &data, &length, timeout_ms);
        // The data belongs to the caller after each call. Only result and length are compared.
        mem_free(data);
        return std::pair{result, length};
    };
    EXPECT_THAT(retrieve(100), Pair(SMJOB_WOULD_BLOCK, -1));
    // The reference stays good after the temporary shared pointer has gone, because the job still
    // owns the queue.
    page_queue &pages = *smjob_scan_pages(id);
    EXPECT_TRUE(pages.put_copy("0123456789", 10));
    EXPECT_TRUE(pages.end_page());
    // Starts a second page that is still unread when the job is cancelled, and must not be handed
    // out after that.
    EXPECT_TRUE(pages.put_copy("abc", 3));
    EXPECT_THAT(retrieve(0), Pair(SMJOB_OK, 10));
    // The end of the first page: it comes as a piece of its own with length 0, so even an endless
    // wait returns.
    EXPECT_THAT(retrieve(-1), Pair(SMJOB_OK, 0));
    // The table has only this scan job, which must not be listed.
    EXPECT_EQ(smjob_get_next(0), 0u);
    EXPECT_EQ(smjob_cancel(id), SMJOB_OK);
    EXPECT_THAT(retrieve(-1), Pair(SMJOB_ABORTED, -1));
    EXPECT_EQ(status_of(id), canceled);
}

// The scanner and the client notice the end later.
TEST_F(NetworkJobs, may_take_the_slot_of_a_cancelled_scan_at_once)
{
    // Static, so that the thread's function can set it without a capture.
    static int result = SMJOB_OK;
    std::uint32_t id = create_scan_job();
    auto pages = smjob_scan_pages(id);
    tx_thread client;
    threads_start(client, "client",
                  [](std::uintptr_t job_id) {
                      void *data;
                      std::int32_t length;
                      result = smjob_retrieve_image(static_cast<std::uint32_t>(job_id), &data,
                                                    &length, -1);
                  },
                  {.priority = test_priority + 1, .argument = id});
    // Lets the client enter its endless wait before the job is cancelled.
    board.run_for(100ms);

    EXPECT_EQ(smjob_cancel(id), SMJOB_OK);
    // As many jobs as there are slots, so one of them must take that of the scan job, whose id is
    // unknown from then on.
    for (std::uint32_t i = 0; i < smjob_slots; ++i)
        ASSERT_NE(create_bare_job(), 0u);
    EXPECT_EQ(status_of(id), "");
    // Ends the queue as a scanner would that comes late; `pages` has kept it alive without its
    // job.
    pages->end(scan_end::cancelled);
    // The client must return in this time, also because its thread object is local to the test.
    board.run_for(100ms);
    EXPECT_EQ(result, SMJOB_ABORTED);
}

TEST_F(NetworkJobs, have_debug_commands)
{
    // The ids start at a random number, so the expected one is asked for. It is right only if no
    // case before "create job" makes a job.
    const std::string id = std::to_string(smjob_first_job_id());
    const std::pair<std::string, std::string> cases[] = {
        {"smjob get_config compression PRINT 1", "compression: gzip"},
        {"smjob get_config compression PRINT 2", "ERROR: bad index"},
        {"smjob get_config compression PRINT x", "Invalid index = x"},
        {"smjob get_config resolution FAXOUT 0", "resolution height: 200"},
        {"smjob get_config quality 2", "SMJOB_QUALITY_HIGH"},
        {"smjob create job", "job_id = " + id},
        {"smjob cancel jobid 0", "Invalid jobid = 0"},
        {"smjob cancel jobid " + id, "Successfully cancelled job with ID = " + id},
        {"smjob doc default print", "Print Format: application/octet-stream"},
        {"smjob dump all", "job name: smjob_debug_job_0"},
        {"smjob scan", "done retrieving image"},
        {"smjob print test none.JPG", "is_jpeg is TRUE"},
    };
    for (const auto &[line, expected] : cases)
        EXPECT_THAT(run_command(line.c_str()), HasSubstr(expected)) << line;

    int error;
    int file = ufs_creat(&error, "/tmp/page", UFS_PERMISSIONS);
    ufs_write(&error, file, urf_document().data(), urf_document().size());
    ufs_close(&error, file);
    run_command("smjob print test page");
    // The command with none.JPG above has printed nothing, so the only sheet comes from this file.
    EXPECT_EQ(sheets.size(), 1u);
}

TEST(PrintTicket, takes_what_the_printer_has_and_leaves_the_rest_to_the_document)
{
    smjob_job_ticket wanted = default_ticket();
    smjob_print_doc_processing &print = wanted.processing.print;
    constexpr std::uint32_t a3 = 8;  // the printer doesn't take it
    print.media_size = a3;
    wanted.processing.orientation = SMJOB_ORIENTATION_AUTO;
    print_ticket ticket = smjob_to_print_ticket(wanted);
    // One copy isn't passed on as a wish, so the document may still ask for more.
    EXPECT_EQ(ticket.copies, 0u);
    EXPECT_FALSE(ticket.collate);
    EXPECT_EQ(ticket.media_size, media_size_default);
    EXPECT_EQ(ticket.media_type, media_type_default);
    EXPECT_EQ(ticket.scaling, print_scaling::automatic);
    EXPECT_EQ(ticket.orientation, print_orientation::automatic);
    EXPECT_TRUE(ticket.end_is_marked);

    print.copies = 3;
    // A4, but for rounding
    print.media_col = {.x_dimension = 20990, .y_dimension = 29704, .media_type = "labels"};
    smjob_set_text(print.print_scaling, "fill");
    // The size code is still a3, so A4 can come only from the collection, which is 10 short of
    // 21000 and 4 over 29700.
    ticket = smjob_to_print_ticket(wanted);
    EXPECT_EQ(ticket.copies, 3u);
    EXPECT_EQ(ticket.media_size, media_a4);
    EXPECT_EQ(ticket.media_type, media_type_labels);
    EXPECT_EQ(ticket.scaling, print_scaling::fill);

    print.media_col = {.x_dimension = 12000, .y_dimension = 20000};
    // No known size matches these dimensions, but the printer can take them, so they are passed on
    // unchanged.
    ticket = smjob_to_print_ticket(wanted);
    EXPECT_EQ(ticket.media_size, media_custom);
    EXPECT_EQ(ticket.custom_size, (media_dims{12000, 20000}));
}

}  // namespace
