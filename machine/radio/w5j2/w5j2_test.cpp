#include "machine/radio/w5j2/w5j2.h"

#include <zlib.h>

#include "machine/core/bus.h"
#include "machine/radio/abilities.h"
#include "machine/radio/guest.h"
#include "machine/radio/radio_fixture.h"
#include "machine/radio/w5j2/tlvs.h"

namespace {

using namespace machine;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr mac_address own_mac{0, 1, 2, 3, 4, 5}, own_second_mac{2, 1, 2, 3, 4, 5},
    point_mac{2, 0, 0, 0, 0, 0x10}, guest_mac{2, 0, 0, 0, 0, 9};
// The interfaces, as commands name them: type and number.
constexpr std::uint8_t station = 0x00, access_point = 0x11;

// Commands in the blocks of the firmware.
constexpr std::uint32_t block_follows = 1, block_last = 4;
// The module's answers to blocks.
constexpr std::uint32_t block_accepted = 0, block_refused = 1;

// With these actions begin the commands that get or set values.
const bytes action_get{0, 0}, action_set{1, 0};

struct message {
    std::uint32_t mark;
    unsigned id;  // an answer's code, without bit 15
    unsigned result;
    bytes body;
};

constexpr std::size_t ethernet_size = 100;

frame ethernet(const mac_address &to, const mac_address &from, std::uint8_t content)
{
    constexpr std::uint16_t type_experimental = 0x88B5;
    frame made = copy_of(to);
    append(made, from);
    append_be16(made, type_experimental);
    made.resize(ethernet_size, content);
    return made;
}

// Speaks with the module over its port, as a driver does.
class W5j2 : public radio_test {
protected:
    void SetUp() override
    {
        port.start({.changed = [](bool) {}, .woken = [] {}});
        port.plug(module);
        run_for(101ms);  // the host finds it after 100 ms
        for (unsigned endpoint : {w5j2_command_port, w5j2_data_port})
            read_next(endpoint);
    }
    void TearDown() override { EXPECT_EQ(misuse_count(), 0); }

    void read_next(unsigned endpoint)
    {
        port.submit({.endpoint = {endpoint, true},
                     .wanted = endpoint == w5j2_command_port ? 2048u : 4096u,
                     .done = [this, endpoint](usb_result result) {
                         if (result.status != usb_status::done)
                             return;
                         (endpoint == w5j2_command_port ? from_command_port : from_data_port)
                             .push_back(result.data);
                         read_next(endpoint);
                     }});
    }
    void write(unsigned endpoint, bytes transfer)
    {
        port.submit({.endpoint = {endpoint, false},
                     .data = std::move(transfer),
                     .done = [](usb_result) {}});
    }

    // Returns the module's answer: block_accepted or block_refused.
    std::uint32_t send_block(std::uint32_t number, std::uint32_t command, bool is_damaged = false)
    {
        constexpr std::uint32_t size = 600;
        bytes data(size, static_cast<std::uint8_t>(number)), block;
        std::uint32_t address = number * size;
        auto checksum = static_cast<std::uint32_t>(crc32(0, data.data(), size));
        for (std::uint32_t value : {command, address, size, checksum, number})
            append_le32(block, value);
        append(block, data);
        if (is_damaged)
            block.back() ^= 1;
        from_command_port.clear();
        write(w5j2_command_port, block);
        EXPECT_TRUE(wait_until([&] { return !from_command_port.empty(); }, 100ms));
        return from_command_port.empty() ? ~0u : byte_reader{from_command_port[0]}.le32();
    }
    void start()
    {
        constexpr std::uint8_t event_running = 7;
        ASSERT_EQ(send_block(0, block_follows), block_accepted);
        ASSERT_EQ(send_block(1, block_last), block_accepted);
        from_command_port.clear();
        ASSERT_TRUE(wait_until([&] { return !from_command_port.empty(); }, 2s));
        ASSERT_THAT(from_command_port[0],
                    ElementsAre(0xCE, 0xFA, 0xEF, 0xBE, event_running, 0, 0, 0));
        from_command_port.clear();
    }

