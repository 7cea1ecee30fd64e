// firmware_load.cpp: sends the firmware to the W5J2, block by block, before its driver starts.
//
//     image:     command (4), address (4), length (4), checksum (4) | data
//     transfer:  the same header | number of the block (4) | data
//     answer:    0 (4) for a good block
#include <array>

#include "common/network/wifi/w5j2/commands/driver_parts.h"

namespace {

constexpr std::size_t header_size = 16, longest_data = 600, largest_answer = 2048;
constexpr std::uint32_t last_block = 4;  // a command
constexpr unsigned attempts = 3;
constexpr std::uint32_t block_time_ms = 100, start_time_ms = 2000;
constexpr std::uint32_t firmware_ready = 7;  // an event

// Returns whether the module has taken the block.
bool send_block(std::span<std::uint8_t> block)
{
    std::array<std::uint8_t, largest_answer> answer{};
    for (unsigned attempt = 0; attempt < attempts; ++attempt) {
        if (wlan_write_data_sync(block, block_time_ms) < 0)
            continue;
        int length = wlan_read_data_sync(answer, block_time_ms);
        if (length >= 4 && byte_reader{answer}.le32() == 0)
            return true;
    }
    return false;
}

// Returns 0, or -1 when the image is damaged or the module refuses a block.
int wlan_usb_push_firmware(byte_span image)
{
    byte_reader in{image};
    for (std::uint32_t number = 0;; ++number) {
        byte_span header = in.bytes(header_size);
        byte_reader fields{header};
        std::uint32_t command = fields.le32();
        fields.skip(4);
        byte_span data = in.bytes(fields.le32());
        if (in.failed() || data.size() > longest_data)
            return -1;
        std::array<std::uint8_t, header_size + 4 + longest_data> block;
        byte_writer out{block};
        out.bytes(header);
        out.le32(number);
        out.bytes(data);
        if (!send_block(std::span{block}.first(out.size()))) {
            WIFI_LOG(LOG_ERR, "W5J2: firmware block %d was refused\n", number);
            return -1;
        }
        if (command == last_block)
            return 0;
    }
}

// Returns 0, or -1 when the module doesn't report that its firmware runs.
int wlan_usb_await_firmware_ready()
{
    std::array<std::uint8_t, 1024> event{};
    if (wlan_read_data_sync(event, start_time_ms) < 8)
        return -1;
    byte_reader in{event};
    return in.le32() == dlan_event_type && in.le32() == firmware_ready ? 0 : -1;
}

}  // namespace

int dlan_load_chip_firmware(byte_span image)
{
    return wlan_usb_push_firmware(image) == 0 ? wlan_usb_await_firmware_ready() : -1;
}
