#include "common/scan/to_host/scan_wire.h"

#include <algorithm>

#include "common/scan/manager/scan_messages.h"
#include "common/scan/settings/scancap.h"

namespace {

constexpr std::string_view siq_end = "#END-OF-FILE-FOR-USB";
constexpr std::size_t longest_line_end = 2;

}  // namespace

scan_data_info_t scan_wire_describe(const scan_page_size &size, const scan_rows &strip,
                                    std::uint32_t row)
{
    const auto bits = static_cast<std::int32_t>(size.bits_per_pixel);
    return {.data_type = strip.type,
            .row = row,
            .rows = strip.rows,
            .bytes_per_pixel = bits >= 8 ? bits / 8 : -bits,
            .pixels = std::min(size.pixels, size.padded_pixels),
            .padded_pixels = size.padded_pixels};
}

std::uint32_t scan_wire_image_bytes(const scan_data_info_t &info)
{
    const std::uint32_t pixels = info.rows * info.padded_pixels;
    if (info.bytes_per_pixel >= 0)
        return pixels * static_cast<std::uint32_t>(info.bytes_per_pixel);
    return pixels * static_cast<std::uint32_t>(-info.bytes_per_pixel) / 8;
}

std::string scan_wire_platform_string(const scancap &scanner)
{
    auto line = [](std::string_view name, bool is_there) {
        return std::string{name} + (is_there ? ": 1\r\n" : ": 0\r\n");
    };
    return "endian: LSB\r\n" + line("adf", scanner.has_adf) + line("flatbed", scanner.has_flatbed);
}

bool scan_wire_is_siq_file(std::string_view received)
{
    return received.starts_with(scan_wire_siq_start);
}

bool scanapp_find_siq_end(std::string_view received)
{
    for (std::size_t after = 0; after <= std::min(longest_line_end, received.size()); ++after) {
        if (received.substr(0, received.size() - after).ends_with(siq_end))
            return true;
    }
    return false;
}
