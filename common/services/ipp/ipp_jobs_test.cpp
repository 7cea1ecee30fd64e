/*
 * Prints, cancels and breaks off jobs over IPP, and checks the answers, the job states and the
 * sheets that come out. Jobs count from 0 in the order of their creation, including those that a
 * bare ask() creates in passing. The order "load a4 0" leaves the printer without paper, which
 * keeps a job stopped for as long as a test needs, and "load auto" lets it go on. Many tests are
 * about time: the answer to a failed or cancelled job may be held back until its host has asked
 * for the state, and tx_time_get() measures for how long.
 */
#include "common/services/ipp/ipp_fixture.h"
#include "common/services/jobs/smjob.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/gzip.h"

using namespace testing;

namespace {

using enum ipp_operation;
using enum ipp_status;

constexpr char not_cups[] = "node";  // a client's User-Agent

class IppJobs : public ipp_test {
protected:
    // A Send-Document request, which the document follows.
    static std::string last_document(unsigned job)
    {
        return ipp_message(SEND_DOCUMENT, job_id(job) + boolean("last-document", true));
    }
};

TEST_F(IppJobs, come_as_cups_sends_them)
{
    ipp_client client{https_port};
    ASSERT_EQ(client.ask(ipp_message(CREATE_JOB, keyword("job-name", "letter")))["job-state"],
              job_held);
    // One HTTP chunk: the size in hex, a line end, the data, a line end. Empty data gives a size
    // of 0, which ends the body.
    auto chunk = [](const std::string &data) {
        return (Message{} << std::hex << data.size() << "\r\n").GetString() + data + "\r\n";
    };
    client.write("POST /ipp/print HTTP/1.1\r\nHost: printer\r\nContent-Type: application/ipp\r\n"
                 "Transfer-Encoding: chunked\r\nExpect: 100-continue\r\n\r\n" +
                 chunk(ipp_message(SEND_DOCUMENT, job_id(0) + boolean("last-document", true) +
                                                      keyword("compression", "gzip"))));
    // The document is sent only after the interim answer that the Expect field asks for.
    ASSERT_EQ(client.read_answer().status, 100);
    client.write(chunk(gzip(urf_document(2))));
    // The body stays open for three seconds after the document's last byte, and the job must still
    // end well.
    board.run_for(3s);
    client.write(chunk(""));

    ipp_answer job = client.finish();
    EXPECT_EQ(job.status, OK);
    EXPECT_EQ(job["job-name"], "letter");
    EXPECT_EQ(job["job-state-reasons"], "job-completed-successfully");
    EXPECT_EQ(job["job-impressions-completed"], "2");
    EXPECT_EQ(sheets.size(), 2u);
}

TEST_F(IppJobs, print_with_their_first_document_whatever_it_says)
{
    ask(CREATE_JOB);
    auto send_document = [](bool is_last, const std::string &document) {
        return ask(SEND_DOCUMENT, job_id(0) + boolean("last-document", is_last), document);
    };
    // The job is completed although this wasn't called the last document: a job takes one and
    // doesn't wait for more.
    EXPECT_EQ(send_document(false, urf_document())["job-state"], job_completed);
    EXPECT_EQ(send_document(false, urf_document()).status,
              SRV_MULTIPLE_DOCUMENT_JOBS_NOT_SUPPORTED);
    EXPECT_EQ(send_document(true, urf_document()).status, SRV_MULTIPLE_DOCUMENT_JOBS_NOT_SUPPORTED);
    // A client that has sent its document as not the last closes the job with an empty one. That
    // is accepted and prints nothing.
    EXPECT_EQ(send_document(true, "").status, OK);
    EXPECT_EQ(sheets.size(), 1u);
}

TEST_F(IppJobs, take_their_attributes_to_the_paper)
{
    ask(PRINT_JOB, job_group + integer("copies", 2) + integer("copies", 5), urf_document());
    ASSERT_EQ(sheets.size(), 2u);  // the first value counts

    // Copies of 0 are below the range, so the ticket keeps its single copy and the sheets go from
    // two to three. The refused value comes back in the answer, where the fixture marks its name
    // with "!".
    ipp_answer job =
        ask(PRINT_JOB, job_group + integer("copies", 0) + keyword("media", "iso_a5_148x210mm"),
            urf_document());
    EXPECT_EQ(job.status, OK_IGNORED_OR_SUBSTITUTED_ATTRIBUTES);
    EXPECT_EQ(job["!copies"], "0");
    ASSERT_EQ(sheets.size(), 3u);
    // The document is A6, which is as long as A5 is wide.
    EXPECT_NEAR(sheets[2].size().width, sheets[0].size().length, 2);
}

TEST_F(IppJobs, get_their_attributes_into_the_ticket)
{
    std::string size = collection("", member("x-dimension", integer("", 21000)) +
                                          member("y-dimension", integer("", 29700)));
    std::string name = attribute(ipp_tag::NAME_WITHOUT_LANGUAGE, "", "labels");
    // Three values are unusable, each in its own way: sides is too long for its field,
    // print-quality has one byte instead of four, and media-type is a name and not a keyword. The
    // ticket must keep its defaults for them and still take the others.
    ask(CREATE_JOB,
        job_group + keyword("output-bin", "top") + keyword("sides", std::string(40, 'x')) +
            keyword("print-quality", "x") + keyword("print-scaling", "fit") +
            collection("media-col", member("media-size", size) + member("media-type", name) +
                                        member("media-source", keyword("", "main"))));
    smjob_job_ticket ticket;
    ASSERT_EQ(smjob_get_ticket(smjob_first_job_id(), &ticket), SMJOB_OK);
    const smjob_print_doc_processing &print = ticket.processing.print;
    const smjob_media_col_t &media = print.media_col;
    EXPECT_EQ(media.x_dimension, 21000);
    EXPECT_EQ(media.y_dimension, 29700);
    EXPECT_THAT(
        (std::vector{media.bottom_margin, media.left_margin, media.right_margin, media.top_margin}),
        Each(0));
    EXPECT_STREQ(media.media_source, "main");
    EXPECT_STREQ(media.media_type, "") << "the request's isn't a keyword";
    EXPECT_STREQ(media.output_bin, "top");
    EXPECT_STREQ(print.sides, "one-sided");
    EXPECT_STREQ(print.print_scaling, "fit");
    EXPECT_EQ(print.quality, SMJOB_QUALITY_NORMAL);
    EXPECT_EQ(ticket.processing.orientation, SMJOB_ORIENTATION_AUTO);
}

TEST_F(IppJobs, take_the_size_of_other_paper_from_its_name)
{
    // Sizes are in hundredths of a millimetre, so 4 in x 2540 is 10160 and 6 in x 2540 is 15240.
    // Zeros are for names that set no size, among them one of 1e99 inches, which no 32-bit field
    // could hold.
    constexpr struct {
        const char *name;
        int width, height;
    } papers[] = {{"custom_card_120x170mm", 12000, 17000},
                  {"na_index-4x6_4x6in", 10160, 15240},
                  {"om_folio_210x330mm", 0, 0},  // would jam on A4
                  {"custom_x_1e99x1in", 0, 0},
                  {"plain", 0, 0}};
    // Ids go up by one with each job, so id++ keeps step with the requests.
    std::uint32_t id = smjob_first_job_id();
    for (const auto &[name, width, height] : papers) {
        ask(CREATE_JOB, job_group + keyword("media", name));
        smjob_job_ticket ticket;
        ASSERT_EQ(smjob_get_ticket(id++, &ticket), SMJOB_OK);
        EXPECT_EQ(ticket.processing.print.media_col.x_dimension, width) << name;
        EXPECT_EQ(ticket.processing.print.media_col.y_dimension, height) << name;
    }
}

TEST_F(IppJobs, say_what_was_wrong_with_the_document)
{
    EXPECT_EQ(ask(PRINT_JOB, "", std::string(300'000, 'x')).status,
              CLI_DOCUMENT_FORMAT_NOT_SUPPORTED);
    // The first 100 bytes still show which format it is, so this counts as a damaged document and
    // not as an unknown one.
    EXPECT_EQ(ask(PRINT_JOB, "", urf_document().substr(0, 100)).status, CLI_DOCUMENT_FORMAT_ERROR);
    EXPECT_EQ(ask(PRINT_JOB).status, ipp_answer::none) << "without one the connection is reset";
    // The request without a document did create a job, number 2, which has to end and not stay in
    // the table.
    EXPECT_EQ(ask_about_job(2)["job-state"], job_canceled);
    EXPECT_EQ(ask(PRINT_JOB, "", urf_document()).status, OK);
}

TEST_F(IppJobs, are_to_be_sent_again_after_a_pause_that_kept_others_waiting)
{
    const std::string document = urf_document();
    ask(CREATE_JOB);
    ipp_client slow, late;
    // The printer has read the start of job 0 and waits for the rest. The late client sends just
    // four bytes of its document, which isn't enough for its job to begin.
    slow.begin(last_document(0) + document.substr(0, 100), document.size() - 100);
    late.begin(ipp_message(PRINT_JOB) + document.substr(0, 4), document.size() - 4);
    board.run_for(200s);  // while nobody else wants to print, a host may pause for five minutes
    EXPECT_EQ(ask_about_job(0)["job-state"], job_processing);
    // Somebody else wants to print now, so the printer stops waiting for the slow host. Job 0 goes
    // back to held, and its host is told to send it again once it has delivered the rest.
    EXPECT_EQ(ask(PRINT_JOB, "", document).status, OK);
    board.run_for(60s);
    EXPECT_EQ(ask_about_job(0)["job-state"], job_held);
    slow.write(document.substr(100));
    EXPECT_EQ(slow.finish().status, SRV_SERVICE_UNAVAILABLE);
    late.write(document.substr(4));
    EXPECT_EQ(late.finish().status, OK) << "its job hadn't begun";
    // One sheet is from the client in between and one from the late client. The slow one's
    // document printed nothing.
    EXPECT_EQ(sheets.size(), 2u);
}

// CUPS takes a job that waits for its document for completed.
TEST_F(IppJobs, may_come_again_when_their_host_is_given_up_and_lost_unless_it_asks_about_them)
{
    const std::string document = urf_document();
    const struct {
        bool comes_before_break;  // the host sends the job again before its first connection breaks
        bool cups_asks;           // or another client, when the connection has broken
        std::string state;        // that this client hears
        ipp_status end;           // of the job that came again
    } stories[] = {
        {false, true, job_aborted, CLI_NOT_POSSIBLE},  // whoever asks may be the host
        {true, true, job_held, OK},
        {false, false, job_held, OK},
    };
    unsigned job = 0;
    for (const auto &story : stories) {
        ask(CREATE_JOB);
        ipp_client host, again;
        host.begin(last_document(job) + document.substr(0, 100), document.size() - 100);
        board.run_for(2s);
        // This client makes the printer give up the host that pauses, so the job is held again
        // while the host's first connection is still open.
        EXPECT_EQ(ask(PRINT_JOB, "", document).status, OK);
        EXPECT_TRUE(wait_for_job_state(job, job_held));
        if (story.comes_before_break)
            again.begin(last_document(job), document.size());
        board.run_for(1s);
        // From here the first connection is gone. In the second story the job has a new connection
        // already; in the others nobody is left who is sending it.
        host.socket.reset();
        ipp_client asking;
        if (!story.cups_asks)
            asking.agent = not_cups;
        // In the first story CUPS would take "held" for completed and drop the job, so it hears
        // "aborted", and the job can't be sent again. In the second the job is already coming
        // again, and in the third the asker isn't CUPS, so the job stays held and can still be
        // printed.
        EXPECT_EQ(asking.ask(ipp_message(GET_JOB_ATTR, job_id(job)))["job-state"], story.state);
        if (story.comes_before_break)
            again.write(document);
        else
            again.begin(last_document(job) + document);
        EXPECT_EQ(again.finish().status, story.end);
        job += 2;  // another one was printed meanwhile
    }
}

TEST_F(IppJobs, are_cancelled_one_by_one)
{
    order("load a4 0");
    ipp_client clients[3];
    for (ipp_client &client : clients) {
        client.begin(ipp_message(PRINT_JOB) + urf_document());
        // The pause has the jobs created in the order of the clients, so that job numbers and
        // array indices agree.
        board.run_for(100ms);
    }
    ASSERT_TRUE(wait_for_job_state(0, job_stopped));
    board.run_for(300s);  // waiting doesn't count against a client

    EXPECT_EQ(ask(CANCEL_JOB, integer("job-id", 999)).status, CLI_NOT_FOUND);
    EXPECT_EQ(ask(CANCEL_JOB, job_id(1)).status, OK);
    EXPECT_EQ(clients[1].finish().status, SRV_JOB_CANCELED);
    // Cancelling a job that waits in the queue must not touch the one in front of it.
    EXPECT_EQ(ask_about_job(0)["job-state"], job_stopped);
    EXPECT_EQ(ask(CANCEL_JOB, job_id(0)).status, OK);
    EXPECT_EQ(clients[0].finish().status, SRV_JOB_CANCELED);
    // The job has ended, so it is still found but can't be cancelled a second time.
    EXPECT_EQ(ask(CANCEL_JOB, job_id(0)).status, CLI_NOT_POSSIBLE);

    order("load auto");
    EXPECT_EQ(clients[2].finish()["job-state"], job_completed);
    EXPECT_EQ(sheets.size(), 1u);
}

TEST_F(IppJobs, are_stopped_at_the_panel_while_their_client_goes_on_sending)
{
    ipp_client slow;
    // The header announces two pages and one is sent. The promised bytes of the other keep the
    // request open.
    slow.begin(ipp_message(PRINT_JOB) + urf_header(2) + urf_page(), urf_page().size());
    ASSERT_TRUE(wait_for_sheets(1));
    order("press stop");
    board.run_for(2s);
    EXPECT_EQ(ask_about_job(0)["job-state-reasons"], "job-canceled-at-device");
    // The printer is free for others although the slow client hasn't sent everything yet.
    EXPECT_EQ(ask(PRINT_JOB, "", urf_document()).status, OK);
    // The rest of a cancelled document is still read, so that the client gets a proper answer. Its
    // page isn't printed: the two sheets are its first page and the other client's document.
    slow.write(urf_page());
    EXPECT_EQ(slow.finish()["job-state"], job_canceled);
    EXPECT_EQ(sheets.size(), 2u);
}

// CUPS learns of a cancel only from the state of the job, and not from its document's answer.
TEST_F(IppJobs, that_were_stopped_at_the_panel_are_answered_when_their_client_has_asked)
{
    for (std::uint32_t job : {0, 1}) {
        // Job 0 shows the answer after a question, job 1 the one without.
        const bool asks = job == 0;
        order("load a4 0");
        ipp_client client;
        client.begin(ipp_message(PRINT_JOB) + urf_document());
        ASSERT_TRUE(wait_for_status(status_paper_out));
        order("press stop");
        ASSERT_TRUE(wait_until_idle());
        std::uint32_t end = tx_time_get();
        // The question comes 5 s after the end and the answer a second later, which makes the 6 s
        // expected below.
        board.run_for(5s);
        if (asks) {
            EXPECT_EQ(ask_about_job(job)["job-state"], job_canceled);
        }
        EXPECT_EQ(client.finish()["job-state"], job_canceled);
        // The answer comes a second after the question, and without one after 10 s.
        EXPECT_NEAR(tx_time_get() - end, (asks ? 6 : 10) * TX_TICKS_PER_SECOND, 100);
    }
}

// CUPS asks about the printer then, and takes the job for completed unless it knows better. The
// first two clients needn't wait: one has used Print-Job, and so learns its job's id too late to
// ask about it, and the other isn't CUPS.
TEST_F(IppJobs, that_cannot_be_printed_have_cups_wait_until_it_knows_their_state)
{
    const std::string damaged = urf_document().substr(0, 100);
    const std::uint32_t begin = tx_time_get();
    ipp_client unaware, other, host;
    EXPECT_EQ(unaware.ask(ipp_message(PRINT_JOB) + damaged).status, CLI_DOCUMENT_FORMAT_ERROR);
    EXPECT_EQ(unaware.ask(ipp_message(GET_PRINTER_ATTR)).status, OK);
    other.agent = not_cups;
    // Create-Job tells the client its job's id before the document fails. It makes job 1 here and
    // job 2 below; the Print-Job above was job 0.
    ask(CREATE_JOB);
    EXPECT_EQ(other.ask(last_document(1) + damaged).status, CLI_DOCUMENT_FORMAT_ERROR);
    EXPECT_EQ(other.ask(ipp_message(GET_PRINTER_ATTR)).status, OK);
    ask(CREATE_JOB);
    EXPECT_EQ(host.ask(last_document(2) + damaged).status, CLI_DOCUMENT_FORMAT_ERROR);
    // So far nothing has waited: three failed documents and two questions about the printer fit
    // into one second.
    EXPECT_LT(tx_time_get() - begin, TX_TICKS_PER_SECOND);

    // This client is CUPS and knew its job's id, so the answer is held back. It has to be begin(),
    // because ask() would block before the question about job 2 is sent.
    host.begin(ipp_message(GET_PRINTER_ATTR));
    board.run_for(5s);
    // Comes over another connection, and releases the held answer a second later.
    EXPECT_EQ(ask_about_job(2)["job-state"], job_aborted);
    const std::uint32_t asked = tx_time_get();
    EXPECT_EQ(host.finish().status, OK);
    EXPECT_NEAR(tx_time_get() - asked, TX_TICKS_PER_SECOND, 50);
}

TEST_F(IppJobs, that_failed_without_their_host_have_it_wait_until_its_other_connection_knows)
{
    order("load a4 0");
    ipp_client lost, host;
    lost.begin(ipp_message(PRINT_JOB) + urf_document());
    ASSERT_TRUE(wait_for_status(status_paper_out));
    // The whole document has been read by now, so the job outlives its connection and is left
    // without a host.
    lost.socket.reset();
    board.run_for(1s);
    order("press stop");
    ASSERT_TRUE(wait_until_idle());
    // The host hears the state on this connection, yet its next request is held until the question
    // about job 0 comes over a different one.
    EXPECT_EQ(host.ask(ipp_message(GET_JOB_ATTR, job_id(0)))["job-state"], job_canceled);
    host.begin(ipp_message(GET_PRINTER_ATTR));
    board.run_for(5s);
    EXPECT_EQ(ask_about_job(0)["job-state"], job_canceled);
    const std::uint32_t asked = tx_time_get();
    EXPECT_EQ(host.finish().status, OK);
    EXPECT_NEAR(tx_time_get() - asked, TX_TICKS_PER_SECOND, 50);
}

TEST_F(IppJobs, that_others_have_cancelled_are_answered_when_their_own_host_has_asked)
{
    // Names job 0 and the user who asks. The watcher leaves the name out, so it doesn't pass for
    // the job's owner.
    const std::string ann = job_id(0) + keyword("requesting-user-name", "ann");
    order("load a4 0");
    // The client sends the job and host is the same user's second connection, which asks about it
    // before the cancel. The watcher is somebody else, and the phone cancels the job in ann's
    // name.
    ipp_client client, host, watcher, phone;
    client.begin(ipp_message(PRINT_JOB, keyword("requesting-user-name", "ann")) + urf_document());
    ASSERT_TRUE(wait_for_status(status_paper_out));
    auto ask_for_state = [](ipp_client &client, const std::string &about) {
        return client.ask(ipp_message(GET_JOB_ATTR, about))["job-state"];
    };
    EXPECT_EQ(ask_for_state(watcher, job_id(0)), job_stopped);
    EXPECT_EQ(ask_for_state(host, ann), job_stopped);
    EXPECT_EQ(phone.ask(ipp_message(CANCEL_JOB, ann)).status, OK);
    ASSERT_TRUE(wait_until_idle());
    // Neither of these two questions releases the client's answer: the watcher isn't ann, and the
    // phone is the one that cancelled.
    EXPECT_EQ(ask_for_state(watcher, job_id(0)), job_canceled);
    EXPECT_EQ(ask_for_state(phone, ann), job_canceled);
    std::uint32_t asked = tx_time_get();
    // The phone knows how the job ended, so its own requests aren't held up.
    EXPECT_EQ(phone.ask(ipp_message(GET_PRINTER_ATTR)).status, OK);
    EXPECT_LT(tx_time_get() - asked, TX_TICKS_PER_SECOND);
    board.run_for(5s);
    asked = tx_time_get();
    // Only this question counts, as it comes from a connection that had asked before the cancel.
    // The client's answer follows a second later, although 5 s have passed since the others asked.
    EXPECT_EQ(ask_for_state(host, ann), job_canceled);
    EXPECT_EQ(client.finish()["job-state"], job_canceled);
    EXPECT_NEAR(tx_time_get() - asked, TX_TICKS_PER_SECOND, 50);
}

TEST_F(IppJobs, are_answered_at_once_when_their_host_has_no_other_connection_to_ask)
{
    const std::string ann = keyword("requesting-user-name", "ann"), job = job_id(0) + ann;
    order("load a4 0");
    ipp_client host;
    EXPECT_EQ(host.ask(ipp_message(CREATE_JOB, ann)).status, OK);
    EXPECT_EQ(host.ask(ipp_message(GET_JOB_ATTR, job)).status, OK);
    // The connection that asked about the job now carries the document, so it can't ask again
    // before it has its answer. Waiting for a question would be in vain.
    host.begin(ipp_message(SEND_DOCUMENT, job + boolean("last-document", true)) + urf_document());
    ASSERT_TRUE(wait_for_status(status_paper_out));
    EXPECT_EQ(ask(CANCEL_JOB, job).status, OK);
    std::uint32_t cancelled = tx_time_get();
    EXPECT_EQ(host.finish()["job-state"], job_canceled);
    // Well below the 10 s that an answer waits when no question comes.
    EXPECT_LT(tx_time_get() - cancelled, 3 * TX_TICKS_PER_SECOND);
}

TEST_F(IppJobs, hold_up_no_switch_off_while_they_come)
{
    ipp_client client;
    // Promises far more than is ever sent, so the request can't come to its end by itself.
    client.begin(ipp_message(PRINT_JOB) + urf_header(0) + urf_page(), 1'000'000'000);
    // Keeps pages coming during the switch-off, until write() fails because the server has closed
    // the connection.
    start_test_thread([&] {
        while (client.write(urf_page()))
            tx_thread_sleep(10);
    });
    ASSERT_TRUE(wait_for_sheets(1));
    const std::uint32_t start = tx_time_get();
    // Must return soon although data still arrives; reading the promised body to its end would
    // take far too long.
    sys_job_mgr_cancel_all();
    EXPECT_LT(tx_time_get() - start, 5 * TX_TICKS_PER_SECOND);
    EXPECT_EQ(client.finish().status, SRV_SERVICE_UNAVAILABLE);
    EXPECT_TRUE(client.is_closed_by_server());
}

TEST_F(IppJobs, are_to_be_sent_again_when_the_printer_is_switched_off)
{
    order("load a4 0");
    ipp_client stopped, clients[3];
    stopped.begin(ipp_message(PRINT_JOB) + urf_document());
    ASSERT_TRUE(wait_for_status(status_paper_out));
    order("press stop");
    ASSERT_TRUE(wait_for_job_state(0, job_canceled));
    // Job 0 is the cancelled one, so these are jobs 1 to 3. The first stops for want of paper and
    // the other two queue behind it.
    for (unsigned job = 1; ipp_client &client : clients) {
        client.ask(ipp_message(CREATE_JOB));
        client.begin(last_document(job) + urf_document());
        ++job;
    }
    ASSERT_TRUE(wait_for_job_state(1, job_stopped));
    ipp_client pausing, late;
    // Two more states to be caught by the switch-off: a job in the middle of its document, and a
    // request whose document hasn't begun to arrive.
    pausing.begin(ipp_message(PRINT_JOB) + urf_header(2) + urf_page(), urf_page().size());
    late.begin(ipp_message(PRINT_JOB), urf_document().size());
    board.run_for(1s);
    sys_job_mgr_cancel_all();
    // This job was cancelled by hand before the switch-off, so its client must not be told to send
    // it again.
    EXPECT_EQ(stopped.finish()["job-state"], job_canceled);
    for (ipp_client *client : {&clients[0], &clients[1], &clients[2], &pausing, &late})
        EXPECT_EQ(client->finish().status, SRV_SERVICE_UNAVAILABLE);
    EXPECT_EQ(ask_about_job(1)["job-state"], job_held) << "CUPS deletes a job that has ended";
    EXPECT_EQ(ask(CREATE_JOB).status, SRV_SERVICE_UNAVAILABLE);
}

TEST_F(IppJobs, outlive_their_client_only_when_all_was_read)
{
    order("load a4 0");
    ipp_client read, queued;
    read.begin(ipp_message(PRINT_JOB) + urf_document());
    ASSERT_TRUE(wait_for_job_state(0, job_stopped));
    // The promise of 1000 more bytes leaves this document unfinished for the printer, unlike the
    // first one.
    queued.begin(ipp_message(PRINT_JOB) + urf_document(), 1000);
    ASSERT_TRUE(wait_for_job_state(1, job_pending));
    read.socket.reset();
    queued.socket.reset();
    // The job that still lacked bytes is given up with its connection. Job 0 had been read to the
    // end and stays.
    ASSERT_TRUE(wait_for_job_state(1, job_aborted));

    order("load auto");
    ASSERT_TRUE(wait_for_job_state(0, job_completed));
    EXPECT_EQ(ask_about_job(0)["job-state-reasons"], "job-completed-successfully");
    EXPECT_EQ(sheets.size(), 1u);
}

}  // namespace
