/*
 * Lists the functions that start the basic network services, as two constant tables for other code
 * to run.
 */
#include "common/network/start.h"

#include "common/network/email/smtp_settings.h"
#include "common/network/http/http.h"
#include "common/network/interface/net_iface.h"
#include "common/network/settings/service_settings.h"
#include "common/network/sntp/sntp.h"

namespace {

// clang-format off
constexpr void (*network_interface[])() = {
    [] { net_iface_init(); },  // in a lambda, since it returns a result
    net_iface_oids_init,
    net_service_settings_init,
    net_smtp_vars_init,
};

constexpr void (*network_server[])() = {
    net_sntp_init,
    http_init,
};
// clang-format on

}  // namespace

// A constexpr object is local to its file by default; the extern declarations in start.h make
// these two visible elsewhere.
constexpr start_table network_interface_services = network_interface;
constexpr start_table network_server_services = network_server;
