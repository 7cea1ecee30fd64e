// wsd_scan_settings.h: what the scanner has to do for a ticket.
#pragma once

#include <memory>

#include "common/scan/settings/scanvar.h"

struct wsd_scan_ticket;

struct scanvar_deleter {
    void operator()(scanvar *settings) const { scanvar_delete(settings); }
};
using scanvar_owner = std::unique_ptr<scanvar, scanvar_deleter>;

// Makes the settings for a valid ticket. Even so, the scanner may be unable to do what it says,
// such as a region of a few pixels: see scanvar_is_fit(). Null when no more settings can be made.
scanvar_owner wsd_scanapp_set_scan_params(const wsd_scan_ticket &ticket);
