// push_scan.h: asks the program on the computer at the USB cable to scan, with the settings that
// the user has chosen at the panel. The program then opens a session as usual.
#pragma once

#include <cstdint>

#include "common/pages/settings/panel_scan.h"
#include "common/scan/to_file/scan_to_file.h"

enum push_scan_source : std::uint8_t {
    push_scan_flatbed,
    push_scan_feeder,
    push_scan_automatic,  // the feeder when it has paper, but the flatbed for a card
};

constexpr std::uint8_t push_scan_command = 'V';

// What the user wants, in the layout in which the command is sent. push_scan_automatic is replaced
// first, and without paper in the feeder, legal and folio then become the whole glass.
struct push_scan_cmd_t {
    std::uint8_t command = push_scan_command;
    scan_resolution_index resolution;
    scan_file_color color;
    scan_file_size document_size;
    scan_file_type file_format;
    push_scan_source source;
    std::uint8_t multi_page;  // 1: the user lays down page after page
};
static_assert(sizeof(push_scan_cmd_t) == 7);

// Returns 0, or -1 when a value is out of its range, memory is short or there is no computer.
int usb_push_scan(const push_scan_cmd_t &wanted);

// Whether the user has chosen `multi_page` for the scan. Holds until the job ends or gets no
// further page, or until it is cleared because the host hasn't answered.
bool scanapp_is_push_multipage();
void scanapp_clear_push_multipage();
