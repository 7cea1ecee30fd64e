#include "machine/radio/w5j2/w5j2.h"

#include <zlib.h>

#include "machine/core/bus.h"
#include "machine/radio/abilities.h"
#include "machine/radio/guest.h"
#include "machine/radio/radio_fixture.h"

namespace {

using namespace machine;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr mac_address own_mac{0, 1, 2, 3, 4, 5}, own_second_mac{2, 1, 2, 3, 4, 5},
    point_mac{2, 0, 0, 0, 0, 0x10}, guest_mac{2, 0, 0, 0, 0, 9};
constexpr std::uint8_t station = 0x00, access_point = 0x11;

enum command_code : unsigned {
    command_hardware = 0x0003,
    command_scan = 0x0006,
    command_associate = 0x0012,
    command_mac_register = 0x0019,
    command_start_adhoc = 0x002B,
    command_stop_adhoc = 0x0040,
    command_address = 0x004D,
    command_keys = 0x005E,
    command_configure_access_point = 0x00B0,
    command_start_access_point = 0x00B1,
    command_list_stations = 0x00B3,
    command_sleep = 0x00E4,
};

enum event_code : unsigned {
    event_company = 4,
    event_thrown_out = 8,
    event_wants_rest = 11,
    event_alone = 17,
    event_session_wanted = 51,
    event_station_left = 0x2C,
    event_station_came = 0x2D,
    event_active = 0x44,
};

struct message {
    std::uint32_t mark;
    unsigned id;  // an answer's code, without bit 15
    unsigned result;
    bytes body;
};

void append_tlv(bytes &to, unsigned type, frame_view value)
{
    append_le16(to, type);
    append_le16(to, value.size());
    append(to, value);
}

frame ethernet(const mac_address &to, const mac_address &from, std::uint8_t content)
{
    frame made = copy_of(to);
    append(made, from);
    append_be16(made, 0x88B5);
    made.resize(100, content);
    return made;
}

// Speaks with the module over its port, as a driver does.
class W5j2 : public radio_test {
protected:
    void SetUp() override
    {
        port.start({.changed = [](bool) {}, .woken = [] {}});
        port.plug(module);
        run_for(101ms);
        for (unsigned endpoint : {1, 2})
            read_next(endpoint);
    }
    void TearDown() override { EXPECT_EQ(misuse_count(), 0); }

    void read_next(unsigned endpoint)
    {
        port.submit({.endpoint = {endpoint, true},
                     .wanted = endpoint == 1 ? 2048u : 4096u,
                     .done = [this, endpoint](usb_result result) {
                         if (result.status != usb_status::done)
                             return;
                         (endpoint == 1 ? raw : frames).push_back(result.data);
                         read_next(endpoint);
                     }});
    }
    void write(unsigned endpoint, bytes transfer)
    {
        port.submit({.endpoint = {endpoint, false},
                     .data = std::move(transfer),
                     .done = [](usb_result) {}});
    }

    std::uint32_t send_block(std::uint32_t number, std::uint32_t command, bool is_damaged = false)
    {
        bytes data(600, static_cast<std::uint8_t>(number)), block;
        for (std::uint32_t value : {command, number * 600, 600u,
                                    static_cast<std::uint32_t>(crc32(0, data.data(), 600)), number})
            append_le32(block, value);
        append(block, data);
        block.back() ^= is_damaged;
        raw.clear();
        write(1, block);
        EXPECT_TRUE(wait_until([&] { return !raw.empty(); }, 100ms));
        return raw.empty() ? ~0u : byte_reader{raw[0]}.le32();
    }
    void start()
    {
        ASSERT_EQ(send_block(0, 1), 0);
        ASSERT_EQ(send_block(1, 4), 0);
        raw.clear();
        ASSERT_TRUE(wait_until([&] { return !raw.empty(); }, 2s));
        ASSERT_THAT(raw[0], ElementsAre(0xCE, 0xFA, 0xEF, 0xBE, 7, 0, 0, 0));
        raw.clear();
    }

    std::optional<message> find(std::uint32_t mark, unsigned id)
    {
        for (const bytes &each : raw) {
            byte_reader in{each};
            message read{.mark = in.le32(), .id = in.le16()};
            if (read.mark == 0xF00DFACE) {
                EXPECT_EQ(in.le16(), each.size() - 4);
                in.skip(2);
                read.result = in.le16();
                read.id &= 0x7FFF;
            } else {
                in.skip(2);
            }
            read.body = copy_of(in.rest());
            if (read.mark == mark && read.id == id)
                return read;
        }
        return std::nullopt;
    }
    std::optional<message> event(unsigned id) { return find(0xBEEFFACE, id); }

