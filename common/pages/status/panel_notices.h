// panel_notices.h: what pages and reports tell and ask the control panel, which defines these.
#pragma once

#include <cstddef>
#include <cstdint>

enum tray_paper_change : std::uint8_t {
    tray_paper_unchanged,
    tray_paper_put_in,
    tray_paper_taken_out,
};

// Tells the panel of a change, or with tray_paper_unchanged that the user has seen the last one.
void ui_tray_paper_sts_change_notify(tray_paper_change change);

// Copies the version of the panel controller's firmware, such as "1.5.0.0"; empty until the
// controller has told it.
constexpr std::size_t panel_version_size = 8;  // with the ending zero
void ui_get_panel_fw_version(char (&version)[panel_version_size]);
