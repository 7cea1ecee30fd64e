// http_client.h: looks for newer firmware on the user's own server, and stores it when asked to.
//
// Both requests return at once: 0, or -1 when they are refused, since two others wait already or
// for the reasons below. What happens to the firmware is also reported to the observers of
// burn_flash.h.
#pragma once

#include <cstdint>

enum http_config_state : std::uint32_t {
    http_config_downloading,
    http_config_done,
    http_config_failed,
};

// Asks what the server offers, and forgets the last answer. OID_HTTPC_UPGRADE_CFG_DOWNLOADED then
// gives the state above, and OID_HTTPC_UPGRADE_NEED_EXEC gives 1 when the offer is newer than the
// running and the stored firmware.
int http_client_get_config();

enum http_download_state : std::uint8_t {
    http_download_idle,
    http_download_runs,
    http_download_done,  // and on its way into the flash
    http_download_failed,
};

// Downloads and stores what is newer. Refused without a newer offer, and during a download.
int http_client_start_upgrade();
// Returns how far the download is.
http_download_state http_download_firmware();

void http_client_init();
