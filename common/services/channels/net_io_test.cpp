/*
 * Plays the host's side of print sessions on a simulated printer, then checks the events that come
 * back and the sheets that come out. A client opens its session when it is built; start() listens
 * for job events and hands the session over, and the document is then pulled through receive().
 * Session and job events land in one list, so that a test can compare their order across both.
 */
#include "common/services/channels/net_io.h"

#include <vector>

#include "common/base/memory/memory.h"
#include "common/services/channels/document_fixture.h"
#include "testing/gzip.h"
#include "testing/printer_fixture.h"

using namespace testing;

namespace {

// A session that writes down what it is told.
struct client : test_sender {
    // The session keeps `this` as its user pointer, so a client has to stay at one address until
    // it is closed.
    explicit client(std::string document, ending last = ends) : test_sender{document, last}
    {
        static constexpr net_io_func_table functions{
            [](void *buffer, std::uint32_t size, std::uint32_t *timeout_ms, void *user) {
                return static_cast<client *>(user)->receive(buffer, size, timeout_ms);
            },
            [](net_io_session_event_t event, void *user) {
                // In the order of the events' numbers, like those below.
                constexpr const char *names[] = {"inactive", "active", "answer"};
                static_cast<client *>(user)->events.push_back(names[event]);
            }};
        EXPECT_EQ(net_io_open(e_Print, &functions, this, &session), NET_IO_OK);
    }
    ~client() { close(); }

    void start()
    {
        // Registered before net_io_ready(), so that no job event can come too early to be noted.
        net_io_job_register_event_cb(
            [](net_io_job_event_t event, net_io_job *job, void *user) {
                constexpr const char *names[] = {"started", "paused",   "completed",
                                                 "aborted", "canceled", "sheet"};
                static_cast<client *>(user)->events.push_back(names[event]);
                static_cast<client *>(user)->job = job;
            },
            session, this);
        net_io_ready(session);
    }

    void close()
    {
        // The pointer is cleared as it is handed over, so the destructor does nothing after an
        // explicit close().
        if (session)
            net_io_close(std::exchange(session, nullptr));
    }

    bool saw(std::string_view event, int times = 1) const
    {
        return std::ranges::count(events, event) >= times;
    }
    // The first "inactive" comes with the channel.
    bool has_been_read() const { return saw("inactive", 2); }

    void read_answers()
    {
        std::uint32_t length;
        while (mem_owner<char> buffer{static_cast<char *>(net_io_get_send_data(session, &length))})
            answers.append(buffer.get(), length);
    }

    net_io_session *session = nullptr;
    net_io_job *job = nullptr;
    std::vector<std::string> events;
    std::string answers;
};

class Channels : public printer_test {
protected:
    testing::AssertionResult wait_for(const client &host, std::string_view event)
    {
        return wait_until([&] { return host.saw(event); }, 200s);
    }
};

TEST_F(Channels, report_two_documents_of_a_session_as_one_job)
{
    client host{gzip(urf_document(2) + urf_document(1))};
    host.start();
    ASSERT_TRUE(wait_for(host, "completed"));
    // Between them are three sheets and, somewhere, the end of the data.
    EXPECT_THAT(host.events, ElementsAre("inactive", "active", "started", _, _, _, _, "completed"));
    EXPECT_TRUE(host.has_been_read());
    EXPECT_EQ(net_io_job_get_sheets_completed(host.job), 3u);
    EXPECT_EQ(net_io_job_get_koctets(host.job), 1u) << "as it came, compressed";
}

TEST_F(Channels, wait_for_a_host_that_pauses_between_documents)
{
    client host{urf_document(), client::stays_silent};
    host.start();
    board.run_for(10s);
    // The host has sent a whole document, but without the end of its data the session has to stay
    // open.
    EXPECT_FALSE(host.has_been_read());
    host.data = urf_document();
    host.then = client::ends;
    ASSERT_TRUE(wait_for(host, "completed"));
    EXPECT_EQ(sheets.size(), 2u);
}

TEST_F(Channels, start_no_job_for_unknown_data)
{
    client host{"no language at all"};
    host.start();
    ASSERT_TRUE(wait_until([&] { return host.has_been_read(); }));
    EXPECT_THAT(host.events, ElementsAre("inactive", "active", "inactive"));
}

TEST_F(Channels, abort_only_the_job_that_is_cut_short)
{
    const std::pair<client::ending, net_io_job_end_reason_t> cases[] = {
        {client::ends, NET_IO_JOB_END_FORMAT_ERROR},
        {client::stays_silent, NET_IO_JOB_END_INTERRUPTED},
        {client::breaks, NET_IO_JOB_END_FORMAT_ERROR}};
    for (auto [ending, reason] : cases) {
        client cut{urf_document().substr(0, 100), ending}, whole{urf_document()};
        cut.start();
        whole.start();
        // wait_for() gives up after 200 s, less than the 300 s that a lone silent host gets in the
        // next test, so with `whole` waiting the silent case has to end sooner.
        ASSERT_TRUE(wait_for(cut, "aborted") && wait_for(whole, "completed")) << ending;
        EXPECT_EQ(net_io_job_get_end_reason(cut.job), reason);
    }
    // One sheet for `whole` in each of three rounds; the documents cut at 100 bytes add none.
    EXPECT_EQ(sheets.size(), 3u);
}

TEST_F(Channels, let_a_host_pause_within_a_page_until_somebody_wants_the_printer)
{
    const std::string job = urf_document();
    auto begin = [&](client &host) {
        host.start();
        board.run_for(200s);
        EXPECT_FALSE(host.has_been_read());
    };
    client slow{job.substr(0, 100), client::stays_silent};
    begin(slow);
    // Goes on at byte 100, where the first piece stopped, so the two make one unbroken document.
    slow.data = job.substr(100);
    slow.then = client::ends;
    ASSERT_TRUE(wait_for(slow, "completed"));

    client wanted{job.substr(0, 100), client::stays_silent};
    begin(wanted);
    host_places::printer.want();
    board.run_for(1s);
    EXPECT_TRUE(wanted.saw("aborted"));

    board.run_for(20s);  // nobody wants it any more
    client gone{job.substr(0, 100), client::stays_silent};
    begin(gone);
    // begin() has used up 200 s, and wait_for() allows 200 more, so the end at 300 s falls within
    // this wait.
    EXPECT_TRUE(wait_for(gone, "aborted"));  // after 300 s, even so
}

TEST_F(Channels, print_for_many_hosts_in_order)
{
    // A list doesn't move its elements as it grows, which the sessions' pointers to their clients
    // rely on.
    std::list<client> hosts;
    for (int i = 0; i < 7; ++i)
        hosts.emplace_back(urf_document()).start();
    for (client &host : hosts) {
        ASSERT_TRUE(wait_until([&] { return host.has_been_read(); }));
        host.close();  // its page still prints
    }
    // The closed sessions are no longer there to report "completed", so the test waits for the
    // printer itself.
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 7u);
}

