/*
 * Turns a pixel format's number into a name for messages.
 */
#include "common/scan/buffers/scan_data_type.h"

#include <iterator>

const char *scan_data_type_name(std::uint32_t type)
{
    // Indexed by scan_data_type.
    static constexpr const char *names[] = {
        "",       "xrgb",   "planar", "red",  "green", "blue",  "mono", "hp1bpp",
        "hp2bpp", "hp4bpp", nullptr,  "rgbx", nullptr, nullptr, "rgb",
    };
    // Both numbers past the table and gaps within it, such as 10, end up as null.
    const char *name = type < std::size(names) ? names[type] : nullptr;
    return name ? name : "(unknown)";
}
