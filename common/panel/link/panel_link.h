// panel_link.h: the serial link to the panel's controller, which has the display, the lamps and the
// keys. The thread "ui_pnl_spi_task" sends what has changed, and reads keys.
#pragma once

#include <array>
#include <cstdint>
#include <span>

// The display's lines, each 16 rows high: two pages of 128 bytes. A byte is a column of eight
// pixels, the lowest bit on top.
constexpr unsigned panel_line_count = 2;
constexpr unsigned panel_line_size = 256;
using panel_line_pixels = std::array<std::uint8_t, panel_line_size>;

void panel_link_init();

// Has the line sent, when it differs from the one sent last.
void panel_link_show(unsigned line, const panel_line_pixels &pixels);

// The lamps' states: see common/panel/lamps/panel_lamps.h.
constexpr unsigned panel_lamp_count = 8;
using panel_lamp_states = std::array<std::uint8_t, panel_lamp_count>;
void panel_link_light(const panel_lamp_states &states);

// Asks for the version of the controller's firmware, which is "d.d.d.d", or empty until it answers.
void panel_version_request();
const char *panel_fw_version_text();

// The printer's firmware is being written: the link rests until the restart.
void panel_link_stop_for_upgrade();
bool panel_link_is_stopped();

// Sends both lines at once from the caller's thread, for messages while the link rests.
void panel_link_show_direct(const panel_line_pixels &top, const panel_line_pixels &bottom);

// Brings new firmware to the controller, which then needs a restart of the printer. Returns false
// when it takes none, or stops to answer.
bool panel_link_update(std::span<const std::uint8_t> image);
