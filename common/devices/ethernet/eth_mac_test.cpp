/*
 * Runs the Ethernet driver on a simulated board and checks what its caller, the cable and the
 * statistics see. The fixture opens the driver with callbacks that lend buffers and take them
 * back, and a shared record of the lent ones reveals a leak or a double return. Frames enter
 * through the cable and are taken out with receive_all(); sent frames collect in wire, and
 * reclaim() fetches their buffers. Simulated time passes in board.run_for(), so a test must let it
 * run before it expects traffic, a trained link or an expired deadline.
 */
#include "common/devices/ethernet/eth_mac.h"

#include <cstring>
#include <set>

#include "common/base/memory/memory.h"
#include "common/devices/ethernet/eth_mac_context.h"
#include "common/devices/ethernet/eth_phy.h"
#include "common/system/power/pwr_mgr.h"
#include "machine/network/packets.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

using machine::frame;
using machine::ip;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The low bit of the first byte is clear in this address and the next, which makes them unicast.
// 0x02 marks them as locally administered.
constexpr eth_address own = {0x02, 0xB7, 0x1A, 1, 2, 3};
constexpr eth_address stranger = {0x02, 0, 0, 0, 0, 9};
constexpr const char *own_ip = "192.0.2.7";
// A full frame of 1514 bytes and its CRC fit into one buffer; a frame of 1600 needs two.
constexpr std::uint32_t buffer_size = 1520;
constexpr std::uint32_t buffer_room = 2048;  // whole cache lines
constexpr unsigned ring_size = 16;

// The driver's caller.
struct {
    // Buffers that are out: in a ring, or with a test that hasn't given them back yet.
    std::set<std::uint8_t *> lent;
    // Tests lower this to cause a shortage; the default is far more than both rings hold.
    std::size_t most_lent = 1000;
    unsigned received = 0, transmitted = 0, receive_notifications = 0, link_changes = 0;
} caller;

// At the limit it returns an empty buffer, which the driver takes as a shortage. The stated length
// is below the allocated room, so rounding up to whole cache lines stays inside the allocation.
eth_mac_buffer lend()
{
    if (caller.lent.size() >= caller.most_lent)
        return {};
    auto *data = static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, buffer_room));
    caller.lent.insert(data);
    return {data, buffer_size};
}

void take_back(const eth_mac_buffer &buffer)
{
    // A buffer that was never lent or that comes back twice erases nothing and fails here.
    EXPECT_EQ(caller.lent.erase(buffer.data), 1u);
    mem_free(buffer.data);
}

constexpr eth_mac_callbacks callbacks = {lend, take_back,
                                         [](unsigned received, unsigned transmitted) {
                                             caller.received += received;
                                             caller.transmitted += transmitted;
                                             // Counts the calls that report received frames, not
                                             // the frames, so a test can tell one notification for
                                             // many frames from many notifications.
                                             if (received > 0)
                                                 ++caller.receive_notifications;
                                         },
                                         [] { ++caller.link_changes; }};

// A frame of an experimental EtherType, so the MAC verifies no checksum. Its last byte is `mark`.
frame plain_frame(const eth_address &to, std::uint8_t mark, std::size_t size = 60)
{
    // The size excludes the CRC and must be at least 14, since the destination and the type are
    // written over the fill. The source address keeps the fill bytes.
    frame bytes(size, mark);
    std::ranges::copy(to, bytes.begin());
    bytes[12] = 0x88;
    bytes[13] = 0xB5;
    return bytes;
}

frame udp_frame(const eth_address &to, std::uint16_t port, const char *address = own_ip)
{
    // One address serves both ends, so it alone chooses between IPv4 and IPv6.
    return write_frame(machine::datagram{
        {stranger, ip(address), 999}, {to, ip(address), port}, machine::bytes(31, 7)});
}

frame arp_frame(const char *target)
{
    // A broadcast request that asks for the given target, so only the target decides whether this
    // device has to answer.
    return write_frame(machine::arp_packet{.is_reply = false,
                                           .sender = {stranger, ip("192.0.2.1")},
                                           .target = {machine::broadcast_mac, ip(target)}});
}

