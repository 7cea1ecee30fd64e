// What nodes may do to the state manager, and what becomes of their jobs.

#include "interpreter/runtime/nodes/state_manager.h"

#include <vector>

#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/runtime_fixture.h"

namespace {

using testing::HasSubstr;

// Accepts whatever comes, and puts `end` at the start of the data so that no byte counts as used
// up.
int claim_everything(const char *data, int, const char **end)
{
    *end = data;
    return SNIFF_SUCCESS;
}

class StateManager : public runtime_test {
protected:
    static STnodeType *install(const char *name, STnodeTask task)
    {
        STnodeType *type = nodeTypeCreate(name, task, nullptr, claim_everything);
        EXPECT_EQ(pipelineInstall(type), 0);
        return type;
    }

    // Has no task, so the test itself must send and take the node's events.
    static STnode *create_idle_node() { return nodeCreate(nodeTypeCreate("IDLE", nullptr)); }

    // Runs in the child process of EXPECT_EXIT, which matches its pattern against stderr; so the
    // host's messages are written there before the exit.
    static int show_messages_and_exit(STnode *, STjob *)
    {
        std::fputs(host_messages.c_str(), stderr);
        BIOSExit(0);
    }
};

// The second round is the one that counts: the job is marked by then, so the node gets
// NODE_FAILURE again but the host hears nothing.
int answer_twice_out_of_memory(STnode *node, STjob *job)
{
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(nodeSendControl(node, NODE_OUT_OF_MEMORY, job), 0);
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        EXPECT_EQ(event, NODE_FAILURE);
    }
    return NODE_EOJ_FLUSH;
}

TEST_F(StateManager, tells_the_host_once_that_memory_ran_out)
{
    install("HUNGRY", test_language<answer_twice_out_of_memory>);
    run("too much");
    EXPECT_EQ(host_messages, "st: OUT_OF_MEMORY from HUNGRY\n");
    // The flush has been requested and has run as well, so nothing is left in the queue.
    EXPECT_EQ(jobFirstRequested(), nullptr);
}

TEST_F(StateManager, tells_the_host_once_of_a_job_that_waits_for_memory)
{
    // The task exits with 0 as soon as it is started, so that exit code shows that the job was
    // tried until it had its memory.
    install("LATE", test_language<show_messages_and_exit>);
    OMSetCurrentBool(OMFOREVER, OMSYSTEM, 1);  // the job is tried again until it has its memory
    bitfieldFailRequests(0, 50);               // from the next one on
    // A second message would begin with an "s", too.
    EXPECT_EXIT(run("data"), testing::ExitedWithCode(0), "^st: OUT_OF_MEMORY from SNIFFER\n[^s]");
    // The failures were ordered in this process, and the child ended with its own copy of them;
    // without this line they would last.
    bitfieldStopFailing();
}

// Takes NODE_INITIALIZE and refuses. The next event must be NODE_RETURN, since the job's
// NODE_START_JOB has been taken off the stack.
int refuse_to_start(STnode *node)
{
    int event;
    void *detail;
    STRespond(node, &event, &detail);
    nodeSendControl(node, NODE_INITIALIZED_FAILURE, nullptr);
    STRespond(node, &event, &detail);
    EXPECT_EQ(event, NODE_RETURN);
    return 0;
}

TEST_F(StateManager, drops_the_job_of_a_node_that_cannot_start)
{
    install("BROKEN", refuse_to_start);
    // Measured after install(), whose memory stays in use, so that the comparison below shows
    // whether the dropped job and its node were freed.
    std::size_t used = bitfieldBytesInUse();
    run("nobody gets this");
    EXPECT_EQ(host_messages, "st: OUT_OF_MEMORY from BROKEN\n");
    // The flusher has eaten what the node never read.
    EXPECT_EQ(input, "");
    EXPECT_EQ(bitfieldBytesInUse(), used);
}

// Filled by note_events(). It outlives a test, so tests clear it before the part that they check.
std::vector<int> events;

// Leaves the rest of the input for another job: of "12", the first job takes "1" and the second
// "2".
void take_one_byte(STnode *node)
{
    const std::uint8_t *data;
    EXPECT_GT(inputBlocking(node, &data, 1000), 0);
    inputConsume(node, 1);
    inputConsume(node, NODE_CONSUME_RESET);
}

int answer_to(STnode *node, int event)
{
    if (event != NODE_START_JOB)
        return nodeUsualAnswer(node, event);
    take_one_byte(node);
    return NODE_EOJ_NORMAL;
}

// Notes each event before answering it, so that NODE_RETURN, which gets no answer, is in the list
// too.
int note_events(STnode *node)
{
    for (;;) {
        int event;
        void *detail;
        STRespond(node, &event, &detail);
        events.push_back(event);
        if (event == NODE_RETURN)
            return 0;
        nodeSendControl(node, answer_to(node, event), detail);
    }
}

