// Most of these tests are about hosts that pause while others want to print. A pause is too long
// after the I/O time-out, 15 s unless a test sets it. All the rules are in docs/network.md: "A host
// may pause, but not keep others out".
#include <gmock/gmock.h>

#include "common/print/parsers/acl/block_fixture.h"
#include "common/scan/to_host/scan_wire.h"
#include "common/services/channels/document_fixture.h"
#include "common/services/raw/raw_io.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "kits/board/cpu.h"
#include "testing/network_fixture.h"

namespace {

using namespace std::string_literals;
using testing::HasSubstr;

// The page of another host. Its higher bar tells it from the usual ones, by its toner.
const std::string others_page = urf_document(1, 200);

// A document or a job that is cut after so many bytes, or twice as many, is cut within the pixels
// of its first page.
constexpr std::size_t within_page = 100;

// Everything between these two belongs to one job, even when it holds several documents.
const std::string begin_job = exit_language + "@PJL JOB\r\n";
const std::string end_job = exit_language + "@PJL EOJ\r\n" + exit_language;

class RawPort : public network_test {
protected:
    // The connection stays open for writing. A test whose job is complete calls `end_writing`,
    // often on the temporary itself, which is then destroyed at once; the job must print all the
    // same.
    static test_socket start_job(std::string_view data)
    {
        test_socket client = connect(net_raw_print_port);
        client.write(data);
        return client;
    }