    std::optional<message> find(std::uint32_t mark, unsigned id)
    {
        for (const bytes &each : from_command_port) {
            byte_reader in{each};
            message read{.mark = in.le32(), .id = in.le16()};
            if (read.mark == dlan_command_type) {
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
    std::optional<message> event(unsigned id) { return find(dlan_event_type, id); }

    message request(unsigned code, std::uint8_t interface, frame_view body)
    {
        bytes command;
        append_le32(command, dlan_command_type);
        append_le16(command, code);
        append_le16(command, wlan_command_header + body.size());
        command.insert(command.end(), {++sequence, interface, 0, 0});
        append(command, body);
        write(w5j2_command_port, command);
        EXPECT_TRUE(wait_until([&] { return find(dlan_command_type, code).has_value(); })) << code;
        message answer = find(dlan_command_type, code).value_or(message{.result = 0xFFFF});
        from_command_port.clear();
        return answer;
    }

    // An order to join the network "cafe" on channel 6.
    static bytes association()
    {
        bytes order = copy_of(point_mac);
        append_le16(order, capability_network | capability_short_slot);
        append_le16(order, 10);   // listen interval
        append_le16(order, 100);  // beacon interval
        order.push_back(0);       // DTIM period
        append_tlv(order, WLAN_TLV_SSID, view_of("cafe"));
        append_tlv(order, WLAN_TLV_DS_PARAM, bytes{6});
        append_tlv(order, WLAN_TLV_RATES, usual_rates);
        return order;
    }
    // The access point's status in the answer: 0 when the station has joined.
    static unsigned status_of(const message &association)
    {
        return association.body.at(2) | association.body.at(3) << 8;
    }

    // From the station.
    void send_frame(const frame &sent)
    {
        constexpr std::size_t offset = 64;  // the descriptor may have more room than it needs
        bytes transfer(2);
        append_le16(transfer, sent.size());
        append_le16(transfer, offset);
        transfer.resize(offset);
        append(transfer, sent);
        write(w5j2_data_port, transfer);
    }

    usb_host_port port;
    w5j2 module{air, own_mac};
    std::vector<bytes> from_command_port, from_data_port;  // transfers
    std::uint8_t sequence = 0;                             // of the last command
};

TEST_F(W5j2, takes_only_good_blocks_in_their_order)
{
    EXPECT_EQ(send_block(0, block_follows, true), block_refused);
    EXPECT_EQ(send_block(0, block_follows), block_accepted);
    EXPECT_EQ(send_block(0, block_follows), block_accepted) << "its answer may have got lost";
    EXPECT_EQ(send_block(2, block_last), block_refused);
    EXPECT_EQ(send_block(1, block_follows), block_accepted);
    run_for(1s);
    EXPECT_EQ(module.core(), nullptr);
    EXPECT_EQ(send_block(2, block_last), block_accepted);
    ASSERT_TRUE(wait_until([&] { return from_command_port.size() == 2; }))
        << "the firmware says that it runs";
}

TEST_F(W5j2, returns_what_was_set)
{
    start();
    // Action (2), which is 1 to set and 0 to get, register (2), value (4).
    request(WLAN_CMD_MAC_REGISTER, station, bytes{1, 0, 4, 0, 0x78, 0x56, 0x34, 0x12});
    request(WLAN_CMD_MAC_REGISTER, station, bytes{1, 0, 8, 0, 1, 0, 0, 0});
    EXPECT_THAT(request(WLAN_CMD_MAC_REGISTER, station, bytes{0, 0, 4, 0, 0, 0, 0, 0}).body,
                ElementsAre(0, 0, 4, 0, 0x78, 0x56, 0x34, 0x12));
    EXPECT_NE(request(0x0777, station, {}).result, 0) << "there is no such command";
    constexpr std::size_t hardware_size = 47, address_offset = 8;
    bytes hardware = request(WLAN_CMD_HARDWARE_SPEC, station, bytes(hardware_size)).body;
    ASSERT_THAT(hardware, SizeIs(hardware_size));
    EXPECT_TRUE(std::equal(own_mac.begin(), own_mac.end(), hardware.begin() + address_offset));
}

TEST_F(W5j2, keeps_as_many_elements_as_it_says)
{
    start();
    bytes hardware = request(WLAN_CMD_HARDWARE_SPEC, station, {}).body;
    ASSERT_FALSE(hardware.empty());
    auto last_slot = static_cast<std::uint8_t>(hardware.end()[-2] - 1);
    const bytes entry{last_slot, 0, 0, 1, 3, 0, 221, 1, 7};  // for beacons, its size, the element
    bytes setting = action_set, question = action_get;
    append_tlv(setting, tlv_elements, entry);
    append_tlv(question, tlv_elements, {});
    EXPECT_EQ(request(WLAN_CMD_UAP_SYS_CONFIGURE, access_point, setting).result, 0);
    bytes list = request(WLAN_CMD_UAP_SYS_CONFIGURE, access_point, question).body;
    ASSERT_GT(list.size(), entry.size());
    EXPECT_EQ(bytes(list.end() - entry.size(), list.end()), entry);
}

TEST_F(W5j2, lists_joins_and_loses_a_network)
{
    std::vector<frame> heard;
    access_point_mac point{
        air, point_mac, {.frame = [&](frame_view sent) { heard.push_back(copy_of(sent)); }}};
    point.start({.name = "cafe", .channel = 6});
    start();
    bytes order(1 + mac_size);  // any kind of network, any BSSID
    append_tlv(order, WLAN_TLV_CHANNEL_BAND,
               bytes{0, 6, 0, 50, 0, 50, 0});  // 2.4 GHz, channel 6, 50 ms
    bytes list = request(WLAN_CMD_SCAN, station, order).body;
    byte_reader in{list};
    std::size_t descriptors = in.le16();
    EXPECT_EQ(in.u8(), 1) << "networks";
    EXPECT_EQ(in.le16() + 2u, descriptors);
    EXPECT_TRUE(std::ranges::equal(in.bytes(mac_size), point_mac));
    EXPECT_EQ(in.u8(), 45) << "the signal in -dBm";
    in.skip(8 + 2 + 2);  // time stamp, beacon interval, capabilities
    EXPECT_EQ(name_in(in.rest()), "cafe");

    EXPECT_EQ(status_of(request(WLAN_CMD_ASSOCIATE, station, association())), 0);

    send_frame(ethernet(guest_mac, own_mac, 7));
    point.send(ethernet(own_mac, guest_mac, 8));
    ASSERT_TRUE(wait_until([&] { return !heard.empty() && !from_data_port.empty(); }));
    EXPECT_EQ(heard[0], ethernet(guest_mac, own_mac, 7));
    // A descriptor stands before the frame; a length and an LLC header stand before the type.
    constexpr std::size_t descriptor = 16, offset_in_descriptor = 4;
    EXPECT_THAT(from_data_port[0], SizeIs(descriptor + ethernet_size + 2 + sizeof llc_header));
    EXPECT_EQ(from_data_port[0][offset_in_descriptor], descriptor);
    EXPECT_EQ(from_data_port[0][descriptor + 2 * mac_size + 2], llc_header[0]);

    // The access point asks for a session of block acknowledgement.
    bytes asked = write_header({.kind = frame_kind::action,
                                .receiver = own_mac,
                                .transmitter = point_mac,
                                .third = point_mac});
    // Category, action, token, parameters (2), time-out (2), and the first number (2) behind four
    // bits for a fragment's, which the event leaves out.
    asked.insert(asked.end(), {3, 0, 9, 0x02, 0x10, 0, 0, 0x30, 0x12});
    adhoc_mac other{air, guest_mac, {}};
    air.send(other, {asked, 6});
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_ADDBA_REQUEST).has_value(); }));
    bytes wanted = event(WLAN_EVENT_ADDBA_REQUEST)->body;
    constexpr std::size_t behind_peer = 1 + mac_size;
    ASSERT_THAT(wanted, SizeIs(behind_peer + 7));
    EXPECT_THAT(bytes(wanted.begin() + behind_peer, wanted.end()),
                ElementsAre(9, 0x02, 0x10, 0, 0, 0x23, 0x01));

