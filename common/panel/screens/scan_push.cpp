// scan_push.cpp: scans to the computer at the USB cable, which its program begins.
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/scan_start.h"
#include "common/scan/to_host/push_scan.h"

// usb_push_scan() reports success as 0, which becomes true here. Size and format come from the
// ..._of_next() functions, so merged pages go out as PDF even if another format is stored.
bool panel_scan_push()
{
    const ui_scan_config_t &chosen = ui_scan_config();
    return usb_push_scan({.resolution = static_cast<scan_resolution_index>(chosen.dpi),
                          .color = scan_file_color{chosen.colorMode},
                          .document_size = scan_file_size_of_next(),
                          .file_format = scan_file_type_of_next(),
                          .source = push_scan_source{chosen.ImageSource},
                          .multi_page = scan_choices.merges}) == 0;
}

void panel_scan_forget_push()
{
    scanapp_clear_push_multipage();
}
