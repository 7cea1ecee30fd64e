/*
 * Tests the sockets through the tf calls that a program would use, with both ends on the loopback
 * interface. The fixture starts each test with a listener and one connected pair, and the tests
 * either use that pair or open further sockets on the same port. Waits and durations are measured
 * with the machine's clock and thread sleeps, so minutes of protocol time can be part of a test.
 * Where a test depends on a full queue or a refused call, it first makes the socket non-blocking
 * or gives the wait a limit.
 */
#include "kits/tcpip/sockets.h"

#include <vector>

#include "machine/core/clock.h"
#include "testing/kernel_fixture.h"
#include "testing/loopback.h"

using namespace std::chrono_literals;

namespace {

constexpr unsigned loopback_index = 1;
constexpr std::uint16_t port = 9100;
constexpr tm_sockaddr server{.ipv4 = TM_INADDR_LOOPBACK, .port = port};
constexpr tm_sockaddr server6{.family = TM_AF_INET6, .ipv6 = TM_IN6ADDR_LOOPBACK, .port = port};

// Each line holds its own offset, as in "0\n2\n4\n6\n8\n10\n13\n", so lost, repeated or swapped
// bytes show up in a comparison. The text may exceed the size by part of its last line.
std::string numbered_lines(std::size_t size)
{
    std::string text;
    while (text.size() < size)
        text += std::to_string(text.size()) + '\n';
    return text;
}

void stop_blocking(const test_socket &socket)
{
    int on = 1;
    tfIoctl(socket.number(), TM_FIONBIO, &on);
}

class Sockets : public kernel_test {
protected:
    void SetUp() override
    {
        kernel_test::SetUp();
        start_loopback();
        listener = test_socket::listen(port);
        client = test_socket::connect(port);
        // Takes the fixture's client out of the queue, so that the backlog is empty when a test
        // starts and the next accept() gets the test's own client.
        connection = listener.accept();
        ASSERT_TRUE(connection.is_open());
    }

