#include "machine/radio/arvo2100/arvo2100.h"

#include <zlib.h>

#include "machine/core/bus.h"
#include "machine/radio/access_point_mac.h"
#include "machine/radio/radio_fixture.h"

namespace {

using namespace machine;
using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr mac_address own_mac{0, 1, 2, 3, 4, 5}, guest_mac{2, 0, 0, 0, 0, 9},
    point_mac{2, 0, 0, 0, 0, 0x10};
constexpr std::uint32_t core_control = 0x16101000;

bytes sealed(bytes image, std::size_t size)
{
    image.resize(size - 4, 0x21);
    append_le32(image, crc32(0, image.data(), static_cast<uInt>(image.size())));
    return image;
}

bytes data_image()
{
    bytes image = copy_of(view_of("test"));
    image.resize(128);
    for (unsigned value : {1523, 7, 1, 2, 8, 0})  // version, api, build, type, capabilities
        append_le16(image, value);
    return sealed(image, 0x8000);
}

enum message_id : unsigned {
    id_frame = 0x0004,
    id_write_setting = 0x0006,
    id_scan = 0x0007,
    id_join = 0x000B,
    id_add_key = 0x000C,
    id_watch_beacons = 0x0011,
    id_start_access_point = 0x0017,
    id_update_element = 0x001B,
    id_map_link = 0x001C,
    id_frame_sent = 0x0404,
    id_startup = 0x0801,
    id_frame_received = 0x0804,
    id_event = 0x0805,
    id_scan_complete = 0x0806,
    id_group_frames_may_go = 0x080C,
};

struct message {
    unsigned id, interface;
    bytes content;
};

// An antenna that only notes what it hears.
struct listener : radio {
    explicit listener(air &around) : around{around} { around.join(*this); }
    ~listener() override { around.leave(*this); }

    unsigned channel() const override { return any_channel; }
    bool owns(const mac_address &address) const override
    {
        return is_awake && (address == guest_mac || address == point_mac);
    }
    void hear(const air_frame &frame) override { heard.push_back(frame); }

    std::vector<air_frame> of_kind(frame_kind kind) const
    {
        std::vector<air_frame> found;
        std::ranges::copy_if(heard, std::back_inserter(found), [=](const air_frame &each) {
            return each.mpdu[0] == static_cast<std::uint8_t>(kind);
        });
        return found;
    }

    air &around;
    bool is_awake = true;
    std::vector<air_frame> heard;
};

// Speaks with the module over its port, as a driver does.
class Arvo2100 : public radio_test {
protected:
    void SetUp() override
    {
        port.start({.changed = [](bool) {}, .woken = [] {}});
        port.plug(module);
        run_for(101ms);
        for (int i = 0; i < 6; ++i)
            read_next();
    }
    void TearDown() override { EXPECT_EQ(misuse_count(), 0); }

    void read_next()
    {
        port.submit({.endpoint = {1, true}, .wanted = 2048, .done = [this](usb_result result) {
                         if (result.status != usb_status::done)
                             return;
                         byte_reader in{result.data};
                         EXPECT_EQ(in.le16(), result.data.size());
                         unsigned id = in.le16();
                         EXPECT_EQ(id >> 13, received++ & 7);
                         messages.push_back({id & 0xC3F, id >> 6 & 0xF, copy_of(in.rest())});
                         read_next();
                     }});
    }

    void write(std::uint32_t address, frame_view data)
    {
        usb_setup_packet setup{0x40, 1};
        for (unsigned i = 0; i < 4; ++i)
            setup[2 + i] = static_cast<std::uint8_t>(address >> 8 * i);
        setup[6] = static_cast<std::uint8_t>(data.size());
        port.submit(
            {.endpoint = {0, false},
             .setup = setup,
             .data = copy_of(data),
             .done = [](usb_result result) { EXPECT_EQ(result.status, usb_status::done); }});
    }
    void write(std::uint32_t address, std::uint32_t value)
    {
        bytes data;
        append_le32(data, value);
        write(address, data);
    }
    void load(std::uint32_t start, frame_view image, std::size_t lost_block = SIZE_MAX)
    {
        for (std::size_t place = 0; place < image.size(); place += 64) {
            if (place / 64 != lost_block)
                write(start + static_cast<std::uint32_t>(place), image.subspan(place, 64));
        }
    }
    void start()
    {
        write(core_control, 0x100);
        load(0x10000, sealed({}, 0x20000));
        load(0x800000, data_image());
        write(core_control, 0);
        ASSERT_TRUE(wait_until([&] { return !messages.empty(); }));
        messages.clear();
    }

