// panel_link.h: the serial link to the panel's controller, which has the display, the lamps and the
// keys. The thread "ui_pnl_spi_task" sends what has changed, and reads keys.
#pragma once

#include <array>
#include <cstdint>

// The display's lines, each 16 rows high: two pages, the upper one first. A byte is a column of
// eight pixels, the lowest bit on top.
constexpr unsigned panel_line_count = 2;
constexpr unsigned panel_page_size = 128;
constexpr unsigned panel_line_size = 2 * panel_page_size;
using panel_line_pixels = std::array<std::uint8_t, panel_line_size>;
constexpr unsigned panel_cell_width = 8;  // in pixels

void panel_link_init();

// Has a line sent, if it has changed. 0 is the upper one.
void panel_link_show(unsigned line, const panel_line_pixels &pixels);

// The lamps' states: see common/panel/lamps/panel_lamps.h.
constexpr unsigned panel_lamp_count = 8;
using panel_lamp_states = std::array<std::uint8_t, panel_lamp_count>;
void panel_link_light(const panel_lamp_states &states);

// Asks for the version of the controller's firmware.
void panel_version_request();
// The answer, such as "1.5.0.0"; empty until it comes.
const char *panel_fw_version_text();

// New firmware for the controller is about to be written: until the restart, the link rests and the
// screens get no events.
void panel_link_stop_for_upgrade();
bool panel_link_is_stopped();

// Sends the lines from the caller's thread before it returns, also while the link rests.
void panel_link_show_direct(const panel_line_pixels &top, const panel_line_pixels &bottom);
