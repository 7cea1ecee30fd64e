/*
 * Runs real scripts through a sandbox process, which each test starts afresh in SetUp(). The first
 * tests cover variables, nested commands, outcomes and streams. The parameterized ones feed in
 * scripts that reach for the host or exhaust the interpreter, and check what is left afterwards.
 * The last one waits for the time limit in real time.
 */
#include "ports/tcl/interpreter.h"

#include "machine/core/core.h"
#include "testing/kernel_fixture.h"

using testing::HasSubstr;

// An interpreter with one command of the printer, "twice", which runs its argument two times.
class TclInterpreter : public kernel_test {
protected:
    void SetUp() override
    {
        kernel_test::SetUp();
        ASSERT_TRUE(interpreter.start());
        interpreter.bind({"twice"});
    }

    // Calls eval() while the outer script still waits for its reply, which exercises the nesting
    // in run(). A failure at either pass becomes an error in the calling script.
    bool twice(const std::vector<std::string> &words, std::string &result)
    {
        for (int i = 0; i < 2; ++i) {
            if (interpreter.eval(words.at(1)) != tcl_outcome::ok)
                return false;
            result += interpreter.result();
        }
        return true;
    }

    std::string eval(std::string_view script)
    {
        interpreter.eval(script);
        return interpreter.result();
    }

    tcl_interpreter interpreter{[this](auto &words, auto &result) { return twice(words, result); }};
};

TEST_F(TclInterpreter, keeps_its_variables_between_scripts)
{
    eval("set count 4");
    EXPECT_EQ(eval("incr count"), "5");
}

TEST_F(TclInterpreter, lets_commands_run_scripts)
{
    // The inner twice returns "12" on the first pass and "34" on the second, and the outer one
    // joins them.
    EXPECT_EQ(eval("set n 0; twice {twice {incr n}}"), "1234");
    EXPECT_EQ(interpreter.eval("twice {twice {no such command}}"), tcl_outcome::error);
}

// The sandbox answers "ok" for TCL_OK alone, so a stray break or an odd return code counts as an
// error. The lone brace fails here, whereas feed() would wait for more.
TEST_F(TclInterpreter, reports_whatever_is_no_success)
{
    for (const char *script : {"error wrong", "set nothing", "break", "return -code 7 odd", "{"})
        EXPECT_EQ(interpreter.eval(script), tcl_outcome::error) << script;
}

TEST_F(TclInterpreter, runs_a_stream_command_by_command)
{
    using enum tcl_outcome;
    // The first two pieces end in a terminator but within an open brace. The third closes the
    // brace but has no terminator, so the command runs with the fourth.
    EXPECT_EQ(interpreter.feed("set a {one;"), incomplete);
    EXPECT_EQ(interpreter.feed("two\n"), incomplete);
    EXPECT_EQ(interpreter.feed("}"), incomplete);
    EXPECT_EQ(interpreter.feed("\n"), ok);
    EXPECT_EQ(interpreter.result(), "one;two\n");
    EXPECT_EQ(interpreter.feed("set a"), incomplete);
    // The length is given because a plain "\0" literal would make an empty string_view.
    EXPECT_EQ(interpreter.feed({"\0", 1}), ok);
    EXPECT_EQ(interpreter.result(), "one;two\n");
    EXPECT_EQ(interpreter.feed(";"), incomplete) << "a blank command is none";
    // One more quote would complete this text, which is how the sandbox tells in_quotes from
    // incomplete.
    EXPECT_EQ(interpreter.feed("set a \"one;"), in_quotes);
    EXPECT_EQ(interpreter.feed("\";"), ok);
}

// --- what a stranger's print job would try

class TclEscape : public TclInterpreter, public testing::WithParamInterface<const char *> {};

TEST_P(TclEscape, is_refused)
{
    EXPECT_EQ(interpreter.eval(GetParam()), tcl_outcome::error);
    // A script that ended the process, such as an exit that worked, would also give an error. This
    // check tells the two apart.
    EXPECT_TRUE(interpreter.started());
}

INSTANTIATE_TEST_SUITE_P(
    Ways, TclEscape,
    testing::Values("open /etc/passwd", "exec /bin/sh", "socket localhost 80", "source /etc/passwd",
                    "load libm.so.6", "glob *", "cd /", "pwd", "pid", "exit", "set env(HOME)",
                    "::tcl::clock::getenv HOME", "::tcl::file::exists /", "chan pipe",
                    "::tcl::chan::pipe", "gets stdin", "read stdin", "package names",
                    "interp create", "interp invokehidden {} open /etc/passwd",
                    "interp recursionlimit {} 1000000", "info nameofexecutable", "info hostname",
                    "::tcl::unsupported::assemble {pop}", "oo::class create c", "after 1000",
                    "vwait forever", "update", "zlib crc32 x", "clock seconds",
                    "trace info variable x"));

// Each ends a process that runs Tcl in its safe mode.
class TclBreakage : public TclInterpreter, public testing::WithParamInterface<const char *> {};

TEST_P(TclBreakage, leaves_the_printer_alone)
{
    EXPECT_EQ(interpreter.eval(GetParam()), tcl_outcome::error);
    // Some of these scripts end as plain Tcl errors and leave the process running; a new one is
    // started only if it has gone.
    EXPECT_TRUE(interpreter.started() || interpreter.start());
    EXPECT_EQ(eval("expr 6 * 7"), "42");
}

// The first doubles one byte each round, and 28 rounds would make 268435456 bytes, the sandbox's
// whole memory limit. The strings of 10000000 bytes exceed the message limit instead, and the
// endless procedures meet the recursion limit.
INSTANTIATE_TEST_SUITE_P(
    Ways, TclBreakage,
    testing::Values("set x a; while 1 {append x $x}", "lrepeat 400000000 a",
                    "eval [string repeat {[} 200000]",
                    "regexp [string repeat ( 200000][string repeat ) 200000] x", "proc f {} {f}; f",
                    "string repeat x 10000000", "twice [string repeat x 10000000]",
                    "proc twice x {twice $x}; twice 1"));

TEST_F(TclInterpreter, ends_a_script_that_computes_too_long)
{
    machine::set_pace(machine::pace::wall);  // the limit is in the host's time
    std::uint32_t start = tx_time_get();
    EXPECT_THAT(eval("while 1 {}"), HasSubstr("The command took too long"));
    // The division drops fractions, so 8 to 12 whole seconds pass.
    EXPECT_NEAR((tx_time_get() - start) / TX_TICKS_PER_SECOND, 10, 2);
    // The timeout killed the process, so nothing can run before a new start.
    ASSERT_TRUE(interpreter.start());
    EXPECT_EQ(eval("expr 1"), "1");
}
