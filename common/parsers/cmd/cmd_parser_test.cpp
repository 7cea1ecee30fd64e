#include "common/parsers/cmd/cmd_parser.h"

#include <algorithm>
#include <string>

#include "common/cmd/cmd.h"
#include "common/memmgr/memory.h"
#include "common/parsers/cmd/cmd_job.h"
#include "common/system/connect_mgr.h"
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

// Until the system core exists, the tests play its part.
void agPipeRewind(IOReg *pipe, const void *bytes, std::uint32_t count)
{
    static_cast<test_pipe *>(pipe)->incoming.insert(0, static_cast<const char *>(bytes), count);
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
