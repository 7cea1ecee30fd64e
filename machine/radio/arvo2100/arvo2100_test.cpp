/*
 * Drives the module through a USB host port as a driver would, and checks what reaches the air and
 * what comes back. The fixture plugs the module in and keeps bulk reads waiting, which sort what
 * arrives into `messages`; the tests load images with control requests, send numbered messages and
 * wait for the confirms. A simulated access point or a listening antenna plays the other side of
 * the air. Messages flow only once the core runs, so a test calls start(), or load_firmware()
 * itself, before its first request. The counters `sent` and `received` must keep step with the
 * module's own.
 */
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

// The 2 in the first byte marks a locally administered address. `own_mac` lacks it, so that the
// module's second interface, which flips that bit, gets an address of its own.
constexpr mac_address own_mac{0, 1, 2, 3, 4, 5}, guest_mac{2, 0, 0, 0, 0, 9},
    point_mac{2, 0, 0, 0, 0, 0x10};
// That is 65 Mbit/s. Frames on the air carry the rate itself, while messages carry its index, so
// the tests need both.
constexpr unsigned fast_rate = 650;           // in 100 kbit/s
constexpr std::uint8_t fast_rate_index = 21;  // in arvo_rates
constexpr std::uint16_t image_version = 1523;
constexpr std::uint32_t image_capabilities = 8;

// Fills an image up to its size, and ends it with its checksum.
bytes sealed(bytes image, std::size_t size)
{
    // Four bytes are kept back for the checksum: an instruction image is 0x20000 - 4 = 131068
    // bytes of content and filler, then the CRC. An image longer than that would be cut.
    image.resize(size - 4, 0x21);
    // The CRC covers everything before itself, filler included, and is stored with its low byte
    // first.
    append_le32(image, crc32(0, image.data(), static_cast<uInt>(image.size())));
    return image;
}

bytes data_image()
{
    constexpr unsigned api = 7, build = 1, type = 2;
    bytes image = copy_of(view_of("test"));
    // Zeros fill the label up to its full field, so that the numbers after it stand at fixed
    // places and the label ends in a zero.
    image.resize(sizeof arvo_version::label);
    // The version comes first here, but last of these four in the startup message. The braces make
    // the list one type, as the loop needs.
    for (unsigned value : {unsigned{image_version}, api, build, type})
        append_le16(image, value);
    append_le32(image, image_capabilities);
    return sealed(image, arvo2100::data_size);
}

// The contents of WSM_EVENT.
const bytes beacons_lost{arvo_beacons_lost, 0, 0, 0, 0, 0, 0, 0};
// Two numbers of 32 bits, low byte first: the event, and its data, here the link id 4 that the
// access point test maps.
const bytes station_4_is_silent{arvo_station_is_silent, 0, 0, 0, 4, 0, 0, 0};

// A message from the module with its header taken apart. The count is checked on arrival and not
// kept; the confirm bit stays in `id`.
struct message {
    unsigned id;  // the number alone
    unsigned interface;
    bytes content;
};

// An antenna that notes what it hears. While awake, it acknowledges for a guest and an access
// point.
struct listener : radio {
    // From here until its destruction the listener hears frames, so it must be created before the
    // frames that a test wants to see.
    explicit listener(air &around) : around{around} { around.join(*this); }
    ~listener() override { around.leave(*this); }

    unsigned channel() const override { return any_channel; }
    bool owns(const mac_address &address) const override
    {
        // Whoever owns the receiver's address acknowledges. Clearing `is_awake` thus plays a
        // station that has gone, although hear() still notes frames.
        return is_awake && (address == guest_mac || address == point_mac);
    }
    void hear(const air_frame &frame) override { heard.push_back(frame); }

    std::vector<air_frame> of_kind(frame_kind kind) const
    {
        std::vector<air_frame> found;
        std::ranges::copy_if(heard, std::back_inserter(found), [=](const air_frame &each) {
            // The first byte of a frame holds its type and subtype, the second its flags. Plain
            // and protected data frames therefore count as the same kind.
            return each.mpdu[0] == static_cast<std::uint8_t>(kind);
        });
        return found;
    }

    air &around;
    bool is_awake = true;
    std::vector<air_frame> heard;
};

