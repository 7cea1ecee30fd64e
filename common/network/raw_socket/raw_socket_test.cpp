#include "common/network/raw_socket/raw_socket.h"

#include "testing/board_fixture.h"
#include "testing/loopback.h"

using testing::ElementsAre;

namespace {

constexpr std::uint16_t eapol = 0x888E;
std::array<std::uint8_t, 20> eapol_frame = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x88, 0x8E, 1, 2};

std::vector<int> sent_on;
int released = 0;

int note_send(int registration, mem_owner<std::uint8_t>, int)
{
    sent_on.push_back(registration);
    return 0;
}

int deliver(int registration, int length = eapol_frame.size())
{
    return raw_socket_deliver(registration,
                              {eapol_frame.data(), length, nullptr, [](auto...) { ++released; }});
}

}  // namespace

class RawSocket : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        raw_socket_init();
        station = raw_socket_register_protocol("dlan0", note_send);
        access_point = raw_socket_register_protocol("uap0", note_send);
    }

    int station = -1, access_point = -1;
    std::array<std::uint8_t, 100> buffer = {};
};

TEST_F(RawSocket, gives_a_frame_to_the_first_socket_that_wants_it)
{
    raw_socket_open(0x1234);
    int bound = raw_socket_open(eapol);
    EXPECT_EQ(raw_socket_setsockopt(bound, "uap1"), -1);
    EXPECT_EQ(raw_socket_setsockopt(bound, "uap0"), 0);
    EXPECT_EQ(deliver(station), -1);
    int unbound = raw_socket_open(eapol);

    EXPECT_EQ(deliver(station, 13), -1) << "shorter than its header";
    EXPECT_EQ(deliver(station, 15), 0);
    EXPECT_EQ(deliver(access_point, 16), 0);
    EXPECT_EQ(raw_socket_recv(unbound, buffer), 15);
    EXPECT_EQ(raw_socket_recv(bound, buffer), 16);
    EXPECT_EQ(buffer[15], 2);
    EXPECT_EQ(released, 2);
}

TEST_F(RawSocket, releases_each_frame_once)
{
    int socket = raw_socket_open(eapol);
    for (unsigned i = 0; i < raw_frame_queue::capacity; ++i)
        ASSERT_EQ(deliver(station), 0);
    EXPECT_EQ(deliver(station), -1);
    EXPECT_EQ(raw_socket_recv(socket, std::span{buffer}.first(19)), -1) << "too long";
    EXPECT_EQ(released, 1);
    raw_socket_close(socket);
    raw_socket_close(socket);
    EXPECT_EQ(released, int{raw_frame_queue::capacity});
}

TEST_F(RawSocket, reuses_the_lowest_free_number)
{
    for (int socket = 0; socket < MAX_RAWSOCKETS; ++socket)
        ASSERT_EQ(raw_socket_open(eapol), socket);
    EXPECT_EQ(raw_socket_open(eapol), -1);
    raw_socket_close(7);
    EXPECT_EQ(raw_socket_send(7, eapol_frame), -1);
    EXPECT_EQ(raw_socket_open(eapol), 7);
}

TEST_F(RawSocket, sends_where_it_is_bound_or_on_the_first_interface)
{
    int socket = raw_socket_open(eapol);
    EXPECT_EQ(raw_socket_send(socket, eapol_frame), 20);
    raw_socket_register_protocol("third", note_send);
    EXPECT_EQ(raw_socket_register_protocol("fourth", note_send), -1);
    EXPECT_EQ(raw_socket_send(socket, eapol_frame), -1) << "unbound, among three interfaces";
    raw_socket_setsockopt(socket, "uap0");
    EXPECT_EQ(raw_socket_send(socket, eapol_frame), 20);
    EXPECT_THAT(sent_on, ElementsAre(station, access_point));
}

// It begins at tick 0. A select looks again every 10 ticks, so it may end that much after its
// time-out.
TEST_F(RawSocket, waits_until_a_frame_a_wake_up_or_the_time_out)
{
    int socket = raw_socket_open(eapol);
    start_test_thread([this] {
        tx_thread_sleep(300);
        deliver(station);
        tx_thread_sleep(100);
        raw_socket_select_wakeup();
    });
    raw_socket_set readable = 1 << socket;
    EXPECT_EQ(raw_socket_select(&readable, nullptr, 2000), 0);
    EXPECT_TRUE(readable.none());
    EXPECT_NEAR(tx_time_get(), 205, 5);

    readable = 0b11 << socket;
    EXPECT_EQ(raw_socket_select(&readable, nullptr, 2000), 1);
    EXPECT_EQ(tx_time_get(), 300u);
    EXPECT_EQ(raw_socket_recv(socket, buffer), 20);
    EXPECT_EQ(raw_socket_recv(socket, buffer), -1);
    EXPECT_EQ(tx_time_get(), 400u);
}
