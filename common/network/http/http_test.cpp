/*
 * Tests the web server from its clients' side, over connections to its plain, IPP and TLS ports,
 * with small resources in the place of the printer's modules. Some of these answer at once. Others
 * only note the handle and the events in `held`, and the test then reads and answers through that
 * handle, outside the callback. The server gets its turn while a client waits or board.run_for()
 * lets the board's time pass, and board_time() measures how long it took.
 */
#include <list>

#include "common/base/memory/memory.h"
#include "common/base/text/str.h"
#include "common/network/http/listener.h"
#include "common/network/http/server_fixture.h"
#include "common/system/pipes/host_patience.h"
#include "testing/command.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Subtracted from the least time a wait must take, since waits are counted in whole ticks.
constexpr std::chrono::milliseconds one_tick{TX_MSEC_PER_TICK};

// What the resources "/held" and "/data" have been told. They answer nothing by themselves.
struct {
    // In the order of arrival, so the last one is the newest.
    std::vector<http_request_t> requests;
    // Holds the numbers of both event types, which overlap: 1 is http_event_aborted from "/held"
    // but http_event_body from "/data". A test must know which of the two it has called.
    std::vector<std::uint32_t> events;
    std::string data;
} held;

void hold(http_request_t request, http_resource_event_t event, void *)
{
    // The handle is noted once, while `events` also gets the later http_event_aborted.
    if (event == http_event_request)
        held.requests.push_back(request);
    held.events.push_back(event);
}

int hold_data(http_request_t request, http_data_event_t event, void *buffer, std::uint32_t size)
{
    if (event == http_event_header)
        held.requests.push_back(request);
    held.events.push_back(event);
    // Header and body are strung together, so `data` ends up as the whole request as the resource
    // has seen it.
    held.data.append(static_cast<char *>(buffer), size);
    return http_resource_buffer_free(request, buffer);
}

// The resource's context is the text to answer with, so one callback can stand for several
// resources. The text must live as long as the registration.
void tell_name(http_request_t request, http_resource_event_t, void *name)
{
    http_reply(request, http_ok, http_plain_text, static_cast<const char *>(name));
}

int send_text(http_request_t request, const std::string &text)
{
    // The server takes over the buffer and frees it with mem_free(), so the text has to be copied
    // to memory of that kind.
    char *buffer = str_dup(text.c_str());
    int result = http_resource_send_data(request, buffer, static_cast<std::uint32_t>(text.size()));
    // A refused buffer is still ours. Freeing it here lets tests provoke failures without losing
    // memory.
    if (result != 0)
        mem_free(buffer);
    return result;
}

// With the default length of -1 an HTTP/1.1 client gets chunks. The caller still has to send the
// data and end the request.
void begin_answer(http_request_t request, std::int64_t length = -1)
{
    EXPECT_EQ(http_resource_set_status(request, http_ok), 0);
    EXPECT_EQ(http_resource_set_content_length(request, length), 0);
    EXPECT_EQ(http_resource_send_header(request), 0);
}

}  // namespace

// With the I/O time-out that is set here, the server waits 10 s for a header, 40 s for the next
// data of a request or for room for an answer, and 30 s for another request. When it is full, it
// waits 10 s for data, and 3 s for the document of a job (host_patience.h).
class HttpServer : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        start_web_server();
        plat_set_io_timeout(20);
        http_resource_register("/echo", http_all_ports, nullptr, echo_resource, nullptr);
        http_resource_register("/held", http_all_ports, nullptr, hold, nullptr);
        http_register_resource("/data", http_all_ports, hold_data);
    }

    // For requests to "/held" or "/data" only, as others leave no handle in `held`.
    http_request_t send_held(test_client &client,
                             std::string_view request = "GET /held HTTP/1.1\r\n\r\n")
    {
        client.write(request);
        // Lets the server parse the request and run the callback, which stores the handle that is
        // read next.
        board.run_for(20ms);
        return held.requests.back();
    }
};

