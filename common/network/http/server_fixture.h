// server_fixture.h: the web server on the loopback, with nothing else of the network.
#pragma once

#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/network/http/client_fixture.h"
#include "common/network/http/http.h"
#include "common/network/http/http_login.h"
#include "common/network/http/http_reply.h"
#include "common/settings/oid/oid.h"
#include "common/system/platform/platform.h"
#include "common/system/power/pwr_mgr.h"
#include "testing/board_fixture.h"
#include "testing/settings_store.h"

// `start_more` starts other services, before their threads are released.
inline void start_web_server(const std::function<void()> &start_more = [] {})
{
    cmd_init();
    pwr_mgr_init_objects();
    sys_init_create_flags();
    start_platform();
    oid_controller_init();
    start_loopback();
    http_init();
    start_more();
    SysInitDone(0);  // releases the threads
}

// An event resource that answers with the request's body.
inline void echo_resource(http_request_t request, http_resource_event_t event, void *)
{
    if (event != http_event_request)
        return;
    if (auto body = http_read_all(request, 1'000'000))
        http_reply(request, http_ok, http_plain_text, *body);
}

inline std::chrono::milliseconds board_time()
{
    return std::chrono::milliseconds{tx_time_get() * TX_MSEC_PER_TICK};
}