// Speaks with the module over its port, as a driver does. arvo_core.h has the headers of
// messages; the contents are described above their handlers in arvo_core.cpp, arvo_scan.cpp,
// arvo_frames.cpp and arvo_access_point.cpp.
class Arvo2100 : public radio_test {
protected:
    void SetUp() override
    {
        port.start({.changed = [](bool) {}, .woken = [] {}});
        port.plug(module);
        run_for(101ms);  // until the port has found the module
        // Each read that succeeds submits its successor, so six stay waiting and a burst of
        // messages finds readers.
        constexpr int reads_at_once = 6;
        for (int i = 0; i < reads_at_once; ++i)
            read_next();
    }
    // A wrong count, size or setting that the module reports as misuse fails the test here, even
    // if the test's own expectations held.
    void TearDown() override { EXPECT_EQ(misuse_count(), 0); }

    void read_next()
    {
        port.submit({.endpoint = {.number = arvo2100::bulk_in, .is_in = true},
                     .wanted = 2048,
                     .done = [this](usb_result result) {
                         // A failed read isn't repeated, which ends its chain instead of
                         // submitting without end.
                         if (result.status != usb_status::done)
                             return;
                         byte_reader in{result.data};
                         // The length counts itself and the id: a confirm with nothing but a
                         // status is 4 + 4 = 8 bytes.
                         EXPECT_EQ(in.le16(), result.data.size());
                         unsigned id = in.le16();
                         // The module numbers its messages from 0 and wraps at the mask, so a lost
                         // or doubled message shows here.
                         EXPECT_EQ(id >> arvo_count_shift, received++ & arvo_count_mask);
                         messages.push_back({id & wsm_message_mask,
                                             id >> wsm_if_id_shift & arvo_interface_mask,
                                             copy_of(in.rest())});
                         read_next();
                     }});
    }

    void write(std::uint32_t address, frame_view data)
    {
        constexpr std::uint8_t vendor_request = 0x40, request_write = 1;
        usb_setup_packet setup{vendor_request, request_write};
        // The address fills the setup packet's value and index fields, low byte first: 0x00010040
        // becomes 0x40, 0x00, 0x01, 0x00.
        for (unsigned i = 0; i < 4; ++i)
            setup[2 + i] = static_cast<std::uint8_t>(address >> 8 * i);
        // Only the low byte of the length is set, so `data` must stay below 256 bytes. Blocks have
        // 64 and registers 4.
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
        constexpr std::size_t block_size = 64;
        for (std::size_t place = 0; place < image.size(); place += block_size) {
            // Block numbers end at 0x20000 / 64 - 1 = 2047, so the default SIZE_MAX loses none.
            // Both images are multiples of 64 bytes, which keeps the last subspan within the
            // image.
            if (place / block_size != lost_block)
                write(start + static_cast<std::uint32_t>(place), image.subspan(place, block_size));
        }
    }
    // Loads both images, but for a block of the instructions, and releases the core.
    void load_firmware(std::size_t lost_block = SIZE_MAX)
    {
        // The memories take writes only while the core is held, so this has to come before the
        // images.
        write(arvo2100::core_control, arvo2100::core_is_held);
        load(arvo2100::instructions_start, sealed({}, arvo2100::instructions_size), lost_block);
        load(arvo2100::data_start, data_image());
        // Clearing the hold bit lets the core start, which must wait until both images are in.
        write(arvo2100::core_control, 0);
    }
    void start()
    {
        load_firmware();
        ASSERT_TRUE(wait_until([&] { return !messages.empty(); }));
        // The startup message is dropped so that tests find only what they cause. `received` isn't
        // reset, since the module counts on.
        messages.clear();
    }

    void send(unsigned id, unsigned interface, frame_view content)
    {
        // Eight bytes of transfer header and four of message header. The length sent below counts
        // both, unlike that of messages from the module, which has no transfer header.
        constexpr std::size_t headers_size = 12;
        std::size_t length = headers_size + content.size();
        std::size_t size = arvo_transfer_size(length);
        bytes transfer;
        // Both counts come from `sent` but wrap at their own masks. The increment waits for the
        // second use, so that one message carries the same number in both.
        append_be32(transfer, arvo_transfer_mark | (sent & arvo_transfer_count_mask)
                                                       << arvo_transfer_count_shift);
        append_le16(transfer, size);
        append_le16(transfer, 0);
        append_le16(transfer, length);
        append_le16(transfer, id | interface << wsm_if_id_shift |
                                  (sent++ & arvo_count_mask) << arvo_count_shift);
        append(transfer, content);
        // Zeros pad the transfer to the size that its header announced; the module drops a
        // transfer whose real size differs.
        transfer.resize(size);
        port.submit({.endpoint = {.number = arvo2100::bulk_out},
                     .data = transfer,
                     .done = [](const usb_result &) {}});
    }