    // It rests only when the driver agrees, and wakes for frames.
    request(WLAN_CMD_PS_MODE, station, bytes{wlan_ps_enable, 0, SLEEP_BETWEEN_BEACONS, 0});
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_WANTS_TO_SLEEP).has_value(); }));
    EXPECT_FALSE(point.stations()[0].is_dozing);
    request(WLAN_CMD_PS_MODE, station, bytes{wlan_ps_confirm, 0, 1, 0});
    run_for(5ms);
    EXPECT_TRUE(point.stations()[0].is_dozing);
    from_data_port.clear();
    point.send(ethernet(own_mac, guest_mac, 9));
    ASSERT_TRUE(wait_until([&] { return !from_data_port.empty(); }, 300ms));
    run_for(5ms);
    EXPECT_FALSE(point.stations()[0].is_dozing);

    from_command_port.clear();
    point.throw_out(own_mac);
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_DEAUTHENTICATED).has_value(); }));
}

TEST_F(W5j2, takes_frames_after_its_address_has_changed)
{
    std::size_t heard = 0;
    access_point_mac point{air, point_mac, {.frame = [&](frame_view) { ++heard; }}};
    point.start({.name = "cafe", .channel = 6});
    start();
    bytes address = action_set;
    append(address, own_mac);
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(status_of(request(WLAN_CMD_ASSOCIATE, station, association())), 0);
        air.loss = 1;
        for (int i = 0; i < 40; ++i)  // more than the module keeps
            send_frame(ethernet(guest_mac, own_mac, 7));
        run_for(5ms);
        EXPECT_EQ(request(WLAN_CMD_MAC_ADDRESS, station, address).result, 0);
        air.loss = 0;
    }
    ASSERT_EQ(status_of(request(WLAN_CMD_ASSOCIATE, station, association())), 0);
    heard = 0;
    send_frame(ethernet(guest_mac, own_mac, 7));
    EXPECT_TRUE(wait_until([&] { return heard > 0; }));
}

