// http_scan_exif.h: the Exif segment of a scanned picture, which names the printer.
#pragma once

#include <string>
#include <string_view>

// The payload of the JPEG file's APP1 segment: at most 256 bytes, for which long names are cut.
std::string http_scan_make_exif(std::string_view manufacturer, std::string_view model);
