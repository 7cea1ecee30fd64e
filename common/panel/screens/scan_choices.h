// scan_choices.h: how the panel's scans are made and where they go.
//
// The settings are stored in the block "SCAN". The destination is for the next scan only, and
// forgotten when the printer sleeps, or when its entry in the address book has changed.
#pragma once

#include <cstdint>

#include "common/pages/settings/panel_scan.h"
#include "common/scan/to_file/scan_to_file.h"
#include "common/scan/to_host/push_scan.h"

// The values are those of panel_scan.h.
struct ui_scan_config_t {
    std::uint8_t ImageSource = push_scan_automatic;  // for scans to the computer
    std::uint8_t colorMode = scan_in_color;
    std::uint8_t docsize = scan_a4;
    std::uint8_t reserved_3 = 0;
    std::uint32_t dpi = scan_300_dpi;  // a scan_resolution_index
    std::uint8_t FileFormat = scan_pdf;
    std::uint8_t reserved_9 = 0;
    std::uint16_t MaxMailSize = 10240;  // in kilobytes
    std::uint32_t reserved_word = 30;   // a quality of JPEG, which nothing reads
    std::uint8_t reserved_flag = 1;
    std::uint8_t mergescan = 0;  // not in use: see scan_choices_t::merges
    std::uint16_t reserved_18 = 0;
};
static_assert(sizeof(ui_scan_config_t) == 20);

enum scandesttype_t : std::uint8_t { scan_to_pc, scan_to_ftp, scan_to_email, scan_to_group };

const ui_scan_config_t &ui_scan_config();
void ui_scan_config_set(std::uint8_t ui_scan_config_t::*field, std::uint8_t value);
void ui_scan_config_set_dpi(std::uint32_t index);

struct scan_choices_t {
    bool merges = false;  // several pages into one file
    scandesttype_t destination = scan_to_pc;
    // Of a mailbox or server: a copy of its entry in the address book.
    scan_destination address;
};
extern scan_choices_t scan_choices;

// Merged pages for a computer are always PDF, and so is everything merged without a feeder.
bool scan_must_be_pdf();
scan_format scan_format_of_next();
// The same, and the size that is chosen, by the names of the scanning services.
scan_file_type scan_file_type_of_next();
scan_file_size scan_file_size_of_next();

// Says so when the group that is chosen has no members, and returns whether it did.
bool scan_warn_of_empty_group();

// Begins a scan to any of the destinations, as START does. Does nothing while a job runs or the
// engine warms up. Otherwise it says what is wrong when no scan begins.
void start_pushscan();

// Loads the settings.
void mfp_uiapp_scan_config_init();
