// wifi_driver.h: what the driver of a Wi-Fi module tells the Wi-Fi layer, and the buffers that it
// gets for received frames. Any thread may call. `vif` is WIFI_INTF_STA or WIFI_INTF_UAP.
#pragma once

#include <cstdint>

enum wifi_sta_state_t : std::uint8_t {
    WLAN_INACTIVE,
    WLAN_ADHOC,
    WLAN_WPS_RUNNING,
    WLAN_ASSOCIATING,
    WLAN_ASSOCIATED,
    WLAN_CONNECTED,  // with an IP address, or with traffic
    WLAN_WPS_ERROR,
    WLAN_BAD_KEY_ERROR,
    WLAN_SSID_NO_FOUND,
    WLAN_WPS_REGISTRAR_DEVICE_CONNECTING,  // a guest registers at the printer's own network
};
// Sets the station's state, and tells its observers when the link status changes (wifi_events.h).
void wifi_sta_set(wifi_sta_state_t state);

enum wifi_intf_link_event_t : std::uint8_t {
    WIFI_INTF_LINK_EVENT_DOWN_PENDING,
    WIFI_INTF_LINK_EVENT_DOWN,
    WIFI_INTF_LINK_EVENT_UP,
    WIFI_INTF_LINK_EVENT_RESET,  // another access point, perhaps of another network
};
// The station may pass data, or no longer.
void wifi_intf_sta_set_link_status(wifi_intf_link_event_t event);
// The printer's own network is on the air, or no longer.
void wifi_intf_uap_set_link_status(bool up);

// --- frames, as Ethernet frames without a checksum

// A buffer for a received frame: 1534 bytes from `*buffer` on, which is null when none is left.
// `*context` stands for the buffer in the next two functions.
void wifi_intf_get_rx_buffer(std::uint8_t **buffer, int *size, void **context);
void wifi_intf_free_rx_buffer(void *context);
// The layer owns the buffer from here on, whatever becomes of the frame.
void wifi_intf_rx(std::uint8_t vif, std::uint8_t *frame, int length, void *context);
// The frame that wifi_chip::send() took is no longer needed.
void wifi_intf_tx_done(std::uint8_t *frame, int length, void *context);
// The driver can take more frames: wifi_chip::is_busy() was true and no longer is.
void wifi_intf_tx_ready(std::uint8_t vif);
