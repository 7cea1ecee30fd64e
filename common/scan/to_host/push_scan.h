// push_scan.h: asks the program on the computer at the USB cable to scan, with the settings that
// the user has chosen at the panel. The program then opens a session as usual.
#pragma once

#include <cstdint>

// As it is sent. The host's program knows what the numbers mean.
struct push_scan_cmd_t {
    std::uint8_t command = 'V';
    std::uint8_t resolution;     // 0 to 3
    std::uint8_t color;          // 0 to 2
    std::uint8_t document_size;  // 0 to 9
    std::uint8_t file_format;    // 0 to 2
    std::uint8_t source;         // 0 flatbed, 1 feeder, 2 whichever has paper
    std::uint8_t multi_page;     // 1: the user lays down page after page
};
static_assert(sizeof(push_scan_cmd_t) == 7);

// Returns 0, or -1 when a value is out of its range or there is no computer.
int usb_push_scan(const push_scan_cmd_t &wanted);

// Whether the pages of the flatbed follow each other in one job. Holds until the job ends, or until
// it is cleared because the host hasn't answered.
bool scanapp_is_push_multipage();
void scanapp_clear_push_multipage();
