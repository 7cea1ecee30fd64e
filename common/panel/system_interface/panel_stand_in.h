// panel_stand_in.h: what other modules tell and ask the control panel. The printer has no panel
// yet, so nothing follows from it.
#pragma once

#include <cstdint>

enum tray_paper_change : std::uint8_t {
    tray_paper_unchanged,
    tray_paper_put_in,
    tray_paper_taken_out,
};

inline void ui_tray_paper_sts_change_notify(tray_paper_change) {}

// The version of the panel controller's firmware; empty when there is none.
inline const char *ui_get_panel_fw_version()
{
    return "";
}
