// The segment's bytes:
//
//     0   "Exif", 0, 0
//     6   the TIFF part, from which its offsets count, little-endian:
//           0   "II", 42 (16 bits), the directory's offset: 8 (32 bits)
//           8   the number of entries (16 bits)
//          10   each entry: tag, type (16 bits each), count, offset of the value (32 bits each)
//               the offset of the next directory: 0 (32 bits)
//               the texts with their terminators, in the order of the entries
#include "common/scan/to_browser/http_scan_exif.h"

#include <algorithm>
#include <cstdint>

namespace {

constexpr std::uint16_t ascii = 2;  // the type of a text
constexpr std::uint16_t image_description = 0x010E, make = 0x010F, camera_model = 0x0110;  // tags
constexpr std::size_t entry_size = 12;
constexpr std::size_t shortest_text = 5;  // a shorter value would stand in the entry itself
constexpr std::size_t longest_name = 80;

struct field {
    std::uint16_t tag;
    std::string_view text;
};

// Appends the value's low `count` bytes, the lowest first.
void append(std::string &bytes, std::uint32_t value, int count)
{
    for (int i = 0; i < count; ++i)
        bytes += static_cast<char>(value >> 8 * i);
}

}  // namespace

std::string http_scan_make_exif(std::string_view manufacturer, std::string_view model)
{
    const field fields[] = {
        {image_description, "Scanned image"},
        {make, manufacturer.substr(0, longest_name)},
        {camera_model, model.substr(0, longest_name)},
    };

    std::string tiff = "II", texts;
    append(tiff, 42, 2);
    append(tiff, 8, 4);
    append(tiff, std::size(fields), 2);
    const std::size_t texts_offset = tiff.size() + std::size(fields) * entry_size + 4;
    for (const auto &[tag, text] : fields) {
        const std::size_t count = std::max(text.size() + 1, shortest_text);
        append(tiff, tag, 2);
        append(tiff, ascii, 2);
        append(tiff, static_cast<std::uint32_t>(count), 4);
        append(tiff, static_cast<std::uint32_t>(texts_offset + texts.size()), 4);
        texts.append(text).append(count - text.size(), '\0');
    }
    append(tiff, 0, 4);
    return std::string{"Exif\0\0", 6} + tiff + texts;
}
