// Joins machine/radio's networks through a driver that does what a W5J2 does: it scans, associates
// and enciphers, and knows nothing of handshakes.
#include "common/network/wifi/w5j2/supplicant/supplicant.h"

#include <cstddef>
#include <deque>

#include <linux/wireless.h>

#include "common/base/bytes/byte_writer.h"
#include "common/base/threads/threads.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/w5j2/commands/records.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/ioctls/command_names.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"
#include "machine/radio/station_mac.h"
#include "testing/command.h"
#include "testing/handshake_stranger.h"
#include "testing/wifi_fixture.h"

namespace {

using machine::cipher_suite;
using kind = machine::network_security::kind;

constexpr machine::mac_address own_address{2, 0, 0, 0, 3, 1};

// The driver and its module. One firmware thread does what the module wants.
class stand_in {
public:
    // events() runs before the other members are constructed. It may, as its handlers only keep
    // `this` and use it later.
    explicit stand_in(machine::air &around) : station_{around, own_address, events()}
    {
        self = this;
    }

    // Call it once the object exists and the kernel runs. The semaphore and the thread come first,
    // because the control may send requests as soon as it knows the driver.
    static void start()
    {
        tx_semaphore_create(self->waiting_, "module", 0);
        threads_start(self->thread_, "module", run, {.stack_size = 16384, .time_slice = 0});
        w5j2_control_start(driver);
    }

    void report_forged_frames(unsigned count)
    {
        for (; count > 0; --count)
            post(report_forged_frame);
    }

    // Counts pairwise and group keys together, and each renewal again.
    unsigned keys_installed = 0;

private:
    // The driver's functions have no context argument, so they reach the object through this
    // pointer.
    static inline stand_in *self;
    static const w5j2_driver driver;

    // Both handlers only queue work, so the driver's code runs in the module's thread. The frame
    // is copied, since the view needn't outlive the call.
    machine::station_events events()
    {
        return {.frame =
                    [this](machine::frame_view in) {
                        post([frame = machine::frame{in.begin(), in.end()}] { receive(frame); });
                    },
                .lost = [this](std::uint16_t) { post([] { report_access_point({}); }); }};
    }

    // Puts the semaphore once for each piece of work, from within an interrupt. The push comes
    // first, so run() always finds something when it wakes.
    void post(std::function<void()> work)
    {
        work_.push_back(std::move(work));
        machine::interrupt([this] {
            tx_irq_enter();
            tx_semaphore_put(waiting_);
            tx_irq_leave();
        });
    }

    static void run(std::uintptr_t)
    {
        for (;;) {
            tx_semaphore_get(self->waiting_, TX_WAIT_FOREVER);
            // Taken out of the queue before it runs, as the work may itself post more.
            auto work = std::move(self->work_.front());
            self->work_.pop_front();
            work();
        }
    }

    static void receive(const machine::frame &frame)
    {
        std::uint8_t *buffer;
        int size;
        void *context;
        wifi_intf_get_rx_buffer(&buffer, &size, &context);
        // Without a buffer that is large enough the frame is lost, as it might be on the air.
        if (!buffer || static_cast<int>(frame.size()) > size)
            return;
        std::ranges::copy(frame, buffer);
        wifi_intf_rx(WIFI_INTF_STA, buffer, static_cast<int>(frame.size()), context);
    }

    // supplicant.h has the form.
    static void report(std::uint16_t command, byte_span content)
    {
        // The length counts the header too: 16 bytes of content make an event of 20.
        std::vector<std::uint8_t> event(4 + content.size());
        byte_writer out{event};
        out.le16(static_cast<std::uint16_t>(event.size()));
        out.le16(command);
        out.bytes(content);
        wpa_driver_wext_event_wireless(event);
    }

    static void report_forged_frame()
    {
        // The flags come first and the rest stays zero. The group bit isn't set, so the supplicant
        // takes the frame for a pairwise one.
        report(IWEVMICHAELMICFAILURE, std::array<std::uint8_t, 28>{IW_MICFAILURE_PAIRWISE});
    }

    // Builds a socket address: the family in two bytes, the BSSID, and zeros up to 16. A BSSID of
    // zeros reports that the station has no access point.
    static void report_access_point(const machine::mac_address &bssid)
    {
        constexpr std::uint8_t ethernet = 1;
        std::array<std::uint8_t, 16> address{ethernet};
        std::ranges::copy(bssid, address.begin() + 2);
        report(SIOCGIWAP, address);
    }

