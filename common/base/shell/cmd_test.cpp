#include "common/base/shell/cmd.h"

#include <cstring>

#include "common/base/shell/context.h"
#include "testing/board_fixture.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

constexpr char line_end[] = "\r\n\r\n";

// Appends each piece of output to a list.
void keep_piece(void *pieces, const char *text, std::uint32_t length)
{
    static_cast<std::vector<std::string> *>(pieces)->emplace_back(text, length);
}

int show_arguments(int argc, char **argv)
{
    for (int i = 0; i < argc; ++i)
        cmd_printf("<%s>", argv[i]);
    return CMD_OK;
}

int give_result(int, char **argv)
{
    cmd_append_result("100%%s of %s", argv[1]);
    return CMD_OK;
}

int fail(int, char **)
{
    return CMD_ERROR;
}

}  // namespace

class Shell : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        context = cmd_context_create("test", cmd_serial_user);
        ASSERT_TRUE(context);
    }

    // Runs a line and returns its output without the end.
    std::string run(const char *line)
    {
        pieces.clear();
        status = cmd_context_exec(context, line, keep_piece, &pieces);
        std::string text = output();
        EXPECT_THAT(text, EndsWith(line_end));
        return text.substr(0, text.size() - std::strlen(line_end));
    }

    int feed(std::string_view data)
    {
        return cmd_context_feed(context, data.data(), static_cast<std::uint32_t>(data.size()),
                                keep_piece, &pieces);
    }

    std::string output() const
    {
        std::string text;
        for (const auto &piece : pieces)
            text += piece;
        return text;
    }

    cmd_context_t *context = nullptr;
    std::vector<std::string> pieces;
    int status = 0;
};

TEST_F(Shell, refuses_commands_that_nobody_could_call)
{
    EXPECT_EQ(cmd_register("motor turn", nullptr, nullptr, nullptr, show_arguments), CMD_ERROR);
    EXPECT_EQ(cmd_register("motor", nullptr, nullptr, nullptr, nullptr), CMD_OK);
    EXPECT_EQ(cmd_register("motor turn", nullptr, nullptr, nullptr, show_arguments), CMD_OK);
    for (const char *path : {"", "Upper", "a-b", "a.b", "motor", "motor turn", "motor  left",
                             "motor turn left", " x", "x "})
        EXPECT_LT(cmd_register(path, nullptr, nullptr, nullptr, show_arguments), 0) << path;
    EXPECT_LT(cmd_register(nullptr, nullptr, nullptr, nullptr, show_arguments), 0);
}

TEST_F(Shell, calls_handlers_with_their_path_and_arguments)
{
    cmd_register("late", nullptr, nullptr, nullptr, nullptr);
    cmd_register("late sub", nullptr, nullptr, nullptr, nullptr);
    cmd_register("late sub show", nullptr, nullptr, nullptr, show_arguments);
    EXPECT_EQ(run("late sub show {a b} [expr 1 + 1]"), "<late sub show><a b><2>");
    EXPECT_EQ(status, 0);
}

TEST_F(Shell, writes_results_as_they_are)
{
    cmd_register("result", nullptr, nullptr, nullptr, give_result);
    EXPECT_EQ(run("result all"), "100%s of all");
    EXPECT_EQ(run("string length [result all]"), "12");
}

TEST_F(Shell, tells_failures)
{
    cmd_register("fail", nullptr, nullptr, nullptr, fail);
    run("fail");
    EXPECT_EQ(status, -1);
    run("catch {fail}");
    EXPECT_EQ(status, 0);
    EXPECT_EQ(run("nonsense with care"), "Invalid Command \"nonsense with care\"\n"
                                         "1: [nonsense with care] called by <<top level>>\n");
    EXPECT_EQ(status, -1);
    EXPECT_EQ(cmd_context_exec(context, "", keep_piece, &pieces), -1);
    EXPECT_EQ(cmd_context_exec(nullptr, "list", keep_piece, &pieces), -1);
}

TEST_F(Shell, prints_the_usage_of_groups_and_commands)
{
    cmd_register("shy", nullptr, nullptr, nullptr, nullptr);
    cmd_register("shy _one", nullptr, nullptr, nullptr, fail);
    EXPECT_EQ(run("cmd"), "ERROR: Usage: cmd list|search|help|store ...\n");
    EXPECT_EQ(status, -1);
    EXPECT_EQ(run("cmd search"),
              "ERROR: Usage: cmd search [-v] [-c <columns>] [<string 1> [<string 2>] ...]\n");
    EXPECT_EQ(run("shy"), "ERROR: Usage: shy (all subcommands are hidden) ...\n");
}

TEST_F(Shell, hands_over_output_in_pieces_of_256)
{
    run("echo [string repeat x 300]");
    ASSERT_EQ(pieces.size(), 2u);
    EXPECT_EQ(pieces[0].size(), 256u);
    EXPECT_EQ(pieces[1], std::string(44, 'x') + line_end);
}

TEST_F(Shell, lists_commands_in_columns)
{
    cmd_register("_hidden", nullptr, nullptr, nullptr, fail);
    EXPECT_EQ(run("list 20"), "     cmd     echo\n"
                              "flowtext     help\n"
                              "    list     puts\n"
                              "  search  service\n");
    EXPECT_EQ(run("list 1"),
              "     cmd\n    echo\nflowtext\n    help\n    list\n    puts\n  search\n service\n");
}

