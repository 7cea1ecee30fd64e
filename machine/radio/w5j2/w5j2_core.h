// w5j2_core.h: what the W5J2's running firmware does with the driver's commands and frames.
//
// All numbers are in little-endian order. Endpoint 1 carries
//
//     0xF00DFACE | code (2) | size of this and all that follows (2) | sequence | interface
//         | result (2) | body
//
// both ways, where an answer has bit 15 of the code set; and events, as
//
//     0xBEEFFACE | event (2) | interface: number, type (1 each) | body
//
// Endpoint 2 carries Ethernet frames, each behind a descriptor. The station is interface type 0,
// the access point type 1. Nearly every command sets or gets values that mean nothing here: the
// answer to a set is the command itself, and a get returns what was last set.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>

#include "common/base/bytes/byte_reader.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "machine/radio/access_point_mac.h"
#include "machine/radio/adhoc_mac.h"
#include "machine/radio/station_mac.h"

namespace machine {

constexpr unsigned w5j2_command_port = 1, w5j2_data_port = 2;

struct w5j2_host {
    std::function<void(unsigned port, bytes transfer)> give;
    std::function<void()> ready;  // the data port takes frames again
};

class w5j2_core {
public:
    w5j2_core(air &around, const mac_address &address, bool claims_5_ghz, w5j2_host host);

    // A transfer from the driver. False: too many frames wait; it must come again.
    bool take(unsigned port, frame_view transfer);
    // A sleeping host gets only what it has chosen to be woken for. Other events wait until it is
    // awake, and other frames are lost.
    void host_sleeps(bool sleeps);

    // For tests: commands get no answer any more.
    bool is_silent = false;

private:
    static constexpr std::uint16_t refused = 1;  // a command's result

    enum interface_type : std::uint8_t { station_interface, access_point_interface };

    struct command {
        std::uint16_t code;
        std::uint8_t sequence, interface;  // the interface's type stands in the upper four bits
        bytes body;

        bool is_set() const { return !body.empty() && body[0] != 0; }
        interface_type type() const
        {
            return interface >> 4 ? access_point_interface : station_interface;
        }
    };
    using handler = void (w5j2_core::*)(command &);
    struct command_row {
        std::uint16_t code;
        handler handle;
        // For store(): where in the body stands what tells one value from another, such as a
        // register's number.
        std::size_t key_offset = 0, key_size = 0;
    };
    static const command_row commands[];

    // Commands (w5j2_core.cpp)
    void take_command(frame_view transfer);
    void answer(const command &asked, frame_view body, std::uint16_t result = 0);
    void report(interface_type from, std::uint16_t id, frame_view body = {});
    // The key in `stored_`. `selector` is what the command's row tells values apart by.
    static bytes stored_key(std::uint16_t code, frame_view selector = {});
    void store(command &in);
    void store_power(command &in);
    void acknowledge(command &in);
    void describe_hardware(command &in);
    void tell_version(command &in);
    void read_eeprom(command &in);
    void tell_rate(command &in);
    void tell_signal(command &in);
    void tell_statistics(command &in);
    void set_address(command &in);
    void configure_sleep(command &in);
    void set_nap_time(command &in);
    void decline_block_acknowledgement(command &in);

    // The station (w5j2_station.cpp)
    void make_station(const mac_address &address);
    void scan(command &in);
    void finish_scan(const command &in, std::vector<heard_network> found);
    void associate(command &in);
    void leave(command &in);
    void start_adhoc(command &in);
    void join_adhoc(command &in);
    void stop_adhoc(command &in);
    void set_keys(command &in);
    void set_groups(command &in);
    void set_filter(command &in);
    void lose(std::uint16_t reason);
    void take_action(frame_view body);
    void answer_block_acknowledgement(command &in);
    void end_block_acknowledgement(command &in);
    bool may_send(frame_view ethernet) const;