TEST_F(StateManager, keeps_a_node_with_permanent_resources_for_its_next_job)
{
    nodeTypeSetPermanent(install("KEPT", note_events), 1);
    events.clear();
    // After "1" the node is still initialized, and "2" brings it a second NODE_START_JOB without
    // another NODE_INITIALIZE. When no data is left, it is told to deinitialize.
    run("12");
    EXPECT_THAT(events, testing::ElementsAre(NODE_INITIALIZE, NODE_START_JOB, NODE_START_JOB,
                                             NODE_DEINITIALIZE, NODE_RETURN));
}

TEST_F(StateManager, lets_a_node_sleep_when_its_state_is_preserved)
{
    OMSetCurrentBool(OMSTATEPRESERVATION, OMSYSTEM, 1);
    nodeTypeSetPermanent(install("SLEEPY", note_events), 1);
    run("1");
    ASSERT_NE(nodeFindByStatus(NODE_STATUS_SLEEPING), nullptr);
    // Forgets the events of the job itself, so that only those of the purge are compared.
    events.clear();
    pipelinePurgeSleeping();
    EXPECT_THAT(events, testing::ElementsAre(NODE_DEINITIALIZE, NODE_RETURN));
    EXPECT_EQ(nodeFindByStatus(NODE_STATUS_SLEEPING), nullptr);
}

TEST_F(StateManager, refuses_answers_out_of_turn)
{
    STnode *node = create_idle_node();
    // A node that was just created has neither a job to end nor anything to deinitialize, so both
    // answers are refused with 1 and its status stays.
    EXPECT_EQ(nodeSendControl(node, NODE_EOJ_NORMAL, nullptr), 1);
    EXPECT_EQ(nodeSendControl(node, NODE_DEINITIALIZED, nullptr), 1);
    EXPECT_EQ(node->status, NODE_STATUS_CREATED);
    EXPECT_THAT(console, HasSubstr("illegal message NODE_EOJ_NORMAL, from node: IDLE {CREATED}"));
}

TEST_F(StateManager, gives_up_waiting_after_the_input_time_out)
{
    OMSetCurrentInt(OMINPUTTIMEOUT, OMSYSTEM, 5);
    // Starts 2000 ms before the wrap. Unsigned subtraction still gives the time that passed: a
    // clock of 3000 means 5000 ms.
    constexpr std::uint32_t start = -2000u;  // the clock wraps meanwhile
    clock_ms = start;
    EXPECT_EQ(stDoNextJob("SNIFFER"), ST_NO_DATA);
    EXPECT_GE(clock_ms - start, 5000u);
    // The time-out of 5 seconds may be overrun, but by less than one second.
    EXPECT_LT(clock_ms - start, 6000u);
}

TEST_F(StateManager, stops_on_events_that_nobody_can_take)
{
    STnode *node = create_idle_node();
    int event;
    void *detail;
    EXPECT_EXIT(STRespond(node, &event, &detail), testing::ExitedWithCode(1), "resp_depth > 0");
    // Fills the stack to its limit, so that one more push must stop the program. Each EXPECT_EXIT
    // runs in a child, so the stack here stays as it was.
    for (int i = 0; i < MAXRESPDEPTH; ++i)
        stPushResponse(node, NODE_RETURN, nullptr);
    EXPECT_EXIT(stPushResponse(node, NODE_RETURN, nullptr), testing::ExitedWithCode(1),
                "resp_depth < MAXRESPDEPTH");
}

TEST(Events, have_names)
{
    // The last of the enumerators that count on from a first number.
    EXPECT_EQ(NODE_INPUT_OFFLINE, -55);
    // An enumerator added or removed in between would shift these numbers.
    EXPECT_EQ(ST_PURGE, 317);
    EXPECT_STREQ(STeventName(NODE_START_JOB), "NODE_START_JOB");
    EXPECT_STREQ(STeventName(ST_PURGE), "ST_PURGE");
    EXPECT_STREQ(STeventName(COVEROPEN), "COVEROPEN");
    EXPECT_STREQ(STeventName(ENGPAPEROUT), "ENGPAPEROUT");
    EXPECT_STREQ(STeventName(PAGE_COUNTER), "PAGE_COUNTER");
    // Here 12 isn't looked up as an event but shown as an amount of input.
    EXPECT_STREQ(nodeEventString(12), "12 bytes");

    // Numbers that no event has.
    EXPECT_STREQ(STeventName(306), "unknown event 306");
    EXPECT_STREQ(nodeEventString(-65), "unknown event -65");
}

}  // namespace
