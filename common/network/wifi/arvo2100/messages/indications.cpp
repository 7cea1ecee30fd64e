/*
 * Takes apart what the module reports unasked and passes the content on. wsm_indication() finds
 * the handler for an id in a table; events and the end of a scan are then queued as jobs, the rest
 * is dealt with at once. Confirms of frames go through wsm_frame_confirm() instead. The startup
 * report fills `firmware`, which wsm_wait_for_startup() polls, so wsm_indications_reset() has to
 * come before a module starts anew.
 */
#include "common/network/wifi/arvo2100/messages/indications.h"

#include <string>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/firmware/arvo_firmware_image.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t confirm_size = 20, max_log = 380;
constexpr std::uint32_t startup_ticks = 200;
constexpr unsigned last_type = 4;
constexpr const char *firmware_types[last_type + 1] = {"ETF", "WFM", "WSM", "HI test",
                                                       "Platform test"};
// Name i stands for bit i + 1: in 0x3008, bits 3, 12 and 13 are NO_CONFIRM, ETF and LMAC_RATECTL.
constexpr unsigned first_capability = 1;  // the bit of the first name
constexpr const char *capabilities[] = {"NEW_RATE_POLICY", "IPC",      "NO_CONFIRM",  "SDIO_PATCH",
                                        "SIGMA_STAR",      "CFO",      "AGC",         "TXCAL",
                                        "MONITOR",         "CUSTOM",   "SMARTCONFIG", "ETF",
                                        "LMAC_RATECTL",    "LMAC_TPC", "LMAC_TEMPC",  "CTS_BUG",
                                        "USB_RECOVERY_BUG"};

enum firmware_event : std::uint32_t {
    BSS_LOST = 1,    // the station hears its network no longer
    INACTIVITY = 9,  // a station of the access point is silent; the data are its link id
};

// Filled only by a startup report that passed every check; a refused one leaves it as it was.
struct {
    bool is_ready = false;
    std::string version;
} firmware;

int wsm_startup_indication(unsigned, byte_reader in)
{
    unsigned buffers = in.le16(), size = in.le16(), hardware = in.le16(), sub_id = in.le16();
    std::uint32_t status = in.le16(), caps = in.le16();
    unsigned type = in.le16(), api = in.le16(), build = in.le16(), version = in.le16();
    std::string label{in.text(arvo_label_size)};
    // Cuts the label at its first zero byte. Without one, find() gives npos and min() keeps the
    // whole length.
    label.resize(std::min(label.size(), label.find('\0')));
    in.skip(16);  // addresses
    // The upper half of the capabilities follows the label and addresses, apart from the lower
    // half read before them.
    caps |= static_cast<std::uint32_t>(in.le16()) << 16;
    // One check covers all the reads above. The limit on type also keeps the index into
    // firmware_types within the array.
    if (in.failed() || status != 0 || type > last_type)
        return ARVO_EINVAL;
    WIFI_LOG(LOG_INFO,
             "dazure wifi WSM init done.\n   Input buffers: %d x %d bytes\n   Hardware: %d.%d\n   "
             "%s firmware [%s]\n",
             buffers, size, hardware, sub_id, firmware_types[type], label.c_str());
    WIFI_LOG(LOG_INFO, "LmacVersion: %d, build: %d, api: %d, cap: 0x%.4X\n", version, build, api,
             caps);
    for (unsigned i = 0; i < std::size(capabilities); ++i)
        WIFI_LOG(LOG_DEBUG, "CAPABILITIES_%s [%d]\n", capabilities[i],
                 caps >> (first_capability + i) & 1);
    // Refuses firmware with bit 1 set or bit 3 clear: 0x3008 passes, 0x300A and 0x3000 do not.
    if (caps & ARVO_NEW_RATE_POLICY || !(caps & ARVO_NO_CONFIRM)) {
        WIFI_LOG(LOG_ERR, "\n ERROR!!!!!!! lmac version error,please check!!\n");
        return ARVO_EINVAL;
    }
    firmware.version = label + " " + std::to_string(version) + "." + std::to_string(build);
    firmware.is_ready = true;
    return 0;
}

// Runs as a queued job, so the state may have changed since the report: BSS_LOST does nothing
// unless the station is still joined.
void arvowifi_event_handler(arvowifi_vif &vif, std::uint32_t event, std::uint32_t data)
{
    if (event == INACTIVITY) {
        arvowifi_ap_station_silent(vif, static_cast<std::uint8_t>(data));
    } else if (event == BSS_LOST && vif.is_station() && vif.join_status == ARVO_JOINED) {
        WIFI_LOG(LOG_INFO, "[CQM] BSS lost.\n");
        if (vif.assoc_ok)
            arvowifi_send_deauth(vif, vif.bss.bssid, WIFI_REASON_INACTIVE);
        arvowifi_sta_deauth(vif);
        arvowifi_sta_connect_fail(vif);
    }
}

