/*
 * Runs the job manager against workers, which play the modules and pass a job along without doing
 * its work. Each test asks for jobs, moves the workers with step() or run_to_the_end(), and checks
 * what the observer wrote to `events`. The workers act only when a test steps them, while the
 * manager reacts in its own thread, so a test can hold a job at a chosen point.
 */
#include "common/system/jobs/sys_job_mgr.h"

#include <deque>
#include <string>

#include "common/base/debug/console_fixture.h"
#include "common/base/debug/logger.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/system/power/pwr_mgr.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The first two send both the answer and the grant, in either order. finishes_its_work ignores the
// cancel and returns the grant only with MSG_JOBEND. manner_names follows the same order.
enum cancel_manners { answers_first, returns_first, finishes_its_work };
constexpr const char *manner_names[] = {"answers_first", "returns_first", "finishes_its_work"};

// A module that passes the end of a job on to the next one, one message a step.
struct worker {
    worker(MODULE_ID id, resource_id resource) : id{id}, resource{resource}
    {
        tx_queue_create(queue, "worker", message_words, storage, sizeof storage);
        router_register_queue(id, &queue);
        rm_register_resource(resource, id);
    }

    void return_grant()
    {
        if (grant)
            sjm_return_grant(grant);
        grant = nullptr;
    }

    void answer_cancel(const MESSAGE &cancel)
    {
        if (manners == answers_first)
            sjm_answer_cancel(id, cancel);
        if (manners != finishes_its_work)
            return_grant();
        if (manners == returns_first)
            sjm_answer_cancel(id, cancel);
    }

    // Returns whether there was something to do.
    bool step()
    {
        MESSAGE message;
        if (tx_queue_receive(queue, &message, TX_NO_WAIT) != TX_SUCCESS)
            return false;
        switch (message.msgType) {
        case MSG_RESOURCES:
            EXPECT_EQ(grant, nullptr) << "two jobs at a time";
            grant = static_cast<job_resources *>(message.param3);
            break;
        case MSG_ACKRECIPE:
            message.msgType = MSG_JOBEND;
            // The first module on the way has no input to wait for, so it starts the end of the
            // job with a message to itself.
            if (grant->source == no_module)
                router_send_msg(id, &message);
            break;
        case MSG_JOBEND:
            // Passed on before return_grant() clears the grant that names the destination. A
            // worker whose grant is gone, as after a cancel, lets the message end here.
            if (grant && grant->destination != no_module)
                router_send_msg(grant->destination, &message);
            return_grant();
            break;
        case MSG_CANCELJOB:
            answer_cancel(message);
            break;
        case MSG_NAKRECIPE:
            ++refusals;
            break;
        }
        return true;
    }

    MODULE_ID id;
    resource_id resource;
    cancel_manners manners = answers_first;
    job_resources *grant = nullptr;
    int refusals = 0;
    tx_queue queue;
    std::uint32_t storage[20 * message_words];
};

// The names of sjm_job_status_t.
constexpr const char *state_names[] = {"requested",  "started", "done",
                                       "cancelling", "next",    "cancelled"};

// What the observer was told: "2:started " is about job 2.
std::string events;

void note(Observer_t *, Subject_t *subject)
{
    events += std::to_string(sjm_get_job_status_job_id(subject)) + ":" +
              state_names[sjm_get_job_status_state(subject)] + " ";
}

}  // namespace

class Jobs : public console_test {
protected:
    void SetUp() override
    {
        console_test::SetUp();
        pwr_mgr_init_objects();
        sys_init_create_flags();
        router_init();
        // Has to come before sys_job_mgr_init(), which registers a resource of its own.
        resource_mgr_init();
        sys_job_mgr_init();
        SysInitDone(0);
        logger_set_module_level(LOG_SYSTEM, LOG_NOTICE | LOG_ALL);
        sjm_attach_observer(observer_create(SJM_JobStatus_ID, note));
        // The workers stand in the order in which a copy's data passes them, so one step() can
        // carry MSG_JOBEND through several.
        workers.emplace_back(SCANMANID, resource_scanner);
        workers.emplace_back(COPYAPPID, resource_copy);
        workers.emplace_back(GEN_PIPP_PIPR_ID, resource_pipp_pipr);
        workers.emplace_back(GEN_NUP_ID, resource_nup);
        workers.emplace_back(GEN_COMPRESS_ID, resource_compress);
        workers.emplace_back(JOBMGRID, e_Printer);
        workers.emplace_back(SCANPARSEID, resource_scan_to_host);
    }

    static void ask(JOB_TYPES type, MODULE_ID requester = COPYAPPID, std::uint8_t flag = 0)
    {
        sjm_request_job({.job_type = type, .flag = flag, .requester = requester});
    }

