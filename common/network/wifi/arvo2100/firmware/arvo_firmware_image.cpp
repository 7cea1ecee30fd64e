/*
 * Builds each memory image on the first call and returns the same constant object from then on.
 * Both are filled first and sealed last; in between, the data image has its front overwritten with
 * the firmware's description of itself.
 */
#include "common/network/wifi/arvo2100/firmware/arvo_firmware_image.h"

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/firmware_image.h"

namespace {

constexpr std::string_view label = "ARVO2100 USB firmware";
constexpr std::uint16_t version = 1523, api = 1060, build = 1;
constexpr std::uint16_t type = 2;  // "WSM" in ../messages/indications.cpp
constexpr std::uint32_t capabilities = ARVO_NO_CONFIRM | ARVO_RADIO_TESTS | ARVO_RATE_CONTROL;

// Has to be the last step: a byte changed afterwards would no longer match the checksum.
void seal(std::span<std::uint8_t> image)
{
    std::size_t sealed = image.size() - 4;
    byte_writer{image.subspan(sealed)}.le32(firmware_crc(image.first(sealed)));
}

}  // namespace

const arvo_iccm &arvo_iccm_image()
{
    static const auto image = [] {
        arvo_iccm made;
        firmware_fill(made, 1);
        seal(made);
        return made;
    }();
    return image;
}

const arvo_dccm &arvo_dccm_image()
{
    static const auto image = [] {
        arvo_dccm made;
        firmware_fill(made, 2);
        byte_writer out{made};
        out.text(label);
        // Pads the 21 characters to 128, so version lands at offset 128 and capabilities at 136.
        out.fill(arvo_label_size - label.size());
        for (std::uint16_t value : {version, api, build, type})
            out.le16(value);
        out.le32(capabilities);
        seal(made);
        return made;
    }();
    return image;
}
