/*
 * Runs the web server against a host made of two strings: read_from_host() hands out what a test
 * puts into host.sent, and write_to_host() collects the answers in host.received. exchange() fills
 * the one, lets the board run and takes the other. After each failure a plain echo request shows
 * whether the rest of the old request was dropped.
 */
#include "common/network/http/http_usb.h"

#include "common/base/memory/memory.h"
#include "common/network/http/server_fixture.h"

using testing::AllOf;
using testing::EndsWith;
using testing::StartsWith;

namespace {

struct {
    std::string sent;
    std::string received;
    bool resets_the_bus = false;
} host;

int read_from_host(void *, void *buffer, std::uint32_t size, std::uint32_t ticks)
{
    // Waits one tick at a time, so that bytes or a reset that come meanwhile end the wait early.
    // When the time runs out, the copy below yields 0, which is the channel's sign for a time-out.
    for (; host.sent.empty() && !host.resets_the_bus && ticks > 0; --ticks)
        tx_thread_sleep(1);
    // Clears the flag while reading it, so that one reset cancels one read.
    if (std::exchange(host.resets_the_bus, false))
        return -1;
    std::size_t length = host.sent.copy(static_cast<char *>(buffer), size);
    host.sent.erase(0, length);
    return static_cast<int>(length);
}

int write_to_host(void *, void *buffer, std::uint32_t size)
{
    host.received.append(static_cast<char *>(buffer), size);
    // The buffer belongs to this function now; send() doesn't free it.
    mem_free(buffer);
    return 0;
}

}  // namespace

class HttpOverUsb : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_web_server([] {
            http_usb_serve({.interface = usb_id_ipp_a,
                            .handle = nullptr,
                            .read = read_from_host,
                            .write = write_to_host});
        });
        plat_set_io_timeout(5);  // in seconds; a request may stall for twice as long
        http_resource_register("/echo", http_ipp_port, nullptr, echo_resource, nullptr);
    }

    std::string exchange(const std::string &request, std::chrono::seconds time = 1s)
    {
        host.sent = request;
        board.run_for(time);
        // Leaves the string empty, so that the next call sees only its own answer.
        return std::exchange(host.received, {});
    }

    void expect_a_fresh_start()
    {
        EXPECT_THAT(
            exchange("POST /echo HTTP/1.1\r\nConnection: close\r\nContent-Length: 2\r\n\r\nok"),
            AllOf(StartsWith("HTTP/1.1 200"), EndsWith("Content-Length: 2\r\n\r\nok")));
    }
};

TEST_F(HttpOverUsb, starts_afresh_after_whatever_went_wrong)
{
    // These 22 bytes must never count as a request.
    const std::string lure = "GET /echo HTTP/1.1\r\n\r\n";
    // With the first case, 1 + 9000 + 22 bytes make 9023. A read takes at most 4096, so the lure,
    // which starts after 9001, can't come before the third.
    const std::string filler(9000, ' ');  // brings the lure into a later transfer
    const std::pair<std::string, const char *> cases[] = {
        {"\x01" + filler + lure, "400 Bad Request\n"},
        {"POST /none HTTP/1.1\r\nContent-Length: 22\r\n\r\n" + lure, "404 Not Found\n"},
        {"POST /none HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 22\r\n\r\n",
         "404 Not Found\n"},
        {"POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nx\r\n" + filler + lure,
         "400 Bad Request\n"},
        {"POST /echo HTTP/1.1\r\nContent-Length: 22\r\n\r\nstalled", "408 Request Timeout\n"},
    };
    for (const auto &[request, last_words] : cases) {
        // 12 s outlast the 10 s for which a request may stall. An answer to the lure would follow
        // the error message and so spoil the expected ending.
        EXPECT_THAT(exchange(request, 12s), EndsWith(last_words));
        expect_a_fresh_start();
    }
    EXPECT_EQ(exchange("GET /echo HTTP/1.1\r\nHalf: a", 12s), "")
        << "the host would take an answer for that of its next request";
    expect_a_fresh_start();
    exchange("", 100s);  // longer than the server waits for a request
    expect_a_fresh_start();
}

TEST_F(HttpOverUsb, forgets_the_request_at_a_bus_reset)
{
    // With 4 of 22 bytes sent, the server still waits for 18. The default of 1 s is too short for
    // a time-out, so the reset meets an open request.
    exchange("POST /echo HTTP/1.1\r\nContent-Length: 22\r\n\r\nhalf");
    host.resets_the_bus = true;
    EXPECT_EQ(exchange(""), "");
    expect_a_fresh_start();
}

TEST_F(HttpOverUsb, takes_a_login_without_tls)
{
    http_set_password("secret", 6);
    http_resource_register(
        "/admin", http_all_ports, nullptr,
        [](http_request_t request, http_resource_event_t, void *) {
            if (http_admit_administrator(request))
                http_reply_status(request, http_ok);
        },
        nullptr);
    // A program on the host passes the browser's requests on, from a port of its own.
    host.sent =
        "GET /admin HTTP/1.1\r\nHost: localhost:60000\r\nOrigin: http://localhost:60000\r\n" +
        basic_login("admin:secret") + "\r\n";
    // Stops at the first bytes of the answer, so only its beginning is compared.
    ASSERT_TRUE(board.wait_until([] { return !host.received.empty(); }));
    EXPECT_THAT(host.received, StartsWith("HTTP/1.1 200"));
}
