// host_command.h: commands of Wi-Fi Direct, which go to the module as they are.
//
//     length of the buffer (4) | code (2) | size from the code on (2) | 0 (2) | result (2) | body
//
// The answer comes in the same buffer.
#pragma once

#include <optional>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"

enum wfd_action : std::uint16_t { WFD_GET, WFD_SET };

// The interface that takes the commands. The printer has none of this name, so all of them fail.
constexpr char wfd_interface[] = "wfd0";
constexpr std::size_t wfd_largest_command = 5120;  // all of the buffer

struct wfd_answer {
    std::uint16_t code;    // the command's
    std::uint16_t result;  // 0: done
    std::vector<std::uint8_t> body;
};
// Nothing when the command can't be sent, or when its answer is longer than both the command and
// `largest`, which counts the whole buffer. Waits for the answer.
std::optional<wfd_answer> wifidirect_send_hostcmd(wfd_command code, byte_span body,
                                                  std::size_t largest = wfd_largest_command);
