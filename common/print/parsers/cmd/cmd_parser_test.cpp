#include "common/print/parsers/cmd/cmd_parser.h"

#include <cstring>
#include <string>

#include "common/base/debug/console.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/tree.h"
#include "common/base/startup/stages.h"
#include "common/devices/timer/timer_registers.h"
#include "common/print/parsers/cmd/cmd_job.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/host_fixture.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/board/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"
#include "testing/printer_fixture.h"

using testing::EndsWith;
using testing::HasSubstr;

namespace {

std::string rest_of(IOReg *pipe)
{
    char buffer[100];
    int count = pipe->read(pipe, buffer, sizeof buffer, pipe_read_all);
    return count > 0 ? std::string(buffer, static_cast<std::size_t>(count)) : "";
}

}  // namespace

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
    host host{"@CMDputs hello\n" + exit_language + "next job"};
    EXPECT_EQ(cmd_parser_parse(*host.pipe), 0);
    EXPECT_EQ(host.answer, "hello\n\r\n\r\n");
    EXPECT_EQ(rest_of(host.pipe), "next job");
}

TEST_F(CommandJob, loses_nothing_of_a_long_answer)
{
    host host{"@CMDstring repeat x 300000\n"};
    host.most_unsent_bytes = 65'536;
    EXPECT_EQ(cmd_parser_parse(*host.pipe), 0);
    EXPECT_EQ(host.answer.size(), 300'000 + std::strlen("\r\n\r\n"));
}

// USB keeps the whole answer, so the job doesn't wait for a host that never reads.
TEST_F(CommandJob, needs_no_reader_where_nothing_is_dropped)
{
    host host{"@CMDstring repeat x 300000\n"};
    host.takes_nothing = true;
    const std::uint32_t begun = tx_time_get();
    EXPECT_EQ(cmd_parser_parse(*host.pipe), 0);
    EXPECT_LT(tx_time_get() - begun, 10 * TX_TICKS_PER_SECOND);
}

TEST_F(CommandJob, runs_the_last_command_without_its_end)
{
    host host{"@CMDset a 6; wrong; puts [expr $a * 7]"};
    EXPECT_EQ(cmd_parser_parse(*host.pipe), 0);
    EXPECT_THAT(host.answer, HasSubstr("Invalid Command \"wrong\""));
    EXPECT_THAT(host.answer, EndsWith("42\n\r\n\r\n"));
}

TEST_F(CommandJob, says_that_the_last_command_is_not_whole)
{
    host host{"@CMDputs {no end"};
    EXPECT_EQ(cmd_parser_parse(*host.pipe), 0);
    EXPECT_THAT(host.answer, HasSubstr("missing close-brace"));
}

TEST_F(CommandJob, ends_at_the_exit_language_after_another_escape)
{
    host host{"@CMDputs a\n\033\033%-12\033" + exit_language + "puts b\n"};
    EXPECT_EQ(cmd_parser_parse(*host.pipe), 0);
    EXPECT_EQ(rest_of(host.pipe), "puts b\n");
}

TEST_F(CommandJob, passes_on_a_lone_escape)
{
    host host{"@CMDstring length {\033%x}\n"};
    EXPECT_EQ(cmd_parser_parse(*host.pipe), 0);
    EXPECT_EQ(host.answer, "3\r\n\r\n");
}

TEST_F(CommandJob, leaves_foreign_data_as_it_was)
{
    for (const char *data : {"@CMX", "@C", "", "x@CMD"}) {
        host host{data};
        EXPECT_EQ(cmd_parser_parse(*host.pipe), cmd_job_nothing_read);
        EXPECT_EQ(rest_of(host.pipe), data);
        EXPECT_EQ(host.answer, "");
    }
}

TEST_F(CommandJob, may_poke_only_with_service_access)
{
    static std::uint32_t word = 0;
    mem_api_init();
    std::string poke = "poke " + std::to_string(bus_address(&word)) + " 7";

    host refused{"@CMD" + poke + "\nservice on\ncatch {service on}\n" + poke + "\n"};
    cmd_parser_parse(*refused.pipe);
    EXPECT_THAT(refused.answer, HasSubstr("\"poke\" needs service access"));
    EXPECT_EQ(word, 0u);

    run_command("service on");
    host allowed{"@CMD" + poke + "\n"};
    cmd_parser_parse(*allowed.pipe);
    EXPECT_EQ(word, 7u);
}

class CommandPort : public CommandJob {
protected:
    void SetUp() override
    {
        CommandJob::SetUp();
        timer_cmd_init();
        pwr_mgr_init_objects();
        sys_init_create_flags();
        router_init();
        resource_mgr_init();
        sys_job_mgr_init();
        connect_mgr_init();
        cmd_parser_init();
        SysInitDone(0);
    }

    const std::string endless_job =
        "@CMDwhile 1 {catch {msleep 100000000}}\nputs late\n" + exit_language + "@CMDputs next";
};

TEST_F(CommandPort, ends_an_endless_script_after_a_minute_and_runs_the_next_job)
{
    host endless{endless_job};
    PipeConnect(endless.pipe, true);
    board.run_for(59s);
    EXPECT_EQ(endless.answer, "");
    board.run_for(5s);
    EXPECT_EQ(endless.answer,
              "The command was stopped. The shell begins afresh.\r\n\r\nnext\n\r\n\r\n");
}

TEST_F(CommandPort, ends_a_script_that_is_cancelled)
{
    host endless{endless_job};
    PipeConnect(endless.pipe, true);
    board.run_for(10s);
    sjm_cancel_current_job();
    board.run_for(10s);
    EXPECT_THAT(endless.answer, EndsWith("afresh.\r\n\r\nnext\n\r\n\r\n"));
    EXPECT_EQ(sjm_get_active_job_count(), 0u);
}

TEST_F(CommandPort, runs_the_jobs_of_several_ports_in_turn)
{
    host usb{exit_language + "@CMDputs [string toupper one]\n" + exit_language + "@CMDputs two"};
    host network{"@CMDsjm list", port_network};
    PipeConnect(usb.pipe, true);
    PipeConnect(network.pipe, true);
    ASSERT_TRUE(board.wait_until([&] { return usb.closed && network.closed; }));
    EXPECT_EQ(usb.answer, "ONE\n\r\n\r\ntwo\n\r\n\r\n");
    EXPECT_THAT(network.answer, HasSubstr("3  running     ejob_CMD: command parser"));
    EXPECT_EQ(sjm_get_active_job_count(), 0u);
}

class HarmlessCommands : public printer_test {
protected:
    void expect_silent_console(const cmd_entry_t &entry, const std::string &path)
    {
        if (entry.callback && entry.access == cmd_harmless) {
            host anybody{"@CMD" + path};
            cmd_parser_parse(*anybody.pipe);
            EXPECT_THAT(anybody.answer, testing::Not(HasSubstr("Invalid Command"))) << path;
            EXPECT_THAT(anybody.answer, testing::Not(HasSubstr("needs service access"))) << path;
            board.run_for(100ms);
            EXPECT_EQ(board.take_console(), "") << path;
        }
        for (const cmd_entry_t *sub = entry.subcommands; sub; sub = sub->next)
            expect_silent_console(*sub, path + ' ' + sub->name);
    }
};

TEST_F(HarmlessCommands, answer_only_whoever_asked)
{
    dbg_uart_output_enable();
    board.run_for(60s);  // until the network has settled
    board.take_console();
    for (const cmd_entry_t *entry : cmd_sorted_commands())
        expect_silent_console(*entry, entry->name);
}
