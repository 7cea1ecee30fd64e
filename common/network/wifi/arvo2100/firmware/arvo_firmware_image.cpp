#include "common/network/wifi/arvo2100/firmware/arvo_firmware_image.h"

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/firmware_image.h"

namespace {

constexpr std::string_view label = "ARVO2100 USB firmware";
constexpr std::size_t label_size = 128;
constexpr std::uint16_t version = 1523, api = 1060, build = 1, type = 2;
// Frames need no confirm; radio tests; the chip chooses the rate of repeated frames.
constexpr std::uint32_t capabilities = 1 << 3 | 1 << 12 | 1 << 13;

void seal(std::span<std::uint8_t> image)
{
    std::size_t sealed = image.size() - 4;
    byte_writer{image.subspan(sealed)}.le32(firmware_crc(image.first(sealed)));
}

}  // namespace

const std::array<std::uint8_t, 0x20000> &arvo_iccm_image()
{
    static const auto image = [] {
        std::array<std::uint8_t, 0x20000> made;
        firmware_fill(made, 1);
        seal(made);
        return made;
    }();
    return image;
}

const std::array<std::uint8_t, 0x8000> &arvo_dccm_image()
{
    static const auto image = [] {
        std::array<std::uint8_t, 0x8000> made;
        firmware_fill(made, 2);
        byte_writer out{made};
        out.text(label);
        out.fill(label_size - label.size());
        for (std::uint16_t value : {version, api, build, type})
            out.le16(value);
        out.le32(capabilities);
        seal(made);
        return made;
    }();
    return image;
}