    message request(unsigned code, std::uint8_t interface, frame_view body)
    {
        bytes command;
        append_le32(command, 0xF00DFACE);
        append_le16(command, code);
        append_le16(command, 8 + body.size());
        command.insert(command.end(), {++count, interface, 0, 0});
        append(command, body);
        write(1, command);
        EXPECT_TRUE(wait_until([&] { return find(0xF00DFACE, code).has_value(); })) << code;
        message answer = find(0xF00DFACE, code).value_or(message{.result = 0xFFFF});
        raw.clear();
        return answer;
    }

    static bytes association()
    {
        bytes order = copy_of(point_mac);
        order.insert(order.end(), {1, 4, 10, 0, 100, 0, 0});
        append_tlv(order, 0, view_of("cafe"));
        append_tlv(order, 3, bytes{6});
        append_tlv(order, 1, usual_rates);
        return order;
    }

    void send_frame(std::uint8_t interface_type, const frame &sent)
    {
        bytes transfer{interface_type, 0};
        append_le16(transfer, sent.size());
        append_le16(transfer, 64);
        transfer.resize(64);
        append(transfer, sent);
        write(2, transfer);
    }

    usb_host_port port;
    w5j2 module{air, own_mac};
    std::vector<bytes> raw, frames;
    std::uint8_t count = 0;
};

TEST_F(W5j2, takes_only_good_blocks_in_their_order)
{
    EXPECT_EQ(send_block(0, 1, true), 1);
    EXPECT_EQ(send_block(0, 1), 0);
    EXPECT_EQ(send_block(0, 1), 0) << "its answer may have got lost";
    EXPECT_EQ(send_block(2, 4), 1);
    EXPECT_EQ(send_block(1, 1), 0);
    run_for(1s);
    EXPECT_EQ(module.core(), nullptr);
    EXPECT_EQ(send_block(2, 4), 0);
    ASSERT_TRUE(wait_until([&] { return raw.size() == 2; }));
}

TEST_F(W5j2, returns_what_was_set)
{
    start();
    request(command_mac_register, station, bytes{1, 0, 4, 0, 0x78, 0x56, 0x34, 0x12});
    request(command_mac_register, station, bytes{1, 0, 8, 0, 1, 0, 0, 0});
    EXPECT_THAT(request(command_mac_register, station, bytes{0, 0, 4, 0, 0, 0, 0, 0}).body,
                ElementsAre(0, 0, 4, 0, 0x78, 0x56, 0x34, 0x12));
    EXPECT_NE(request(0x0777, station, {}).result, 0);
    bytes hardware = request(command_hardware, station, bytes(47)).body;
    ASSERT_THAT(hardware, SizeIs(47));
    EXPECT_TRUE(std::equal(own_mac.begin(), own_mac.end(), hardware.begin() + 8));
}

TEST_F(W5j2, lists_joins_and_loses_a_network)
{
    std::vector<frame> heard;
    access_point_mac point{
        air, point_mac, {.frame = [&](frame_view sent) { heard.push_back(copy_of(sent)); }}};
    point.start({.name = "cafe", .channel = 6});
    start();
    bytes order(7);
    append_tlv(order, 0x0101, bytes{0, 6, 0, 50, 0, 50, 0});
    bytes list = request(command_scan, station, order).body;
    ASSERT_GT(list.size(), 30);
    EXPECT_EQ(list[2], 1);
    byte_reader in{list};
    std::size_t descriptors = in.le16();
    in.skip(1);
    EXPECT_EQ(in.le16() + 2u, descriptors);
    EXPECT_TRUE(std::ranges::equal(in.bytes(6), point_mac));
    EXPECT_EQ(in.u8(), 45);
    in.skip(12);
    EXPECT_EQ(name_in(in.rest()), "cafe");

    bytes joined = request(command_associate, station, association()).body;
    EXPECT_EQ(joined[2] | joined[3], 0);

    send_frame(0, ethernet(guest_mac, own_mac, 7));
    point.send(ethernet(own_mac, guest_mac, 8));
    ASSERT_TRUE(wait_until([&] { return !heard.empty() && !frames.empty(); }));
    EXPECT_EQ(heard[0], ethernet(guest_mac, own_mac, 7));
    // An LLC header stands before the type.
    EXPECT_THAT(frames[0], SizeIs(16 + 100 + 8));
    EXPECT_EQ(frames[0][4], 16);
    EXPECT_EQ(frames[0][16 + 14], 0xAA);

    // The access point asks for a session of block acknowledgement.
    bytes asked = write_header({.kind = frame_kind::action,
                                .receiver = own_mac,
                                .transmitter = point_mac,
                                .third = point_mac});
    asked.insert(asked.end(), {3, 0, 9, 0x02, 0x10, 0, 0, 0x30, 0x12});
    adhoc_mac other{air, guest_mac, {}};
    air.send(other, {asked, 6});
    ASSERT_TRUE(wait_until([&] { return event(event_session_wanted).has_value(); }));
    bytes wanted = event(event_session_wanted)->body;
    ASSERT_THAT(wanted, SizeIs(14));
    EXPECT_THAT(bytes(wanted.begin() + 7, wanted.end()), ElementsAre(9, 2, 0x10, 0, 0, 0x23, 1));

    // It rests only when the driver agrees, and wakes for frames.
    request(command_sleep, station, bytes{0xFF, 0, 0x10, 0});
    ASSERT_TRUE(wait_until([&] { return event(event_wants_rest).has_value(); }));
    EXPECT_FALSE(point.stations()[0].is_dozing);
    request(command_sleep, station, bytes{5, 0, 1, 0});
    run_for(5ms);
    EXPECT_TRUE(point.stations()[0].is_dozing);
    frames.clear();
    point.send(ethernet(own_mac, guest_mac, 9));
    ASSERT_TRUE(wait_until([&] { return !frames.empty(); }, 300ms));
    run_for(5ms);
    EXPECT_FALSE(point.stations()[0].is_dozing);

    raw.clear();
    point.throw_out(own_mac);
    ASSERT_TRUE(wait_until([&] { return event(event_thrown_out).has_value(); }));
}

TEST_F(W5j2, takes_frames_after_its_address_has_changed)
{
    std::size_t heard = 0;
    access_point_mac point{air, point_mac, {.frame = [&](frame_view) { ++heard; }}};
    point.start({.name = "cafe", .channel = 6});
    start();
    bytes address{1, 0};
    append(address, own_mac);
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(request(command_associate, station, association()).body[2], 0);
        air.loss = 1;
        for (int i = 0; i < 40; ++i)
            send_frame(0, ethernet(guest_mac, own_mac, 7));
        run_for(5ms);
        EXPECT_EQ(request(command_address, station, address).result, 0);
        air.loss = 0;
    }
    ASSERT_EQ(request(command_associate, station, association()).body[2], 0);
    heard = 0;
    send_frame(0, ethernet(guest_mac, own_mac, 7));
    EXPECT_TRUE(wait_until([&] { return heard > 0; }));
}

