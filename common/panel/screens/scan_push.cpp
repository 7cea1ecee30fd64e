// scan_push.cpp: scans to the computer at the USB cable, which its program begins.
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/scan_start.h"
#include "common/scan/to_host/push_scan.h"

namespace {

// The scan_file_size of each scan_scope, and the scan_file_type of each scan_format, as numbers.
// scan_send.cpp has the same tables by name.
constexpr std::uint8_t host_document_sizes[] = {4, 0, 1, 2, 3, 5, 6, 7, 8};
constexpr std::uint8_t host_file_formats[] = {1, 0, 2};

}  // namespace

bool panel_scan_push()
{
    const ui_scan_config_t &chosen = ui_scan_config();
    return usb_push_scan({.resolution = static_cast<std::uint8_t>(chosen.dpi),
                          .color = chosen.colorMode,
                          .document_size = host_document_sizes[chosen.docsize],
                          .file_format = host_file_formats[scan_format_of_next()],
                          .source = chosen.ImageSource,
                          .multi_page = scan_choices.merges}) == 0;
}

void panel_scan_forget_push()
{
    scanapp_clear_push_multipage();
}
