// panel_update.h: new firmware for the panel's controller, which a host sends behind the service
// command acl_panel_update:
//
//   length (32 bits, least significant byte first)   the image   one parity byte
//
// An image begins with its version. After an update the panel rests until the printer is restarted.
#pragma once

#include <cstdint>
#include <span>

struct IOReg;

constexpr std::uint16_t acl_panel_update = 0xFF24;

// Asks at the panel whether to write new firmware. Returns 0 for START, and -1 for STOP or after
// two minutes without an answer.
int FW_update_confirm();
// The same, of firmware for the printer that waits on a server.
int FW_download_confirm();

// Reads length, image and parity, has the controller store the image, and shows what happens.
// Returns 1, or 0 when the image isn't whole, or the controller doesn't take it.
int pnl_fw_update(IOReg *pipe);
// The last step of it: brings the image to the controller. Returns false when that takes none, or
// stops answering.
bool panel_link_update(std::span<const std::uint8_t> image);

// Registers the command.
void panel_update_init();