    // Blocks the calling thread until the station has listened on the channel, then adds what it
    // heard to found_ and reports the results.
    void scan(unsigned channel)
    {
        // Volatile, since the callback sets it while this thread does nothing but wait for it.
        volatile bool done = false;
        station_.scan({.channels = {channel}}, [&](std::vector<machine::heard_network> heard) {
            for (machine::heard_network &network : heard)
                found_.push_back(std::move(network));
            done = true;
        });
        while (!done)
            tx_thread_sleep(1);
        // The 4 bytes mean nothing, but an event without content would make the supplicant stop
        // reading.
        report(SIOCGIWSCAN, std::array<std::uint8_t, 4>{});
    }

    // ../control/w5j2_scan.cpp has the form. All networks are on the first page.
    void write_table(byte_writer out, bool is_first_page)
    {
        // In the frame's header the BSSID is the third address, after 4 + 6 + 6 bytes; the
        // beacon's body follows the 24 bytes of the header. The fixed fields are the BSSID (6),
        // the channel (1) and the signal (1).
        constexpr std::size_t fixed_fields = 8, bssid_at = 16, beacon_at = 24;
        // A count of 0 on the next page tells the reader that the table has ended.
        out.le32(is_first_page ? static_cast<std::uint32_t>(found_.size()) : 0);
        for (const machine::heard_network &network : found_) {
            if (!is_first_page)
                return;
            byte_span beacon = byte_span{network.mpdu}.subspan(beacon_at);
            out.le32(fixed_fields);
            out.le32(static_cast<std::uint32_t>(beacon.size()));
            out.bytes(byte_span{network.mpdu}.subspan(bssid_at, 6));
            out.u8(static_cast<std::uint8_t>(network.channel));
            // Written without its sign: -60 dBm becomes 60.
            out.u8(static_cast<std::uint8_t>(-network.signal));
            out.bytes(beacon);
        }
    }

    // Joins only what a scan has found, since the channel and the name come from the beacon.
    // Returns 0 when the attempt begins; how it ends is reported later by an event.
    int join(const machine::mac_address &bssid)
    {
        auto network = std::ranges::find_if(found_, [&](const machine::heard_network &n) {
            return machine::read_header(n.mpdu)->third == bssid;
        });
        if (network == found_.end())
            return -1;
        machine::join_order order{.bssid = bssid,
                                  .channel = network->channel,
                                  .capabilities = machine::capability_network |
                                                  machine::capability_privacy |
                                                  machine::capability_short_slot};
        machine::append_element(
            order.elements, machine::element_name,
            machine::view_of(machine::name_in(machine::elements_of(network->mpdu))));
        constexpr std::uint8_t rates[] = {0x82, 0x84, 0x8B, 0x96};
        machine::append_element(order.elements, machine::element_rates, rates);
        // The element from set_wpa_ie, which therefore has to be called before the join.
        order.elements.insert(order.elements.end(), wpa_ie_.begin(), wpa_ie_.end());
        station_.join(order, [this, bssid](const machine::join_result &result) {
            // A refusal is reported as an address of zeros, which the supplicant takes for a
            // disassociation.
            post([=] { report_access_point(result.status == 0 ? bssid : machine::mac_address{}); });
        });
        return 0;
    }

    // orvanta.cpp has the form.
    int install(byte_reader in)
    {
        // Undoes the + 1 of the record, so 1 is key 0.
        unsigned key_id = in.le32() - 1;
        in.skip(18);
        // Only the group's key has the broadcast address, and its first byte is enough to tell.
        bool is_group = in.bytes(6)[0] == 0xFF;
        in.skip(10);
        byte_span key = in.bytes(in.le16());
        // The record names no cipher, so the length decides: 32 bytes are a TKIP key with its MIC
        // keys, and anything else counts as CCMP.
        machine::link_cipher cipher{key.size() == 32 ? cipher_suite::tkip : cipher_suite::ccmp, key,
                                    key_id};
        if (is_group)
            station_.keys().set_group(key_id, std::move(cipher));
        else
            station_.keys().set_pairwise(std::move(cipher));
        ++keys_installed;
        // The group key is the last that a handshake brings, so the link is reported as up only
        // now, when both keys are there.
        if (is_group) {
            wifi_sta_set(WLAN_ASSOCIATED);
            wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_UP);
        }
        return in.failed() ? -1 : 0;
    }

