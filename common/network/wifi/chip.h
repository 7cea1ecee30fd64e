// chip.h: what the Wi-Fi layer asks of the driver of a Wi-Fi module, as one record.
//
// A driver fills the record and hands it over with wifi_chip_attach() when its module has started,
// and takes it back with wifi_chip_detach() when that has gone. The threads of the Wi-Fi layer, and
// those that ask it something, call the entries, which may wait. Only is_connected() must not,
// since wifi_intf_rx() asks it in the driver's own thread. While a call runs, wifi_chip_detach()
// waits, after forget(). Entries that a module has no use for stay null: the layer does without.
//
// `vif` is WIFI_INTF_STA or WIFI_INTF_UAP. Where nothing else is said, an int is 0, or another
// number for a failure. What a driver reports by itself goes through interface/wifi_driver.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/network/wifi/settings/wifi_records.h"

enum arvo_key_management : std::uint16_t {
    ARVO_KEYS_WEP_OR_NONE = 1,
    ARVO_KEYS_WPA = 4,
    ARVO_KEYS_WPA2 = 0x80,
    ARVO_KEYS_WPA_OR_WPA2 = 0x100,
};
enum arvo_authentication : std::uint16_t {
    ARVO_AUTH_NONE = 0,
    ARVO_AUTH_WEP_OPEN = 1,
    ARVO_AUTH_WEP_SHARED = 0x200,
};

// How a network is secured, in the words of the ARVO2100's driver:
//
//     security          key_management          authentication         key
//     open              ARVO_KEYS_WEP_OR_NONE   ARVO_AUTH_NONE         none
//     WEP, open         ARVO_KEYS_WEP_OR_NONE   ARVO_AUTH_WEP_OPEN     none, or the WEP key
//     WEP, shared key   ARVO_KEYS_WEP_OR_NONE   ARVO_AUTH_WEP_SHARED   the WEP key
//     WPA               ARVO_KEYS_WPA           ARVO_AUTH_NONE         the passphrase
//     WPA2              ARVO_KEYS_WPA2          ARVO_AUTH_NONE         the passphrase
//     WPA or WPA2       ARVO_KEYS_WPA_OR_WPA2   ARVO_AUTH_NONE         the passphrase
struct wifi_credentials {
    arvo_key_management key_management;
    arvo_authentication authentication;
    char key[65];
    std::uint8_t key_length;  // a WEP key may hold zeros
};

struct wifi_uap_station {
    std::uint8_t mac_addr[6];
    std::uint8_t power_save;  // not 0 while it dozes
    std::int8_t rssi;         // in dBm
};
struct wifi_uap_station_list {
    std::uint16_t count;
    wifi_uap_station stations[16];
};
static_assert(sizeof(wifi_uap_station_list) == 130);  // as the W5J2's driver fills it

enum wifi_register_type : std::uint8_t {
    WIFI_REG_MAC = 1,
    WIFI_REG_BBP = 2,  // baseband
    WIFI_REG_RF = 3,
    WIFI_REG_AUX = 5,  // auxiliary
};

constexpr std::uint8_t wifi_custom_ies = 4;           // see set_custom_ie()
constexpr std::size_t wifi_power_limits_size = 2048;  // see get_power_limits()

struct wifi_chip {
    // --- settings. The ARVO2100's are in arvo2100/apply, and use the entries of the next group.
    // The driver may go while these two run.

    void (*apply_station)();
    void (*apply_access_point)();

    // --- interfaces. turn_on() and turn_off() may only begin; is_up() tells when it is done.

    int (*turn_on)(std::uint8_t vif);
    int (*turn_off)(std::uint8_t vif);
    bool (*is_up)(std::uint8_t vif);
    // Begins to join. The result comes as a station state and a link event.
    int (*join)(const char *ssid, const wifi_credentials &credentials);
    int (*create_access_point)(const char *ssid, const wifi_credentials &credentials,
                               std::uint8_t channel, bool hidden);
    int (*get_mac_addr)(std::uint8_t vif, std::uint8_t *six_bytes);

    // --- scans. `found` is zeroed. With a name, the scan asks for that network, which may be
    // hidden. Returns 0 when the list is complete. It need not be sorted.

    int (*scan)(const char *ssid, scan_info &found);
    // Scans for an ad hoc network of that name, other than the one that the station is in.
    bool (*finds_ad_hoc)(const char *ssid);