TEST_F(HttpServer, serves_pipelined_requests_on_all_ports)
{
    std::string large(200'000, 'x');
    for (std::uint16_t port : {http_port, http_ipp_port, https_port}) {
        test_client client{port};
        // Three requests in one write: a body with a length, one in chunks, and none. What the
        // server has read beyond the end of one request must be kept for the next.
        client.write(
            "POST /echo HTTP/1.1\r\nContent-Length: 3\r\n\r\none"
            "POST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n3\r\ntwo\r\n0\r\n\r\n"
            "HEAD /none HTTP/1.1\r\n\r\n");
        EXPECT_EQ(client.read_answer().body, "one");
        EXPECT_EQ(client.read_answer().body, "two");
        constexpr bool has_body = false;  // an answer to HEAD has none
        EXPECT_EQ(client.read_answer(has_body).status, 404);
        EXPECT_EQ(client.post("/echo", large).body, large);
        // The connection has served five requests by now and closes only because this last one
        // asks for it.
        EXPECT_EQ(client.get("/echo", "Connection: close\r\n").field("Connection"), "close");
        EXPECT_TRUE(client.is_closed_by_server());
    }
}

TEST_F(HttpServer, passes_over_an_empty_line_between_requests_however_it_is_cut)
{
    const std::string request = "POST /echo HTTP/1.1\r\nContent-Length: 1\r\n\r\nx";
    test_client client{http_port};
    // The first write ends with half of the empty line and the second begins with the other half.
    // The third brings it in one piece.
    EXPECT_EQ(client.send(request + "\r").body, "x");
    EXPECT_EQ(client.send("\n" + request).body, "x");
    EXPECT_EQ(client.send("\r\n" + request).body, "x");
}

TEST_F(HttpServer, gives_a_request_to_the_longest_path)
{
    auto is_post = [](http_request_t request) {
        return http_request_head(request).method == http_post;
    };
    // Arrays, since the context is a pointer to data that isn't const. Their addresses also tell
    // the registrations apart in the lookup below.
    char site[] = "site", ipp[] = "ipp", posted[] = "posted", extra[] = "extra";
    http_resource_register("/*", http_all_ports, nullptr, tell_name, site);
    http_resource_register("/ipp/*", 631, nullptr, tell_name, ipp);
    http_resource_register("/", 631, is_post, tell_name, posted);
    http_resource_register(nullptr, 8000, nullptr, tell_name, extra);
    // Path and port alone decide whether a place is taken, so another context doesn't help.
    EXPECT_EQ(http_resource_register("/ipp/*", 631, nullptr, tell_name, extra), -1);

    EXPECT_EQ(test_client{631}.get("/ipp/print").body, "ipp");
    EXPECT_EQ(test_client{80}.get("/ipp/print").body, "site");
    EXPECT_EQ(test_client{631}.post("/", "").body, "posted");
    EXPECT_EQ(test_client{631}.get("/").body, "site");
    EXPECT_EQ(test_client{8000}.get("*").body, "extra");
    EXPECT_EQ(http_resource_lookup("/ipp/*", 631), ipp);

    // That was the only resource naming port 8000, so the server has to stop listening there.
    EXPECT_EQ(http_resource_deregister(nullptr, 8000), 0);
    EXPECT_FALSE(test_socket::connect(8000).is_open());
}

TEST_F(HttpServer, refuses_bad_requests_and_closes)
{
    const std::string post = "POST /echo HTTP/1.1\r\n";
    const std::string chunked = post + "Transfer-Encoding: chunked\r\n\r\n";
    // Requests that break off are answered 408 once the wait is over. Two lengths are 2^64 + 1,
    // one in decimal and one as a chunk's size in hexadecimal: cut to 64 bits they would be 1 and
    // fit the one byte that follows. "%2e%2E" must be treated like "..", which means decoding
    // before checking. The three bytes beginning with 0x16 are how a TLS client starts, here on a
    // plain port.
    const std::pair<std::string, int> cases[] = {
        {post + "Content-Length: 9\r\n\r\nshort", 408},
        {post + "Content-Length: 1\r\nContent-Length: 1\r\n\r\nx", 400},
        {post + "Content-Length: 1\r\nContent-Length: 2\r\n\r\nxx", 400},
        {post + "Content-Length: -1\r\n\r\n", 400},
        {post + "Content-Length: 18446744073709551617\r\n\r\nx", 400},
        {post + "Content-Length: 9999999999999\r\n\r\n", 413},
        {post + "Content-Length: 5\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", 400},
        {post + "Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n", 501},
        {chunked + "zz\r\n", 400},
        {chunked + "1\r\ntoo long\r\n0\r\n\r\n", 400},
        {chunked + "10000000000000001\r\nx\r\n0\r\n\r\n", 400},
        {chunked + "1;" + std::string(300, 'e') + "\r\nx\r\n0\r\n\r\n", 400},
        {chunked + "1;" + std::string(50'000, 'e'), 400},
        {"GET /a/../echo HTTP/1.1\r\n\r\n", 400},
        {"GET /%2e%2E/echo HTTP/1.1\r\n\r\n", 400},
        {"GET /echo%00 HTTP/1.1\r\n\r\n", 400},
        {"GET /echo?a=%zz HTTP/1.1\r\n\r\n", 400},
        {"GET /echo HTTP/1.1\r\nHost: a\r\nHost: b\r\n\r\n", 400},
        {"GET /echo HTTP/1.1\r\nHost : a\r\n\r\n", 400},
        {"GET /echo HTTP/1.1\n\n", 400},
        {"GET /echo HTTP/2.0\r\n\r\n", 400},
        {"\x16\x03\x01", 400},
        {"GET /echo HTTP/1.1\r\nX: " + std::string(17'000, 'x') + "\r\n\r\n", 431},
        {"GET /echo HTTP/1.1\r\n", 408},
    };
    // Each case needs a connection of its own, since the server closes it after refusing. Messages
    // show only the first 99 characters, as some requests are very long.
    for (const auto &[request, status] : cases) {
        test_client client{80};
        EXPECT_EQ(client.send(request).status, status) << request.substr(0, 99);
        EXPECT_TRUE(client.is_closed_by_server()) << request.substr(0, 99);
    }

    test_client without_an_end{80};  // newer versions of Boost.Beast answer 400
    EXPECT_THAT(without_an_end.send(post + "Transfer-Encoding: gzip\r\n\r\n").status,
                testing::AnyOf(400, 501));
    EXPECT_TRUE(without_an_end.is_closed_by_server());

    test_client too_long{80};
    // The length covers just the "x". The rest, " and more", is read as the next request and
    // refused, while the first is still answered properly.
    EXPECT_EQ(too_long.send(post + "Content-Length: 1\r\n\r\nx and more\r\n\r\n").body, "x");
    EXPECT_EQ(too_long.read_answer().status, 400);

    test_socket plain = test_socket::connect(https_port);
    // The TLS port takes this for a broken handshake and closes without sending a byte.
    plain.write("GET /echo HTTP/1.1\r\n\r\n");
    EXPECT_EQ(plain.read_to_end(), "");
}

TEST_F(HttpServer, ends_silent_and_trickling_connections_in_time)
{
    auto seconds_until_closed = [](const test_socket &socket, std::chrono::milliseconds start) {
        socket.read_to_end();
        // The half second makes the division round to the nearest second: 10.2 s count as 10, and
        // so do 9.6 s.
        return (board_time() - start + 500ms) / 1s;
    };
    for (std::uint16_t port : {http_port, https_port}) {
        auto start = board_time();
        test_socket client = test_socket::connect(port);
        client.write(port == http_port ? "G" : "\x16");  // a request's or a handshake's first byte
        EXPECT_EQ(seconds_until_closed(client, start), 10);
    }

    auto start = board_time();
    test_client trickling{80};
    // Eight characters, a second apart: the last one leaves after 7 s. The wait of 10 s starts
    // again with each byte, so the connection lasts 17 s.
    for (char ch : std::string_view{"GET /ech"}) {
        trickling.write({&ch, 1});
        board.run_for(1s);
    }
    EXPECT_EQ(seconds_until_closed(trickling.socket, start), 7 + 10) << "after the last byte";

    test_client kept{80};
    // After a finished answer the longer wait for another request applies, instead of the one for
    // a header.
    kept.get("/echo");
    EXPECT_EQ(seconds_until_closed(kept.socket, board_time()), 30);
}

TEST_F(HttpServer, waits_for_a_request_with_pauses_while_there_are_places)
{
    test_client client{80};
    client.write("POST /echo HTTP/1.1\r\nContent-Length: 4\r\n\r\n");
    for (int piece = 0; piece < 4; ++piece) {
        // Longer than the 10 s that a full server waits for data, but within the usual 40 s. The
        // four pauses add up to 44 s, so the wait must begin anew with each piece.
        board.run_for(11s);
        client.write("x");
    }
    EXPECT_EQ(client.read_answer().status, 200);
}

TEST_F(HttpServer, serves_others_while_idle_clients_come_and_go)
{
    std::list<test_socket> idle;
    for (int i = 0; i < 1000; ++i) {
        idle.push_back(test_socket::connect(80));
        // Every other client sends the start of a request line, and the rest send nothing.
        idle.back().write(i % 2 ? "GET /" : "");
        if (idle.size() > 50)  // client and server share the stack's 128 sockets
            idle.pop_front();
    }
    auto start = board_time();
    EXPECT_EQ(test_client{80}.get("/echo").status, 200);
    EXPECT_LE(board_time() - start, 100ms);
    idle.clear();
    // Time for the server to notice that the clients have closed. A count above 0 would mean that
    // places are lost for good.
    board.run_for(3s);
    EXPECT_EQ(http_listener_connections(), 0u);
}

TEST_F(HttpServer, when_full_closes_the_longest_idle_client_or_answers_503)
{
    test_client oldest{80};
    oldest.get("/echo");
    board.run_for(1s);
    test_client newer{80};
    newer.get("/echo");
    // These clients close, but the server keeps their connections, since their bodies are unread.
    for (unsigned i = 2; i < http_most_connections_of_port; ++i) {
        test_client busy{80};
        send_held(busy, "POST /held HTTP/1.1\r\nContent-Length: 1\r\n\r\nx");
    }
    test_client added{80};
    // One client more than there are places. `oldest` has been idle a second longer than `newer`,
    // so it has to go.
    send_held(added);
    EXPECT_TRUE(oldest.is_closed_by_server());
    // Now `newer` has a request under way as well. No idle client is left to close, and the next
    // one gets 503.
    send_held(newer);
    EXPECT_EQ(test_client{80}.get("/echo").status, 503);
    EXPECT_EQ(test_client{631}.get("/echo").status, 200) << "one port took the places of all";

    // This client's request had no body, so nothing unread hides its leaving and its place becomes
    // free.
    added.socket.close();
    board.run_for(1s);
    EXPECT_EQ(test_client{80}.get("/echo").status, 200) << "a client that gave up keeps its place";
}

TEST_F(HttpServer, when_full_gives_up_the_client_that_has_left_its_request_longest)
{
    const std::string half =
        "POST /echo HTTP/1.1\r\nHost: printer\r\nContent-Length: 20000\r\n\r\n";
    std::list<test_client> clients;
    for (unsigned i = 0; i < http_most_connections_of_port; ++i) {
        clients.emplace_back(80).write(half);
        // The clients start a little apart, so that it is clear which of them has been silent
        // longest.
        board.run_for(10ms);
    }
    auto is_refused = [] { return test_client{80}.get("/echo").status == 503; };
    // Nine seconds stay below the 10 s that a full server waits for data, so nobody is given up
    // yet.
    for (int second = 0; second < 9; ++second) {
        EXPECT_TRUE(is_refused()) << second;
        // The first client sends 1024 bytes a second and the last a single one. Those between send
        // nothing more.
        clients.front().write(std::string(1024, 'x'));
        clients.back().write("x");
        board.run_for(1s);
    }
    // Now 11 s have passed since the silent clients' last data.
    board.run_for(2s);
    EXPECT_FALSE(is_refused());
    // The second client is the one silent longest. The first began earlier, but has kept sending.
    EXPECT_TRUE(std::next(clients.begin())->is_closed_by_server());
    // It has sent 9 × 1024 = 9216 bytes, and the other 10784 complete its body. The answer proves
    // that its place was kept throughout.
    clients.front().write(std::string(20000 - 9 * 1024, 'x'));
    EXPECT_EQ(clients.front().read_answer().status, 200);
}

// No client here is silent for more than a second, yet after 12 s each has sent just 12 of its 99
// bytes. If any byte were enough to keep a place, the newcomer would get 503.
TEST_F(HttpServer, when_full_serves_whoever_comes_beside_clients_that_trickle)
{
    std::list<test_client> clients;
    for (unsigned i = 0; i < http_most_connections_of_port; ++i)
        clients.emplace_back(80).write("POST /echo HTTP/1.1\r\nContent-Length: 99\r\n\r\n");
    for (int second = 0; second < 12; ++second) {
        for (test_client &client : clients)
            client.write("x");
        board.run_for(1s);
    }
    EXPECT_EQ(test_client{80}.get("/echo").status, 200);
}

TEST_F(HttpServer, when_full_gives_up_clients_that_go_on_asking_but_read_no_answers)
{
    const std::string page(200'000, 'x');
    // The echo of the large body has to be read before the answers to the 2000 requests behind it
    // can arrive. The clients don't read, so the server has both waiting input and answers it
    // can't get rid of.
    std::string requests = "POST /echo HTTP/1.1\r\nContent-Length: 200000\r\n\r\n" + page;
    for (int i = 0; i < 2000; ++i)
        requests += "GET /echo HTTP/1.1\r\n\r\n";
    std::list<test_client> clients;
    for (unsigned i = 0; i < http_most_connections_of_port; ++i)
        clients.emplace_back(80).write(requests);
    // Longer than the 10 s of a full server. Requests still waiting in the input mustn't count as
    // progress.
    board.run_for(12s);
    EXPECT_EQ(test_client{80}.get("/echo").status, 200);
}

TEST_F(HttpServer, when_full_waits_for_the_document_of_a_job)
{
    http_resource_register(
        "/job", http_all_ports, nullptr,
        [](http_request_t request, http_resource_event_t, void *) {
            // Set before the reply, as the handle is of no use afterwards. The stage holds beyond
            // the answer, until the client's next request.
            http_resource_set_stage(request, host_stage::before_job);
            http_reply(request, http_created, http_plain_text, "");
        },
        nullptr);
    test_client host{80};
    host.get("/job");
    // Makes the host the client that has been idle longest, which would be the first to go without
    // its stage.
    board.run_for(2s);
    std::list<test_client> others;
    // Together with the host this is one client too many, and the first of these is closed in its
    // stead.
    for (unsigned i = 0; i < http_most_connections_of_port; ++i)
        others.emplace_back(80).get("/echo");
    EXPECT_TRUE(others.front().is_closed_by_server());
    // This second request also starts the host's wait for a document again.
    EXPECT_EQ(host.get("/job").status, 201) << "its place was given to another";

    others.pop_front();
    // With the others busy, only the host's place can become free.
    for (test_client &other : others)
        send_held(other);
    // As long as a full server waits for a job's document. The host has sent none, so its
    // protection ends here.
    board.run_for(3s);
    EXPECT_EQ(test_client{80}.get("/echo").status, 200) << "it keeps its place without a document";
    EXPECT_TRUE(host.is_closed_by_server());
}

// A client must take 500 bytes a second: see host_patience.cpp.
TEST_F(HttpServer, sends_to_slow_lines_but_not_to_a_client_that_only_holds_its_place)
{
    const std::string page(200'000, 'x');
    // One rate lies above the 500 bytes a second and one below. Even the faster client needs 200 s
    // for the page, far more than the 40 s for a standstill.
    for (int bytes_a_second : {1000, 200}) {
        test_client client{80};
        client.write("POST /echo HTTP/1.1\r\nContent-Length: 200000\r\n\r\n" + page);
        std::string received, piece(static_cast<std::size_t>(bytes_a_second), '\0');
        while (!received.ends_with(page)) {
            // Taking no more than this in each second of the board's time is what makes the line
            // slow. A result of 0 or less means that the server has given up.
            int got = tfRecv(client.socket.number(), piece.data(), bytes_a_second);
            if (got <= 0)
                break;
            received.append(piece, 0, static_cast<std::size_t>(got));
            board.run_for(1s);
        }
        EXPECT_EQ(received.ends_with(page), bytes_a_second == 1000) << received.size();
    }
}

TEST_F(HttpServer, does_not_finish_an_answer_that_an_error_has_interrupted)
{
    test_client client{80};
    http_request_t request = send_held(client);
    // Without a length the answer is sent in chunks, whose end is marked by one of size 0. Only
    // that mark would tell the client that the text is complete.
    begin_answer(request);
    send_text(request, "the first half");
    // The header is out, so no other status can be set. http_reply() then drops the connection
    // instead of ending the chunks.
    http_reply_status(request, http_service_unavailable);
    board.run_for(20ms);
    // Filled with zeros and read one byte short, so the text is terminated for the comparison.
    char received[1024] = "";
    tfRecv(client.socket.number(), received, sizeof received - 1);
    EXPECT_THAT(received, testing::Not(testing::EndsWith("\r\n0\r\n\r\n")));
    EXPECT_TRUE(client.is_closed_by_server());
}

TEST_F(HttpServer, lets_another_thread_read_and_answer_however_late)
{
    test_client client{631};
    http_request_t request = send_held(
        client, "POST /held?a=b HTTP/1.1\r\nHost: localhost:8631\r\nExpect: 100-continue\r\n"
                "Content-Length: 4\r\n\r\n");
    // The client has named port 8631 for the printer's 631, an offset of 8000. The TLS port 443 is
    // therefore expected at 8443.
    http_authority authority;
    http_resource_get_authority(request, &authority);
    EXPECT_STREQ(authority.host, "localhost");
    EXPECT_EQ(authority.port_offset, 8000);
    EXPECT_EQ(http_secure_origin(request), "https://localhost:8443");
    char text[14];  // without room for the end of "localhost:8631"
    EXPECT_EQ(http_resource_get_header_value(request, "host", text, sizeof text),
              http_error_too_long);
    EXPECT_EQ(http_resource_get_header_value(request, "Accept", text, sizeof text),
              http_error_absent);

    int timeout_ms = 500;
    // The client holds the body back until it is told to continue, so this read runs out of time.
    // On port 631 that has a result of its own, and the read may be repeated.
    EXPECT_EQ(http_resource_read(request, text, sizeof text, &timeout_ms), http_error_ipp_timeout);
    EXPECT_EQ(timeout_ms, 0);
    // Nothing in this test has called http_resource_send_continue(), and yet the client has been
    // told to send the body.
    EXPECT_EQ(client.read_answer().status, 100);
    client.write("page");
    // Closing this half only says that no more requests follow. It mustn't end the one that is
    // still unanswered, nor may the ten minutes after it.
    client.socket.end_writing();
    board.run_for(10min);
    timeout_ms = 500;
    EXPECT_EQ(http_resource_read(request, text, sizeof text, &timeout_ms), 4);
    EXPECT_EQ(http_resource_read(request, text, sizeof text, &timeout_ms), 0);

    // Data is refused before the header has been sent, and the refusal leaves the answer usable.
    EXPECT_EQ(send_text(request, "early"), -1);
    http_resource_set_status(request, http_created);
    // The value's 7 characters contain a line end, which would make "C: d" a field of its own.
    EXPECT_EQ(http_resource_add_header_field(request, "A", 1, "b\r\nC: d", 7), -1);
    http_resource_send_header(request);
    // An empty piece must not go out as a chunk, because a chunk of size 0 ends the body and "two"
    // would be lost.
    for (const char *piece : {"one ", "", "two"})
        EXPECT_EQ(send_text(request, piece), 0);
    EXPECT_EQ(http_resource_send_done(request), 0);
    http_answer answer = client.read_answer();
    EXPECT_EQ(answer.status, 201);
    EXPECT_EQ(answer.body, "one two");
}

TEST_F(HttpServer, keeps_a_stale_handle_from_the_next_request)
{
    test_client client{80};
    http_request_t stale = send_held(client);
    http_reply_status(stale, http_ok);
    client.read_answer();
    // The same connection, but a new request and so a new handle.
    http_request_t next = send_held(client);
    char byte;
    int timeout_ms = 0;
    EXPECT_EQ(http_resource_read(stale, &byte, 1, &timeout_ms), -1);
    // Not 0, so a caller doesn't take the failure for a time-out and repeat the read for ever.
    EXPECT_NE(timeout_ms, 0);
    EXPECT_EQ(http_resource_set_status(stale, http_conflict), -1);
    EXPECT_EQ(http_resource_reset(stale), -1);
    // The calls with the old handle, the reset among them, have left this request untouched.
    http_reply_status(next, http_accepted);
    EXPECT_EQ(client.read_answer().status, 202);
}

TEST_F(HttpServer, drops_the_connection_when_a_promised_length_is_not_met)
{
    test_client client{80};
    http_request_t request = send_held(client);
    begin_answer(request, 5);
    // Eight bytes exceed the promised five. The piece is refused as a whole and doesn't count, so
    // four bytes still fit afterwards.
    EXPECT_EQ(send_text(request, "too long"), -1);
    EXPECT_EQ(send_text(request, "four"), 0);
    // Four bytes of five: the call fails, but the request has ended and the connection is dropped.
    EXPECT_EQ(http_resource_send_done(request), -1);
    EXPECT_NE(client.read_answer().body.size(), 5u);
    // The resource ended the request by itself, so it isn't told of an abort as well.
    EXPECT_THAT(held.events, ElementsAre(http_event_request));
}

TEST_F(HttpServer, gives_up_on_a_client_that_does_not_read)
{
    test_client client{80};
    http_request_t request = send_held(client);
    begin_answer(request);
    auto start = board_time();
    // The first pieces fill the buffers on the way to the client. After that a send waits for room
    // until the server gives up, and its failure ends the loop.
    while (send_text(request, std::string(10'000, 'x')) == 0) {
    }
    EXPECT_NEAR((board_time() - start) / 1s, 40, 2);
    board.run_for(1s);
    EXPECT_THAT(held.events, ElementsAre(http_event_request, http_event_aborted));
}

TEST_F(HttpServer, tells_resources_when_the_client_has_gone)
{
    test_client waiting{80};
    http_request_t request = send_held(waiting);
    EXPECT_FALSE(http_resource_is_broken(request));
    waiting.socket.reset();
    // Asked directly, the server notices the reset at once, before the callback has been told.
    EXPECT_TRUE(http_resource_is_broken(request));
    board.run_for(1s);
    EXPECT_THAT(held.events, ElementsAre(http_event_request, http_event_aborted));
    // The request ended when the callback returned from http_event_aborted, so its handle is no
    // longer valid.
    EXPECT_EQ(http_resource_set_status(request, http_ok), -1);

    held.events.clear();
    // The client is destroyed at the end of this statement, having sent 4 of 9 bytes. The resource
    // gets that piece, and then http_event_reset in place of http_event_body_end.
    test_client{80}.write("POST /data HTTP/1.1\r\nContent-Length: 9\r\n\r\nhalf");
    board.run_for(1s);
    EXPECT_THAT(held.events, ElementsAre(http_event_header, http_event_body, http_event_reset));
}

TEST_F(HttpServer, hands_a_data_resource_the_header_and_the_body)
{
    test_client client{80};
    // Measured with the client connected already. The same figure at the end shows that every
    // buffer of header, body and answer has been given back.
    std::uint32_t free_before = mem_get_free_size();
    std::string body(100'000, 'b');
    http_request_t request = send_held(
        client,
        "POST /data HTTP/1.0\r\nauthorization: secret\r\nContent-Length: 100000\r\n\r\n" + body);
    board.run_for(1s);
    // The Authorization field is cut out of the resource's copy, and the rest is unchanged.
    EXPECT_EQ(held.data, "POST /data HTTP/1.0\r\nContent-Length: 100000\r\n\r\n" + body);
    EXPECT_EQ(held.events.back(), http_event_body_end);
    begin_answer(request);
    send_text(request, "no chunks for HTTP/1.0");
    http_resource_send_done(request);
    // HTTP/1.0 has no chunks, so the body runs to the connection's end, and the header has to
    // announce that with "close".
    EXPECT_THAT(client.socket.read_to_end(),
                testing::EndsWith("close\r\n\r\nno chunks for HTTP/1.0"));
    EXPECT_EQ(mem_get_free_size(), free_before);
}

TEST_F(HttpServer, refuses_what_the_page_of_another_site_sends)
{
    const std::string form = "POST /data HTTP/1.1\r\nHost: localhost\r\nContent-Length: 4\r\n";
    for (const char *origin : {"http://evil.example", "https://localhost", "null"}) {
        EXPECT_EQ(test_client{80}.send(form + "Origin: " + origin + "\r\n\r\na=bc").status, 403)
            << origin;
    }
    // The refusal comes before the resource is called, even for the header.
    EXPECT_THAT(held.events, testing::IsEmpty());
    test_client{80}.write(form + "Origin: http://localhost\r\n\r\na=bc");
    board.run_for(1s);
    EXPECT_EQ(held.events.front(), http_event_header);
}

// Browsers may call the printer only by its own names, other programs by any. The fields tell which
// of them asks: a page's script can change some, and remove none.
TEST_F(HttpServer, knows_the_requests_of_browsers)
{
    // A program that sends some of a browser's fields. It passes like this, but with
    // Sec-Fetch-Site added it counts as a browser.
    const std::string node_js = "Accept: */*\r\nAccept-Language: *\r\nSec-Fetch-Mode: cors\r\n";
    // In the second case the program's name looks harmless, but the emptied Accept and
    // Accept-Language are still there and give the browser away. The names of the fields matter,
    // and not just their values.
    const std::pair<std::string, int> cases[] = {
        {"User-Agent: Mozilla/5.0 (X11) Gecko/20100101 Firefox/140.0\r\n", 403},
        {"User-Agent: curl/7.88\r\nAccept:\r\nAccept-Language:\r\n", 403},
        {node_js + "Sec-Fetch-Site: same-origin\r\n", 403},
        {node_js, 200},
        {"User-Agent: Mozilla/5.0\r\nAccept-Language: en,*\r\n", 200},  // Qt
        {"User-Agent: curl/7.88\r\nAccept: */*\r\n", 200},
    };
    for (const auto &[fields, status] : cases) {
        test_client client{80};
        // A name that isn't the printer's own, so the status depends on whether the request is
        // taken for a browser's.
        client.host = "office.example";
        EXPECT_EQ(client.get("/echo", fields).status, status) << fields;
    }
    test_client program{80};
    program.host = "office.example";
    EXPECT_EQ(program.post("/echo", "x", "Accept: */*\r\nAccept-Language: *\r\n").status, 200)
        << "a browser's POST has an Origin";
}

TEST_F(HttpServer, admits_only_the_administrator_on_a_private_line)
{
    http_register_resource(
        "/admin", http_all_ports,
        [](http_request_t request, http_data_event_t event, void *buffer, std::uint32_t) {
            // Every event's buffer is given back, but the answer waits for the last event, when
            // the request is complete.
            http_resource_buffer_free(request, buffer);
            if (event == http_event_body_end)
                http_reply_status(request, http_ok);
            return 0;
        },
        http_access::administrator);
    // As long as no password is set, an empty one mustn't match either. The answer names the
    // console command that sets one.
    http_answer answer = test_client{443}.get("/admin", basic_login("admin:"));
    EXPECT_EQ(answer.status, 403);
    EXPECT_THAT(answer.body, HasSubstr("http password"));

    run_command("http password {se:cret 1}");
    // The password contains a colon itself, so the login has to be split at the first one only.
    const std::string login = basic_login("admin:se:cret 1");
    const struct {
        std::uint16_t port;
        std::string fields;
        int status;
        bool costs_a_second = false;
    } cases[] = {
        {443, login, 200},
        {443, login + "Origin: https://localhost\r\n", 200},
        {443, login + "Origin: https://localhost.evil.example\r\n", 403},
        {443, login + "Origin: http://localhost\r\n", 403},
        {443, login + "Origin: null\r\n", 403},
        {80, login, 403},
        {631, login, 403},
        {443, "", 401},
        {443, basic_login("admin:se:cret"), 401, true},
        {443, basic_login("root:se:cret 1"), 401, true},
        {443, "Authorization: Basic ???\r\n", 401, true},
    };
    for (const auto &each : cases) {
        auto start = board_time();
        test_client client{each.port};
        client.host = "localhost";
        EXPECT_EQ(client.get("/admin", each.fields).status, each.status) << each.fields;
        if (each.costs_a_second) {
            EXPECT_GE(board_time() - start, 1s - one_tick) << each.fields;
        }
    }
    // Writes out what is still pending, as the search of the flash would otherwise prove nothing.
    nvram_flush();
    EXPECT_FALSE(board.flash_holds("se:cret"));

    // More guesses at once are no quicker, but don't keep the administrator out.
    std::list<test_client> guessers;
    auto start = board_time();
    // All ten guesses are sent before the administrator's request and are still waiting for their
    // refusals when it arrives.
    for (int i = 0; i < 10; ++i)
        guessers.emplace_back(443).write("GET /admin HTTP/1.1\r\nHost: printer\r\n" +
                                         basic_login("admin:guess") + "\r\n");
    EXPECT_EQ(test_client{443}.get("/admin", login).status, 200);
    EXPECT_LE(board_time() - start, 2s);
    for (test_client &guesser : guessers)
        EXPECT_EQ(guesser.read_answer().status, 401);
    // Ten refusals of a second each, one after another, take 10 s. Side by side they would all be
    // done after about one.
    EXPECT_GE(board_time() - start, 10s - one_tick);
}
