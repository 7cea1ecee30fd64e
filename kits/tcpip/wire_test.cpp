// wire_test.cpp: TCP over a bad network, and frames that are meant to do harm.
#include <random>

#include "common/base/bytes/byte_writer.h"
#include "kits/tcpip/diagnostics.h"
#include "kits/tcpip/ipv6.h"
#include "kits/tcpip/lan_fixture.h"
#include "kits/tcpip/sockets/tcp_limits.h"
#include "testing/mutations.h"

using machine::bytes;
using machine::endpoint;
using machine::ip_packet;
using machine::write_frame;

// Only builds with the address sanitizer have this. In others, growth isn't tested.
extern "C" [[gnu::weak]] std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

constexpr std::uint16_t port = 9100;

bytes syn_from(std::uint16_t source_port)
{
    constexpr std::uint32_t sequence = 1, acknowledgement = 0;
    constexpr std::uint8_t header_without_options = 0x50;
    constexpr std::uint16_t window = 4096, checksum = 0, urgent = 0;
    bytes segment;
    machine::append_be16(segment, source_port);
    machine::append_be16(segment, port);
    machine::append_be32(segment, sequence);
    machine::append_be32(segment, acknowledgement);
    machine::append(segment, bytes{header_without_options, machine::tcp_syn});
    machine::append_be16(segment, window);
    machine::append_be16(segment, checksum);
    machine::append_be16(segment, urgent);
    return segment;
}

class Wire : public lan_fixture {
protected:
    void SetUp() override
    {
        lan_fixture::SetUp();
        configure();
        add_peer();
        listener = test_socket::listen(port);
    }

    test_socket connect()
    {
        return test_socket::connect({.ipv4 = own_address, .port = port}, "peer");
    }

    // Lets the receive thread take what waits in the cable.
    static void drain() { tx_thread_relinquish(); }

    test_socket listener;
};

TEST_F(Wire, carries_ten_megabytes_intact_when_frames_get_lost)
{
    std::string text(10'000'000, '\0');
    std::ranges::generate(text, std::minstd_rand{});
    lan.loss = 0.02;
    start_test_thread([&] { connect().write(text); });
    EXPECT_TRUE(listener.accept().read_to_end() == text);
}

TEST_F(Wire, serves_a_client_amid_a_flood_of_syns)
{
    for (std::uint16_t source_port = 1; source_port <= 20'000; ++source_port) {
        lan.send(write_frame(
            ip_packet{lan.server, lan.printer(), machine::protocol_tcp, syn_from(source_port)}));
        drain();
    }
    constexpr unsigned listeners = 1;
    EXPECT_EQ(tcpip_tcp_table().size(), listeners + tcpip::most_socketless_connections);
    auto start = machine::now();
    connect().write("still here");
    EXPECT_EQ(listener.accept().read_to_end(), "still here");
    EXPECT_LT(machine::now() - start, 100ms);
}

TEST_F(Wire, takes_a_client_port_again_at_once)
{
    constexpr std::uint16_t client_port = 721;
    for (int round = 0; round < 2; ++round) {
        test_socket client{tfSocket(TM_AF_INET, TM_SOCK_STREAM)};
        tfBindToDevice(client.number(), "peer");
        tfBind(client.number(), {.port = client_port});
        ASSERT_EQ(tfConnect(client.number(), {.ipv4 = own_address, .port = port}), 0);
        listener.accept().close();  // this end goes into TIME_WAIT
        client.read_to_end();
    }
}

TEST_F(Wire, ends_connections_whose_peer_is_gone)
{
    tfSetSockOpt(listener.number(), TM_SO_KEEPALIVE, 10);
    test_socket client = connect(), silent = listener.accept();
    cable.unplug();
    run_for(90s);
    EXPECT_EQ(silent.read_some(), "");
    EXPECT_EQ(tfGetSocketError(silent.number()), TM_ETIMEDOUT);
}

