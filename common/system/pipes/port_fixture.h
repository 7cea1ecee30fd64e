// port_fixture.h: plays the connection manager's part for those who feed it, so that a test sees
// each read. One source of a test program may include it.
#pragma once

#include "common/system/pipes/connect_mgr.h"

// What was registered last.
static connmgr_port_t port;
static IOReg registered;
static int connections;

IOReg *connmgr_create_pipe(const connmgr_port_t *given)
{
    port = *given;
    return &registered;
}

int PipeConnect(IOReg *pipe, bool detect_gzip)
{
    connections += pipe == &registered && detect_gzip;
    return 0;
}

int connmgr_unregister_pipe(IOReg *pipe)
{
    connections -= pipe == &registered;
    return 1;
}
