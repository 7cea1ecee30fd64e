// data.h: frames to and from the air, for the ARVO2100's driver.
//
// A frame to send waits in one of four queues, by priority, until the bottom half copies it into a
// transfer. Frames for a station that dozes wait until it wakes, polls or triggers, and group
// frames until a beacon has announced them.
#pragma once

#include <vector>

#include "common/network/wifi/arvo2100/system/driver.h"
#include "common/network/wifi/frames/ethernet.h"

enum arvo_tx_option : std::uint8_t {
    // Call wpa_eapol_sent() when the frame has been acknowledged, or given up.
    ARVO_TX_EAP_STATUS = 1 << 0,
    // A management frame that the module enciphers: the third one of a shared-key authentication.
    ARVO_TX_PROTECTED = 1 << 1,
};

// Sends an Ethernet frame, enciphered if there is a key. EAPOL goes out as the receiver's last
// EAPOL came in: in the clear until it enciphers its own. Frames that may not pass are dropped.
void arvowifi_tx_start(arvowifi_vif &vif, byte_span ethernet, unsigned options = 0);
// Sends a management or null frame, ready but for its sequence number.
void arvowifi_tx(arvowifi_vif &vif, std::vector<std::uint8_t> mpdu, unsigned options = 0);

// The queues have no room for more of this interface's frames.
bool arvowifi_tx_is_full(const arvowifi_vif &vif);
// Waits until all frames of the interface are out, for a second at most, and drops what is left.
void arvo_flush(arvowifi_vif &vif);
// Waits for those with ARVO_TX_EAP_STATUS only, as long, and drops none.
void arvo_flush_eapol(const arvowifi_vif &vif);
// Forgets all frames of the interface, or of all.
void arvo_drop_frames(const arvowifi_vif *vif = nullptr);

// --- links: the stations of the access point, 1 to 8, and 0 for the station's access point

struct arvo_link {
    static constexpr unsigned no_priority = 16;

    wifi_address mac{};
    bool in_use = false;  // its frames may pass
    bool is_asleep = false;
    bool has_wmm = false, has_ht = false, has_short_guard = false;
    std::uint8_t uapsd_queues = 0;  // a mask; if it isn't 0, a trigger releases frames
    bool polled = false;            // may have one frame while it is asleep
    bool triggered = false;         // may have all that wait
    bool clear_eapol = true;        // its last EAPOL came in the clear
    std::int8_t signal = 0;         // in dBm
    // The sequence control of what came last, by priority; no_priority is for frames without one.
    std::uint16_t last_sequence[no_priority + 1]{};
};
// Any id from 0 to arvo_max_links. Callers that may have arvo_no_link test for it first.
arvo_link &arvo_link_of(unsigned link_id);
// The link id of the access point's station, or 0.
std::uint8_t arvowifi_find_link_id(const wifi_address &mac);
// The station begins anew.
void arvo_link_open(unsigned link_id, const wifi_address &mac);
// Also forgets the data frames that wait for it. Management frames still go out.
void arvo_link_close(unsigned link_id);
// The rate that serves the link best, in bit/s.
std::uint32_t arvo_link_rate(unsigned link_id);
// Stands for the access point's group frames where a function or a frame names one of its links.
constexpr unsigned arvo_group_frames_link = 0;
// Whether frames wait for this station of the access point, or group frames.
bool arvo_link_has_frames(unsigned link_id);

// The module has sent a beacon that announced group frames, or the time for them is over.
void arvo_set_group_delivery(bool on);

// --- for the bottom half

constexpr std::uint8_t arvo_no_link = 15;  // of a frame for a station that has no link

struct arvo_tx_frame {
    std::vector<std::uint8_t> mpdu;
    std::uint8_t if_id = 0;
    std::uint8_t link_id = 0;  // arvo_group_frames_link in group frames
    std::uint8_t tid = 0;      // the priority, 0 to 7
    std::uint8_t rate = 0;     // an index of wsm_rates
    std::uint32_t flags = 0;   // as the module wants them
    unsigned options = 0;      // of arvo_tx_option
    bool is_group = false;
    std::uint32_t packet_id = 0;  // names the frame in the module's confirm
    std::uint32_t queued_at = 0;  // in ticks
};

// The next frame that may go out, or null. It stays the next one until arvo_tx_taken().
const arvo_tx_frame *arvo_tx_next();
// That frame is with the module. One that wants no confirm is forgotten.
void arvo_tx_taken();
// The module's confirm: 20 bytes.
void arvowifi_tx_confirm(byte_span record);
// How often the module tried each rate, and failed.
void arvo_rate_report(byte_span content);
// Drops frames that have waited for five seconds, for their receiver or for the module's confirm.
void arvo_tx_expire();

// What follows the header of a message WSM_RECEIVE. `if_id` 2 is a scan. Returns 0, or an error for
// a message that is too short.
int wsm_receive_indication(unsigned if_id, byte_span content);