// As when a cable is pulled for a moment.
TEST_F(Wire, keeps_connections_until_the_interface_gets_another_address)
{
    test_socket client = connect(), connection = listener.accept();
    tcpip_close_interface(interface);
    client.write("sent meanwhile");
    client.end_writing();
    run_for(8s);
    ASSERT_EQ(tfOpenInterface(interface), TM_ENOERROR);
    configure();
    EXPECT_EQ(connection.read_to_end(), "sent meanwhile");

    client = connect();
    connection = listener.accept();
    tfUnConfigInterface(interface);
    host->configure("192.168.7.21");
    EXPECT_EQ(connection.read_some(), "");
    EXPECT_EQ(tfGetSocketError(connection.number()), TM_ECONNABORTED);
    EXPECT_TRUE(
        test_socket::connect({.ipv4 = tm_ipv4(192, 168, 7, 21), .port = port}, "peer").is_open())
        << "the listener must outlive the address";
}

TEST_F(Wire, drops_what_would_stop_the_stack_or_pass_through_it)
{
    constexpr std::uint8_t udp_lite = 136;
    const bytes udp_lite_header = {0, 1, 0, 1, 0, 8, 1, 1};
    const endpoint printer = lan.printer();
    const ip_packet packets[] = {
        // As if the printer sent to itself.
        {{lan.server.mac, printer.address}, printer, machine::protocol_tcp, syn_from(port)},
        {{lan.server.mac, ip("127.0.0.1")}, printer, machine::protocol_tcp, syn_from(1)},
        {lan.server, {printer.mac, ip("127.0.0.1")}, machine::protocol_tcp, syn_from(1)},
        // To be forwarded to the peer.
        {lan.server, {printer.mac, ip("192.168.7.2")}, machine::protocol_tcp, syn_from(1)},
        {lan.server, printer, udp_lite, udp_lite_header},
    };
    for (const ip_packet &packet : packets)
        lan.send(write_frame(packet));
    run_for(100ms);
    EXPECT_EQ(tcpip_interface_counters(interface).in.discards, std::size(packets));
}

TEST_F(Wire, survives_a_byte_from_half_the_sequence_range_away)
{
    constexpr std::size_t sequence_offset = 4;
    constexpr std::uint32_t half_range = 0x80000000;
    test_socket client = connect(), connection = listener.accept();
    std::optional<ip_packet> stray;
    cable.observe([&](machine::frame_view passing) {
        if (!stray)
            stray = machine::read_ip(passing);
    });
    client.write("a");
    EXPECT_EQ(connection.read(1), "a");

    auto &segment = stray->payload;
    std::uint32_t sequence = byte_reader{std::span{segment}.subspan(sequence_offset)}.be32();
    byte_writer{std::span{segment}.subspan(sequence_offset)}.be32(sequence + 1 + half_range);
    lan.send(write_frame(*stray));
    client.write("b");
    EXPECT_EQ(connection.read(1), "b");
}

// Feeds the stack damaged copies of what it has really received.
class Mutations : public Wire {
protected:
    void SetUp() override
    {
        Wire::SetUp();
        cable.observe([this](machine::frame_view passing) {
            auto sender = passing.subspan(machine::mac_size, machine::mac_size);
            if (!std::ranges::equal(sender, own_mac) && is_recording)
                samples.push_back(machine::copy_of(passing));
        });
        lan.router.advertises = lan.dhcp6.serves = true;
        lan.dhcp.lease_s = lan.dhcp6.preferred_s = 20;
        receiver = test_socket::udp(port);
        tfJoinGroup(receiver.number(), {.ipv4 = tm_ipv4(224, 0, 0, 251)},
                    tcpip_interface_index(interface));
        tfPingOpenStart("192.168.7.1", nullptr);
    }

    // Another address in between ends the connections.
    static void configure_anew(lan_host &end, const char *address)
    {
        for (const char *each : {"192.168.7.30", address}) {
            tcpip_close_interface(end.interface());
            end.configure(each);
        }
    }