// Until then only the handshake passes, and its last message goes as the one before it came.
TEST_F(W5j2, protects_data_as_soon_as_it_has_the_keys)
{
    access_point_mac point{air, point_mac, {}};
    point.start({.name = "cafe", .channel = 6});
    std::vector<bytes> sent;
    air.observe([&](const air_frame &passing) {
        if (is_data(passing.mpdu) && read_header(passing.mpdu)->transmitter == own_mac)
            sent.push_back(passing.mpdu);
    });
    start();
    bytes order = association();
    append_tlv(order, element_rsn, frame_view{write_security_element({})}.subspan(2));
    ASSERT_EQ(request(command_associate, station, order).body[2], 0);
    frame data = ethernet(guest_mac, own_mac, 7), handshake = ethernet(point_mac, own_mac, 8);
    handshake[12] = 0x88, handshake[13] = 0x8E;

    send_frame(0, data);
    run_for(1ms);
    bytes key(16, 0x55), record{2, 0, 6, 0, 16, 0}, setting{1, 0};
    append(record, key);
    append_tlv(setting, 0x0100, record);
    EXPECT_EQ(request(command_keys, station, setting).result, 0);
    send_frame(0, handshake);
    send_frame(0, data);
    ASSERT_TRUE(wait_until([&] { return sent.size() == 2; }));
    EXPECT_THAT(read_data(sent[0]), ElementsAre(handshake));
    EXPECT_EQ((link_cipher{cipher_suite::ccmp, key, 0}.open(sent[1])), link_cipher::verdict::good);
    EXPECT_THAT(read_data(sent[1]), ElementsAre(data));
}