    void send(unsigned id, unsigned interface, frame_view content)
    {
        std::size_t length = 12 + content.size();
        std::size_t size = (std::max<std::size_t>(length, 1538) + 3) & ~3u;
        size += size % 512 == 0 ? 4 : 0;
        bytes transfer{static_cast<std::uint8_t>(0x40 | (sent & 31)), 0, 0x69, 0xE5};
        append_le16(transfer, size);
        append_le16(transfer, 0);
        append_le16(transfer, length);
        append_le16(transfer, id | interface << 6 | (sent++ & 7) << 13);
        append(transfer, content);
        transfer.resize(size);
        port.submit({.endpoint = {2, false}, .data = transfer, .done = [](const usb_result &) {}});
    }

    const message *find(unsigned id) const
    {
        auto found = std::ranges::find(messages, id, &message::id);
        return found == messages.end() ? nullptr : &*found;
    }
    // The confirm's content, which begins with the status.
    bytes request(unsigned id, unsigned interface, frame_view content)
    {
        std::erase_if(messages, [=](const message &each) { return each.id == (id | 0x400); });
        send(id, interface, content);
        EXPECT_TRUE(wait_until([&] { return find(id | 0x400); })) << std::hex << id;
        return find(id | 0x400) ? find(id | 0x400)->content : bytes(4, 0xFF);
    }
    bool succeeds(unsigned id, unsigned interface, frame_view content)
    {
        return byte_reader{request(id, interface, content)}.le32() == 0;
    }

    void set_template(unsigned interface, std::uint8_t kind, const mpdu_header &header,
                      std::size_t fixed_fields, const std::string &name)
    {
        bytes frame = write_header(header);
        frame.resize(frame.size() + fixed_fields);
        append_element(frame, element_name, view_of(name));
        append_element(frame, element_tim, bytes{0, 1, 0, 0});
        bytes setting;
        append_le16(setting, 0x1002);
        append_le16(setting, frame.size() + 4);
        setting.insert(setting.end(), {kind, 0});
        append_le16(setting, frame.size());
        append(setting, frame);
        ASSERT_TRUE(succeeds(id_write_setting, interface, setting));
    }

    void send_frame(unsigned interface, frame_view mpdu, std::uint8_t rate = 0)
    {
        bytes content;
        append_le32(content, 0x12345678);
        content.insert(content.end(), {rate, 0, 0, 0x80});
        content.resize(content.size() + 8);
        append_le32(content, 0x100);
        append_le16(content, 0);  // padding
        append(content, mpdu);
        send(id_frame, interface, content);
    }

    bool join(unsigned channel)
    {
        bytes order{1, 0};
        append_le16(order, channel);
        append(order, point_mac);
        order.resize(52);
        append_le32(order, 100);
        order.resize(64);
        return succeeds(id_join, 0, order);
    }

    bytes key_record(std::uint8_t type, std::uint8_t index, std::uint8_t key_id = 0)
    {
        bytes record{type, index, 0, 0};
        if (type == 5) {
            append(record, point_mac);
            record.resize(12);
        }
        record.resize(record.size() + 16, 0x55);
        record.push_back(key_id);
        record.resize(44);
        return record;
    }