    // Only joining and setting keys have an effect; other requests succeed without doing anything.
    int request(std::uint32_t number, wireless_request &request)
    {
        if (number == SIOCSIWAP) {
            machine::mac_address bssid;
            std::copy_n(request.address.bytes, bssid.size(), bssid.begin());
            return join(bssid);
        }
        auto *record = static_cast<std::uint8_t *>(request.data.pointer);
        return number == SIOCSIWENCODEEXT ? install(byte_reader{{record, request.data.length}}) : 0;
    }

    int command(std::uint32_t number, wireless_request &request)
    {
        auto *bytes = static_cast<std::uint8_t *>(request.data.pointer);
        if (number == user_command && request.data.flags == setuserscan) {
            // A scan comes as several commands, one for each channel, and those that keep the
            // previous results add to found_.
            if (!bytes[offsetof(user_scan_config, keep_previous)])
                found_.clear();
            // Only the first entry of the channel list is used.
            scan(bytes[offsetof(user_scan_config, channels)]);
        } else if (number == user_command && request.data.flags == getscantable) {
            // The first byte of the buffer asks for a page, and the table is then written over it.
            write_table(byte_writer{{bytes, request.data.length}}, bytes[0] == 1);
        } else if (number == deauth_command && station_.is_joined()) {
            // The supplicant hears of its own leaving too, as an address of zeros. When its thread
            // is already stopping, the event is dropped.
            station_.leave();
            report_access_point({});
        }
        return 0;
    }

    machine::station_mac station_;
    std::vector<machine::heard_network> found_;
    std::vector<std::uint8_t> wpa_ie_;
    std::deque<std::function<void()>> work_;
    tx_semaphore waiting_;
    tx_thread thread_;
};

const w5j2_driver stand_in::driver{
    .request = [](std::uint32_t number, wireless_request &r) { return self->request(number, r); },
    .command = [](std::uint32_t number, wireless_request &r) { return self->command(number, r); },
    .get_station =
        [](w5j2_station &state) {
            std::ranges::copy(own_address, state.mac_addr);
            std::ranges::copy(self->station_.bssid(), state.bssid);
            state.link_up = self->station_.is_joined();
        },
    .get_mac_addr = [](std::uint8_t,
                       std::uint8_t *six_bytes) { std::ranges::copy(own_address, six_bytes); },
    .switch_off_802_11d = [] {},
    .configure_supplicant = SupConfig,
    .set_wpa_ie =
        [](byte_span element) {
            // Copied, because join() needs it after this call has returned.
            self->wpa_ie_.assign(element.begin(), element.end());
            return 0;
        },
    .set_wpa_enabled = [](bool) {},
    .configure_access_point = [](const wifi_intf_info_t &) { return 0; },
    .switch_access_point = [](bool) { return 0; },
    .send =
        [](std::uint8_t, std::uint8_t *frame, int length, void *context) {
            // The frame goes to the station first, since wifi_intf_tx_done() gives the buffer
            // back.
            self->station_.send({frame, static_cast<std::size_t>(length)});
            wifi_intf_tx_done(frame, length, context);
            return 0;
        },
    .has_queued_frames = [](std::uint8_t) { return false; },
    .set_multicast = [](std::uint8_t, const std::uint8_t *, unsigned) { return 0; },
    .run_main_loop = [] {},
};

class Supplicant : public wifi_test {
protected:
    void SetUp() override
    {
        // A wired link disables the station, so the cable is pulled before the start, and the test
        // waits until the station may be used.
        board.ethernet().unplug();
        wifi_test::SetUp();
        stand_in::start();
        ASSERT_TRUE(wait_until([] { return !wifi_sta_is_disabled_by_wired_link(); }));
    }

    // The access point always has the passphrase of `home`, while the station gets the one given
    // here, so a test can let them differ. Set rekey_time before the call. The passphrase comes
    // last, when the access point is on the air and the name is set.
    void join(const machine::network_security &offered, const char *passphrase)
    {
        machine::access_point_settings settings = home.settings();
        settings.security = offered;
        settings.security.passphrase = home.passphrase;
        settings.rekey_time = rekey_time;
        home.access_point().start(settings);
        run_command("wifi sta ssid home");
        set_passphrase(passphrase);
    }