frame damaged(frame bytes, std::size_t offset)
{
    // Flipping a bit changes the byte whatever it held. The frame is passed by value, so the
    // caller's copy stays intact.
    bytes[offset] ^= 0x10;
    return bytes;
}

}  // namespace

class EthMac : public board_test {
protected:
    // The cable is connected before the driver starts, so that wire records from the beginning.
    // The budget is exactly 16 buffers of 1520 bytes, which gives a receive ring of ring_size
    // descriptors.
    void SetUp() override
    {
        board_test::SetUp();
        pwr_mgr_init_objects();
        cable.connect(
            [this](machine::frame_view bytes) { wire.push_back(machine::copy_of(bytes)); });
        ASSERT_EQ(eth_mac_init(own, ETH_LINK_AUTO, callbacks, ring_size * buffer_size, ring_size),
                  0);
        ASSERT_EQ(link_after_training(), ETH_LINK_100_FULL);
        ASSERT_EQ(eth_mac_open(), ETH_MAC_OK);
    }
    // Fails a test in which the simulated machine counted a misuse, even if its own expectations
    // held.
    void TearDown() override { EXPECT_EQ(machine::misuse_count(), 0u); }

    eth_link_option link_after_training()
    {
        board.run_for(100ms);
        return eth_mac_get_link_status();
    }

    void arrive(const frame &bytes)
    {
        cable.deliver(bytes);
        // Long enough at either speed: a full frame takes about 1.2 ms at 10 Mbit/s.
        board.run_for(2ms);
    }

    // The marks of the frames that can be received now.
    std::vector<int> receive_all()
    {
        std::vector<int> marks;
        while (auto segment = eth_mac_recv(rx_stats)) {
            // The received length includes the CRC, so the mark lies just before it: at offset 59
            // of a 60-byte frame that arrives as 64 bytes.
            marks.push_back(segment->buffer.data[segment->buffer.length - ETH_CRC_SIZE - 1]);
            take_back(segment->buffer);
        }
        return marks;
    }

    // Empties the ring, so a frame that was left there earlier would also count as heard.
    bool is_heard(const eth_address &to)
    {
        arrive(plain_frame(to, 1));
        return !receive_all().empty();
    }

    // The driver keeps the buffer only if it returns ETH_MAC_OK. After a refusal it is still the
    // test's and has to be taken back here.
    static int send(const frame &bytes, bool last = true)
    {
        eth_mac_buffer buffer = lend();
        std::ranges::copy(bytes, buffer.data);
        buffer.length = bytes.size();
        int result = eth_mac_send(buffer, last);
        if (result != ETH_MAC_OK)
            take_back(buffer);
        return result;
    }

    // Counts segments, not frames: a frame sent in two segments adds 2.
    unsigned reclaim()
    {
        unsigned count = 0;
        while (auto segment = eth_mac_tx_complete(tx_stats)) {
            take_back(segment->buffer);
            ++count;
        }
        return count;
    }

    static int enter_D2()
    {
        // The driver gets the device's own addresses, with which frames can be judged while the
        // system sleeps.
        eth_mac_wake_config wake = {.phys_addr = own};
        std::memcpy(&wake.ipv4_addr, ip(own_ip).data(), sizeof wake.ipv4_addr);
        return eth_mac_set_power_mode(ETH_MAC_D2, wake);
    }

    machine::cable &cable = board.ethernet();
    std::vector<frame> wire;
    eth_mac_rx_stats rx_stats = {};
    eth_mac_tx_stats tx_stats = {};
};

// --- receiving

TEST_F(EthMac, receives_more_frames_than_the_ring_holds_in_order)
{
    // Every fourth mark, from 0 to 36, is a broadcast: 10 of the 40 frames.
    for (int mark = 0; mark < 40; ++mark)
        cable.deliver(plain_frame(mark % 4 ? own : ETH_BROADCAST, mark, 100));
    std::vector<int> marks;
    // The ring holds 16 frames, so three rounds have room for 48.
    for (int round = 0; round < 3; ++round) {
        board.run_for(1ms);
        std::ranges::copy(receive_all(), std::back_inserter(marks));
    }
    ASSERT_EQ(marks.size(), 40u);
    EXPECT_TRUE(std::ranges::is_sorted(marks));
    EXPECT_EQ(caller.received, 40u);
    EXPECT_EQ(rx_stats.unicast_frames, 30u);
    EXPECT_EQ(rx_stats.broadcast_frames, 10u);
    // 40 frames of 100 bytes, without their CRCs.
    EXPECT_EQ(rx_stats.good_bytes, 4000u);
    EXPECT_THAT(run_command("ethdrv stats"), HasSubstr("rx_bytes:                   4000\n"));
}

