#include "common/parsers/cmd/cmd_parser.h"

#include <algorithm>
#include <string>

#include "common/cmd/cmd.h"
#include "common/memmgr/memory.h"
#include "common/parsers/cmd/cmd_job.h"
#include "common/startup/stages.h"
#include "common/system/connect_mgr.h"
#include "common/system/sys_job_mgr.h"
#include "testing/board_test.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr char exit_language[] = "\033%-12345X";

// A channel that holds what the host has sent, and keeps what is answered.
struct test_pipe : IOReg {
    explicit test_pipe(std::string data) : incoming{std::move(data)}
    {
        read = [](IOReg *pipe, void *buffer, std::uint32_t length, int) {
            std::string &data = static_cast<test_pipe *>(pipe)->incoming;
            std::size_t count = data.copy(static_cast<char *>(buffer), length);
            data.erase(0, count);
            return static_cast<int>(count);
        };
        write = [](IOReg *pipe, void *buffer, std::uint32_t length) {
            static_cast<test_pipe *>(pipe)->answer.append(static_cast<char *>(buffer), length);
            mem_free(buffer);
            return static_cast<int>(length);
        };
    }

    std::string incoming;
    std::string answer;
};

}  // namespace

// --- until the system core exists, the tests play its part

static std::vector<std::pair<MODULE_ID, MESSAGE>> sent;
static tx_queue *mailbox;
static std::string signature;

void agPipeRewind(IOReg *pipe, const void *bytes, std::uint32_t count)
{
    static_cast<test_pipe *>(pipe)->incoming.insert(0, static_cast<const char *>(bytes), count);
}

int router_send_msg(MODULE_ID module, const MESSAGE *message)
{
    sent.emplace_back(module, *message);
    return 0;
}

int router_register_queue(MODULE_ID module, tx_queue *queue)
{
    EXPECT_EQ(module, CMDPARSER);
    mailbox = queue;
    return 0;
}

int connmgr_register_parser(const connmgr_parser_reg_t *parser)
{
    signature.assign(parser->CompareString, parser->CmpStringSize);
    return 0;
}

int rm_register_resource(resource_id, MODULE_ID)
{
    return 1;
}

class CommandJob : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
    }
};

TEST_F(CommandJob, answers_on_the_channel_it_came_from)
{
    test_pipe pipe{std::string{"@CMDputs hello\n"} + exit_language + "next job"};
    EXPECT_EQ(cmd_parser_parse(pipe), 0);
    EXPECT_EQ(pipe.answer, "hello\n\r\n\r\n");
    EXPECT_EQ(pipe.incoming, "next job");
}

TEST_F(CommandJob, runs_the_last_command_without_its_end)
{
    test_pipe pipe{"@CMDset a 6; wrong; puts [expr $a * 7]"};
    EXPECT_EQ(cmd_parser_parse(pipe), 0);
    EXPECT_THAT(pipe.answer, HasSubstr("Invalid Command \"wrong\""));
    EXPECT_THAT(pipe.answer, EndsWith("42\n\r\n\r\n"));
}

TEST_F(CommandJob, ends_at_the_exit_language_after_another_escape)
{
    test_pipe pipe{std::string{"@CMDputs a\n\033\033%-12\033"} + exit_language + "puts b\n"};
    EXPECT_EQ(cmd_parser_parse(pipe), 0);
    EXPECT_EQ(pipe.incoming, "puts b\n");
}

TEST_F(CommandJob, passes_on_a_lone_escape)
{
    test_pipe pipe{"@CMDstring length {\033%x}\n"};
    EXPECT_EQ(cmd_parser_parse(pipe), 0);
    EXPECT_EQ(pipe.answer, "3\r\n\r\n");
}

TEST_F(CommandJob, leaves_foreign_data_as_it_was)
{
    for (const char *data : {"@CMX", "@C", "", "x@CMD"}) {
        test_pipe pipe{data};
        EXPECT_EQ(cmd_parser_parse(pipe), cmd_job_foreign);
        EXPECT_EQ(pipe.incoming, data);
        EXPECT_EQ(pipe.answer, "");
    }
}

TEST_F(CommandJob, waits_for_its_admission_and_reports_its_end)
{
    sys_init_create_flags();
    cmd_parser_init();
    SysInitDone(0);
    EXPECT_EQ(signature, "@CMD");

    test_pipe pipe{"@CMDputs hello\n"};
    MESSAGE start{.msgType = MSG_START_PARSE, .param3 = &pipe};
    tx_queue_send(*mailbox, &start, TX_WAIT_FOREVER);
    board.run_for(1s);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].first, SJMID);
    EXPECT_EQ(sent[0].second.msgType, MSG_STARTRECIPE);
    auto *record = static_cast<sjm_start_record_t *>(sent[0].second.param3);
    EXPECT_EQ(record->job_type, ejob_CMD);
    EXPECT_EQ(record->requester, CMDPARSER);
    EXPECT_EQ(pipe.answer, "") << "the job wasn't admitted yet";
    mem_free(record);

    int recipe;
    MESSAGE admission{.msgType = MSG_ACKRECIPE, .param1 = 1, .param2 = 2, .param3 = &recipe};
    tx_queue_send(*mailbox, &admission, TX_WAIT_FOREVER);
    while (sent.size() < 3)
        board.run_for(100ms);
    EXPECT_EQ(pipe.answer, "hello\n\r\n\r\n");
    EXPECT_EQ(sent[1].first, SJMID);
    EXPECT_EQ(sent[1].second.msgType, MSG_FREERECIPE);
    EXPECT_EQ(sent[1].second.param2, 2u);
    EXPECT_EQ(sent[1].second.param3, &recipe);
    EXPECT_EQ(sent[2].first, CMGRID);
    EXPECT_EQ(sent[2].second.msgType, MSG_END_PARSE);
    EXPECT_EQ(sent[2].second.param1, 0u);
    EXPECT_EQ(sent[2].second.param3, &pipe);
}