TEST_F(W5j2, talks_to_a_peer_without_an_access_point)
{
    std::vector<frame> heard;
    adhoc_mac peer{
        air, guest_mac, {.frame = [&](frame_view sent) { heard.push_back(copy_of(sent)); }}};
    start();
    // One WEP key for both.
    bytes key{'a', 'b', 'c', 'd', 'e'}, setting{1, 0}, record{0, 0, 7, 0, 5, 0, 1, 1};
    append(record, key);
    append_tlv(setting, 0x0100, record);
    EXPECT_EQ(request(command_keys, station, setting).result, 0);
    peer.keys().set_group(1, link_cipher{cipher_suite::wep40, key, 1});
    peer.keys().use_group(1);

    bytes order = copy_of(view_of("table"));
    order.resize(32);
    order.insert(order.end(),
                 {2, 100, 0, 0, 6, 2, 0, 0, 0, 0, 0, 0, 3, 1, 3, 0, 0, 0, 0, 0, 0, 0x12, 0});
    order.resize(69);
    bytes answer = request(command_start_adhoc, station, order).body;
    ASSERT_THAT(answer, SizeIs(12));
    EXPECT_EQ(answer[11], 0);
    adhoc_settings network{.name = "table", .channel = 3, .is_protected = true};
    std::copy_n(answer.begin() + 3, 6, network.bssid.begin());
    peer.start(network);
    ASSERT_TRUE(wait_until([&] { return event(event_company).has_value(); }));

    send_frame(0, ethernet(guest_mac, own_mac, 7));
    peer.send(ethernet(own_mac, guest_mac, 8));
    ASSERT_TRUE(wait_until([&] { return !heard.empty() && !frames.empty(); }));
    EXPECT_EQ(heard[0], ethernet(guest_mac, own_mac, 7));
    peer.stop();
    ASSERT_TRUE(wait_until([&] { return event(event_alone).has_value(); }));
    EXPECT_EQ(request(command_stop_adhoc, station, {}).result, 0);
}

TEST_F(W5j2, runs_a_protected_network)
{
    start();
    bytes settings{1, 0};
    append_tlv(settings, 0x0000, view_of("printer"));
    append_tlv(settings, 0x012A, bytes{0, 11});
    append_tlv(settings, 0x0140, bytes{0x20, 0});
    append_tlv(settings, 0x0191, bytes{0x20, 0, 8, 0});
    append_tlv(settings, 0x0192, bytes{8, 0});
    append_tlv(settings, 0x013C, view_of("passphrase"));
    EXPECT_EQ(request(command_configure_access_point, access_point, settings).result, 0);
    EXPECT_EQ(request(command_start_access_point, access_point, {}).result, 0);
    ASSERT_TRUE(wait_until([&] { return event(event_active).has_value(); }));

    cable wire;
    wifi_guest guest{air, guest_mac, wire};
    std::optional<wifi_guest::outcome> outcome;
    guest.join("printer", "passphrase", [&](wifi_guest::outcome result) { outcome = result; });
    ASSERT_TRUE(wait_until([&] { return event(event_station_came).has_value(); }));
    run_for(5ms);
    EXPECT_EQ(outcome, wifi_guest::outcome::joined);
    message came = *event(event_station_came);
    byte_reader in{frame_view{came.body}.subspan(2)};
    EXPECT_TRUE(std::ranges::equal(in.bytes(6), guest_mac));
    EXPECT_EQ(in.le16(), 0x0168);
    EXPECT_EQ(request(command_list_stations, access_point, {}).body[0], 1);

    wire.transmit(ethernet(own_second_mac, guest_mac, 1));
    ASSERT_TRUE(wait_until([&] { return !frames.empty(); }));
    EXPECT_EQ(frames[0][0], 1) << "the interface's type";
    EXPECT_EQ(frames[0][1], 1) << "its number, as in the commands";
    guest.leave();
    ASSERT_TRUE(wait_until([&] { return event(event_station_left).has_value(); }));
}

}  // namespace