TEST_F(EthMac, tells_which_checksum_is_wrong)
{
    // The IP header starts at byte 14. Offset 22 is therefore byte 8 of the IPv4 header, and
    // offset 18 is the high byte of the IPv6 payload length, where the flipped bit adds 4096.
    const frame ipv4 = udp_frame(own, 5), ipv6 = udp_frame(own, 5, "2001:db8::7");
    const struct {
        frame bytes;
        std::uint32_t eth_mac_rx_stats::*counter;
    } cases[] = {
        {ipv4, &eth_mac_rx_stats::good_frames},
        {ipv6, &eth_mac_rx_stats::good_frames},
        {damaged(ipv4, 22), &eth_mac_rx_stats::ip_header_errors},  // the time to live
        {damaged(ipv4, ipv4.size() - 1), &eth_mac_rx_stats::payload_checksum_errors},
        {damaged(ipv6, ipv6.size() - 1), &eth_mac_rx_stats::payload_checksum_errors},
        {damaged(ipv6, 18), &eth_mac_rx_stats::ip_header_errors},  // a length beyond the frame
    };
    for (int i = 0; const auto &[bytes, counter] : cases) {
        SCOPED_TRACE(i++);
        rx_stats = {};
        arrive(bytes);
        // A frame with a wrong checksum is still delivered; only the counter tells.
        EXPECT_EQ(receive_all().size(), 1u);
        EXPECT_EQ(rx_stats.*counter, 1u);
    }
}

TEST_F(EthMac, delivers_a_giant_frame_in_pieces)
{
    // With the CRC these are 1604 bytes: 1520 in the first buffer and 84 in the second. The frame
    // counts once, as an error.
    arrive(plain_frame(own, 1, 1600));
    auto first = eth_mac_recv(rx_stats), second = eth_mac_recv(rx_stats);
    ASSERT_TRUE(first && second);
    EXPECT_TRUE(first->is_partial && !first->ends_frame && second->is_partial &&
                second->ends_frame);
    EXPECT_EQ(first->buffer.length + second->buffer.length, 1600 + ETH_CRC_SIZE);
    EXPECT_EQ(rx_stats.error_frames, 1u);
}

TEST_F(EthMac, recovers_from_a_shortage_of_buffers)
{
    // The receive ring already holds all 16 buffers, so there is no replacement for a filled one.
    // Each frame is dropped and its buffer reused.
    caller.most_lent = ring_size;
    // Twice round the ring, so a descriptor that was left without a buffer would show in the
    // second half.
    for (unsigned i = 0; i < 2 * ring_size; ++i)
        EXPECT_FALSE(is_heard(own));
    EXPECT_EQ(rx_stats.other_errors, 2 * ring_size);
    caller.most_lent = 1000;
    for (unsigned i = 0; i < 2 * ring_size; ++i)
        EXPECT_TRUE(is_heard(own));
}

TEST_F(EthMac, forgets_the_full_ring_at_a_reset)
{
    constexpr unsigned waiting = 3, suspended = 4;
    auto state = [] { return gmac_rx_state(gmac_read(gmac_status)); };
    // One frame more than the ring holds. Nothing is received in between, so the last one finds no
    // descriptor and the DMA suspends.
    for (unsigned i = 0; i <= ring_size; ++i)
        arrive(plain_frame(own, 1));
    EXPECT_EQ(state(), suspended);
    gmac_write(gmac_bus_mode, 1);  // a software reset
    gmac_set_bits(gmac_operation_mode, gmac_start_rx);
    EXPECT_EQ(state(), waiting);
}