// Until then only the handshake passes. Its last message may follow the keys, and still goes out in
// the clear.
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
    ASSERT_EQ(status_of(request(WLAN_CMD_ASSOCIATE, station, order)), 0);
    frame data = ethernet(guest_mac, own_mac, 7), handshake = ethernet(point_mac, own_mac, 8);
    handshake[2 * mac_size] = type_eapol >> 8;
    handshake[2 * mac_size + 1] = type_eapol & 0xFF;

    send_frame(data);
    run_for(1ms);
    bytes key(16, 0x55);
    bytes record{2, 0, 6, 0, 16, 0};  // CCMP, a pairwise key that is in use, its size
    append(record, key);
    bytes setting = action_set;
    append_tlv(setting, wlan_key_tlv, record);
    EXPECT_EQ(request(WLAN_CMD_KEY_MATERIAL, station, setting).result, 0);
    send_frame(handshake);
    send_frame(data);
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
    bytes key{'a', 'b', 'c', 'd', 'e'};
    bytes record{0, 0, 7, 0, 5, 0, 1, 1};  // WEP, for all frames, its size; key 1, which sends
    append(record, key);
    bytes setting = action_set;
    append_tlv(setting, wlan_key_tlv, record);
    EXPECT_EQ(request(WLAN_CMD_KEY_MATERIAL, station, setting).result, 0);
    peer.keys().set_group(1, link_cipher{cipher_suite::wep40, key, 1});
    peer.keys().use_group(1);

    bytes order = copy_of(view_of("table"));
    order.resize(32);
    append(order, bytes{2, 100, 0, 0});                       // ad hoc, beacon interval, 0
    append(order, bytes{6, 2, 0, 0, 0, 0, 0, 0});             // ATIM
    append(order, bytes{element_channel, 1, 3, 0, 0, 0, 0});  // channel 3
    append(order, bytes{0, 0, 0x12, 0});                      // capabilities: ad hoc, protected
    order.resize(order.size() + 14);                          // rates
    bytes answer = request(WLAN_CMD_ADHOC_START, station, order).body;
    constexpr std::size_t bssid_offset = 3;
    ASSERT_THAT(answer, SizeIs(12));
    EXPECT_EQ(answer[11], 0) << "the result";
    adhoc_settings network{.name = "table", .channel = 3, .is_protected = true};
    std::copy_n(answer.begin() + bssid_offset, mac_size, network.bssid.begin());
    peer.start(network);
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_ADHOC_PEER_SEEN).has_value(); }));

    send_frame(ethernet(guest_mac, own_mac, 7));
    peer.send(ethernet(own_mac, guest_mac, 8));
    ASSERT_TRUE(wait_until([&] { return !heard.empty() && !from_data_port.empty(); }));
    EXPECT_EQ(heard[0], ethernet(guest_mac, own_mac, 7));
    peer.stop();
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_ADHOC_PEERS_LOST).has_value(); }));
    EXPECT_EQ(request(WLAN_CMD_ADHOC_STOP, station, {}).result, 0);
}