    // --- frames. The layer takes some for an interface only while can_send() is true. While
    // is_busy(), it keeps them, and calls run(), in which a driver without a thread does its work.
    // send() returns 0 when the driver has taken the frame, and it calls wifi_intf_tx_done() when
    // that is no longer needed, perhaps before it returns.

    bool (*can_send)(std::uint8_t vif);
    bool (*is_busy)(std::uint8_t vif);
    int (*send)(std::uint8_t vif, std::uint8_t *frame, int length, void *context);
    void (*run)();
    // The groups whose frames are wanted: Ethernet addresses, six bytes each, without gaps.
    int (*set_multicast)(std::uint8_t vif, const std::uint8_t *addresses, unsigned count);

    // --- questions. Those that return an int give 0, or -1 when there is no connection.

    bool (*is_connected)(std::uint8_t vif);  // data may pass
    int (*get_bssid)(std::uint8_t *six_bytes);
    int (*get_signal)(std::int32_t *dbm);
    int (*get_rate)(std::uint32_t *bits_per_second);
    int (*get_stations)(wifi_uap_station_list *list);  // of the printer's own network

    // --- Wi-Fi Protected Setup

    // Begins; without a PIN, as if a button had been pressed. With a name, the station joins only
    // that network (the ARVO2100 joins any). The driver reports the end with wps_ended(), unless
    // this returns an error. It may return only then, if it asks wps_check_msg_queue() meanwhile.
    int (*start_wps)(std::uint8_t vif, const char *ssid, const char *pin);
    int (*cancel_wps)(std::uint8_t vif);

    // --- the end

    // Comes before the driver goes: whoever waits for the module must return.
    void (*forget)();

    // --- for service

    // The firmware's version. `extended` asks the W5J2 for another text, "VersionEx".
    int (*get_version)(bool extended, char *text, std::size_t size);
    // `type` is a wifi_register_type.
    int (*read_register)(std::uint32_t type, std::uint32_t offset, std::uint32_t *value);
    int (*write_register)(std::uint32_t type, std::uint32_t offset, std::uint32_t value);
    int (*get_tx_power)();  // in dBm, or a negative number
    // Unless it is fixed, the module chooses the power. `disabled` switches the radio off.
    int (*set_tx_power)(int dbm, int fixed, int disabled);
    // Fills up to wifi_power_limits_size bytes.
    int (*get_power_limits)(std::uint8_t *limits);
    int (*set_power_limits)(std::uint8_t region);  // such as wifi_region_us
    // Puts an element of up to 256 bytes into those frames of the printer's own network that the
    // mask names. With a mask of 0 and the same bytes, the element goes. `index` is below
    // wifi_custom_ies.
    int (*set_custom_ie)(std::uint8_t index, std::uint16_t mask, const std::uint8_t *bytes,
                         std::uint16_t length);
    // Returns -1 if that index has none.
    int (*get_custom_ie)(std::uint8_t index, std::uint16_t *mask, std::uint16_t *length);
};

// The module has started and answers: the settings are applied, and waiting requests begin. The
// record must stay until wifi_chip_detach().
void wifi_chip_attach(const wifi_chip &chip);
// The module has gone. When this returns, no entry is running or will be called.
void wifi_chip_detach();

// Keeps the attached module's driver from going while it is asked:
//
//     if (wifi_chip_use chip; chip->get_signal)
//         chip->get_signal(&dbm);
//
// Without a module all entries are null.
class wifi_chip_use {
public:
    wifi_chip_use();
    ~wifi_chip_use();
    wifi_chip_use(const wifi_chip_use &) = delete;
    wifi_chip_use &operator=(const wifi_chip_use &) = delete;

    const wifi_chip *operator->() const { return chip_; }
    const wifi_chip &operator*() const { return *chip_; }

private:
    const wifi_chip *chip_;
};

// Switches an interface on or off, and waits until it is. Returns false when the module doesn't
// follow within 10 s, or has gone. One without turn_on() never follows.
bool wifi_chip_switch(std::uint8_t vif, bool on);

// Calls an entry, or answers -1 when the module has none.
template <typename... Parameters, typename... Arguments>
int wifi_chip_call(int (*wifi_chip::*entry)(Parameters...), Arguments... arguments)
{
    wifi_chip_use chip;
    auto function = (*chip).*entry;
    return function ? function(arguments...) : -1;
}