TEST_F(EthMac, filters_by_slot_and_then_by_hash)
{
    auto group = [](std::uint8_t number) { return eth_address{0x01, 0x00, 0x5E, 0, 0, number}; };
    EXPECT_FALSE(is_heard(stranger));
    EXPECT_FALSE(is_heard(group(0)));
    // Bit 5 excludes the sixth byte of the address from the comparison.
    constexpr std::uint8_t ignore_sixth_byte = 1 << 5;
    constexpr bool permanent = true;
    // The groups that find no slot have to pass through the hash filter, yet each of them must be
    // heard.
    constexpr std::uint8_t groups = 33;  // more than there are slots
    ASSERT_EQ(eth_mac_add_filter_addr(stranger, ignore_sixth_byte, permanent), ETH_MAC_OK);
    for (std::uint8_t number = 0; number < groups; ++number)
        eth_mac_add_multicast(group(number));
    for (std::uint8_t number = 0; number < groups; ++number)
        EXPECT_TRUE(is_heard(group(number))) << +number;
    // A hash filter also admits addresses that share a bin with a wanted one, so this holds only
    // while group 99 shares none with the others.
    EXPECT_FALSE(is_heard(group(99)));
    EXPECT_EQ(eth_mac_add_filter_addr(group(99), 0, !permanent), ETH_MAC_NO_FILTER_SLOT);

    // Removes the groups from the slots and the hash but must leave the permanent address, which
    // the last byte 77 instead of 9 puts to the test.
    eth_mac_clear_multicast();
    EXPECT_FALSE(is_heard(group(0)));
    EXPECT_FALSE(is_heard(group(groups - 1)));
    EXPECT_TRUE(is_heard({0x02, 0, 0, 0, 0, 77})) << "permanent, whatever its last byte";
    eth_mac_remove_filter_addr(stranger);
    EXPECT_FALSE(is_heard(stranger));
}

// --- sending

TEST_F(EthMac, sends_at_wire_speed_until_the_ring_is_full)
{
    // No simulated time is run between these calls, and nothing is reclaimed, so the 17th frame
    // finds no free descriptor.
    for (unsigned i = 0; i < ring_size; ++i)
        ASSERT_EQ(send(plain_frame(stranger, i, 1514)), ETH_MAC_OK);
    EXPECT_EQ(send(plain_frame(stranger, 99)), ETH_MAC_FAIL);
    board.run_for(1ms);
    // With CRC, preamble and gap a frame takes 1538 byte times, about 123 µs at 100 Mbit/s. Eight
    // fit into 1 ms, and all 16 into 2 ms.
    EXPECT_EQ(wire.size(), 8u) << "123 µs each";
    board.run_for(1ms);
    EXPECT_EQ(caller.transmitted, ring_size);
    EXPECT_EQ(reclaim(), ring_size);
    EXPECT_EQ(wire.back(), plain_frame(stranger, ring_size - 1, 1514));
    EXPECT_EQ(tx_stats.good_bytes, ring_size * 1514);
    // Sending works again because reclaim() emptied the descriptors; the end of transmission alone
    // doesn't free them.
    EXPECT_EQ(send(plain_frame(stranger, 99)), ETH_MAC_OK);
}

TEST_F(EthMac, sends_a_frame_only_when_its_last_segment_is_there)
{
    // The segment stays in the ring without being handed to the DMA, so it neither reaches the
    // wire nor can be reclaimed.
    send(plain_frame(ETH_BROADCAST, 1), false);
    board.run_for(1ms);
    EXPECT_THAT(wire, IsEmpty());
    EXPECT_EQ(reclaim(), 0u);
    // Ends the open frame: 60 and 2 bytes leave as one frame of 62. The next send is a frame of
    // its own, padded to 60.
    send({2, 2});
    send({3, 3});  // no whole header
    board.run_for(1ms);
    EXPECT_THAT(wire, ElementsAre(testing::SizeIs(62), testing::SizeIs(60)));
    EXPECT_EQ(reclaim(), 3u);
    EXPECT_EQ(tx_stats.good_frames, 2u);
    EXPECT_EQ(tx_stats.broadcast_frames, 1u);
}