TEST_F(Shell, helps)
{
    EXPECT_THAT(run("help"), StartsWith("You should request help for one of the commands:\n"));
    EXPECT_THAT(run("help cmd"),
                StartsWith("cmd -- Cmd system commands\n"
                           "cmd list [<columns> = 80] -- List all top level commands\n"
                           "cmd search [-v] "));
    EXPECT_EQ(run("help -c 30 flowtext"),
              "flowtext <columns> <prefix> <string> -- Flow a text string for line breaks\n"
              "  Reflow the provided <string>\n"
              "  to the specified number of\n"
              "  <columns>. Each new line\n"
              "  will be prefixed by\n"
              "  <prefix>.\n");
    EXPECT_EQ(run("help cmd nothing"), "Command is not valid: \"cmd nothing\"\n");
    EXPECT_EQ(status, -1);
    EXPECT_EQ(run("search ec ut"), "echo ... -- print arguments as output (no implicit CR)\n"
                                   "puts ... -- print arguments as output (with implicit CR)\n");
}

TEST_F(Shell, flows_long_words_beyond_the_margin)
{
    EXPECT_EQ(run("flowtext 10 {> } {a longwordindeed b c}"), "> a\n> longwordindeed\n> b c\n");
    EXPECT_EQ(run("flowtext 2 {> } {a b}"), "> a\n> b\n");
    EXPECT_THAT(run("flowtext 2x {> } {a b}"), HasSubstr("Usage: flowtext"));
}

TEST_F(Shell, dumps_memory)
{
    static const std::uint8_t bytes[20] = {'A', 0x7f, 0xff, 3};
    cmd_register("dump", nullptr, nullptr, nullptr, [](int, char **argv) {
        const auto unit = static_cast<cmd_dump_unit>(argv[1][0] - '0');
        const std::uint32_t count = unit == cmd_dump_bytes ? sizeof bytes : 2;
        return cmd_hex_dump(bytes, count, unit, cmd_dump_hex_and_characters);
    });
    std::string text = run("dump 0");
    EXPECT_THAT(text,
                HasSubstr(": 41 7f ff 03 00 00 00 00 00 00 00 00 00 00 00 00 A...............\n"));
    const std::string missing_bytes(12 * std::strlen("00 "), ' ');
    EXPECT_THAT(text, EndsWith(": 00 00 00 00 " + missing_bytes + "....\n"));
    EXPECT_THAT(run("dump 1"), EndsWith(": 7f41 03ff \n"));
    EXPECT_THAT(run("dump 2"), EndsWith(": 03ff7f41 00000000 \n"));
    run("dump 3");
    EXPECT_EQ(status, -1);
}

TEST_F(Shell, prints_only_within_commands)
{
    EXPECT_EQ(cmd_printf("lost"), -1);
    EXPECT_EQ(cmd_append_result("lost"), -1);
}

TEST_F(Shell, runs_a_stream_as_its_commands_end)
{
    EXPECT_EQ(feed("puts {a;\nb"), 0);
    EXPECT_THAT(pieces, ElementsAre());
    EXPECT_EQ(feed("};puts c\nputs d"), 0);
    EXPECT_EQ(output(), std::string{"a;\nb\n"} + line_end + "c\n" + line_end);
    EXPECT_EQ(feed({"\0", 1}), 0);
    EXPECT_THAT(pieces.back(), StartsWith("d\n"));

    pieces.clear();
    EXPECT_EQ(feed("puts first; wrong; puts last\n"), -1) << "the first failure ends it";
    EXPECT_THAT(output(), testing::Not(HasSubstr("last")));
    EXPECT_EQ(feed("puts " + std::string(5000, 'x') + "\n"), 0);
}

TEST_F(Shell, goes_on_after_a_script_that_broke_the_interpreter)
{
    run("set x a; while 1 {append x $x}");
    EXPECT_EQ(status, -1);
    EXPECT_EQ(run("puts again"), "again\n");
}

TEST_F(Shell, has_procedures_that_describe_procedures)
{
    run("proc greet {who {how hello} {end {}}} {\n    #HELP Be kind\n    puts \"$how $who\"\n}");
    // The 2 asks for the procedure's text too.
    EXPECT_EQ(run("prochelp greet 2"), "greet <who> [<how> = hello] [<end>] -- Be kind\n"
                                       "  Be kind\n"
                                       "  :   proc greet { who {how \"hello\"} {end \"\"} } {\n"
                                       "  :       puts \"$how $who\"\n"
                                       "  :   }\n");
    EXPECT_EQ(run("set answer 42; show answer"), "answer == 42\n");
    EXPECT_EQ(run("show echo"), "echo is a command (try 'help echo')\n");
    EXPECT_EQ(run("show nothing"), "I don't know what nothing is\n");
    EXPECT_EQ(run("_prochelpstr set"), "I don't think set is a procedure");
    EXPECT_EQ(run("grep b {ab\n_b\nc\nb}"), "ab\nb\n") << "without the hidden name";
    run("proc inner {} {backtrace}; proc outer x {inner}");
    EXPECT_EQ(run("outer 1"),
              "2: [inner] called by [outer 1]\n1: [outer 1] called by <<top level>>");
}

TEST_F(Shell, creates_and_destroys_only_what_is_a_context)
{
    EXPECT_EQ(cmd_context_destroy(context), 0);
    EXPECT_EQ(cmd_context_destroy(nullptr), -1);
    EXPECT_EQ(cmd_context_create("", cmd_serial_user), nullptr);
}