    worker &of(resource_id resource)
    {
        return *std::ranges::find(workers, resource, &worker::resource);
    }

    // Each module handles at most one message.
    bool step()
    {
        bool busy = false;
        for (worker &worker : workers)
            busy |= worker.step();
        return busy;
    }

    // Each round gives the manager's thread 10 ms, in which it can also retry a cancel. The loop
    // ends only when no worker has a message and no job is active, so a grant that never comes
    // back would keep it going.
    void run_to_the_end()
    {
        while (step() || sjm_get_active_job_count() > 0)
            board.run_for(10ms);
    }

    // A deque, because each worker registers the address of its queue with the router, and
    // emplace_back() leaves the earlier elements where they are.
    std::deque<worker> workers;
};

TEST_F(Jobs, pass_from_module_to_module)
{
    ask(ejob_Copy);
    // One step hands out the grants and no more, so the way can be read from them while the job
    // still runs.
    step();
    std::vector<MODULE_ID> way;
    MODULE_ID before = no_module;
    for (MODULE_ID id = SCANMANID; id != no_module;) {
        way.push_back(id);
        const job_resources *grant = std::ranges::find(workers, id, &worker::id)->grant;
        ASSERT_TRUE(grant);
        EXPECT_EQ(grant->JobResources->job_type, ejob_Copy);
        EXPECT_EQ(grant->source, before);
        before = id;
        id = grant->destination;
    }
    EXPECT_THAT(way, ElementsAre(SCANMANID, COPYAPPID, GEN_PIPP_PIPR_ID, GEN_NUP_ID,
                                 GEN_COMPRESS_ID, JOBMGRID));
    EXPECT_THAT(run("sjm list"),
                HasSubstr("1  running     ejob_Copy: scan manager, copy, PIPP/PIPR"));
    run_to_the_end();
    EXPECT_EQ(events, "1:requested 1:started 1:done ");
}

TEST_F(Jobs, keep_the_printer_awake)
{
    // The two jobs run together, so the power down must stay refused until the last of them ends.
    EXPECT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), 0);
    ask(ejob_PrintIO);
    ask(ejob_ScanToHost);
    EXPECT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), -1);
    run_to_the_end();
    EXPECT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), 0);
}

TEST_F(Jobs, start_in_the_order_of_asking_and_keep_nothing_while_they_wait)
{
    // Copy 1 has the scanner and the printer. Once it returns the scanner, scan 4 overtakes the
    // two jobs that wait for the printer; print 2 and copy 3 then follow in the order of asking.
    ask(ejob_Copy);
    ask(ejob_PrintIO);  // waits for the printer
    ask(ejob_Copy);     // waits for both
    EXPECT_FALSE(sjm_is_awaited(resource_scanner));
    ask(ejob_ScanToHost);  // begins when the first copy is scanned
    EXPECT_TRUE(sjm_is_awaited(resource_scanner));
    EXPECT_EQ(sjm_get_active_job_count(), 1u);
    run_to_the_end();
    EXPECT_EQ(events, "1:requested 1:started 2:requested 3:requested 4:requested 4:started 1:done "
                      "2:started 2:done 3:started 4:done 3:done ");
}

TEST_F(Jobs, run_side_by_side_when_they_need_different_resources)
{
    ask(ejob_PrintIO);
    ask(ejob_PrintIO);
    ask(ejob_ScanToHost, SCANPARSEID);
    EXPECT_EQ(events, "1:requested 1:started 2:requested 3:requested 3:started ");
    run_to_the_end();
}

TEST_F(Jobs, are_refused_when_they_cannot_run)
{
    ask(ejob_Faxout);  // nobody has a fax line
    ask(ejob_ScanToHost, SCANPARSEID, refuse_when_busy);
    ask(ejob_ScanToHost, SCANPARSEID, refuse_when_busy);
    run_to_the_end();
    EXPECT_EQ(of(resource_copy).refusals, 1);
    EXPECT_EQ(of(resource_scan_to_host).refusals, 1);
    EXPECT_HALT(ask(ejob_DemoScanApp), "SJM:undefined job type = 11");
}

TEST_F(Jobs, are_refused_when_too_many_wait)
{
    // No worker steps meanwhile, so no entry becomes free: 1 job runs, 31 wait, and 40 - 32 = 8
    // are refused.
    for (int i = 0; i < 40; ++i)
        ask(ejob_Copy);
    step();
    EXPECT_EQ(sjm_get_active_job_count(), 1u);
    run_to_the_end();
    EXPECT_EQ(of(resource_copy).refusals, 8) << "there is room for 32 jobs";
}