    // The access point (w5j2_access_point.cpp)
    void make_access_point(const mac_address &address);
    void configure_access_point(command &in);
    void reset_access_point(command &in);
    void start_access_point(command &in);
    void stop_access_point(command &in);
    void list_stations(command &in);
    void throw_out(command &in);
    void note_request(const air_frame &heard);
    void report_station(const mac_address &who);
    void note_leaving(const mac_address &who);
    access_point_settings settings() const;
    network_security security() const;
    void change_element_slots(frame_view changes);
    bytes list_element_slots() const;
    // `kind` is one bit of a slot's `kinds`.
    bytes elements_for(std::uint16_t kind) const;
    void configure(std::uint16_t type, const bytes &value);
    void append_configured(bytes &to, std::uint16_t type) const;
    // All values of that type, the newest last.
    std::vector<bytes> configured(std::uint16_t type) const;
    // The newest one as a number, or `otherwise` when there is none.
    std::uint32_t configured_number(std::uint16_t type, std::uint32_t otherwise) const;

    // Frames (w5j2_frames.cpp). The driver is told that all go at the highest rate.
    static constexpr std::uint8_t highest_mcs = 7, is_11n = 1;
    // What wakes a sleeping host: bits that WLAN_CMD_HOST_SLEEP sets.
    enum wake_condition : std::uint32_t {
        on_broadcast = 1,
        on_unicast = 2,
        on_event = 4,
        on_group = 8
    };
    bool take_frames(frame_view transfer);
    void send_from_station(frame_view ethernet);
    void hand_over(interface_type to, frame_view ethernet);
    void hand_over_request(frame_view mpdu);
    bool is_wanted(interface_type to, frame_view ethernet) const;
    std::uint32_t wakes_for() const;

    // Rest and naps (w5j2_core.cpp)
    void note_activity(bool is_from_host);
    void ask_for_rest();
    void begin_nap();
    void end_nap();

    air &air_;
    const mac_address address_;
    const bool claims_5_ghz_;
    w5j2_host host_;
    bool host_sleeps_ = false;
    std::vector<bytes> held_events_;  // until the host is awake

    std::array<std::uint8_t, 2> numbers_{};  // of the interfaces, as the driver last gave them
    std::map<bytes, bytes> stored_;          // bodies of store(), by stored_key()

    // The station rests between beacons when nothing passes, if the driver agrees.
    std::uint16_t sleep_modes_ = 0;  // bits that the driver has allowed
    bool rests_ = false;
    event idle_{[this] { ask_for_rest(); }};
    // It may also nap for some milliseconds each time when the driver has nothing more to send.
    event nap_{[this] { end_nap(); }};

    // Counts of frames: those of the station that went out, those of them that nobody acknowledged,
    // and those that both interfaces have handed over.
    std::uint32_t sent_ = 0, lost_ = 0, received_ = 0;

    std::unique_ptr<station_mac> station_;
    std::unique_ptr<adhoc_mac> adhoc_;
    bool needs_keys_ = false;  // the network has WPA, so only EAPOL may pass without a key
    std::vector<mac_address> groups_;
    std::uint16_t filter_ = 0;  // bits, as the driver sets them
    unsigned in_flight_ = 0;    // the station's frames that were taken and aren't sent yet
    bool has_refused_ = false;  // a transfer, since there were too many

    std::unique_ptr<access_point_mac> point_;
    std::map<std::uint16_t, std::vector<bytes>> configuration_;  // values by type
    struct element_slot {
        std::uint16_t kinds = 0;  // of frames: 1 << the subtype that 802.11 gives them. 0: free
        bytes elements;
    };
    std::array<element_slot, 16> element_slots_;
    std::map<mac_address, bytes> requests_;  // to join, by station
    std::set<mac_address> reported_;         // stations whose joining the driver knows of
    mac_address for_wps_{};                  // the station that came last for WPS
    event admitted_{[this] { report_station(for_wps_); }};
};

}  // namespace machine
