// net_app.h: one thread, "netApp", for the small network services (mDNS, SLP, SNTP ...).
//
// A service registers during start-up. Its init function runs in that thread once the interfaces
// exist and all services have started; so do the messages that it sends itself from timers, socket
// callbacks and interface events. No two of these functions ever run at the same time.
#pragma once

#include <cstdint>

// Either may be null. What the three values mean is up to the service.
struct net_app_func_table {
    void (*init)() = nullptr;
    void (*message)(std::uint32_t value1, std::uint32_t value2, std::uint32_t value3) = nullptr;
};

using net_app_handle_t = struct app_ctxt_t *;

// The table is copied; the name must stay. Init functions run newest first; a service that
// registers after they have run only gets messages. Without memory no handle is written.
void net_app_register(const char *name, const net_app_func_table *func_table,
                      net_app_handle_t *hndl);

// Never waits: when 40 messages are pending, this one is logged and lost.
void net_app_send_msg(net_app_handle_t hndl, std::uint32_t value1, std::uint32_t value2,
                      std::uint32_t value3);

// Starts the thread, and returns when the init functions have run. If they take more
// than five seconds together, the firmware halts. The interface manager calls this once.
void net_app_init();

// The product defines this: it starts the network's channels, ports and helpers. Runs in "netApp",
// after the init functions and before the first message.
void net_app_start_services();
