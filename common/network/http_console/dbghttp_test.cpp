#include "common/network/http_console/dbghttp.h"

#include <map>
#include <string>

#include "common/base/debug/console_test.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/network/http/http_resource.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// What a client has got.
struct response {
    int status = 0;
    bool header_sent = false;
    bool done = false;
    std::string body;
};

// The web server's side, as far as a resource sees it.
struct {
    http_data_callback resource;
    std::map<http_request_t, response> responses;
    int buffers = 0;  // that the resource hasn't given back
    bool connected = true;
} server;

int when_connected(bool allowed)
{
    return server.connected && allowed ? 0 : -1;
}

}  // namespace

int http_register_resource(const char *path, std::uint16_t, http_data_callback callback,
                           http_access)
{
    EXPECT_STREQ(path, "/console");
    server.resource = callback;
    return 0;
}

int http_resource_buffer_free(http_request_t, void *buffer)
{
    --server.buffers;
    mem_free(buffer);
    return when_connected(true);
}

int http_resource_set_status(http_request_t request, http_status_t status)
{
    server.responses[request].status = status;
    return when_connected(true);
}

int http_resource_set_content_type(http_request_t request, http_content_type_t)
{
    return when_connected(server.responses[request].status != 0);
}

int http_resource_send_header(http_request_t request)
{
    server.responses[request].header_sent = true;
    return when_connected(server.responses[request].status != 0);
}

int http_resource_send_data(http_request_t request, void *buffer, std::uint32_t length)
{
    if (when_connected(server.responses[request].header_sent) != 0)
        return -1;
    server.responses[request].body.append(static_cast<char *>(buffer), length);
    mem_free(buffer);
    return 0;
}

int http_resource_send_done(http_request_t request)
{
    server.responses[request].done = true;
    return when_connected(true);
}

class HttpConsole : public console_test {
protected:
    void SetUp() override
    {
        console_test::SetUp();
        sys_init_create_flags();
        dbghttp_init();
        SysInitDone(0);
        ASSERT_NE(server.resource, nullptr);
    }

    void send(http_request_t request, http_event_t event, std::string_view text = {})
    {
        void *buffer = nullptr;
        if (!text.empty()) {
            buffer = mem_malloc(static_cast<std::uint32_t>(text.size()));
            text.copy(static_cast<char *>(buffer), text.size());
            ++server.buffers;
        }
        server.resource(request, event, buffer, static_cast<std::uint32_t>(text.size()));
    }

    // Has the whole request answered.
    response get()
    {
        http_request_t request = ++last_request;
        send(request, http_event_header, "GET /console HTTP/1.1\r\n\r\n");
        send(request, http_event_body_end);
        return server.responses[request];
    }

    response post(std::string_view command)
    {
        http_request_t request = ++last_request;
        send(request, http_event_header, "POST /console HTTP/1.1\r\n\r\n");
        send(request, http_event_body, command.substr(0, 3));
        send(request, http_event_body_end, command.substr(3));
        return server.responses[request];
    }

    http_request_t last_request = 0;
};

TEST_F(HttpConsole, runs_a_command_and_returns_what_it_printed)
{
    response answer = post("expr 6*7");
    EXPECT_EQ(answer.status, http_ok);
    EXPECT_TRUE(answer.done);
    EXPECT_EQ(answer.body, "");
    post("expr 11*11");  // while the first one may still run
    while (!shown().ends_with("121\n\n"))
        board.run_for(10ms);
    answer = get();
    EXPECT_EQ(answer.status, http_ok);
    EXPECT_THAT(answer.body, testing::MatchesRegex("(.|\r|\n)*42(\r|\n)+121(\r|\n)+"));
    EXPECT_EQ(get().body, "");
    EXPECT_EQ(server.buffers, 0);
}

TEST_F(HttpConsole, keeps_the_last_16_kib_for_the_next_get)
{
    for (int i = 0; i < 2000; ++i) {
        dbg_printf("line %04d\n", i);
        if (i % 100 == 0)
            shown();
    }
    shown();
    std::string body = get().body;
    EXPECT_EQ(body.size(), 16384);
    EXPECT_THAT(body, testing::EndsWith("line 1998\r\nline 1999\r\n"));
    EXPECT_THAT(body, Not(HasSubstr("line 0100")));
    dbg_printf("new\n");
    shown();
    EXPECT_EQ(get().body, "new\r\n");
}

TEST_F(HttpConsole, serves_one_request_at_a_time)
{
    send(1, http_event_header, "POST /console HTTP/1.1\r\n\r\n");
    send(2, http_event_header, "GET /console HTTP/1.1\r\n\r\n");
    send(2, http_event_body_end);
    EXPECT_EQ(server.responses[2].status, http_conflict);
    EXPECT_TRUE(server.responses[2].done);
    send(2, http_event_reset);
    send(1, http_event_body_end, "version");
    EXPECT_EQ(server.responses[1].status, http_ok) << "another client's end has ended this request";
}

TEST_F(HttpConsole, bears_clients_that_go_away)
{
    dbg_printf("remember me\n");
    shown();
    server.connected = false;
    get();
    post("version");
    send(100, http_event_body_end);
    send(101, http_event_header, "GET /console HTTP/1.1\r\n\r\n");
    send(101, http_event_reset);
    server.connected = true;
    EXPECT_THAT(get().body, HasSubstr("remember me"));
    EXPECT_EQ(server.buffers, 0);
}
