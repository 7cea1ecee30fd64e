#include "program/port_claim.h"

#include <cstdlib>
#include <fcntl.h>
#include <sstream>
#include <string>
#include <unistd.h>

#include <sys/socket.h>
#include <sys/un.h>

namespace {

// The descriptors of the claims from before a firmware reset.
constexpr const char *restart_variable = "PRINTER_RESTARTED_WITH_CLAIMS";

std::string claims;  // descriptors, each with a space before it

}  // namespace

bool port_claim(std::uint16_t number, const std::function<bool()> &listen)
{
    // A name that belongs to the network namespace, as the port does, and goes with its last
    // descriptor. Nobody connects to it.
    sockaddr_un name{.sun_family = AF_UNIX};
    std::string text = "printer-port-" + std::to_string(number);
    text.copy(name.sun_path + 1, sizeof name.sun_path - 1);
    int claim = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (bind(claim, reinterpret_cast<sockaddr *>(&name), sizeof name) == 0 && listen()) {
        claims += " " + std::to_string(claim);
        return true;
    }
    close(claim);
    return false;
}

void port_claims_prepare_restart()
{
    if (const char *earlier = std::getenv(restart_variable))
        claims += earlier;
    std::istringstream descriptors{claims};
    for (int claim; descriptors >> claim;)
        fcntl(claim, F_SETFD, 0);
    setenv(restart_variable, claims.c_str(), true);
}