int wsm_event_indication(unsigned if_id, byte_reader in)
{
    std::uint32_t event = in.le32(), data = in.le32();
    WIFI_LOG(LOG_INFO, "[WSM] Event: %d(%d)\n", event, data);
    // The job outlives this call, so it captures the pointer and both numbers by value. An unknown
    // interface or a short message drops the event but still returns 0, which spares the module a
    // restart.
    if (arvowifi_vif *vif = arvo_vif(if_id); vif && !in.failed())
        arvowifi_wpa_event_queue(*vif, ARVO_EVENT_WORK,
                                 [=] { arvowifi_event_handler(*vif, event, data); });
    return 0;
}

int wsm_scan_complete_indication(unsigned, byte_reader in)
{
    in.skip(6);  // the status, and what only the maker knows
    // The job takes its own copy, because `in` only refers to the caller's bytes.
    std::vector<std::uint8_t> loads(in.rest().begin(), in.rest().end());
    arvowifi_wpa_event_queue(arvo_station(), ARVO_EVENT_SCAN_END,
                             [loads] { arvowifi_scan_complete(loads); });
    return 0;
}

int wsm_suspend_resume_indication(unsigned, byte_reader in)
{
    constexpr std::uint32_t go_on = 1 << 0, multicast = 1 << 3;
    std::uint32_t flags = in.le32();
    // 9 switches group delivery on and 8 switches it off; without bit 3 the message changes
    // nothing.
    if (flags & multicast)
        arvo_set_group_delivery(flags & go_on);
    return 0;
}

int wsm_lmac_log_indication(unsigned, byte_reader in)
{
    // Longer text is cut to max_log bytes, and the remainder stays unread.
    std::size_t length = std::min<std::size_t>(in.le16(), max_log);
    std::string text{in.text(length)};
    if (in.failed())
        return ARVO_EINVAL;
    WIFI_LOG(LOG_DEBUG, "[lmac]:%s", text.c_str());
    return 0;
}

constexpr struct {
    std::uint16_t message;
    int (*handle)(unsigned if_id, byte_reader in);
} indications[] = {
    {WSM_STARTUP, wsm_startup_indication},
    {WSM_RECEIVE,
     [](unsigned if_id, byte_reader in) { return wsm_receive_indication(if_id, in.rest()); }},
    {WSM_EVENT, wsm_event_indication},
    {WSM_SCAN_COMPLETE, wsm_scan_complete_indication},
    {WSM_SUSPEND_RESUME, wsm_suspend_resume_indication},
    {WSM_LMAC_LOG, wsm_lmac_log_indication},
};

}  // namespace

int wsm_indication(std::uint16_t message, unsigned if_id, byte_span content)
{
    for (const auto &known : indications) {
        if (known.message == message)
            return known.handle(if_id, byte_reader{content});
    }
    // An id without an entry is ignored, not an error, so new kinds of reports don't lead to a
    // restart.
    return 0;
}

// Ask this before wsm_frame_confirm(), which treats an id it doesn't know as a single confirm.
bool wsm_is_frame_confirm(std::uint16_t message)
{
    return message == WSM_TX_CONFIRM || message == WSM_MULTI_TX_CONFIRM ||
           message == WSM_MULTI_TX_RATE_CONFIRM;
}

int wsm_frame_confirm(std::uint16_t message, byte_span content)
{
    if (message == WSM_MULTI_TX_RATE_CONFIRM) {
        arvo_rate_report(content);
        return 0;
    }
    byte_reader in{content};
    std::uint32_t count = message == WSM_MULTI_TX_CONFIRM ? in.le32() : 1;
    if (count == 0)
        return ARVO_EINVAL;
    // Records are passed on as they are read. With a count of 3 but only 40 bytes after it, two
    // frames are confirmed before the third read fails and the error is returned.
    for (; count > 0; --count) {
        byte_span record = in.bytes(confirm_size);
        if (in.failed())
            return ARVO_EINVAL;
        arvowifi_tx_confirm(record);
    }
    return 0;
}

void wsm_indications_reset()
{
    firmware = {};
}

// Returns at once if the report is already in, otherwise looks again after each tick, up to
// startup_ticks. A refused startup looks the same as none. Call it from another thread than the
// one that handles indications, or the report can't arrive meanwhile.
bool wsm_wait_for_startup()
{
    for (std::uint32_t ticks = 0; ticks < startup_ticks && !firmware.is_ready; ++ticks)
        tx_thread_sleep(1);
    return firmware.is_ready;
}

const char *wsm_firmware_version()
{
    // Points into firmware.version, so don't keep it across a reset or another startup report.
    // Before the first report it is an empty string.
    return firmware.version.c_str();
}