TEST_F(Channels, cancel_a_waiting_session_and_leave_the_stalled_one_alone)
{
    order("load a4 0");  // no sheets
    // `stalled` announces two pages and delivers one; the other follows further down, once the
    // cancelled session is out of the way.
    client stalled{urf_header(2) + urf_page(), client::stays_silent}, behind{urf_document()};
    stalled.start();
    ASSERT_TRUE(wait_for(stalled, "paused"));
    behind.start();
    board.run_for(1s);
    net_io_cancel(behind.session);
    EXPECT_THAT(behind.events, ElementsAre("inactive", "active", "inactive"));
    behind.close();

    stalled.data = urf_page();
    stalled.then = client::ends;
    order("load auto");
    ASSERT_TRUE(wait_for(stalled, "completed"));
    ASSERT_TRUE(wait_until_idle());
    // Once at the beginning, and once more when paper lets it go on after "paused".
    EXPECT_TRUE(stalled.saw("started", 2));
    EXPECT_EQ(sheets.size(), 2u);
}

TEST_F(Channels, cancel_a_job_whose_data_has_all_been_read)
{
    order("load a4 0");
    client host{urf_document()};
    host.start();
    // Both conditions are needed: the host has nothing left to send, and the page still waits for
    // paper, so cancelling concerns the job alone.
    ASSERT_TRUE(wait_until([&] { return host.has_been_read() && host.saw("paused"); }));
    net_io_job_cancel(host.job);
    ASSERT_TRUE(wait_for(host, "canceled"));
    EXPECT_THAT(sheets, IsEmpty());
}

TEST_F(Channels, carry_answers_back_and_drop_what_the_host_leaves_unread)
{
    constexpr int questions = 2000;
    // 10 + 60 + 2 = 72 bytes, so 2000 of them make 144,000, more than twice the 64 KB that are
    // kept for a silent host.
    const std::string question = "@PJL ECHO " + std::string(60, 'x') + "\r\n";
    std::string document{universal_exit_language};
    for (int i = 0; i < questions; ++i)
        document += question;

    client reader{document};
    reader.start();
    ASSERT_TRUE(wait_until([&] {
        reader.read_answers();
        return reader.has_been_read();
    }));
    EXPECT_GE(reader.answers.size(), questions * question.size());

    client silent{document};
    silent.start();
    ASSERT_TRUE(wait_until([&] { return silent.has_been_read(); }, 2s));
    // A single "answer" event stands for everything that piles up while nobody reads.
    EXPECT_THAT(silent.events, ElementsAre("inactive", "active", "answer", "inactive"));
    silent.read_answers();
    EXPECT_THAT(silent.answers, StartsWith("@PJL ECHO xxx"));
    EXPECT_NEAR(silent.answers.size(), 64 * 1024, 100);
}

}  // namespace
