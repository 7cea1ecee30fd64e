// arvo_core.h: what the ARVO2100's running firmware does with the driver's messages, and with the
// frames in the air.
//
// A message from the driver, with all numbers in little-endian order:
//
//     0x40 | counter (5 bits) | 0 | 0x69 | 0xE5 | size of the transfer (2) | 0 (2)     of USB
//     length from the very first byte (2) | id (2) | content
//
// A message to the driver lacks the first eight bytes, and its length counts from itself. The id
// holds a number, the interface in bits 6 to 9, and the sender's own count in bits 13 to 15. Each
// request is answered by one confirm, which has bit 10 set; indications have bit 11.
//
// The driver makes the 802.11 frames itself. The module adds sequence number and cipher, sends
// beacons and answers probes from templates, scans, and notices who has fallen silent. Interface 0
// has the module's address, interface 1 the same with the local bit inverted.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <string>

#include "common/base/bytes/byte_reader.h"
#include "common/network/wifi/arvo2100/messages/message_ids.h"
#include "machine/radio/air.h"
#include "machine/radio/frames.h"
#include "machine/radio/link_cipher.h"

namespace machine {

// The first bytes of a transfer from the driver, without its counter.
constexpr std::uint32_t arvo_transfer_mark = 0x400069E5;
constexpr unsigned arvo_transfer_count_shift = 24, arvo_transfer_count_mask = 0x1F;
// How long the transfer with a message of `length` bytes must be. Short messages are filled up, and
// no transfer ends with a full packet.
std::size_t arvo_transfer_size(std::size_t length);

// The parts of a message's id, beside wsm_message_mask.
constexpr unsigned arvo_interface_mask = 0xF, arvo_count_shift = 13, arvo_count_mask = 7;

// What WSM_EVENT reports.
enum arvo_event : std::uint8_t { arvo_beacons_lost = 1, arvo_station_is_silent = 9 };

// The first byte of a key's record.
enum arvo_key_type : std::uint8_t {
    arvo_wep_group,
    arvo_wep_pairwise,
    arvo_tkip_group,
    arvo_tkip_pairwise,
    arvo_ccmp_group,
    arvo_ccmp_pairwise
};

// In the byte `flags` of WSM_TRANSMIT: two bytes of padding stand before the frame.
constexpr std::uint8_t arvo_has_padding = 0x80;
// In the transmit flags of WSM_TRANSMIT, which have four bytes.
constexpr std::uint32_t arvo_wants_confirm = 0x100;

// The flags of WSM_RECEIVE are the cipher that the frame had, and the sender's link id.
enum arvo_cipher : std::uint8_t { arvo_no_cipher, arvo_wep, arvo_tkip, arvo_ccmp };
constexpr unsigned arvo_link_shift = 25;
constexpr unsigned arvo_link_of_stranger = 0, arvo_link_of_access_point = 15;

// Rates by the index that the driver and the module use, in 100 kbit/s. 0: there is none.
constexpr std::uint16_t arvo_rates[] = {10,  20,  55,  110, 0,   0,   60,  90,  120, 180, 240,
                                        360, 480, 540, 65,  130, 195, 260, 390, 520, 585, 650};

struct arvo_host {
    std::function<void(bytes message)> give;
    std::function<void()> ready;  // take() may work again
};

// What the image says about itself.
struct arvo_version {
    std::array<std::uint8_t, 128> label{};
    std::uint16_t version = 0, api = 0, build = 0, type = 0;
    std::uint32_t capabilities = 0;
};

class arvo_core : public radio {
public:
    arvo_core(air &around, const mac_address &address, arvo_host host);
    ~arvo_core() override;

    void report_start(const arvo_version &running);
    // A transfer from the driver. False: too many frames wait; it must come again.
    bool take(frame_view transfer);

    // A sleeping host isn't woken for counts of tries, nor for probe requests.
    void host_sleeps(bool sleeps) { host_sleeps_ = sleeps; }

    // For tests: the firmware stops at an error of its own, says so, and answers nothing any more.
    void crash();

    unsigned channel() const override;
    bool owns(const mac_address &address) const override;
    void hear(const air_frame &heard) override;

private:
    static constexpr unsigned interfaces = 2;
    static constexpr unsigned scan_interface = 2;  // what messages name for frames heard in a scan
    static constexpr std::size_t rate_count = std::size(arvo_rates) + 1;  // in a report of tries
    static constexpr unsigned most_links = 8;
    // Other beacon intervals become the nearest of these.
    static constexpr unsigned shortest_beacon_interval = 20, longest_beacon_interval = 1000;
    static constexpr std::uint32_t accepted = 0, refused = 1;  // a confirm's status

    struct request {
        unsigned id;  // the number alone: a wsm_id
        unsigned interface;
        byte_reader content;
    };
    using handler = void (arvo_core::*)(request &);
    struct request_row {
        unsigned id;
        handler handle;
        std::size_t size = 0;  // of the content; 0: it differs
    };
    static const request_row requests[];

    struct installed_key {
        unsigned interface;
        std::optional<mac_address> peer;  // none: for groups, and for all under WEP
        link_cipher cipher;
    };

    struct link {
        mac_address address{};
        nanoseconds last_heard{0};
    };
    struct tries {  // by the index of their rate
        std::array<std::uint16_t, rate_count> failures{}, attempts{};
    };