    test_socket listener, client, connection;
};

TEST_F(Sockets, carry_a_long_stream_through_any_buffer_size)
{
    const std::string text = numbered_lines(500'000);
    for (int buffer : {1, 8192, 65535}) {
        // Set on the listener because accepted connections copy its options. A size of 1 is raised
        // to the smallest that the socket supports.
        tfSetSockOpt(listener.number(), TM_SO_RCVBUF, buffer);
        start_test_thread([&] { test_socket::connect(port).write(text); });
        auto start = machine::now();
        EXPECT_TRUE(listener.accept().read_to_end() == text) << buffer;
        // A single acknowledgement delayed by lwIP's 250 ms would already break this limit.
        EXPECT_LT(machine::now() - start, 100ms) << "stalled with a buffer of " << buffer;
    }
}

TEST_F(Sockets, answer_after_the_peer_has_ended_its_stream)
{
    client.write("question");
    client.end_writing();
    EXPECT_EQ(connection.read_to_end(), "question");
    connection.write("answer");
    connection.end_writing();
    // The client has ended first, so its control block passes through TIME_WAIT and is gone after
    // this. The answer must still be readable from the socket's own queue.
    tx_thread_sleep(200 * TX_TICKS_PER_SECOND);  // past TIME_WAIT
    EXPECT_EQ(client.read_to_end(), "answer");
    EXPECT_FALSE(client.write("more"));
    EXPECT_EQ(tfGetSocketError(client.number()), TM_EPIPE);
}

TEST_F(Sockets, deliver_what_was_sent_before_a_close_with_unread_data)
{
    const std::string text = numbered_lines(100'000);
    // Stays unread on purpose: lwIP answers a close with unread data by a reset, which would cost
    // the client part of the text.
    client.write("never read");
    connection.write(text);
    connection.close();
    EXPECT_TRUE(client.read_to_end() == text);
}

TEST_F(Sockets, hold_the_sender_back_until_the_reader_reads)
{
    stop_blocking(client);
    const std::string text = numbered_lines(1'000'000);
    int taken = 0;
    // Three rounds ask for up to 600'000 bytes, far more than both ends may hold. The sleeps let
    // everything that can move do so, so only a closed window limits the total.
    for (int round = 0; round < 3; ++round) {
        int sent = tfSend(client.number(), &text[taken], 200'000);
        // A full socket returns -1, which mustn't be taken off the count.
        if (sent > 0)
            taken += sent;
        tx_thread_sleep(5 * TX_TICKS_PER_SECOND);
    }
    EXPECT_LE(taken, 2 * 65535) << "more than the buffers of both ends hold";
    EXPECT_EQ(tfSend(client.number(), "x", 1), -1);
    EXPECT_EQ(tfGetSocketError(client.number()), TM_EWOULDBLOCK);

    char first[4];
    // Peeking must leave the four bytes in place, since the read that follows expects the text
    // from its start.
    EXPECT_EQ(tfRecv(connection.number(), first, sizeof first, TM_MSG_PEEK), 4);
    EXPECT_TRUE(connection.read(taken) == text.substr(0, taken));
    // Works only if reading has reopened the window and the sender has been told.
    EXPECT_TRUE(client.write("x"));
}

TEST_F(Sockets, tell_what_went_wrong)
{
    // Uses a new IPv4 socket for each call, so that no error or state is left from the one before.
    // Gives 0 if the call doesn't fail with -1, which matches none of the expected errors.
    auto error_of = [](auto call) {
        test_socket fresh{tfSocket(TM_AF_INET, TM_SOCK_STREAM)};
        return call(fresh.number()) == -1 ? tfGetSocketError(fresh.number()) : 0;
    };
    constexpr tm_sockaddr far{.ipv4 = tm_ipv4(192, 0, 2, 1), .port = 1};
    constexpr tm_sockaddr unused{.ipv4 = TM_INADDR_LOOPBACK, .port = 1};
    EXPECT_EQ(error_of([&](int s) { return tfConnect(s, unused); }), TM_ECONNREFUSED);
    EXPECT_EQ(error_of([&](int s) { return tfConnect(s, far); }), TM_ENETUNREACH);
    EXPECT_EQ(error_of([&](int s) { return tfConnect(s, server6); }), TM_EAFNOSUPPORT);
    EXPECT_EQ(error_of([&](int s) { return tfBind(s, server); }), TM_EADDRINUSE);
    EXPECT_EQ(error_of([&](int s) { return tfBind(s, far); }), TM_EADDRNOTAVAIL);
    EXPECT_EQ(error_of([&](int s) { return tfSend(s, "x", 1); }), TM_ENOTCONN);

    client.write("last words");
    client.reset();
    // The data came before the reset, so it has to be read first; the error shows only once
    // nothing is left.
    EXPECT_EQ(connection.read_to_end(), "last words");
    EXPECT_EQ(tfGetSocketError(connection.number()), TM_ECONNRESET);
}

TEST_F(Sockets, bind_a_port_again_while_its_connections_live)
{
    // The fixture's client and connection stay open and still hold the port. Binding it again
    // works only because the old connection and the new listener both allow reuse.
    listener.close();
    listener = test_socket::listen(port);
    EXPECT_TRUE(test_socket::connect(port).is_open());
}

TEST_F(Sockets, connect_from_no_port_that_a_closed_connection_still_holds)
{
    // The end that closes first stays in TIME_WAIT.
    for (int i = 0; i < 1000; ++i) {
        // The client is a temporary and closes at once, which leaves its port in TIME_WAIT. A
        // thousand rounds go well past the number of such connections that are kept, and no
        // automatically chosen port may clash with one of them.
        ASSERT_TRUE(test_socket::connect(port).is_open()) << i;
        listener.accept().read_to_end();
    }
}

TEST_F(Sockets, serve_both_families_with_one_listener)
{
    for (const tm_sockaddr &address : {server, server6}) {
        test_socket caller = test_socket::connect(address);
        tm_sockaddr peer;
        test_socket accepted{tfAccept(listener.number(), &peer)};
        // Over loopback the caller's own address is the one it has called, so the two texts must
        // agree. The port differs and is checked against the caller's.
        EXPECT_EQ(inet_addr_to_text(peer), inet_addr_to_text(address));
        EXPECT_EQ(peer.port, caller.port());
        tm_sockaddr known;
        EXPECT_EQ(tfGetPeerName(accepted.number(), &known), 0);
        EXPECT_EQ(known, peer);
        EXPECT_EQ(tcpip_socket_interface(accepted.number()), loopback_index);
    }
}

TEST_F(Sockets, leave_clients_beyond_the_backlog_unanswered)
{
    tfListen(listener.number(), 1);
    // Fills the only place in the backlog, as nobody accepts it yet.
    test_socket first = test_socket::connect(port);
    test_socket second{tfSocket(TM_AF_INET, TM_SOCK_STREAM)};
    stop_blocking(second);
    tfConnect(second.number(), server);
    tm_fd_set writable;
    // The second client's request is dropped without an answer, so its connect neither succeeds
    // nor fails within this time.
    EXPECT_EQ(tfSelect(nullptr, &writable.set(second.number()), 1000), 0);
    listener.accept();
    // Accepting the first has made room, and the client's repeated request now gets through. The
    // longer limit leaves time for that repeat.
    EXPECT_EQ(tfSelect(nullptr, &writable.set(second.number()), 10'000), 1);
    EXPECT_TRUE(second.write("x"));
}

TEST_F(Sockets, accept_clients_that_have_spoken_before_silent_ones)
{
    constexpr int backlog = 3;
    tfListen(listener.number(), backlog);
    tfSetSockOpt(listener.number(), TM_TCP_DEFER_ACCEPT, 1);
    stop_blocking(listener);
    std::vector<test_socket> silent;
    for (int i = 0; i < backlog; ++i)
        silent.push_back(test_socket::connect(port));
    // Three clients are connected, but none has sent anything, so there is nothing to accept.
    EXPECT_FALSE(listener.accept().is_open());
    silent[1].write("x");
    EXPECT_EQ(listener.accept().read(1), "x");

    // The backlog is full again, and the first has been silent for longest.
    silent.push_back(test_socket::connect(port));
    // Needs a fourth place, which costs silent[0] its connection. silent[1] has been accepted
    // already, so silent[2] and the newest one remain.
    test_socket::connect(port).write("y");
    EXPECT_EQ(listener.accept().read(1), "y");
    EXPECT_EQ(silent[0].read(1), "");
    EXPECT_EQ(tfGetSocketError(silent[0].number()), TM_ECONNRESET);
    silent[2].write("z");
    EXPECT_EQ(listener.accept().read(1), "z");

    // Those that have left without a word aren't in the way either.
    for (int i = 0; i < backlog; ++i)
        test_socket::connect(port).close();
    // Clients that have closed without data may be accepted, and they stand before this one. The
    // loop below reads past them until it finds the one that has sent "a".
    test_socket::connect(port).write("a");
    test_socket late = listener.accept();
    while (late.is_open() && late.read(1) != "a")
        late = listener.accept();
    EXPECT_TRUE(late.is_open());
}

TEST_F(Sockets, run_out_and_come_back)
{
    constexpr int open_before = 3;  // the fixture's
    std::vector<test_socket> opened;
    for (;;) {
        test_socket next{tfSocket(TM_AF_INET, TM_SOCK_DGRAM)};
        if (!next.is_open())
            break;
        opened.push_back(std::move(next));
    }
    // No socket was created, so the error is asked for with the number -1 that the failed call
    // returned.
    EXPECT_EQ(tfGetSocketError(-1), TM_EMFILE);
    EXPECT_EQ(std::ssize(opened), TM_MAX_SOCKETS - open_before);
    opened.front().close();
    // The fixture holds 0 to 2, so the first socket opened here had number 3, and closing it makes
    // that the lowest free one.
    EXPECT_EQ(tfSocket(TM_AF_INET, TM_SOCK_STREAM), open_before) << "the lowest free number";
}

TEST_F(Sockets, wake_their_waiters_when_they_are_closed)
{
    std::vector<int> errors;
    // Copied because the threads go on using the number after connection has been closed.
    int number = connection.number();
    start_test_thread([&] {
        char byte;
        errors.push_back(tfRecv(number, &byte, 1) == -1 ? tfGetSocketError(number) : 0);
    });
    start_test_thread([&] {
        tm_fd_set readable;
        errors.push_back(tfSelect(&readable.set(number), nullptr, TM_WAIT_FOREVER) == -1
                             ? tfGetSocketError(number)
                             : 0);
    });
    connection.close();
    // Checked right after the close, so both threads must have been woken and have noted their
    // errors by then.
    EXPECT_THAT(errors, testing::ElementsAre(TM_ENOTSOCK, TM_ENOTSOCK));
}

// If the wait followed the wall clock, the test would run into CTest's time limit.
TEST_F(Sockets, let_time_jump_while_one_listens)
{
    auto start = machine::now();
    // The limit is in milliseconds, so accept() gives up after ten minutes of the machine's time,
    // which the last check confirms to the second.
    tfSetSockOpt(listener.number(), TM_SO_RCVTIMEO, 600'000);
    EXPECT_FALSE(listener.accept().is_open());
    EXPECT_EQ(tfGetSocketError(listener.number()), TM_EWOULDBLOCK);
    EXPECT_EQ(std::chrono::round<std::chrono::seconds>(machine::now() - start), 10min);
}

TEST_F(Sockets, report_events_also_those_before_the_registration)
{
    std::vector<int> events;
    auto note = [](int, int happened, void *all) {
        static_cast<std::vector<int> *>(all)->push_back(happened);
    };
    client.write("early");
    // The data is already there, so its event must be reported although the callback comes later.
    // Write readiness is masked out because it would add entries to the list.
    tfRegisterSocketCB(connection.number(), note, ~TM_CB_WRITE_READY, &events);
    client.end_writing();
    client.reset();
    EXPECT_THAT(events, testing::ElementsAre(TM_CB_RECV, TM_CB_REMOTE_CLOSE, TM_CB_SOCKET_ERROR));
}

TEST_F(Sockets, keep_datagrams_apart)
{
    test_socket receiver = test_socket::udp(port), sender = test_socket::udp();
    for (const tm_sockaddr &address : {server, server6}) {
        sender.send_to(address, "too long");
        // An empty datagram counts as a message of its own: the second receive must return 0, not
        // the rest of "too long".
        sender.send_to(address, "");
        char buffer[3];
        tm_sockaddr from;
        tm_packet_info info;
        // Only three bytes fit, and the remainder of this datagram is lost instead of being kept
        // for the next call.
        EXPECT_EQ(tfRecvFrom(receiver.number(), buffer, sizeof buffer, &from, 0, &info), 3);
        EXPECT_EQ(from.port, sender.port());
        EXPECT_EQ(info.destination, address);
        EXPECT_EQ(tfRecv(receiver.number(), buffer, sizeof buffer), 0);
    }
}

TEST_F(Sockets, give_a_multicast_to_all_that_share_the_port)
{
    constexpr tm_sockaddr group{.ipv4 = tm_ipv4(224, 0, 0, 251), .port = 5353};
    test_socket members[2];
    for (test_socket &member : members) {
        member = test_socket{tfSocket(TM_AF_INET, TM_SOCK_DGRAM)};
        tfSetSockOpt(member.number(), TM_SO_REUSEADDR, 1);
        ASSERT_EQ(tfBind(member.number(), {.port = group.port}), 0);
        ASSERT_EQ(tfJoinGroup(member.number(), group, loopback_index), 0);
    }
    // Both members have agreed to share the port by TM_SO_REUSEADDR; a socket that hasn't is
    // refused.
    EXPECT_FALSE(test_socket::udp(group.port).is_open());
    test_socket::udp(0, "LOOPBACK").send_to(group, "to all");
    for (test_socket &member : members)
        EXPECT_EQ(member.read_some(), "to all");
}

}  // namespace
