// http_client_absent.cpp: the printer has no client for such servers yet.
#include "common/panel/menus/http_client.h"

int http_client_get_config()
{
    return -1;
}

int http_client_start_upgrade()
{
    return -1;
}

http_download_state http_download_firmware()
{
    return http_download_failed;
}