TEST_F(EthMac, loses_no_interrupt_while_both_directions_are_busy)
{
    unsigned received = 0;
    // Lengths from 60 to 66 bytes let the received frames fall out of step with the sent ones,
    // which are all 60 long.
    for (int i = 0; i < 500; ++i)
        cable.deliver(plain_frame(own, 1, 60 + i % 7));
    // Goes on until the cable is empty and all frames that the interrupt reported have been taken
    // out. A refused send does no harm, since the reported transmissions are compared with the
    // wire.
    while (cable.waiting() || received < caller.received) {
        send(plain_frame(stranger, 1));
        reclaim();
        received += receive_all().size();
    }
    board.run_for(1ms);
    EXPECT_EQ(caller.received, 500u);
    EXPECT_EQ(caller.transmitted, wire.size());
}

// --- start and stop

TEST_F(EthMac, stops_at_the_last_close_and_returns_every_buffer)
{
    // The driver now has two users. The first close leaves it running and returns the one that
    // remains.
    eth_mac_open();
    EXPECT_EQ(eth_mac_close(), 1);
    EXPECT_TRUE(is_heard(own));
    // Closed without running the board first, so the close itself has to wait for the frame to
    // leave.
    send(plain_frame(stranger, 5, 1514));
    EXPECT_EQ(eth_mac_close(), 0);
    EXPECT_EQ(wire.size(), 1u) << "the last frame has left";
    EXPECT_THAT(caller.lent, IsEmpty());
    EXPECT_EQ(send(plain_frame(stranger, 1)), ETH_MAC_NOT_READY);

    // Five buffers can't fill a ring of 16, so opening fails halfway and must return the five.
    caller.most_lent = 5;
    EXPECT_EQ(eth_mac_open(), ETH_MAC_NO_BUFFER);
    EXPECT_THAT(caller.lent, IsEmpty());
    caller.most_lent = 1000;
    EXPECT_EQ(eth_mac_open(), ETH_MAC_OK);
    EXPECT_TRUE(is_heard(own));
    EXPECT_EQ(eth_mac_close(), 0);
}

// --- the link

TEST_F(EthMac, follows_the_cable)
{
    // Forgets the change that SetUp() caused when the link came up.
    caller.link_changes = 0;
    cable.unplug();
    EXPECT_EQ(link_after_training(), ETH_LINK_DOWN);
    send(plain_frame(stranger, 1));
    board.run_for(1ms);
    reclaim();
    EXPECT_EQ(tx_stats.carrier_errors, 1u);

    cable.plug();
    EXPECT_EQ(link_after_training(), ETH_LINK_100_FULL) << "although the loss is latched";
    // One change for the loss and one for the return.
    EXPECT_EQ(caller.link_changes, 2u);
    EXPECT_TRUE(is_heard(own));
}

TEST_F(EthMac, runs_at_the_nearest_speed_that_the_phy_has)
{
    // The PHY has no gigabit mode, so 1000 half falls back to 100 half.
    constexpr std::pair<eth_link_option, eth_link_option> cases[] = {
        {ETH_LINK_10_HALF, ETH_LINK_10_HALF},    {ETH_LINK_10_FULL, ETH_LINK_10_FULL},
        {ETH_LINK_1000_HALF, ETH_LINK_100_HALF}, {ETH_LINK_100_FULL, ETH_LINK_100_FULL},
        {ETH_LINK_10_HALF, ETH_LINK_10_HALF},    {ETH_LINK_AUTO, ETH_LINK_100_FULL},
    };
    for (auto [wanted, result] : cases) {
        ASSERT_EQ(eth_mac_apply_config_options(wanted), ETH_MAC_OK);
        EXPECT_EQ(link_after_training(), result);
        EXPECT_TRUE(is_heard(own));
    }
    // Asking again for the setting that is in force must not disturb the link.
    caller.link_changes = 0;
    eth_mac_apply_config_options(ETH_LINK_AUTO);
    link_after_training();
    EXPECT_EQ(caller.link_changes, 0u);
}

// --- power

