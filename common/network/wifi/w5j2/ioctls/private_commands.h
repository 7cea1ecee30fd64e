// private_commands.h: the private commands of the station "dlan0", which read and change what the
// wireless extensions have no request for.
//
// A command has a number, or shares it with its family and has a sub-command of its own. Its row in
// private_commands.cpp says what it accepts, which request it makes of the driver's core, and where
// the values stand in that. Arguments and reply share the caller's buffer, and
// `request.data.length` counts them in units of the command's type.
//
// wosl_private_request() (../card/card.h) carries a command out.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/ioctls/command_names.h"

// --- the rows

// A value in a request, or `count` values side by side.
struct command_field {
    std::uint16_t at;                         // its place, as in dlan_request_rec::get()
    std::uint8_t width;                       // 1, 2 or 4 bytes
    bool (*accepts)(std::int32_t) = nullptr;  // null: any value
    std::uint8_t count = 1;
    std::int32_t missing = 0;  // sent when the caller gives fewer values
};

// When the caller gets the values back: only when it has asked for them, or after a set too.
enum class command_reply : std::uint8_t { after_get, always };

struct command_values {
    // For `most`: a set may have any number of values, and those without a field are ignored.
    static constexpr std::uint8_t any_count = 0xFF;

    // How many values a set may have. For run_record(): how many bytes the caller's record may
    // have, while the only field is the core's record.
    std::uint8_t least = 0, most = 0;
    // A get has only the first values, which say what it reads and aren't in the reply.
    std::uint8_t address_fields = 0;
    command_reply reply = command_reply::after_get;
};

struct private_command {
    std::uint32_t number;
    std::uint16_t sub;  // 0: the command has the number for itself
    const char *name;   // empty: it isn't among the described ones
    int (*run)(dlan_interface &iface, wireless_request &request, const private_command &command);

    // For commands that become a request of the core:
    wlan_request core_command{};
    command_field fields[7] = {};
    command_values values{};
    // What the command always does, whatever the caller gives. Without it, the number of values
    // decides.
    std::optional<dlan_op> action{};
    // The errors for a value that isn't accepted, and for a set that the core or the module
    // refuses.
    int out_of_range = -EINVAL, set_failed = -EFAULT;
};

// Checks the values, passes them to the core, and replies with what that has left in the fields.
int run_value_command(dlan_interface &iface, wireless_request &request,
                      const private_command &command);

// The command with this name, which must be in the table.
const private_command &wosl_private_command(std::string_view name);

// The descriptions of the station's commands.
std::vector<wireless_command_name> wosl_private_command_names();