    static void set_passphrase(const char *passphrase)
    {
        run_command((std::string{"wifi sta wpa_passphrase "} + passphrase).c_str());
    }

    // Asks the access point and not the station: being in its list means only associated, while
    // may_send means that the handshake has succeeded.
    bool is_admitted()
    {
        std::vector<machine::guest_status> stations = home.access_point().stations();
        return !stations.empty() && stations.front().may_send;
    }

    machine::nanoseconds rekey_time{0};
    stand_in module{board.air()};
    handshake_stranger stranger{board.air()};
};

struct network_case {
    const char *name;
    machine::network_security offered;
};

class SupplicantKinds : public Supplicant, public testing::WithParamInterface<network_case> {};

TEST_P(SupplicantKinds, give_an_address)
{
    join(GetParam().offered, home.passphrase);
    EXPECT_TRUE(wait_for_address());
    // The 4-way handshake alone has four messages.
    EXPECT_GE(stranger.handshake_frames, 4u);
    // Packet numbers that go back would show that a key in use was installed a second time.
    EXPECT_EQ(stranger.numbers_gone_back, 0u);
}

// The second case mixes ciphers: a pairwise CCMP key of 16 bytes and a TKIP group key of 32, whose
// MIC keys have to be swapped. In the third the group key comes in its own handshake.
const network_case networks[] = {
    {"wpa2", {.type = kind::wpa2}},
    {"wpa2_tkip_group", {.type = kind::wpa_and_wpa2, .group = cipher_suite::tkip}},
    {"wpa", {.type = kind::wpa, .pairwise = {cipher_suite::tkip}, .group = cipher_suite::tkip}},
};
INSTANTIATE_TEST_SUITE_P(All, SupplicantKinds, testing::ValuesIn(networks),
                         [](const auto &c) { return std::string{c.param.name}; });

TEST_F(Supplicant, reports_a_wrong_passphrase)
{
    join({.type = kind::wpa2}, "another-network");
    // Reported only when the attempts have used up the limit of `refusals`, hence the long wait.
    EXPECT_TRUE(wait_until([] { return wifi_sta_get_bad_passphrase(); }, 120s));
    EXPECT_FALSE(is_admitted());
    // The new passphrase starts the supplicant afresh, and it has to get in without any other
    // help.
    set_passphrase(home.passphrase);
    EXPECT_TRUE(wait_until([&] { return is_admitted(); }, 120s));
}

// With a passphrase set, an open network of the same name must not be joined, so the access
// point's list has to stay empty for the whole minute.
TEST_F(Supplicant, joins_no_open_twin_of_the_network)
{
    join({.type = kind::open}, home.passphrase);
    EXPECT_FALSE(wait_until([&] { return !home.access_point().stations().empty(); }, 60s));
}

// Whoever forges TKIP frames learns from the answers, so the standard wants silence.
TEST_F(Supplicant, stays_away_for_a_minute_after_two_forged_frames)
{
    join({.type = kind::wpa, .pairwise = {cipher_suite::tkip}, .group = cipher_suite::tkip},
         home.passphrase);
    ASSERT_TRUE(wait_for_address());
    module.report_forged_frames(1);
    board.run_for(5s);
    // The first forged frame only leads to a request for new keys, and the connection stays.
    EXPECT_TRUE(is_admitted());
    // About 5 s after the first, well within the 60 s that start the countermeasures.
    module.report_forged_frames(1);
    board.run_for(5s);
    // A scan that the user asks for must not bring the station back early.
    run_command("wifi scan");
    board.run_for(30s);
    // Some 35 s after the second forged frame, so about 25 s of the silence are left, and the 60 s
    // below suffice for the return.
    EXPECT_TRUE(home.access_point().stations().empty());
    EXPECT_TRUE(wait_until([&] { return is_admitted(); }, 60s));
}

TEST_F(Supplicant, takes_new_group_keys)
{
    // Has to come before join(), which passes it to the access point.
    rekey_time = 5s;
    join({.type = kind::wpa2}, home.passphrase);
    ASSERT_TRUE(wait_for_address());
    board.run_for(20s);
    EXPECT_TRUE(is_admitted());
    // 20 s allow for about four renewals, which makes six keys; asking for five leaves room for
    // one that is late.
    EXPECT_GE(module.keys_installed, 5u);  // the first two, then a new one every 5 s
}

}  // namespace