    enum class role : std::uint8_t { idle, joining, station, access_point };
    struct interface_state {
        mac_address address{};
        role role_now = role::idle;
        unsigned channel = 0;
        mac_address bssid{};
        unsigned beacon_interval = 100;       // in units of 1,024 us
        unsigned wep_key = 0;                 // the id of the one to send with
        std::map<unsigned, bytes> templates;  // frames from the driver, by wsm_template
        std::map<unsigned, tries> tried;      // by link id

        // What only a station has.
        unsigned most_lost_beacons = 0;

        // What only an access point has.
        std::string name;
        unsigned dtim_period = 1, dtim_count = 0;
        bytes tim;  // the element's body; empty: as in the template
        std::map<unsigned, link> links;
        nanoseconds most_silence{0};
    };

    struct outgoing {
        bytes mpdu;
        unsigned interface, link;
        unsigned rate;                           // an index of arvo_rates
        std::optional<std::uint32_t> confirmed;  // its packet id, if the driver wants a confirm
    };

    struct scan_channel {
        unsigned number;
        nanoseconds least, most;
    };
    struct scan_state {
        unsigned interface;
        std::vector<scan_channel> channels;
        std::string name;
        unsigned probes;       // on each channel
        unsigned rate;         // an index of arvo_rates
        bool is_away = false;  // the station has told its access point that it dozes
        std::size_t place = 0;
        unsigned probes_left = 0;
        bool has_heard = false, is_longer = false;  // on this channel
        std::array<nanoseconds, air::channel_count> busy{}, listened{};
    };

    // Messages (arvo_core.cpp)
    bool check_transfer(frame_view transfer);
    void send_message(unsigned id, unsigned interface, frame_view content);
    void confirm(const request &answered, std::uint32_t status, frame_view more = {});
    void acknowledge(request &in);
    void read_setting(request &in);
    void write_setting(request &in);
    void configure(request &in);
    void reset(request &in);
    void join(request &in);
    void end_joining(bool heard);
    void watch_beacons(request &in);
    void choose_channel(request &in);
    void report_event(unsigned interface, arvo_event id, std::uint32_t data);
    bool may_use(unsigned interface, unsigned channel) const;

    // Keys and frames (arvo_frames.cpp)
    void add_key(request &in);
    void remove_key(request &in);
    enum class key_use : std::uint8_t { to_send, to_receive };
    installed_key *find_key(unsigned interface, const mac_address &peer, unsigned key_id,
                            key_use use);
    void take_frame(unsigned interface, frame_view message);
    void transmit(outgoing frame);
    void finish(const outgoing &sent, bool acknowledged);
    void transmit_own(unsigned interface, const mpdu_header &header, air::sent_action sent = {});
    void report_tries();
    bool is_for(const interface_state &own, const mpdu_header &header) const;
    void hand_over(unsigned interface, unsigned link, const air_frame &heard);
    void note_beacon(unsigned interface);

    // Scans (arvo_scan.cpp)
    void scan(request &in);
    void begin_scan();
    void next_channel();
    void begin_channel();
    void send_probe();
    void note_in_scan(const air_frame &heard);
    void end_scan();

    // Access points (arvo_access_point.cpp)
    void start_access_point(request &in);
    void update_element(request &in);
    void map_link(request &in);
    void send_beacon(unsigned interface);
    void answer_probe(interface_state &own, const mpdu_header &header, frame_view mpdu);
    unsigned note_station(interface_state &own, const mac_address &address);
    void ask_silent_stations();

    air &air_;
    arvo_host host_;
    bool has_crashed_ = false;
    unsigned transfers_ = 0, received_ = 0;  // the counts that the next message must have
    unsigned sent_ = 0;                      // the count of the module's own next one
    std::uint16_t sequence_ = 0;

    std::array<interface_state, interfaces> interfaces_;
    std::map<unsigned, installed_key> keys_;  // by the driver's index
    unsigned test_channel_ = 0;               // that of idle interfaces
    bool scans_for_ever_ = false;

    unsigned in_flight_ = 0;     // frames that were taken and aren't sent yet
    bool has_refused_ = false;   // a transfer, since there were too many
    std::deque<outgoing> held_;  // while a scan is on another channel

    std::optional<request> joining_;
    event join_is_late_{[this] { end_joining(false); }};
    std::optional<scan_state> scan_;
    event channel_over_{[this] { next_channel(); }};
    std::array<event, interfaces> beacons_lost_{
        event{[this] { report_event(0, arvo_beacons_lost, 0); }},
        event{[this] { report_event(1, arvo_beacons_lost, 0); }}};
    std::array<event, interfaces> beacon_due_{event{[this] { send_beacon(0); }},
                                              event{[this] { send_beacon(1); }}};
    bool host_sleeps_ = false;
    event second_over_{[this] { report_tries(); }};
    event silence_check_{[this] { ask_silent_stations(); }};
};

// Gives an element of a template another body. Leaves the frame alone if it has no such element.
void arvo_replace_element(bytes &mpdu, std::uint8_t id, frame_view body);
// Gives a beacon or a probe response the time of now.
void arvo_set_time(bytes &beacon);

}  // namespace machine
