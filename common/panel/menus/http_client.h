// http_client.h: the client of the server that offers newer firmware. Both requests return at once.
#pragma once

#include <cstdint>

// Asks what the server offers. The answer comes as OID_HTTPC_UPGRADE_CFG_DOWNLOADED and
// OID_HTTPC_UPGRADE_NEED_EXEC.
int http_client_get_config();
// Downloads and stores it. Not 0: refused.
int http_client_start_upgrade();

enum http_download_state : std::uint8_t {
    http_download_idle,
    http_download_runs,
    http_download_done,
    http_download_failed,
};
http_download_state http_download_firmware();
