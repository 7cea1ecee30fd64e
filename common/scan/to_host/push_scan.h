// push_scan.h: asks the program on the computer at the USB cable to scan, with the settings that
// the user has chosen at the panel. The program then opens a session as usual.
#pragma once

#include <cstdint>

enum push_scan_source : std::uint8_t {
    push_scan_flatbed,
    push_scan_feeder,
    push_scan_automatic,  // the feeder when it has paper
};

// As it is sent. Colours, sizes and formats are numbered as in common/scan/to_file/scan_to_file.h.
struct push_scan_cmd_t {
    std::uint8_t command = 'V';
    std::uint8_t resolution;     // 0 to 3, for 75, 150, 300 and 600 dpi
    std::uint8_t color;          // a scan_file_color
    std::uint8_t document_size;  // a scan_file_size
    std::uint8_t file_format;    // a scan_file_type
    std::uint8_t source;         // a push_scan_source
    std::uint8_t multi_page;     // 1: the user lays down page after page
};
static_assert(sizeof(push_scan_cmd_t) == 7);

// Returns 0, or -1 when a value is out of its range, memory is short or there is no computer.
int usb_push_scan(const push_scan_cmd_t &wanted);

// Whether the user has chosen `multi_page` for the scan. Holds until the job ends or gets no
// further page, or until it is cleared because the host hasn't answered.
bool scanapp_is_push_multipage();
void scanapp_clear_push_multipage();