    const message *find(unsigned id) const
    {
        // The first match wins, so older messages hide newer ones with the same id. The pointer
        // holds only until `messages` changes, which can happen whenever time runs.
        auto found = std::ranges::find(messages, id, &message::id);
        return found == messages.end() ? nullptr : &*found;
    }
    // The confirm's content, which begins with the status.
    bytes request(unsigned id, unsigned interface, frame_view content)
    {
        // An earlier confirm of the same kind would end the wait at once and pass for the new one.
        std::erase_if(messages,
                      [=](const message &each) { return each.id == (id | wsm_confirm_bit); });
        send(id, interface, content);
        EXPECT_TRUE(wait_until([&] { return find(id | wsm_confirm_bit); })) << std::hex << id;
        const message *confirm = find(id | wsm_confirm_bit);
        // Without a confirm the status reads as 0xFFFFFFFF, so succeeds() returns false and byte
        // readers still have four bytes.
        return confirm ? confirm->content : bytes(4, 0xFF);
    }
    bool succeeds(unsigned id, unsigned interface, frame_view content)
    {
        return byte_reader{request(id, interface, content)}.le32() == 0;
    }

    void set_template(unsigned interface, wsm_template kind, const mpdu_header &header,
                      std::size_t fixed_fields, const std::string &name)
    {
        bytes frame = write_header(header);
        // The fixed fields stay zero. In beacons and probe responses the module writes the time
        // over the first eight bytes.
        frame.resize(frame.size() + fixed_fields);
        append_element(frame, element_name, view_of(name));
        // The module replaces a TIM only where the template has one, so this holds its place.
        append_element(frame, element_tim, bytes{0, 1, 0, 0});
        bytes setting;
        append_le16(setting, MIB_TEMPLATE_FRAME);
        // The 4 stands for the kind, the rate and the two bytes of the frame's own length, which
        // precede the frame.
        append_le16(setting, frame.size() + 4);
        setting.insert(setting.end(), {kind, 0});  // the rate
        append_le16(setting, frame.size());
        append(setting, frame);
        ASSERT_TRUE(succeeds(WSM_WRITE_MIB, interface, setting));
    }

    static constexpr std::uint32_t packet_id = 0x12345678;  // comes back when the frame was sent

    void send_frame(unsigned interface, frame_view mpdu, std::uint8_t rate_index)
    {
        bytes content;
        append_le32(content, packet_id);
        // The last flag announces the two bytes of padding before the frame. With them, the frame
        // begins 22 bytes into the content.
        content.insert(content.end(), {rate_index, 0, 0, arvo_has_padding});
        content.resize(content.size() + 8);
        append_le32(content, arvo_wants_confirm);
        append_le16(content, 0);  // padding
        append(content, mpdu);
        send(WSM_TRANSMIT, interface, content);
    }

    bool join(unsigned channel)
    {
        // The interval comes after 2 + 2 + 6 + 6 + 4 + 32 = 52 bytes. The whole must be 64 bytes,
        // or the module refuses the request.
        constexpr std::size_t interval_place = 52, size = 64;
        bytes order{1, 0};
        append_le16(order, channel);
        append(order, point_mac);
        order.resize(interval_place);
        append_le32(order, 100);
        order.resize(size);
        return succeeds(WSM_JOIN, 0, order);
    }

    const bytes ccmp_key = bytes(16, 0x55);

    // `index` is the key's place in the module. A pairwise key is that with the access point.
    bytes key_record(arvo_key_type type, std::uint8_t index, std::uint8_t key_id = 0)
    {
        constexpr std::size_t size = 44;
        bytes record{type, index, 0, 0};
        // A group key belongs to no single station and has no address, so its key begins at byte 4
        // instead of 12.
        if (type == arvo_ccmp_pairwise) {
            append(record, point_mac);
            append_le16(record, 0);
        }
        append(record, ccmp_key);
        record.push_back(key_id);
        record.resize(size);
        return record;
    }

    usb_host_port port;
    arvo2100 module{air, own_mac};
    std::vector<message> messages;
    // These run through the whole test, since the module's counts start at 0 with its core and
    // aren't reset by WSM_RESET.
    unsigned sent = 0, received = 0;
};