TEST_F(Jobs, can_be_cancelled_while_they_wait)
{
    ask(ejob_PrintIO, GEN_PIPP_PIPR_ID);
    ask(ejob_Copy);
    // Copy 2 waits for the printer and holds nothing. It is found because its requester,
    // COPYAPPID, owns resource_copy.
    sjm_cancel_job(resource_copy, JOBMGRID);
    EXPECT_EQ(events, "1:requested 1:started 2:requested 2:cancelled ");
    run_to_the_end();
    EXPECT_EQ(of(resource_copy).refusals, 1);
    sjm_cancel_job(resource_copy, JOBMGRID);
    EXPECT_EQ(events, "1:requested 1:started 2:requested 2:cancelled 1:done ")
        << "nothing is left to cancel";
}

TEST_F(Jobs, all_end_at_once)
{
    ask(ejob_Copy);
    ask(ejob_Copy);
    ask(ejob_PrintIO);
    static bool ended;
    tx_thread shutdown;
    threads_start(shutdown, "shutdown",
                  [](std::uintptr_t) {
                      sys_job_mgr_cancel_all();
                      ended = true;
                  },
                  {.stack_size = 1024, .time_slice = 0});
    // The shutdown thread still waits for job 1, whose workers haven't moved.
    EXPECT_FALSE(ended);
    ask(ejob_PrintIO);  // is refused, since the shutdown has begun
    run_to_the_end();
    board.run_for(20ms);
    EXPECT_TRUE(ended);
    // Jobs 2 and 3, which waited, and the print job that came too late. The copy has six modules,
    // which makes five changes from one to the next in the events below.
    EXPECT_EQ(of(resource_copy).refusals, 3);
    EXPECT_EQ(events, "1:requested 1:started 2:requested 3:requested 2:cancelled 3:cancelled "
                      "1:cancelling 1:next 1:next 1:next 1:next 1:next 1:cancelled 1:done ");
}

TEST_F(Jobs, that_do_not_end_do_not_stop_the_shutdown)
{
    // No worker moves after this, so the grants never come back and the shutdown returns by its
    // time limit.
    ask(ejob_Copy);
    sys_job_mgr_cancel_all();
    EXPECT_EQ(sjm_get_active_job_count(), 1u);
}

class CancelledJobs : public Jobs, public testing::WithParamInterface<cancel_manners> {};
INSTANTIATE_TEST_SUITE_P(, CancelledJobs,
                         testing::Values(answers_first, returns_first, finishes_its_work),
                         [](const auto &info) { return manner_names[info.param]; });

TEST_P(CancelledJobs, return_every_resource_at_whatever_point)
{
    for (worker &worker : workers)
        worker.manners = GetParam();
    bool went_through = false;
    // Cancels a copy after 0 steps, then 1, then 2, until the job is over before the cancel comes.
    // That takes three steps: one for the grants, one for MSG_ACKRECIPE, and one in which
    // MSG_JOBEND passes through all workers.
    for (int point = 0; !went_through; ++point) {
        events.clear();
        ask(ejob_Copy);
        for (int i = 0; i < point; ++i)
            step();
        went_through = sjm_get_active_job_count() == 0;
        run("sjm cancel");
        // A second cancel, for a job that is cancelling already, must change nothing.
        sjm_cancel_job(resource_scanner, JOBMGRID);
        run_to_the_end();
        for (worker &worker : workers) {
            EXPECT_EQ(worker.grant, nullptr) << "point " << point;
            EXPECT_EQ(rm_find_resource(worker.resource)->free.count, 1u) << "point " << point;
        }
        EXPECT_EQ(rm_find_resource(resource_copy_path)->free.count, 1u);
        EXPECT_THAT(events, testing::EndsWith(":done "));
        if (went_through) {
            EXPECT_THAT(events, testing::Not(HasSubstr("cancel"))) << "the job was done before";
        }
    }
}

TEST_F(Jobs, are_cancelled_in_order_past_a_full_mailbox)
{
    ask(ejob_Copy);
    step();
    MESSAGE data{.msgType = MSG_JOBPLANEDATA};
    // Nobody reads the scan manager's mailbox here, so the loop ends when it is full, and
    // MSG_CANCELJOB has to be retried later.
    while (router_try_send_msg(SCANMANID, &data) == 0) {
    }
    sjm_cancel_job(resource_scanner, JOBMGRID);
    // The manager still serves others.
    ask(ejob_PrintIO, COPYAPPID, refuse_when_busy);
    while (of(resource_copy).step()) {
    }
    // The copy still has the printer, so the print job is refused. That the refusal arrives shows
    // that the manager isn't stuck at the full mailbox.
    EXPECT_EQ(of(resource_copy).refusals, 1);
    run_to_the_end();
    EXPECT_THAT(shown(), HasSubstr("SJM:cancel job start from first module 0x12 scan manager\n"
                                   "SJM:cancel job start for module 0xf copy\n"));
}
