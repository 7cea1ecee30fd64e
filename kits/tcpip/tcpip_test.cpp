#include "kits/tcpip/host_sockets.h"

#include <string>

#include "testing/kernel_test.h"

using testing::HasSubstr;

class Sockets : public kernel_test {
public:
    void SetUp() override
    {
        kernel_test::SetUp();
        address.sin_addr = tfInetAddr("127.0.0.1");
        listener = tfSocket(TM_AF_INET, TM_SOCK_STREAM, TM_IP_PROTOTCP);
        ASSERT_EQ(tfBind(listener, &address), 0);
        ASSERT_EQ(tfListen(listener, 1), 0);
        // Reads back the address with the port that the listener really has, for the clients to
        // connect to.
        ASSERT_EQ(tfGetSockName(listener, &address), 0);
        client = tfSocket(TM_AF_INET, TM_SOCK_STREAM, TM_IP_PROTOTCP);
    }

    // Runs `work` in a thread of its own, with the fixture.
    void start(tx_entry work)
    {
        // Starts at 0, so a get blocks until the thread has put.
        tx_semaphore_create(done, "done", 0);
        tx_thread_create(thread, "peer", work, reinterpret_cast<std::uintptr_t>(this), 0, 10, 10, 0,
                         true);
    }

    tm_sockaddr_in address;
    int listener = -1;
    int client = -1;
    int result = 0;
    tx_thread thread;
    tx_semaphore done;
};

TEST_F(Sockets, carry_data_both_ways)
{
    start([](std::uintptr_t fixture) {
        auto &test = *reinterpret_cast<Sockets *>(fixture);
        int connection = tfAccept(test.listener, nullptr);
        char text[16];
        // Ends at 0, which tfRecv() gives once the client has shut down its sending side and all
        // data is read.
        while (int length = tfRecv(connection, text, sizeof text))
            tfSend(connection, text, length);
        tfClose(connection);
    });
    ASSERT_EQ(tfConnect(client, &address), 0);
    EXPECT_EQ(tfSend(client, "there and back", 14), 14);
    // Closes one direction only: the echo can still come back. Without it both sides would wait
    // for more data.
    EXPECT_EQ(tfShutdown(client, TM_SHUT_WR), 0);
    std::string received;
    char text[16];
    // TCP keeps no message borders, so the 14 bytes may arrive in pieces.
    for (int length; (length = tfRecv(client, text, sizeof text)) > 0;)
        received.append(text, static_cast<std::size_t>(length));
    EXPECT_EQ(received, "there and back");
}

TEST_F(Sockets, do_not_wait_when_they_may_not)
{
    int on = 1, waiting = 0;
    // Returns before anyone accepts, as the backlog of 1 holds the finished connection. So one
    // thread can play both sides.
    ASSERT_EQ(tfConnect(client, &address), 0);
    int connection = tfAccept(listener, nullptr);
    EXPECT_EQ(tfIoctl(client, TM_FIONBIO, &on), 0);
    char text[8];
    EXPECT_EQ(tfRecv(client, text, sizeof text), -1);
    EXPECT_EQ(tfGetSocketError(client), TM_EWOULDBLOCK);
    tfSend(connection, "abc", 3);
    while (waiting == 0)
        ASSERT_EQ(tfIoctl(client, TM_FIONREAD, &waiting), 0);
    EXPECT_EQ(waiting, 3);
    EXPECT_EQ(tfRecv(client, text, sizeof text), 3);
}

TEST_F(Sockets, tell_what_went_wrong)
{
    // `address` still names the port, where nobody listens now.
    tfClose(listener);
    EXPECT_EQ(tfConnect(client, &address), -1);
    EXPECT_EQ(tfGetSocketError(client), TM_ECONNREFUSED);
    EXPECT_THAT(tcpip_strerror(tfGetSocketError(client)), HasSubstr("refused"));
    EXPECT_EQ(tfSend(listener, "abc", 3), -1);
    EXPECT_EQ(tfGetSocketError(listener), TM_ENOTSOCK);
    EXPECT_EQ(tfClose(0x7FFFFFFF), -1);
}

TEST_F(Sockets, wake_who_waits_when_they_are_closed)
{
    start([](std::uintptr_t fixture) {
        auto &test = *reinterpret_cast<Sockets *>(fixture);
        test.result = tfAccept(test.listener, nullptr);
        tx_semaphore_put(test.done);
    });
    // Lets the thread get as far as waiting in tfAccept(); the count of 0 then shows that it has
    // not returned.
    tx_thread_sleep(2);
    EXPECT_EQ(done.count, 0u);
    tfClose(listener);
    // The thread sets `result` before it puts, so the value is ready after this.
    tx_semaphore_get(done, TX_WAIT_FOREVER);
    EXPECT_EQ(result, -1);
}