TEST_F(Arvo2100, reports_what_the_image_says)
{
    load_firmware();
    ASSERT_TRUE(wait_until([&] { return !messages.empty(); }));
    EXPECT_EQ(messages[0].id, WSM_STARTUP);
    byte_reader in{messages[0].content};
    // Four numbers of 16 bits. start() isn't used in this test because it would throw this message
    // away.
    in.skip(8);               // buffers and chip
    EXPECT_EQ(in.le16(), 0);  // started
    // This is the low half of the capabilities; the high half follows the label. The value 8 fits
    // in the low one.
    EXPECT_EQ(in.le16(), image_capabilities);
    in.skip(6);  // type, API, build
    EXPECT_EQ(in.le16(), image_version);
    EXPECT_STREQ(in.text(128).data(), "test");
}

TEST_F(Arvo2100, stays_dead_when_a_block_is_lost)
{
    // The gap lies at 700 * 64 = 44800 bytes into the instructions, so the image no longer matches
    // its checksum.
    constexpr std::size_t lost_block = 700;  // of 2048
    load_firmware(lost_block);
    run_for(2s);
    EXPECT_THAT(messages, IsEmpty());
}

TEST_F(Arvo2100, finds_networks_by_name_and_by_beacon)
{
    access_point_mac hidden{air, point_mac, {}};
    // The hidden network's beacons don't tell its name. It shows only in the answer to a probe
    // that asks for it.
    hidden.start({.name = "secret", .is_hidden = true, .channel = 11});
    start();
    set_template(0, TEMPLATE_PROBE_REQUEST,
                 {.kind = frame_kind::probe_request,
                  .receiver = broadcast_mac,
                  .transmitter = own_mac,
                  .third = broadcast_mac},
                 0, "");
    constexpr std::uint8_t probe_count = 2, channel_count = 2, name_count = 1;
    constexpr std::string_view name = "secret";
    constexpr std::size_t longest_name = 32;
    // Twelve bytes of header, then 16 for each channel, then the name's length and its field of 32
    // bytes: 12 + 2 * 16 + 36 = 80.
    bytes order{0, 0, 0, 0, 0, 0, 0, 0, probe_count, channel_count, name_count, 100};
    for (unsigned channel : {6, 11}) {
        append_le32(order, channel);
        append_le32(order, 45);  // ms at least, and at most
        append_le32(order, 75);
        append_le32(order, 0);
    }
    append_le32(order, name.size());
    append(order, view_of(name));
    // The name's field has a fixed size, so 32 - 6 = 26 zeros follow "secret".
    order.resize(order.size() + longest_name - name.size());
    ASSERT_TRUE(succeeds(WSM_SCAN, 0, order));
    ASSERT_TRUE(wait_until([&] { return find(WSM_SCAN_COMPLETE); }));
    // Six bytes, and the load of each channel.
    EXPECT_THAT(find(WSM_SCAN_COMPLETE)->content, SizeIs(6 + air::channel_count));

    std::vector<std::string> names;
    for (const message &each : messages) {
        if (each.id != WSM_RECEIVE)
            continue;
        EXPECT_EQ(each.interface, 2);    // that of scans
        EXPECT_EQ(each.content[4], 11);  // the channel
        EXPECT_EQ(static_cast<std::int8_t>(each.content[7]), usual_signal);
        // The frame follows 16 bytes of status, channel, rate, signal and flags. Beacons may add
        // empty names, hence Contains below.
        names.push_back(name_in(elements_of(frame_view{each.content}.subspan(16))));
    }
    EXPECT_THAT(names, Contains("secret"));
}

TEST_F(Arvo2100, joins_only_a_network_that_it_hears)
{
    start();
    // Nobody sends beacons yet, so the module gives up after five intervals and refuses. The
    // interface is idle again afterwards, and the second attempt can succeed.
    EXPECT_FALSE(join(6));
    access_point_mac point{air, point_mac, {}};
    point.start({.name = "cafe", .channel = 6});
    EXPECT_TRUE(join(6));

    constexpr std::uint8_t beacons_until_lost = 10;
    ASSERT_TRUE(succeeds(WSM_SET_BSS_PARAMS, 0, bytes{0, beacons_until_lost, 1, 0, 0, 0, 0, 0}));
    // Ten intervals of 100 time units are about 1.02 s. No event in 2 s shows that beacons keep
    // putting the deadline off.
    run_for(2s);
    EXPECT_EQ(find(WSM_EVENT), nullptr);
    point.stop();
    ASSERT_TRUE(wait_until([&] { return find(WSM_EVENT); }));
    EXPECT_EQ(find(WSM_EVENT)->content, beacons_lost);
}

