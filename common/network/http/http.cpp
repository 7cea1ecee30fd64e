/*
 * Starts the parts of the web server in order and gives the console its commands for the password
 * and the status. The commands keep no state: they ask the login, the registry and the listener
 * each time.
 */
#include "common/network/http/http.h"

#include <cstring>

#include "common/base/shell/cmd.h"
#include "common/network/http/context.h"
#include "common/network/http/http_login.h"
#include "common/network/http/listener.h"
#include "common/network/http/registry.h"
#include "common/network/http/tls/certificate_manager.h"
#include "ports/openssl/openssl_port.h"

namespace {

int run_password(int argc, char **argv)
{
    // The length is checked here so that a password that is too long shows the usage, not a
    // failure to store it.
    if (argc != 2 || std::strlen(argv[1]) > http_longest_password)
        return CMD_USAGE_ERROR;
    if (http_set_password(argv[1], std::strlen(argv[1])) != 0) {
        cmd_printf("The password could not be stored.\n");
        return CMD_ERROR;
    }
    // Asks again, because an empty text has just removed the password.
    cmd_printf(http_has_password() ? "The password of \"admin\" is set.\n"
                                   : "There is no password now. The web site is read-only.\n");
    return CMD_OK;
}

int run_status(int, char **)
{
    cmd_printf("ports:");
    for (std::uint16_t port : http_registry_ports())
        cmd_printf(" %u", port);
    cmd_printf("\nconnections: %u of %u\n", http_listener_connections(), http_most_connections);
    cmd_printf("password: %s\n", http_has_password() ? "set" : "none");
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"http", "The web server", nullptr, nullptr, nullptr, cmd_harmless},
    {"http password", "Set the password of the web site's user \"admin\"", "<text>",
     "At most 32 bytes. Put it in braces if it holds blanks, \"$\" or \"[\".\n"
     "An empty one, {}, makes the site read-only.",
     run_password},
    {"http status", "Show the ports and the connections", nullptr, nullptr, run_status,
     cmd_harmless},
};

}  // namespace

// The listener comes after the parts that its clients' threads use: the contexts' lock, the
// registry, the login and the certificate.
void http_init()
{
    openssl_port_init();
    http_context::init();
    http_registry_init(http_listener_update_ports);
    http_login_init();
    cert_mgr_init();
    http_listener_init();
    cmd_register_all(commands);
}
