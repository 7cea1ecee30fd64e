#include "common/base/debug/console.h"

#include <algorithm>

#include "common/base/debug/console_fixture.h"
#include "common/base/debug/dbg.h"
#include "common/base/debug/outbuf.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class Console : public console_test {};

TEST_F(Console, sends_a_carriage_return_before_each_line_feed)
{
    // All eight bytes count, but only ASCII text, tabs and line feeds are sent.
    EXPECT_EQ(dbg_printf("a\nb%c\x07%s\t", '\r', "\xC3\xA4"), 8);
    board.run_for(10ms);
    EXPECT_EQ(board.take_console(), "a\r\nb\t");
    EXPECT_EQ(dbg_printf(""), -1);
    EXPECT_EQ(dbg_printf(nullptr), -1);
}

TEST_F(Console, is_quiet_until_output_is_switched_on)
{
    dbg_uart_output_disable();
    EXPECT_EQ(dbg_printf("unseen\n"), 7);
    dbg_uart_output_enable();
    dbg_set_output_mode(false, true);
    dbg_printf("neither\n");
    dbg_stdio_write("nor\n", 4);
    dbg_set_output_mode(true, true);
    dbg_printf("seen\n");
    EXPECT_EQ(shown(), "seen\n");
}

TEST_F(Console, says_once_that_characters_were_dropped)
{
    constexpr int room = 8191;  // in the ring
    dbg_set_output_mode(true, false);
    for (int i = 0; i < 9000; ++i)
        dbg_outbuf_putc(i < room ? 'x' : 'y');
    dbg_outbuf_sync();
    std::string text = shown();
    EXPECT_EQ(std::count(text.begin(), text.end(), 'x'), room);
    EXPECT_THAT(text, EndsWith("x\033[30;41mCHARS DROPPED\033[0m\n"));
    EXPECT_EQ(std::count(text.begin(), text.end(), 'y'), 0);
}

TEST_F(Console, waits_for_its_text_to_leave_only_when_blocking)
{
    const std::string line(400, '-');
    std::uint32_t begin = tx_time_get();
    dbg_printf("%s", line.c_str());
    EXPECT_GT(tx_time_get(), begin);

    dbg_set_output_mode(true, false);
    begin = tx_time_get();
    dbg_printf("%s", line.c_str());
    EXPECT_EQ(tx_time_get(), begin);
    EXPECT_FALSE(dbg_console_is_idle());
}

TEST_F(Console, keeps_keys_typed_ahead_and_ends_a_loop_at_ctrl_c)
{
    dbg_serial_in_resume();
    board.type("msleep 300\nwhile 1 {msleep 1000}\n");
    board.run_for(5s);
    board.type("puts lost\n\003puts after\n");
    std::string text = shown();
    EXPECT_THAT(text, HasSubstr("The command was stopped"));
    EXPECT_THAT(text, HasSubstr("\nafter\n"));
    EXPECT_THAT(text, testing::Not(HasSubstr("lost")));
}

TEST_F(Console, stamps_lines_with_the_time_and_the_thread)
{
    dbg_set_time_stamp(true);
    dbg_set_name_stamp(true);
    std::string expected = std::to_string(tx_time_get()) + ": [test] hello\n";
    dbg_printf("hello\n");
    EXPECT_EQ(shown(), expected);
}

TEST_F(Console, passes_its_output_on)
{
    std::string heard;
    auto listen = [](const char *data, std::uint32_t length, void *user) {
        static_cast<std::string *>(user)->append(data, length);
    };
    EXPECT_EQ(dbg_outbuf_add_receiver(nullptr, nullptr), nullptr);
    auto *receiver = dbg_outbuf_add_receiver(listen, &heard);
    dbg_printf("one\n");
    dbg_outbuf_remove_receiver(receiver);
    dbg_printf("two\n");
    EXPECT_EQ(heard, "one\r\n");

    std::string replayed;
    dbg_outbuf_replay(listen, &replayed);
    EXPECT_EQ(replayed, "one\ntwo\n");
}

// --- typing

TEST_F(Console, runs_what_is_typed)
{
    dbg_serial_in_resume();
    board.type("ecxo\b\bho hi\r");
    EXPECT_EQ(shown(), "ecxo\b \b\b \bho hi\nhi\n\n\nCMD==> ");
}

TEST_F(Console, brings_back_earlier_lines)
{
    dbg_serial_in_resume();
    board.type("echo 1\recho 2\recho 2\r");
    shown();
    const std::string up = "\033[A", down = "\033[B", ctrl_u = "\x15";
    const std::string six_rubbed_out = "\b \b\b \b\b \b\b \b\b \b\b \b";
    board.type(up + up + down);
    // The first "down" shows the line again that "up" has shown last.
    EXPECT_EQ(shown(), "echo 2" + six_rubbed_out + "echo 1" + six_rubbed_out + "echo 1");
    board.type(ctrl_u + up + up + up + "\r");
    EXPECT_THAT(shown(), HasSubstr("echo 1\n1"));
}

TEST_F(Console, takes_no_text_from_keys_it_does_not_know)
{
    dbg_serial_in_resume();
    board.type("a\033[3~\033[H\033[15~\033[1;5Cb");  // Delete, Home, F5, and Ctrl with an arrow
    EXPECT_EQ(shown(), "ab");
}

TEST_F(Console, keeps_the_first_255_characters_of_a_line)
{
    dbg_serial_in_resume();
    board.type(std::string(300, 'a'));
    EXPECT_EQ(shown(), std::string(255, 'a'));
}

TEST_F(Console, takes_settings_from_the_shell)
{
    EXPECT_EQ(run("dbg blocking"), "1");
    EXPECT_EQ(run("dbg blocking 0"), "0");
    EXPECT_EQ(run("dbg enable 0"), "0");
    dbg_printf("unseen\n");
    EXPECT_EQ(run("dbg enable 0x1"), "1");
    EXPECT_THAT(run("dbg stamp name 1 2"), StartsWith("ERROR: Usage: dbg stamp name [<enable>]"));
    EXPECT_THAT(run("dbg enable on"), StartsWith("ERROR: Usage: dbg enable"));
    dbg_printf("seen\n");
    EXPECT_EQ(run("dbg sync"), "");
    EXPECT_EQ(run("dbg replay"), "seen\n");
    EXPECT_EQ(shown(), "seen\n");
}

}  // namespace