// The Protected bit decides, since the key may overtake the last frame of a handshake.
TEST_F(Arvo2100, enciphers_what_is_marked_and_leaves_room_in_what_it_deciphers)
{
    access_point_mac point{air, point_mac, {}};
    point.start({.name = "cafe", .channel = 6});
    start();
    ASSERT_TRUE(join(6));
    point.stop();  // it would throw the stranger out
    constexpr std::uint8_t group_key_id = 2;
    ASSERT_TRUE(succeeds(WSM_ADD_KEY, 0, key_record(arvo_ccmp_pairwise, 3)));
    ASSERT_TRUE(succeeds(WSM_ADD_KEY, 0, key_record(arvo_ccmp_group, 4, group_key_id)));

    // It takes over the address of the stopped access point and acknowledges in its place.
    listener other{air};
    mpdu_header header{.kind = frame_kind::data,
                       .flags = flag_to_network,
                       .receiver = point_mac,
                       .transmitter = own_mac,
                       .third = point_mac};
    bytes body(40, 0xAB);
    bytes plain = write_header(header);
    append(plain, body);
    // The pairwise key is already set, yet this frame lacks the Protected bit and must go out as
    // it is.
    send_frame(0, plain, fast_rate_index);
    header.flags |= flag_protected;
    link_cipher peer{cipher_suite::ccmp, ccmp_key, 0};
    bytes with_room = write_header(header);
    // The driver leaves gaps before and after the body, which the module fills with the IV and the
    // check value. With CCMP that makes 24 + 8 + 40 + 8 = 80 bytes.
    with_room.resize(with_room.size() + peer.iv_size());
    append(with_room, body);
    with_room.resize(with_room.size() + peer.trailer_size());
    send_frame(0, with_room, fast_rate_index);
    ASSERT_TRUE(wait_until([&] { return other.of_kind(frame_kind::data).size() == 2; }));
    std::vector<air_frame> passed = other.of_kind(frame_kind::data);
    EXPECT_EQ(passed[0].rate, fast_rate);
    const std::size_t header_size = write_header(header).size();
    EXPECT_TRUE(std::ranges::equal(frame_view{passed[0].mpdu}.subspan(header_size), body));
    // The size is compared first, since open() takes the IV and the trailer out of the frame.
    EXPECT_EQ(passed[1].mpdu.size(), with_room.size());
    EXPECT_EQ(peer.open(passed[1].mpdu), link_cipher::verdict::good);
    EXPECT_TRUE(std::ranges::equal(frame_view{passed[1].mpdu}.subspan(header_size), body));
    ASSERT_TRUE(wait_until([&] { return find(WSM_TX_CONFIRM); }));
    EXPECT_EQ(byte_reader{find(WSM_TX_CONFIRM)->content}.le32(), packet_id);

    // A frame for this station uses the pairwise key with id 0, one for everybody the group key
    // with id 2. The module has to find the right one for both.
    for (const mac_address &to : {own_mac, broadcast_mac}) {
        messages.clear();
        bytes answer = write_header({.kind = frame_kind::data,
                                     .flags = flag_from_network,
                                     .receiver = to,
                                     .transmitter = point_mac,
                                     .third = guest_mac});
        append(answer, body);
        link_cipher{cipher_suite::ccmp, ccmp_key, is_group(to) ? group_key_id : 0u}.protect(answer);
        air.send(other, {.mpdu = answer, .channel = 6, .rate = fast_rate});
        ASSERT_TRUE(wait_until([&] { return find(WSM_RECEIVE); }));
        byte_reader in{find(WSM_RECEIVE)->content};
        EXPECT_EQ(in.le32(), 0);  // it could be deciphered
        EXPECT_EQ(in.le16(), 6);  // the channel
        EXPECT_EQ(in.u8(), fast_rate_index);
        in.skip(1);
        EXPECT_EQ(in.le32(), arvo_ccmp | arvo_link_of_access_point << arvo_link_shift);
        // The IV stays in the frame although the body is deciphered, and so does the trailer,
        // whose room is counted below.
        in.skip(4 + header_size + peer.iv_size());
        EXPECT_TRUE(std::ranges::equal(in.bytes(body.size()), body));
        EXPECT_EQ(in.left(), peer.trailer_size());
    }
}

