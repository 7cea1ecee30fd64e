#include "common/network/wifi/w5j2/firmware/w5j2_firmware_image.h"

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/firmware_image.h"

namespace {

constexpr std::uint32_t download = 1, download_last = 4;
constexpr std::size_t header_size = 16, most_data = 600;

}  // namespace

const std::array<std::uint8_t, w5j2_firmware_size> &w5j2_firmware_image()
{
    static const auto image = [] {
        std::array<std::uint8_t, w5j2_firmware_size> made;
        std::uint32_t address = 0;
        for (std::span<std::uint8_t> rest{made}; !rest.empty();) {
            std::size_t length = std::min(rest.size() - header_size, most_data);
            std::span<std::uint8_t> data = rest.subspan(header_size, length);
            firmware_fill(data, address);
            bool is_last = header_size + length == rest.size();
            byte_writer header{rest};
            header.le32(is_last ? download_last : download);
            header.le32(address);
            header.le32(static_cast<std::uint32_t>(length));
            header.le32(firmware_crc(data));
            address += static_cast<std::uint32_t>(length);
            rest = rest.subspan(header_size + length);
        }
        return made;
    }();
    return image;
}
