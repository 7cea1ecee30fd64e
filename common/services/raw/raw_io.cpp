/*
 * Runs the raw print and scan ports on the shared TCP service. Each port is described by a
 * constant definition, and a client that connects is given to `serve`, which looks at the first
 * bytes, turns web browsers away and lets a `socket_session` carry the rest in both directions. A
 * change of the print port's switch arrives through the interface hook, which has the service
 * check again whether it is enabled.
 */
#include "common/services/raw/raw_io.h"

#include <algorithm>
#include <string_view>

#include "common/network/interface/net_iface_vars.h"
#include "common/network/log/net_log.h"
#include "common/services/channels/socket_session.h"
#include "common/services/discovery/mdns/mdns.h"
#include "kits/tcpip/sockets.h"

namespace {

tcp_service print_service, scan_service;

// Any web page can have its reader's browser send a form here, with a job in it that begins after
// the header. No print data begins as a browser's request does: with a method, or a TLS record.
bool is_from_browser(std::string_view start)
{
    using namespace std::string_view_literals;
    // No entry is longer than the five bytes that `serve` looks at, which is why "OPTIONS" is cut.
    constexpr std::string_view requests[] = {"POST "sv, "GET "sv, "HEAD "sv, "OPTIO"sv,
                                             "\x16\x03"sv};
    return std::ranges::any_of(requests, [=](auto request) { return start.starts_with(request); });
}

// Clients are accepted when their first data has come (net_listen.h), so this needn't wait for it.
template <pipe_type type>
void serve(tcp_client &client)
{
    char start[5];
    // Peeking leaves the bytes in the socket, so that the session reads the stream from its
    // beginning.
    int length = tfRecv(client.socket, start, sizeof start, TM_MSG_PEEK | TM_MSG_DONTWAIT);
    if (length <= 0)
        return;
    if (is_from_browser({start, static_cast<std::size_t>(length)})) {
        LOG_LINE(net_log_raw_io, LOG_NOTICE, "RAW_IO: refused a web browser on socket %d\n",
                 client.socket);
        return;
    }
    LOG_LINE(net_log_raw_io, LOG_DEBUG, "RAW_IO: data on socket %d\n", client.socket);
    if (!socket_session{client, {.type = type, .sends_answers = true}}.run())
        LOG_LINE(net_log_raw_io, LOG_ERR, "RAW_IO: no memory for a session\n");
}

bool printing_is_enabled()
{
    // Stays false, and the port closed, if the call sets nothing.
    bool enabled = false;
    net_iface_get_var_raw_io_enabled(net_iface_main_index(), &enabled);
    return enabled;
}

constexpr tcp_service_definition print_port{.name = "netRawPrint",
                                            .client_thread_name = "Raw print client",
                                            .port = net_raw_print_port,
                                            .most_clients = net_io_most_print_clients,
                                            .is_enabled = printing_is_enabled,
                                            .place = &host_places::print_connection,
                                            .serve = serve<e_Print>};

// Has no switch of its own: it is open whenever there is a main interface.
constexpr tcp_service_definition scan_port{.name = "netRawScan",
                                           .client_thread_name = "Raw scan client",
                                           .port = net_raw_scan_port,
                                           .most_clients = net_io_most_scan_clients,
                                           .is_enabled = [] { return net_iface_main_index() != 0; },
                                           .place = &host_places::scan_connection,
                                           .serve = serve<e_Scan>};

}  // namespace

void net_raw_print_init()
{
    print_service.start(print_port);
    // From here on a change of the switch reaches the service without a restart.
    net_iface_set_raw_io_hook(net_raw_io_update_iface);
}

void net_raw_scan_init()
{
    scan_service.start(scan_port);
}

void net_raw_io_update_iface(unsigned)
{
    print_service.update();
    mdns_force_reregistration();
}