    // Every kind of frame, with the transactions and sequence numbers that are valid now.
    void record_samples()
    {
        samples.clear();
        connections.clear();
        listener.close();
        listener = test_socket::listen(port);
        configure_anew(*peer, "192.168.7.2");
        lan.peer_cable().plug();
        is_recording = true;
        configure_anew(*host, "192.168.7.20");
        constexpr tm_in6_addr no_manual_address = {};
        constexpr bool use_dhcp = true;
        tfNgOpenInterface(interface, no_manual_address, 0, use_dhcp, nullptr);
        tfNgOpenInterface(peer->interface(), no_manual_address, 0, !use_dhcp, nullptr);
        tfDhcpUserStart(interface, nullptr);
        run_for(6s);
        tm_sockaddr own6{
            .family = TM_AF_INET6, .port = port, .scope = tcpip_interface_index(peer->interface())};
        tfNgGetIpAddress(interface, TM_6_MHOME_LINK_LOCAL, &own6.ipv6);
        for (tm_sockaddr own : {tm_sockaddr{.ipv4 = own_address, .port = port}, own6}) {
            connections.push_back(test_socket::connect(own, "peer"));
            connections.back().write(std::string(3000, 'x'));
            connections.push_back(listener.accept());
            connections.back().write(std::string(3000, 'y'));
            test_socket::udp(0, "peer").send_to(own, std::string(4000, 'z'));  // in fragments
        }
        constexpr std::uint8_t protocol_igmp = 2;
        const bytes echo_request = {8, 0, 0, 0, 0, 1, 0, 1};
        const bytes membership_query = {0x11, 9, 0, 0, 0, 0, 0, 0};
        lan.send(write_frame(
            ip_packet{lan.server, lan.printer(), machine::protocol_icmp, echo_request}));
        lan.send(
            write_frame(ip_packet{lan.server, lan.printer(), protocol_igmp, membership_query}));
        run_for(100ms);
        is_recording = false;
        // Two ends that are out of step would exchange acknowledgements without end.
        lan.peer_cable().unplug();
    }

    // Changes one to three bytes, often near the beginning, and sometimes the length.
    void damage(bytes &data)
    {
        for (unsigned changes = 1 + dice() % 3; changes != 0 && !data.empty(); --changes) {
            std::size_t reach = dice() % 2 ? data.size() : std::min<std::size_t>(data.size(), 64);
            std::uint8_t &byte = data[dice() % reach];
            byte = static_cast<std::uint8_t>(dice() % 2 ? dice() : byte ^ 1u << dice() % 8);
        }
        if (dice() % 8 == 0)
            data.resize(dice() % (data.size() + 16));
    }

    // Most get right checksums, or they would not get far.
    machine::frame mutate(machine::frame sample)
    {
        std::optional<ip_packet> packet = machine::read_ip(sample);
        if (packet && dice() % 4 != 0) {
            damage(packet->payload);
            return write_frame(*packet);
        }
        damage(sample);
        return sample;
    }

    void attack(unsigned frames)
    {
        constexpr unsigned frames_a_round = 10'000, frames_a_tick = 50;
        for (unsigned sent = 0; sent < frames; ++sent) {
            if (sent % frames_a_round == 0)
                record_samples();
            lan.send(mutate(samples[dice() % samples.size()]));
            drain();
            if (sent % frames_a_tick == 0)
                run_for(100ms);
            lan.datagrams.clear();
            lan.dhcp_messages.clear();
            lan.dhcp6.heard.clear();
        }
    }

    // What stays allocated once all time-outs have run.
    std::size_t settled_memory()
    {
        record_samples();
        run_for(10min);
        return __sanitizer_get_current_allocated_bytes ? __sanitizer_get_current_allocated_bytes()
                                                       : 0;
    }

    std::mt19937 dice{static_cast<unsigned>(GTEST_FLAG_GET(random_seed))};
    std::vector<machine::frame> samples;
    bool is_recording = false;
    test_socket receiver;
    std::vector<test_socket> connections;
};

// For a long run: PRINTER_MUTATIONS=10000000 kits_tcpip_test --gtest_filter='Mutations.*'
TEST_F(Mutations, neither_stop_the_stack_nor_make_it_grow)
{
    constexpr std::size_t tolerated_growth = 200'000;
    attack(10'000);
    std::size_t before = settled_memory();
    attack(mutation_rounds(20'000));
    EXPECT_LT(settled_memory(), before + tolerated_growth);
    lan.peer_cable().plug();
    EXPECT_TRUE(connect().is_open());
}

}  // namespace