    // For tests in which the first sheet is a usual one.
    bool is_others_page(std::size_t sheet) const
    {
        // Sheet 0 is the measure, so the result means nothing if that sheet itself came from the
        // other host.
        return sheets[sheet].toner() > sheets[0].toner();
    }
};

TEST_F(RawPort, answers_pjl_while_the_connection_is_open_and_closes_after_a_half_close)
{
    test_socket client = start_job(exit_language + "@PJL ECHO one\r\n");
    // A PJL answer ends with a form feed, so this returns as soon as the answer is complete.
    EXPECT_THAT(client.read_through("\f"), HasSubstr("ECHO one"));
    board.run_for(3s);
    client.write("@PJL ECHO two\r\n" + exit_language + urf_document());
    client.end_writing();
    EXPECT_THAT(client.read_to_end(), HasSubstr("ECHO two"));
    // TM_EWOULDBLOCK would mean that the read gave up waiting, and not that the printer closed the
    // connection.
    EXPECT_NE(tfGetSocketError(client.number()), TM_EWOULDBLOCK) << "still open";
    EXPECT_TRUE(wait_for_sheets(1));
}

TEST_F(RawPort, a_client_that_stalls_or_vanishes_costs_only_its_own_job)
{
    // Shortens the wait for the stalled client, which is neither closed nor reset by its own side.
    plat_set_io_timeout(10);
    std::string half = urf_document().substr(0, within_page);
    test_socket stalled = start_job(half), vanishing = start_job(half);
    test_socket good = start_job(urf_document(2));
    good.end_writing();
    vanishing.reset();
    EXPECT_EQ(good.read_to_end(), "");
    ASSERT_TRUE(wait_until_idle());
    // Both are pages of the good job. The two halves were cut within their first page and give no
    // sheet.
    EXPECT_EQ(sheets.size(), 2);
    stalled.read_to_end();
    EXPECT_NE(tfGetSocketError(stalled.number()), TM_EWOULDBLOCK) << "still open";
}

TEST_F(RawPort, clients_that_send_no_job_make_way_for_one)
{
    const std::string refused_command = acl_block(acl_firmware_download);  // over the network
    // `first` is sent on connecting and `more` every second afterwards, so these clients are never
    // silent, and yet bring nothing to print.
    const struct {
        int count;
        std::string first, more;
    } cases[] = {
        {6, "hello", "x"},                  // in no language
        {6, exit_language, exit_language},  // nothing but ends of jobs
        {6, exit_language + "@PJL ENTER LANGUAGE=ACL\r\n" + refused_command, "x"},
        {1, exit_language + "@PJL JOB\r\n", " "},  // a document that never comes
        {16, exit_language, "@PJL ECHO\r\n"},      // questions, in all places
    };
    for (const auto &[count, first, more] : cases) {
        SCOPED_TRACE(first);
        std::list<test_socket> held;
        for (int i = 0; i < count; ++i)
            held.push_back(start_job(first));
        test_socket good = start_job(urf_document());
        good.end_writing();
        // Thirty seconds are twice the usual time-out, so a place or a turn that is held by such a
        // client must have been freed by then.
        for (int second = 0; second < 30; ++second) {
            for (const test_socket &each : held)
                each.write(more);
            board.run_for(1s);
        }
        // Takes the sheets away, so that each case expects exactly the one of its good client.
        EXPECT_EQ(std::exchange(sheets, {}).size(), 1);
    }
}

TEST_F(RawPort, takes_the_rest_of_a_damaged_job_while_others_wait)
{
    // The header is good and announces a page, but what follows can't be read as one.
    test_socket damaged = start_job(urf_header(1) + std::string(1000, '\xFF'));
    std::list<test_socket> others;
    for (int i = 0; i < 5; ++i)
        others.push_back(start_job(urf_document().substr(0, within_page)));
    for (int second = 0; second < 10; ++second) {
        // A write fails once the printer has closed the connection. So the rest of the job must be
        // taken for these ten seconds, although five others wait.
        EXPECT_TRUE(damaged.write("x")) << second;
        board.run_for(1s);
    }
}

TEST_F(RawPort, answers_a_question_while_a_job_is_read_and_prints_its_host_s_page_afterwards)
{
    test_socket slow = start_job(urf_header(4));
    board.run_for(1s);
    // One client never ends its line and the other sends a thousand commands. Neither may keep the
    // question of the next client from its answer.
    test_socket unfinished = start_job("@PJL ECHO no end"), flood = start_job({});
    for (int i = 0; i < 1000; ++i)
        flood.write("@PJL SET COPIES=2\n");
    test_socket client = start_job(exit_language + "@PJL ECHO one\r\n" + exit_language);
    board.run_for(1s);
    EXPECT_THAT(client.read_some(), HasSubstr("ECHO one"));
    client.write(urf_document());
    client.end_writing();
    for (int page = 0; page < 4; ++page) {
        board.run_for(6s);
        // Each round finds just the pages that were written in the rounds before. The client's
        // page would make one more if it were printed between them.
        EXPECT_EQ(sheets.size(), page);
        slow.write(urf_page());
    }
    slow.end_writing();
    // Four pages of the slow host and one of the client that asked.
    EXPECT_TRUE(wait_for_sheets(5));
}

TEST_F(RawPort, prints_for_others_between_the_commands_of_a_slow_host)
{
    // The job has begun and has made a setting, but it has no page yet, so others needn't wait for
    // it.
    test_socket slow = start_job(exit_language + "@PJL JOB\r\n@PJL SET COPIES=2\r\n");
    test_socket service = start_job(exit_language + "@PJL ENTER LANGUAGE=ACL\r\n");
    const std::string question = acl_block(acl_read_counters);
    for (int i = 1; i <= 3; ++i) {
        start_job(urf_document()).end_writing();
        for (int second = 0; second < 10; ++second) {
            slow.write("@PJL COMMENT still rendering\r\n");
            service.write(question);
            EXPECT_FALSE(service.read_some().empty());
            board.run_for(1s);
        }
        // One more sheet in each round of ten seconds, while both connections stay busy with
        // commands.
        EXPECT_EQ(sheets.size(), i);
    }
    slow.write(urf_document());
    slow.end_writing();
    // Three sheets of others, and two of the slow host: its two copies show that its setting
    // outlived the jobs in between.
    EXPECT_TRUE(wait_for_sheets(5));
}

TEST_F(RawPort, prints_for_nobody_else_between_the_documents_of_a_job)
{
    const std::string document = exit_language + "@PJL SET COPIES=1\r\n" + urf_document();
    test_socket host = start_job(document.substr(0, within_page));
    board.run_for(1s);
    start_job(others_page).end_writing();
    board.run_for(1s);
    // The second and third documents come in the same write as the rest of the first, so there is
    // no pause in which another host could have its turn.
    host.write(document.substr(within_page) + document + document);
    ASSERT_TRUE(wait_for_sheets(4));
    // Rules out that the other page came as sheet 2. The host's three sheets are 0 to 2.
    EXPECT_EQ(sheets[2].toner(), sheets[0].toner());
    EXPECT_TRUE(is_others_page(3));
}

TEST_F(RawPort, keeps_crowds_that_pause_between_question_and_job)
{
    std::list<test_socket> clients;
    // More clients than can be served at once, so some get a place only when others have finished.
    for (int i = 0; i < 20; ++i)
        clients.push_back(start_job(exit_language + "@PJL ECHO one\r\n"));
    for (test_socket &client : clients) {
        EXPECT_THAT(client.read_through("\f"), HasSubstr("ECHO one"));
        // The pauses add up over the loop: the first client waits 0.7 s between its question and
        // its job, and the twentieth 20 × 0.7 = 14 s, just under the time-out.
        board.run_for(700ms);
        client.write(urf_document());
        client.end_writing();
    }
    EXPECT_TRUE(wait_for_sheets(20));
}

TEST_F(RawPort, counts_no_pause_from_before_others_wanted_to_print)
{
    const std::string document = urf_document();
    test_socket slow = start_job(document.substr(0, within_page));
    board.run_for(60s);
    slow.write(document.substr(within_page, within_page));
    // Lets the printer take the new bytes, so that the long pause is over before the other job
    // arrives.
    board.run_for(100ms);
    start_job(document).end_writing();
    board.run_for(5s);
    slow.write(document.substr(2 * within_page));
    slow.end_writing();
    // The slow host has paused for 65 s in all, but for only 5 s of them while somebody waited.
    EXPECT_TRUE(wait_for_sheets(2));
}

// The page has few bytes, but takes long to render.
TEST_F(RawPort, keeps_a_host_whose_page_comes_in_pieces_while_others_wait)
{
    constexpr std::size_t pieces = 6;
    // The suffix keeps the zero byte, at which a plain literal would end.
    const std::string white_row = "\0\x80"s;  // one row, white to its end
    std::string piece;
    // Division rounds down, so one row more in each piece makes sure that the pieces cover the
    // page: 100 rows would give 6 × 17 = 102.
    for (std::size_t row = 0; row < urf_page_rows / pieces + 1; ++row)
        piece += white_row;
    const std::string document = urf_document();
    test_socket slow = start_job(urf_header(1) + urf_page().substr(0, urf_page_header_size));
    start_job(document).end_writing();
    for (std::size_t i = 0; i < pieces; ++i) {
        slow.write(piece);
        // The page takes 6 × 5 = 30 s, twice the time-out, but no single pause is longer than 5 s.
        board.run_for(5s);
    }
    slow.end_writing();
    EXPECT_TRUE(wait_for_sheets(2));
}

TEST_F(RawPort, gives_a_job_more_time_when_it_comes_again)
{
    const std::string document = urf_document();
    // In its page a host may pause for 15 s while others wait, and for 30 s once a job was lost.
    for (bool is_lost : {true, false}) {
        test_socket paused = start_job(document.substr(0, within_page));
        start_job(document).end_writing();
        // Lies between the two limits: 22 s are too long for the first attempt and short enough
        // for the second.
        board.run_for(22s);
        paused.write(document.substr(within_page));
        board.run_for(1s);
        // The write before may still succeed on a connection that the printer has closed. This
        // one, a second later, shows whether it was.
        EXPECT_EQ(paused.write("\n"), !is_lost);
    }
    // The other host's page in both rounds, and the paused page in the second only.
    EXPECT_TRUE(wait_for_sheets(3));
}

TEST_F(RawPort, keeps_the_connection_between_two_jobs)
{
    test_socket server = connect(net_raw_print_port);
    for (int job = 1; job <= 3; ++job) {
        server.write(urf_document());
        start_job(urf_document()).end_writing();
        // Longer than the time-out, but the server pauses between complete jobs, so its connection
        // must stay.
        board.run_for(25s);
        EXPECT_EQ(sheets.size(), 2 * job);
    }
}

TEST_F(RawPort, prints_what_follows_a_banner_after_a_pause)
{
    test_socket server = connect(net_raw_print_port);
    for (int job = 1; job <= 3; ++job) {
        // The text before a document is no document itself. The second banner has an escape
        // sequence, which mustn't be taken for the start of a job either.
        server.write(job == 2 ? "\033[5mAnn\r\n" : "Ann\r\n");
        board.run_for(20s);
        server.write(urf_header(0) + urf_page());
    }
    server.end_writing();
    EXPECT_TRUE(wait_for_sheets(3));
}

TEST_F(RawPort, keeps_the_settings_of_a_job_that_is_rendered_slowly)
{
    test_socket host = start_job(exit_language + "@PJL SET COPIES=2\r\n");
    for (int document = 1; document <= 2; ++document) {
        host.write(urf_header(0) + urf_page());
        board.run_for(20s);
    }
    host.end_writing();
    // Two documents with two copies each. The pause of 20 s must not end the job that has set the
    // copies.
    EXPECT_TRUE(wait_for_sheets(4));
}

TEST_F(RawPort, lets_a_job_wait_no_longer_because_another_went_before_it)
{
    test_socket server = start_job(urf_header(0) + urf_page());
    start_test_thread([] {
        for (int job = 0; job < 2; ++job) {
            test_socket host = start_job(others_page);
            host.end_writing();
            // Waits until the printer has closed the connection, so the second job comes only
            // after the first has been taken.
            host.read_to_end();
        }
    });
    for (int page = 1; page < 10; ++page) {
        board.run_for(4s);
        // A new document begins with every even page, so the server sends five documents of two
        // pages.
        server.write((page % 2 == 0 ? urf_header(0) : "") + urf_page());
    }
    ASSERT_TRUE(wait_for_sheets(12));
    // The server's documents have two pages. One job waits for two of them, and the next for one.
    EXPECT_TRUE(is_others_page(4));
    // Sheets 0 to 3 are two documents, 4 is the first job, 5 and 6 are one more document, and 7 is
    // the second job.
    EXPECT_TRUE(is_others_page(7));
}

TEST_F(RawPort, keeps_documents_together_beside_jobs_that_have_not_waited)
{
    plat_set_io_timeout(5);
    start_test_thread([] {
        for (int job = 0; job < 20; ++job) {
            test_socket host = start_job(others_page);
            host.end_writing();
            host.read_to_end();
            // Leaves a short gap, so that each of these jobs is new and has hardly waited when it
            // competes with the slow host.
            tx_thread_sleep(TX_TICKS_PER_SECOND / 3);
        }
    });
    board.run_for(6s);
    test_socket slow = connect(net_raw_print_port);
    for (int i = 0; i < 2; ++i) {
        slow.write(urf_header(0) + urf_page());
        board.run_for(4s);
    }
    ASSERT_TRUE(wait_for_sheets(22));
    // Here sheet 0 comes from the other host, so `is_others_page` can't be used and the comparison
    // is turned round.
    auto is_light = [&](const auto &sheet) { return sheet.toner() < sheets[0].toner(); };
    const auto first = std::ranges::find_if(sheets, is_light);
    // The slow host's two sheets must be neighbours, though 4 s lie between its documents and
    // other jobs keep coming.
    EXPECT_TRUE(is_light(first[1]));
}

TEST_F(RawPort, prints_for_others_between_the_pages_of_a_till)
{
    // A complete document of one page, so the till could be interrupted after each.
    const std::string page = urf_header(0) + urf_page();
    test_socket till = start_job(page);
    board.run_for(3s);
    start_job(others_page).end_writing();
    for (int i = 0; i < 4; ++i) {
        board.run_for(5s);
        till.write(page);
    }
    ASSERT_TRUE(wait_for_sheets(6));
    // The job came after the till's first page and let two more go first, so it is the fourth
    // sheet.
    EXPECT_TRUE(is_others_page(3));

    // By now its pauses have added up, so each job waits for one page only.
    for (int i = 0; i < 3; ++i) {
        start_job(others_page).end_writing();
        board.run_for(5s);
        till.write(page);
    }
    ASSERT_TRUE(wait_for_sheets(12));
    // From here on the sheets alternate: the other host has 6, 8 and 10, and the till 7, 9 and 11.
    for (int job : {6, 8, 10})
        EXPECT_TRUE(is_others_page(job));
}

TEST_F(RawPort, lets_a_job_wait_for_one_long_document_only)
{
    test_socket server = connect(net_raw_print_port);
    for (int page = 0; page < 15; ++page) {
        // Three documents of five pages. The other job arrives during the first.
        server.write((page % 5 == 0 ? urf_header(0) : "") + urf_page());
        board.run_for(4s);
        if (page == 0)
            start_job(others_page).end_writing();
    }
    ASSERT_TRUE(wait_for_sheets(16));
    // The job waits until all five pages of the first document are out, and goes before the second
    // one.
    EXPECT_TRUE(is_others_page(5));
}

TEST_F(RawPort, prints_for_others_beside_two_servers_that_always_print)
{
    const std::string document = urf_document();
    test_socket servers[] = {connect(net_raw_print_port), connect(net_raw_print_port)};
    for (int i = 0; i < 8; ++i) {
        // The servers overlap: one begins its next document before the other has finished, so
        // there is always a document in progress.
        servers[i % 2].write(document.substr(0, within_page));
        board.run_for(1s);
        if (i == 1)
            start_job(others_page).end_writing();
        if (i > 0)
            servers[(i - 1) % 2].write(document.substr(within_page));
        board.run_for(2s);
    }
    // Eight documents are begun, but the last is never finished. That leaves seven, and the other
    // host's page.
    ASSERT_TRUE(wait_for_sheets(8));
    EXPECT_TRUE(is_others_page(2)) << "it has come third";
}

TEST_F(RawPort, keeps_each_job_of_a_print_server_together)
{
    const std::string document = urf_header(0) + urf_page();
    test_socket server = connect(net_raw_print_port);
    for (int job = 0; job < 5; ++job) {
        server.write(begin_job + document);
        board.run_for(1s);
        // Arrives after the first document of the server's job, at a point where only the open PJL
        // job shows that more will follow.
        start_job(others_page).end_writing();
        board.run_for(4s);
        server.write(document + end_job);
    }
    ASSERT_TRUE(wait_for_sheets(15));
    // Each round gives two sheets of the server and then the one that waited: 2, 5, 8, 11 and 14.
    for (int job = 0; job < 5; ++job)
        EXPECT_TRUE(is_others_page(3 * job + 2));
}

TEST_F(RawPort, keeps_cover_sheets_with_their_documents)
{
    const std::string job = begin_job + urf_document() + end_job;
    test_socket server = connect(net_raw_print_port);
    for (int cover = 0; cover < 7; ++cover) {
        // Twice the usual length, since the PJL lines in front take up some of the bytes and the
        // cut must still fall within the page.
        server.write(job.substr(0, 2 * within_page));
        board.run_for(1s);
        start_job(others_page).end_writing();
        board.run_for(1s);
        // The cover sheet and its document are two separate jobs. Only their following each other
        // directly shows that they belong together.
        server.write(job.substr(2 * within_page) + job);
        board.run_for(2s);
    }
    ASSERT_TRUE(wait_for_sheets(21));
    for (int cover = 0; cover < 7; ++cover)
        EXPECT_TRUE(is_others_page(3 * cover + 2));
}

TEST_F(RawPort, keeps_no_server_s_jobs_together_all_day)
{
    const std::string document = urf_document();
    const std::string start = begin_job + document.substr(0, within_page);
    const std::string rest = document.substr(within_page) + end_job;
    test_socket server = start_job(start);
    for (int job = 0; job < 20; ++job) {
        board.run_for(1s);
        if (job == 0 || job == 17)
            start_job(others_page).end_writing();
        // The end of one job and the start of the next come in one write, so the server never
        // leaves a gap.
        server.write(rest + start);
    }
    server.write(rest);
    // The first ten jobs stay together (most_parts in printer_turns.cpp), and later ones don't.
    ASSERT_TRUE(wait_for_sheets(23));
    std::vector<std::size_t> others;
    for (std::size_t i = 0; i < sheets.size(); ++i) {
        if (is_others_page(i))
            others.push_back(i);
    }
    // The first page waits for ten jobs, 0 to 9. The second comes during job 17, when 17 jobs and
    // one other page are out, and waits for that job only: 17 + 1 + 1 = 19.
    EXPECT_THAT(others, testing::ElementsAre(10, 19));
}

TEST_F(RawPort, prints_for_others_also_when_the_timeout_is_short)
{
    plat_set_io_timeout(2);
    const std::string page = urf_header(0) + urf_page();
    test_socket till = start_job(page);
    start_job(others_page).end_writing();
    for (int i = 0; i < 6; ++i) {
        // Slightly longer than the time-out of 2 s, so each pause of the till counts as too long.
        board.run_for(2200ms);
        till.write(page);
    }
    // The till's seven pages all come out, so its connection has survived these pauses, and the
    // other job went right after the first page.
    ASSERT_TRUE(wait_for_sheets(8));
    EXPECT_TRUE(is_others_page(1));
}

TEST_F(RawPort, goes_on_with_a_host_that_others_did_not_wait_for)
{
    const std::string document = urf_header(0) + urf_page();
    test_socket slow = start_job(exit_language + "@PJL SET COPIES=2\r\n" + document);
    // The explicit length keeps the zero byte in the picture's start.
    const std::string banner = "Ann\n", picture = std::string{"II*\0", 4} + std::string(100, 'x');
    for (const std::string &next : {document, urf_page(), picture, document, banner, document,
                                    banner + exit_language + document}) {
        start_job(urf_document()).end_writing();
        // Longer than the time-out, so the other job is printed before the slow host goes on.
        board.run_for(20s);
        // A single byte comes first, so the printer can't yet tell from it what follows, and must
        // still continue correctly when the rest arrives.
        slow.write(next.substr(0, 1));
        board.run_for(100ms);
        slow.write(next.substr(1));
    }
    slow.end_writing();
    ASSERT_TRUE(wait_until_idle());
    // The picture isn't a page, and with it ends the job that has set the copies.
    constexpr int of_others = 7, before_picture = 3 * 2, after_picture = 3;
    EXPECT_EQ(sheets.size(), of_others + before_picture + after_picture);
}

TEST_F(RawPort, prints_no_more_behind_a_damaged_page_of_a_host_that_others_did_not_wait_for)
{
    const std::string document = urf_header(0) + urf_page();
    test_socket slow = start_job(document);
    for (const std::string &next :
         {urf_page().substr(0, urf_page_header_size) + std::string(1000, '\x7F'), document}) {
        start_job(urf_document()).end_writing();
        board.run_for(20s);
        slow.write(next);
    }
    slow.end_writing();
    ASSERT_TRUE(wait_until_idle());
    // One page from the slow host, sent before the damage, and two from the others.
    EXPECT_EQ(sheets.size(), 3);
}

TEST_F(RawPort, breaks_the_connection_of_a_host_that_others_did_not_wait_for_in_its_header)
{
    // Ends after three bytes of the second page's header, so the host is neither between pages nor
    // within the pixels of one.
    test_socket slow = start_job(urf_header(0) + urf_page() + urf_page().substr(0, 3));
    start_job(urf_document()).end_writing();
    board.run_for(20s);
    slow.write(urf_page().substr(3));
    board.run_for(1s);
    // Completing the header after 20 s doesn't help: the connection is gone, unlike that of a host
    // which pauses between its pages.
    EXPECT_FALSE(slow.write("\n"));
}

TEST_F(RawPort, keeps_a_host_that_pauses_in_its_page_while_others_only_ask)
{
    const std::string document = urf_document(), question = "@PJL ECHO\r\n";
    test_socket slow = start_job(document.substr(0, within_page));
    std::list<test_socket> asking;
    for (int second = 0; second < 40; ++second) {
        // The slow host and the first 15 take all 16 places. The one that comes at second 20 needs
        // one of them.
        if (second < 15 || second == 20)  // the last one finds all places taken
            asking.push_back(start_job(question));
        for (const test_socket &each : asking)
            each.write(question);
        board.run_for(1s);
    }
    EXPECT_THAT(asking.back().read_some(), HasSubstr("ECHO"));
    slow.write(document.substr(within_page));
    slow.end_writing();
    // The pause of 40 s is far beyond the time-out, but questions alone don't make others wait for
    // the printer.
    EXPECT_TRUE(wait_for_sheets(1));
}

TEST_F(RawPort, keeps_clients_whose_jobs_the_parsers_have_no_time_to_see)
{
    constexpr int clients = 17;  // one more than are served at once
    std::list<test_socket> sockets;
    auto connect_all = [&](const std::string &data) {
        for (int i = 0; i < clients; ++i)
            sockets.push_back(start_job(data));
    };
    connect_all(exit_language);
    board.run_for(2s);
    // Closes the first connections. What the printer has learnt from waiting for them in vain must
    // not count against the jobs that follow.
    sockets.clear();  // the printer has waited for them

    bool is_busy = true;
    start_test_thread([&] {
        connect_all(urf_document());
        tx_thread_sleep(TX_TICKS_PER_SECOND / 2);
        is_busy = false;
    });
    start_test_thread([&] {
        while (is_busy) {
            // Keeps the processor busy while the jobs arrive, so that the connections are there
            // before the parsers get to their data.
            cpu_spin(100'000);
            tx_thread_relinquish();
        }
    });
    EXPECT_TRUE(wait_for_sheets(clients));
}

TEST_F(RawPort, refuses_a_job_that_a_web_page_sends)
{
    const std::string job = exit_language + urf_document();
    const char *start_of_tls = "\x16\x03\x01";
    for (std::string_view request : {"POST / HTTP/1.1\r\n\r\n", start_of_tls}) {
        // The request carries a complete, printable job. Refusing only the header would still let
        // it print.
        test_socket browser = start_job(std::string{request} + job);
        browser.end_writing();
        // Waits until the printer has closed the connection, so each request has been dealt with
        // before the proper job comes.
        browser.read_to_end();
    }
    start_job(job).end_writing();
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 1);
}

TEST_F(RawPort, follows_its_switch)
{
    for (bool on : {false, true}) {
        ASSERT_EQ(oid_set_uint32(OID_NETWORK_RAW_ENABLED, 0, on), 0);
        // Gives the service time to open or close the port before the test connects.
        board.run_for(100ms);
        EXPECT_EQ(connect(net_raw_print_port).is_open(), on);
    }
}

TEST_F(RawPort, the_scan_port_leads_to_scan_to_host_and_back)
{
    std::uint8_t request[32];
    byte_writer out{request};
    scan_wire_write(out, scan_pkt_header_t{.message = GetPlatformString});
    test_socket client = connect(net_raw_scan_port);
    client.write(as_text(request));
    const std::string answer = "endian: LSB";
    // The answer is as many bytes as the request and then the text, 32 + 11 = 43. It shows that
    // the bytes went to the scan side and came back on the same connection.
    EXPECT_THAT(client.read(sizeof request + answer.size()), HasSubstr(answer));
}

}  // namespace