TEST_F(Arvo2100, runs_an_access_point_from_templates)
{
    start();
    mac_address second = own_mac;
    second[0] ^= 2;  // the local bit
    constexpr std::size_t fixed_fields = 12;
    mpdu_header header{.kind = frame_kind::beacon,
                       .receiver = broadcast_mac,
                       .transmitter = second,
                       .third = second};
    set_template(1, TEMPLATE_BEACON, header, fixed_fields, "printer");
    header.kind = frame_kind::probe_response;
    set_template(1, TEMPLATE_PROBE_RESPONSE, header, fixed_fields, "printer");
    constexpr std::uint8_t channel = 6, beacon_interval = 100, dtim_period = 2, name_length = 7;
    constexpr std::size_t order_size = 56;
    // Sixteen bytes before the name: mode, band, channel (2), zeros (4), interval (4), DTIM
    // period, preamble, delay and the name's length.
    bytes order{0x10, 0, channel, 0,           0, 0,   0,          0, beacon_interval,
                0,    0, 0,       dtim_period, 0, 100, name_length};
    append(order, view_of("printer"));
    order.resize(order_size);
    ASSERT_TRUE(succeeds(WSM_START, 1, order));
    // After so many seconds a silent station is asked. What the 10 means is the maker's secret.
    constexpr std::uint8_t most_silence_s = 3;
    bytes inactivity;
    append_le16(inactivity, MIB_INACTIVITY);
    append_le16(inactivity, 4);  // bytes
    inactivity.insert(inactivity.end(), {most_silence_s, 10, 0, 0});
    ASSERT_TRUE(succeeds(WSM_WRITE_MIB, 1, inactivity));
    constexpr std::uint8_t group_frames_wait = 1;
    // One TIM element with the group bit set, so that each DTIM beacon is followed by leave to
    // send to groups.
    ASSERT_TRUE(succeeds(WSM_UPDATE_IE, 1,
                         bytes{1, 0, 1, 0, element_tim, 4, 0, dtim_period, group_frames_wait, 0}));

    listener guest{air};
    // Beacons come every 102.4 ms, so ten intervals take 1024 ms, and at least ten beacons fall
    // into this time wherever it begins. With a period of 2, five of them are DTIMs.
    run_for(1030ms);
    std::vector<air_frame> beacons = guest.of_kind(frame_kind::beacon);
    ASSERT_THAT(beacons, SizeIs(testing::Ge(10)));
    std::vector<int> counts;  // to the next DTIM, in turn 1 and 0
    for (int i = 0; i < 3; ++i)
        counts.push_back((*find_element(elements_of(beacons[i].mpdu), element_tim))[0]);
    // A period of 2 gives 1, 0, 1 or 0, 1, 0, depending on which beacon the guest hears first.
    EXPECT_EQ(counts[0], 1 - counts[1]);
    EXPECT_EQ(counts[0], counts[2]);
    EXPECT_GE(std::ranges::count(messages, WSM_SUSPEND_RESUME, &message::id), 5);

    bytes probe = write_header({.kind = frame_kind::probe_request,
                                .receiver = broadcast_mac,
                                .transmitter = guest_mac,
                                .third = broadcast_mac});
    append_element(probe, element_name, view_of("printer"));
    air.send(guest, {.mpdu = probe, .channel = channel});
    run_for(5ms);
    EXPECT_THAT(guest.of_kind(frame_kind::probe_response), SizeIs(1));

    constexpr std::uint8_t not_removed = 0, link_id = 4;
    bytes link = copy_of(guest_mac);
    link.insert(link.end(), {not_removed, link_id});
    ASSERT_TRUE(succeeds(WSM_MAP_LINK, 1, link));
    // More than three times the limit of 3 s, so the station is asked repeatedly and its
    // acknowledgements alone keep it alive.
    run_for(10s);
    EXPECT_EQ(find(WSM_EVENT), nullptr) << "a silent station that acknowledges is there";
    guest.is_awake = false;
    ASSERT_TRUE(wait_until([&] { return find(WSM_EVENT); }));
    EXPECT_EQ(find(WSM_EVENT)->content, station_4_is_silent);
}

}  // namespace