    usb_host_port port;
    arvo2100 module{air, own_mac};
    std::vector<message> messages;
    unsigned sent = 0, received = 0;
};

TEST_F(Arvo2100, reports_what_the_image_says)
{
    write(core_control, 0x100);
    load(0x10000, sealed({}, 0x20000));
    load(0x800000, data_image());
    write(core_control, 0);
    ASSERT_TRUE(wait_until([&] { return !messages.empty(); }));
    EXPECT_EQ(messages[0].id, id_startup);
    byte_reader in{messages[0].content};
    in.skip(8);
    EXPECT_EQ(in.le16(), 0);  // started
    EXPECT_EQ(in.le16() & 0xA, 0x8);
    in.skip(6);
    EXPECT_EQ(in.le16(), 1523);
    EXPECT_STREQ(in.text(128).data(), "test");
}

TEST_F(Arvo2100, stays_dead_when_a_block_is_lost)
{
    write(core_control, 0x100);
    load(0x10000, sealed({}, 0x20000), 700);
    load(0x800000, data_image());
    write(core_control, 0);
    run_for(2s);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(Arvo2100, finds_networks_by_name_and_by_beacon)
{
    access_point_mac hidden{air, point_mac, {}};
    hidden.start({.name = "secret", .is_hidden = true, .channel = 11});
    start();
    set_template(0, 0,
                 {.kind = frame_kind::probe_request,
                  .receiver = broadcast_mac,
                  .transmitter = own_mac,
                  .third = broadcast_mac},
                 0, "");
    bytes order{0, 0, 0, 0, 0, 0, 0, 0, 2, 2, 1, 100};
    for (unsigned channel : {6, 11}) {
        append_le32(order, channel);
        append_le32(order, 45);
        append_le32(order, 75);
        append_le32(order, 0);
    }
    append_le32(order, 6);
    append(order, view_of("secret"));
    order.resize(12 + 2 * 16 + 36);
    ASSERT_TRUE(succeeds(id_scan, 0, order));
    ASSERT_TRUE(wait_until([&] { return find(id_scan_complete); }));
    EXPECT_THAT(find(id_scan_complete)->content, SizeIs(4 + 2 + 14));

    std::vector<std::string> names;
    for (const message &each : messages) {
        if (each.id != id_frame_received)
            continue;
        EXPECT_EQ(each.interface, 2);
        EXPECT_EQ(each.content[4], 11);
        EXPECT_EQ(static_cast<std::int8_t>(each.content[7]), -45);
        names.push_back(name_in(elements_of(frame_view{each.content}.subspan(16))));
    }
    EXPECT_THAT(names, Contains("secret"));
}

TEST_F(Arvo2100, joins_only_a_network_that_it_hears)
{
    start();
    EXPECT_FALSE(join(6));
    access_point_mac point{air, point_mac, {}};
    point.start({.name = "cafe", .channel = 6});
    EXPECT_TRUE(join(6));

    ASSERT_TRUE(succeeds(id_watch_beacons, 0, bytes{0, 10, 1, 0, 0, 0, 0, 0}));
    run_for(2s);
    EXPECT_EQ(find(id_event), nullptr);
    point.stop();
    ASSERT_TRUE(wait_until([&] { return find(id_event); }));
    EXPECT_EQ(find(id_event)->content, (bytes{1, 0, 0, 0, 0, 0, 0, 0}));
}

// The Protected bit decides, since the key may overtake the last frame of a handshake.
TEST_F(Arvo2100, enciphers_what_is_marked_and_leaves_room_in_what_it_deciphers)
{
    access_point_mac point{air, point_mac, {}};
    point.start({.name = "cafe", .channel = 6});
    start();
    ASSERT_TRUE(join(6));
    point.stop();  // it would throw the stranger out
    ASSERT_TRUE(succeeds(id_add_key, 0, key_record(5, 3)));
    ASSERT_TRUE(succeeds(id_add_key, 0, key_record(4, 4, 2)));

    listener other{air};
    mpdu_header header{.kind = frame_kind::data,
                       .flags = flag_to_network,
                       .receiver = point_mac,
                       .transmitter = own_mac,
                       .third = point_mac};
    bytes body(40, 0xAB);
    bytes plain = write_header(header);
    append(plain, body);
    send_frame(0, plain, 21);
    header.flags |= flag_protected;
    bytes with_room = write_header(header);
    with_room.resize(with_room.size() + 8);
    append(with_room, body);
    with_room.resize(with_room.size() + 8);
    send_frame(0, with_room, 21);
    ASSERT_TRUE(wait_until([&] { return other.of_kind(frame_kind::data).size() == 2; }));
    std::vector<air_frame> passed = other.of_kind(frame_kind::data);
    EXPECT_EQ(passed[0].rate, 650);
    EXPECT_TRUE(std::ranges::equal(frame_view{passed[0].mpdu}.subspan(24), body));
    EXPECT_EQ(passed[1].mpdu.size(), with_room.size());
    link_cipher peer{cipher_suite::ccmp, bytes(16, 0x55), 0};
    EXPECT_EQ(peer.open(passed[1].mpdu), link_cipher::verdict::good);
    EXPECT_TRUE(std::ranges::equal(frame_view{passed[1].mpdu}.subspan(24), body));
    ASSERT_TRUE(wait_until([&] { return find(id_frame_sent); }));
    EXPECT_EQ(byte_reader{find(id_frame_sent)->content}.le32(), 0x12345678);

    for (const mac_address &to : {own_mac, broadcast_mac}) {
        messages.clear();
        bytes answer = write_header({.kind = frame_kind::data,
                                     .flags = flag_from_network,
                                     .receiver = to,
                                     .transmitter = point_mac,
                                     .third = guest_mac});
        append(answer, body);
        link_cipher{cipher_suite::ccmp, bytes(16, 0x55), is_group(to) ? 2u : 0u}.protect(answer);
        air.send(other, {answer, 6, 650});
        ASSERT_TRUE(wait_until([&] { return find(id_frame_received); }));
        byte_reader in{find(id_frame_received)->content};
        EXPECT_EQ(in.le32(), 0);
        EXPECT_EQ(in.le16(), 6);
        EXPECT_EQ(in.u8(), 21);
        in.skip(1);
        EXPECT_EQ(in.le32(), 3 | 15u << 25);
        in.skip(4 + 24 + 8);
        EXPECT_TRUE(std::ranges::equal(in.bytes(body.size()), body));
        EXPECT_EQ(in.left(), 8);
    }
}

TEST_F(Arvo2100, runs_an_access_point_from_templates)
{
    start();
    mac_address second = own_mac;
    second[0] ^= 2;
    mpdu_header header{.kind = frame_kind::beacon,
                       .receiver = broadcast_mac,
                       .transmitter = second,
                       .third = second};
    set_template(1, 1, header, 12, "printer");
    header.kind = frame_kind::probe_response;
    set_template(1, 5, header, 12, "printer");
    bytes order{0x10, 0, 6, 0, 0, 0, 0, 0, 100, 0, 0, 0, 2, 0, 100, 7};
    append(order, view_of("printer"));
    order.resize(56);
    ASSERT_TRUE(succeeds(id_start_access_point, 1, order));
    ASSERT_TRUE(succeeds(id_write_setting, 1, bytes{0x35, 0x10, 4, 0, 3, 10, 0, 0}));
    ASSERT_TRUE(succeeds(id_update_element, 1, bytes{1, 0, 1, 0, element_tim, 4, 0, 2, 1, 0}));

    listener guest{air};
    run_for(1030ms);
    std::vector<air_frame> beacons = guest.of_kind(frame_kind::beacon);
    ASSERT_THAT(beacons, SizeIs(testing::Ge(10)));
    std::vector<int> counts;
    for (int i = 0; i < 3; ++i)
        counts.push_back((*find_element(elements_of(beacons[i].mpdu), element_tim))[0]);
    EXPECT_EQ(counts[0], 1 - counts[1]);
    EXPECT_EQ(counts[0], counts[2]);
    EXPECT_GE(std::ranges::count(messages, id_group_frames_may_go, &message::id), 5);

    bytes probe = write_header({.kind = frame_kind::probe_request,
                                .receiver = broadcast_mac,
                                .transmitter = guest_mac,
                                .third = broadcast_mac});
    append_element(probe, element_name, view_of("printer"));
    air.send(guest, {probe, 6});
    run_for(5ms);
    EXPECT_THAT(guest.of_kind(frame_kind::probe_response), SizeIs(1));

    bytes link = copy_of(guest_mac);
    link.insert(link.end(), {0, 4});
    ASSERT_TRUE(succeeds(id_map_link, 1, link));
    run_for(10s);
    EXPECT_EQ(find(id_event), nullptr) << "a silent station that acknowledges is there";
    guest.is_awake = false;
    ASSERT_TRUE(wait_until([&] { return find(id_event); }));
    EXPECT_EQ(find(id_event)->content, (bytes{9, 0, 0, 0, 4, 0, 0, 0}));
}

}  // namespace