TEST_F(EthMac, hands_over_the_frames_that_came_in_D2)
{
    // The on-chip ring holds 12 frames. More wait in the cable.
    for (unsigned count : {0, 3, 12, 15}) {
        // Longer than the 20 ms for which a received plain frame keeps the system awake; without
        // it the previous round would make the driver refuse D2.
        board.run_for(50ms);
        ASSERT_EQ(enter_D2(), ETH_MAC_OK);
        EXPECT_EQ(send(plain_frame(stranger, 1)), ETH_MAC_NOT_READY);
        caller.receive_notifications = 0;
        std::vector<int> marks;
        for (unsigned mark = 0; mark < count; ++mark) {
            arrive(plain_frame(own, mark, 1514 - mark));
            marks.push_back(mark);
        }
        // Frames that arrive in D2 are announced together, by one notification on the return to
        // D0.
        EXPECT_EQ(caller.receive_notifications, 0u);
        eth_mac_set_power_mode(ETH_MAC_D0);
        EXPECT_EQ(caller.receive_notifications, count > 0 ? 1u : 0u);
        // Gives the frames beyond the 12 on the chip time to come in from the cable: 3 in the
        // round of 15.
        board.run_for(1ms);
        EXPECT_EQ(receive_all(), marks);
    }
    send(plain_frame(stranger, 1));
    board.run_for(1ms);
    // The sends in D2 were refused, so this frame is the only one.
    EXPECT_EQ(wire.size(), 1u);
    EXPECT_EQ(eth_mac_close(), 0);
}

TEST_F(EthMac, keeps_only_the_broadcasts_that_need_an_answer_in_D2)
{
    const std::pair<frame, bool> cases[] = {
        {arp_frame(own_ip), true},
        {arp_frame("192.0.2.8"), false},
        {udp_frame(ETH_BROADCAST, 137), true},
        {udp_frame(ETH_BROADCAST, 1900), false},
    };
    for (const auto &[bytes, kept] : cases) {
        board.run_for(50ms);
        ASSERT_EQ(enter_D2(), ETH_MAC_OK);
        arrive(bytes);
        eth_mac_set_power_mode(ETH_MAC_D0);
        EXPECT_EQ(!receive_all().empty(), kept);
    }
    // Two of the four broadcasts were dropped, over all the stays in D2 together.
    EXPECT_THAT(run_command("ethdrv stats"), HasSubstr("lp_filtered_frames:         2 (50%)"));
}

TEST_F(EthMac, refuses_D2_for_a_second_after_a_web_request)
{
    // A bare TCP header of 20 bytes, the shortest that net_lp_get_rx_protocol() accepts. Length
    // nibble 5 means 5 words, or 20 bytes.
    machine::bytes segment(20);
    segment[3] = 80;       // the destination port
    segment[12] = 5 << 4;  // the header's length, in words
    arrive(write_frame(machine::ip_packet{
        {stranger, ip("192.0.2.1")}, {own, ip(own_ip)}, machine::protocol_tcp, segment}));
    // The second of wakefulness starts when the frame is taken out, not when it arrives.
    receive_all();
    board.run_for(900ms);
    EXPECT_EQ(enter_D2(), ETH_MAC_FAIL);
    // This plain frame asks for only 20 ms while about 100 are left, so it must not move the
    // deadline. The 120 ms below then pass it.
    EXPECT_TRUE(is_heard(own));
    board.run_for(120ms);
    EXPECT_EQ(enter_D2(), ETH_MAC_OK);
    EXPECT_HALT(eth_mac_set_power_mode(ETH_MAC_D3), "cur_pwr_mode != ETH_MAC_D2");
}

TEST_F(EthMac, refuses_D2_when_the_caller_leaves_a_frame_lying)
{
    arrive(plain_frame(own, 1));
    // Refused because the frame still lies in the ring. The driver must go on receiving, so both
    // frames come out in order.
    EXPECT_EQ(enter_D2(), ETH_MAC_FAIL);
    arrive(plain_frame(own, 2));
    EXPECT_THAT(receive_all(), ElementsAre(1, 2));
    EXPECT_EQ(eth_mac_close(), 0);
}

