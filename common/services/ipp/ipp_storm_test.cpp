// Many clients at once, and clients that leave or cancel at any moment.
#include <set>

#include "common/services/ipp/ipp_fixture.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_table.h"
#include "testing/gzip.h"
#include "testing/storm.h"

using namespace testing;

namespace {

using enum ipp_operation;
using enum ipp_status;

// Sends jobs that are cut off, cancelled, abandoned or left waiting at random, round after round.
// Each round notes the jobs whose request was incomplete, and settle() later checks that none of
// them counts as printed successfully.
class IppStorm : public storm_test<ipp_test> {
protected:
    void receive(const machine::sheet &printed) override { toner.push_back(printed.toner()); }

    // One job of two pages, sent up to a random point and then disturbed.
    void run_round(unsigned round) override
    {
        // Remembered before anything is sent, so that a higher id afterwards shows that a job was
        // made in the meantime.
        const std::uint32_t last_job = newest_job();
        // One client in eight connects over TLS.
        ipp_client client{below(8) == 0 ? https_port : http_ipp_port};
        std::string body = ipp_message(PRINT_JOB);
        // Half of the rounds create the job first and send the document in a second request; the
        // others use a single Print-Job.
        if (below(2)) {
            int created = std::stoi(client.ask(ipp_message(CREATE_JOB))["job-id"]);
            body = ipp_message(SEND_DOCUMENT,
                               integer("job-id", created) + boolean("last-document", true));
        }
        body += below(2) ? gzip(urf_document(2)) : urf_document(2);
        std::string request = client.http_header(body.size()) + body;
        bool is_whole = below(3) == 0;
        // Two requests in three are cut short, anywhere from before the first byte to just before
        // the last, so the cut may fall in the HTTP header, the attributes or the document.
        client.write(is_whole ? request : request.substr(0, below(request.size())));
        run_for_up_to(17s);  // both pages are printed by then

        // Action 3 has no branch: the client just goes out of scope at the end of the round.
        unsigned action = below(4);
        if (action == 0 && newest_job() != 0)
            ask(CANCEL_JOB, integer("job-id", newest_job()));
        if (action == 1)
            client.socket.reset();
        if (action == 2)  // stays, silent, while the next rounds queue up behind it
            lingering.push_back(std::move(client));
        // At most three silent clients remain; a fourth pushes out the oldest.
        if (lingering.size() > 3)
            lingering.pop_front();
        board.run_for(20ms);
        if (!is_whole && newest_job() > last_job)
            cut_short.push_back(newest_job());
        if (round % 10 == 0)
            settle();
    }

    static std::uint32_t newest_job()
    {
        std::uint32_t newest = 0;
        // Starts at 0 and follows the ids until there is no next one, so the result is 0 if there
        // are no jobs.
        while (std::uint32_t next = smjob_get_next_print_job(newest))
            newest = next;
        return newest;
    }

    void settle()
    {
        // Must come first: a silent client would otherwise keep its job, and those queued behind
        // it, from ending.
        lingering.clear();
        ASSERT_TRUE(
            wait_until([] { return smjob_get_active_job_count(SMJOB_TYPE_PRINT) == 0; }, 600s));
        ASSERT_TRUE(wait_until_idle());
        // The list is emptied before the loop, so ids don't carry over to the next call even if an
        // assertion returns early.
        for (std::uint32_t job_id : std::exchange(cut_short, {})) {
            smjob_job_status job;
            ASSERT_EQ(smjob_get_status(job_id, &job), SMJOB_OK);
            EXPECT_NE(job.reasons[0], SMJOB_STATE_REASON_JOB_COMPLETED_SUCCESSFULLY) << job_id;
        }
    }

    void come_to_rest() override
    {
        settle();
        // One second more than the history lasts, so that finished jobs can expire.
        board.run_for(std::chrono::seconds{smjob_history_s + 1});
        // Some jobs are kept however old they are. Creating and cancelling that many puts jobs of
        // one known kind in their place, whatever the rounds did before.
        for (int i = 0; i < smjob_history_always_kept; ++i) {
            std::uint32_t job_id = std::stoi(ask(CREATE_JOB)["job-id"]);
            ask(CANCEL_JOB, integer("job-id", job_id));
        }
        board.run_for(40s);  // until idle connections have gone
    }

    std::vector<std::uint64_t> toner;
    std::list<ipp_client> lingering;
    std::vector<std::uint32_t> cut_short;
};

TEST_F(IppStorm, prints_the_job_of_each_of_many_clients_once)
{
    // The bars differ in height, so that each page takes another amount of toner.
    std::list<ipp_client> clients(12);
    // The bars are 8, 16 and so on up to 96 rows high, one height for each of the 12 clients.
    for (unsigned bar_rows = 8; ipp_client &client : clients) {
        client.begin(ipp_message(PRINT_JOB) + urf_document(1, bar_rows));
        bar_rows += 8;
    }
    ASSERT_TRUE(wait_until([&] { return toner.size() == clients.size(); }, 600s));
    for (ipp_client &client : clients)
        EXPECT_EQ(client.finish()["job-impressions-completed"], "1");
    // Equal amounts collapse in a set. With 12 sheets printed, 12 different amounts mean that no
    // job was printed twice in place of another.
    EXPECT_THAT(std::set(toner.begin(), toner.end()), SizeIs(clients.size()));
}

TEST_F(IppStorm, leaves_nothing_behind)
{
    EXPECT_EQ(ask(PRINT_JOB, "", gzip(urf_document())).status, OK);
    ipp_client{https_port}.ask(ipp_message(GET_JOBS));
    run_rounds();
    // After all the disturbance an ordinary job must still print to its end; the response comes
    // only then, so its state is already final.
    EXPECT_EQ(ask(PRINT_JOB, "", urf_document())["job-state"], job_completed);
}

}  // namespace
