#include "common/network/http_console/dbghttp.h"

#include "common/base/debug/console.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/threads/threads.h"
#include "common/devices/timer/timer.h"
#include "common/devices/uart/uart.h"
#include "common/network/http/server_fixture.h"
#include "common/network/http_console/capture.h"

using testing::HasSubstr;
using testing::Not;

class HttpConsole : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_web_server([] {
            timer_init();
            uart_init();
            dbg_uart_output_enable();
            dbg_init();
            dbghttp_init();
        });
        http_set_password("secret", 6);
    }

    http_answer get()
    {
        await_console();
        return test_client{https_port}.get("/console", login);
    }

    http_answer post(const std::string &command)
    {
        return test_client{https_port}.post("/console", command, login);
    }

    void await_console() { EXPECT_TRUE(board.wait_until(dbg_console_is_idle)); }

    void await_output(std::string_view text)
    {
        std::string shown;
        auto has_come = [&] { return (shown += board.take_console()).find(text) != shown.npos; };
        EXPECT_TRUE(board.wait_until(has_come)) << shown;
    }

    // Begins to post "expr 6*7", and leaves out the last four bytes.
    void begin_post(test_client &client)
    {
        client.write("POST /console HTTP/1.1\r\n" + login +
                     "Expect: 100-continue\r\nContent-Length: 8\r\n\r\n");
        EXPECT_EQ(client.read_answer().status, 100);
        client.write("expr");
    }

    const std::string login = basic_login("admin:secret");
};

TEST_F(HttpConsole, runs_a_command_and_returns_what_it_printed)
{
    http_answer answer = post("expr 6*7");
    EXPECT_EQ(answer.status, 200);
    EXPECT_EQ(answer.body, "");
    post("expr 11*11");  // while the first one may still run
    await_output("121\r\n");
    EXPECT_THAT(get().body, testing::MatchesRegex("(.|\r|\n)*42(\r|\n)+121(\r|\n)+"));
    EXPECT_EQ(get().body, "");
}

TEST_F(HttpConsole, takes_a_long_command_in_pieces)
{
    for (const char *piece : {"foreach i {6 7} {", "puts [expr $i*$i]", "}"}) {
        post(piece);
        board.run_for(5s);
    }
    await_output("49");
}

TEST_F(HttpConsole, begins_afresh_after_a_command_without_its_end)
{
    for (const char *command : {"puts \"no end", "puts {no end"}) {
        post(command);
        await_output("missing ");
    }
    post("expr 6*7");
    await_output("42\r\n");
}

TEST_F(HttpConsole, ends_an_endless_command_after_a_minute)
{
    post("while 1 {catch {msleep 100000000}}");
    post("expr 6*7");
    board.run_for(59s);
    EXPECT_THAT(board.take_console(), Not(HasSubstr("42")));
    board.run_for(5s);
    EXPECT_THAT(board.take_console(), HasSubstr("42"));
}

TEST_F(HttpConsole, needs_the_login_and_runs_only_harmless_commands)
{
    EXPECT_EQ(test_client{https_port}.get("/console").status, 401);
    EXPECT_EQ(test_client{http_port}.post("/console", "expr 1", login).status, 403);
    post("http password other");
    post("expr 6*7");
    await_output("42\r\n");
    EXPECT_EQ(get().status, 200) << "the password has changed";
}

TEST_F(HttpConsole, keeps_the_last_16_kib_for_the_next_get)
{
    for (int i = 0; i < 2000; ++i) {
        dbg_printf("line %04d\n", i);
        if (i % 100 == 0)
            await_console();
    }
    std::string body = get().body;
    EXPECT_EQ(body.size(), 16384);
    EXPECT_THAT(body, testing::EndsWith("line 1998\r\nline 1999\r\n"));
    EXPECT_THAT(body, Not(HasSubstr("line 0100")));
    dbg_printf("new\n");
    EXPECT_EQ(get().body, "new\r\n");
}

TEST_F(HttpConsole, serves_one_request_at_a_time)
{
    test_client first{https_port};
    begin_post(first);
    EXPECT_EQ(get().status, 409);
    EXPECT_EQ(first.send(" 6*7").status, 200);
    await_output("42\r\n");
}

// Reports on memory hold the heap's lock while they are printed.
TEST_F(HttpConsole, can_be_read_during_a_report_on_memory)
{
    static tx_thread reporter, reader;
    static bool was_read = false;
    dbg_printf("before\n");
    threads_start(reporter, "reporter", [](std::uintptr_t) {
        mlimiter_t *system = mlimiter_by_name("syslimiter");
        mlimiter_lock(system);
        dbg_printf("%0400d\n", 0);  // a long line, whose end it waits for
        mlimiter_unlock(system);
    });
    threads_start(reader, "reader", [](std::uintptr_t) {
        constexpr http_request_t nobody = 0;
        dbghttp_send_capture(nobody);
        was_read = true;
    });
    EXPECT_TRUE(board.wait_until([] { return was_read; }));
}

TEST_F(HttpConsole, bears_clients_that_go_away)
{
    dbg_printf("remember me\n");
    test_client leaving{https_port};
    begin_post(leaving);
    leaving.socket.reset();
    board.run_for(1s);
    EXPECT_THAT(get().body, HasSubstr("remember me"));
}