TEST_F(W5j2, runs_a_protected_network)
{
    start();
    constexpr std::uint8_t wpa2 = 0x20, ccmp = 8;
    bytes settings = action_set;
    append_tlv(settings, WLAN_TLV_SSID, view_of("printer"));
    append_tlv(settings, tlv_band_and_channel, bytes{0, 11});
    append_tlv(settings, WLAN_TLV_PROTOCOL, bytes{wpa2, 0});
    append_tlv(settings, tlv_pairwise, bytes{wpa2, 0, ccmp, 0});
    append_tlv(settings, tlv_group, bytes{ccmp, 0});
    append_tlv(settings, WLAN_TLV_PASSPHRASE, view_of("passphrase"));
    EXPECT_EQ(request(WLAN_CMD_UAP_SYS_CONFIGURE, access_point, settings).result, 0);
    EXPECT_EQ(request(WLAN_CMD_UAP_BSS_START, access_point, {}).result, 0);
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_UAP_ACTIVE).has_value(); }));

    cable wire;
    wifi_guest guest{air, guest_mac, wire};
    std::optional<wifi_guest::outcome> outcome;
    guest.join("printer", "passphrase", [&](wifi_guest::outcome result) { outcome = result; });
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_STATION_JOINED).has_value(); }));
    run_for(5ms);
    EXPECT_EQ(outcome, wifi_guest::outcome::joined);
    message came = *event(WLAN_EVENT_STATION_JOINED);
    byte_reader in{frame_view{came.body}.subspan(2)};  // behind two zeros
    EXPECT_TRUE(std::ranges::equal(in.bytes(mac_size), guest_mac));
    EXPECT_EQ(in.le16(), tlv_request);
    EXPECT_EQ(request(WLAN_CMD_UAP_STA_LIST, access_point, {}).body[0], 1) << "stations";

    wire.transmit(ethernet(own_second_mac, guest_mac, 1));
    ASSERT_TRUE(wait_until([&] { return !from_data_port.empty(); }));
    EXPECT_EQ(from_data_port[0][0], 1) << "the interface's type";
    EXPECT_EQ(from_data_port[0][1], 1) << "its number, as in the commands";
    guest.leave();
    ASSERT_TRUE(wait_until([&] { return event(WLAN_EVENT_STATION_LEFT).has_value(); }));
}

}  // namespace