TEST_F(EthMac, reports_a_link_that_was_lost_in_D2)
{
    ASSERT_EQ(enter_D2(), ETH_MAC_OK);
    // With the PHY asleep the loss goes unnoticed until the return to D0, which must report it
    // exactly once.
    eth_phy_power_save(eth_mac_get_phy_hndl(), pwr_mgr_lowest_power_e, pwr_mgr_power_down_e);
    caller.link_changes = 0;
    cable.unplug();
    board.run_for(10ms);
    EXPECT_EQ(caller.link_changes, 0u);
    eth_mac_set_power_mode(ETH_MAC_D0);
    EXPECT_EQ(caller.link_changes, 1u);
}

TEST_F(EthMac, may_be_shut_down_in_D2)
{
    ASSERT_EQ(enter_D2(), ETH_MAC_OK);
    // The driver was opened once, yet one use remains after this close: D2 adds one of its own.
    EXPECT_EQ(eth_mac_close(), 1);
    EXPECT_EQ(eth_mac_close(), 0);
    EXPECT_EQ(eth_mac_set_power_mode(ETH_MAC_D0), ETH_MAC_OK);
    EXPECT_THAT(caller.lent, IsEmpty());
}

TEST_F(EthMac, may_be_closed_and_opened_in_D3)
{
    // D3 gives back all buffers. Closing and opening still work there, but frames are heard only
    // after the return to D0.
    eth_mac_set_power_mode(ETH_MAC_D3);
    EXPECT_THAT(caller.lent, IsEmpty());
    EXPECT_EQ(eth_mac_close(), 0);
    EXPECT_EQ(eth_mac_open(), ETH_MAC_OK);
    EXPECT_FALSE(is_heard(own));
    eth_mac_set_power_mode(ETH_MAC_D0);
    EXPECT_TRUE(is_heard(own));
}

// --- commands

TEST_F(EthMac, loops_frames_back_in_either_direction)
{
    EXPECT_THAT(run_command("ethphy maclb on"), HasSubstr("MAC interface loopback test ON"));
    // The link has to train again before frames can pass.
    link_after_training();
    send(plain_frame(own, 7));
    board.run_for(1ms);
    EXPECT_THAT(receive_all(), ElementsAre(7));
    EXPECT_THAT(wire, IsEmpty());
    run_command("ethphy maclb off");

    // Here the frames from the cable turn round before the MAC: they show up on the wire but are
    // not received.
    run_command("ethphy linelb on");
    EXPECT_EQ(link_after_training(), ETH_LINK_100_FULL);
    EXPECT_FALSE(is_heard(own));
    EXPECT_THAT(wire, ElementsAre(plain_frame(own, 1)));
}

TEST_F(EthMac, commands_check_their_arguments)
{
    // Register 22 says what the LEDs of this board show.
    constexpr std::pair<const char *, const char *> cases[] = {
        {"ethphy", "Available ethphy commands:"},
        {"ethphy get 22", "*** PHY reg 22 = 0x005c"},
        {"ethphy get 0x16", "*** PHY reg 22 = 0x005c"},
        {"ethphy get 32", "*** PHY reg 32 is invalid"},
        {"ethphy get 1x", "*** PHY reg 1x is invalid"},
        {"ethphy set 0 on", "*** val on is invalid"},
        {"ethphy set 0 {}", "*** val  is invalid"},
        {"ethphy set 1 0x10000", "*** val 0x00010000 too large!"},
        {"ethphy class a", "REG_PHY_SPECIFIC_CONTROL2=0x0001)"},
        {"ethdrv own 16 0x60000000 60", "tdes 16 doesn't hold"},
        {"ethdrv own 0 0x60000000 60", "tdes 0 doesn't hold"},
        {"ethdrv state rx", "OWN isr_idx accept_idx"},
        {"ethdrv state rx tx", "Usage"},
    };
    // The answers are only parts of the output. Descriptor 16 is just past the ring, whose indices
    // end at 15.
    for (auto [line, answer] : cases)
        EXPECT_THAT(run_command(line), HasSubstr(answer));
    // Naming one ring must leave the other out.
    EXPECT_THAT(run_command("ethdrv state tx"), Not(HasSubstr("rdes")));
}
