#include "machine/radio/w5j2/w5j2.h"

#include <zlib.h>

#include "common/base/bytes/byte_reader.h"

namespace machine {
namespace {

// USB 2.0, vendor 0x6666, product 0x2002.
constexpr std::uint8_t device_bytes[] = {18,   1,    0,    2,    0xFF, 0, 0, 64, 0x66,
                                         0x66, 0x02, 0x20, 0x00, 1,    0, 0, 0,  1};
constexpr std::uint8_t configuration_bytes[] = {
    9, 2, 46,   0, 1, 1,    0,    0xA0, 250,  // configuration, which can wake the host
    9, 4, 0,    0, 4, 0xFF, 0xFF, 0xFF, 0,    // interface
    7, 5, 0x81, 2, 0, 2,    0,                // answers and events, 512 bytes
    7, 5, 0x01, 2, 0, 2,    0,                // commands
    7, 5, 0x82, 2, 0, 2,    0,                // frames to the host
    7, 5, 0x02, 2, 0, 2,    0,                // frames from the host
};

constexpr std::uint32_t download_last = 4;  // the command of the last block
constexpr std::uint32_t event_running = 7;
constexpr auto start_time = 50ms;

}  // namespace

std::span<const std::uint8_t> w5j2::device_descriptor() const
{
    return device_bytes;
}

std::span<const std::uint8_t> w5j2::configuration_descriptor() const
{
    return configuration_bytes;
}

usb_result w5j2::control(const usb_setup_packet &, std::span<const std::uint8_t>)
{
    return {usb_status::stalled, 0};
}

void w5j2::power(bool)
{
    starting_.cancel();
    core_.reset();
    next_block_ = next_address_ = 0;
}

void w5j2::suspend(bool suspended)
{
    if (core_)
        core_->host_sleeps(suspended);
}

bool w5j2::take(unsigned endpoint, std::span<const std::uint8_t> transfer)
{
    if (core_)
        return core_->take(endpoint, transfer);
    bytes answer;
    append_le32(answer, take_block(transfer) ? 0 : 1);
    give(w5j2_command_port, std::move(answer));
    return true;
}

//     command (4) | address (4) | length (4) | checksum (4) | number of the block (4) | data
//
// Returns whether the block was accepted. One whose answer got lost comes again.
bool w5j2::take_block(frame_view transfer)
{
    byte_reader in{transfer};
    std::uint32_t command = in.le32(), address = in.le32(), length = in.le32(),
                  checksum = in.le32(), number = in.le32();
    frame_view data = in.bytes(length);
    if (blocks_to_refuse > 0) {
        --blocks_to_refuse;
        return false;
    }
    if (in.failed() || crc32(0, data.data(), static_cast<uInt>(data.size())) != checksum)
        return false;
    if (number + 1 == next_block_ && address + length == next_address_)
        return true;
    if (number != next_block_ || address != next_address_)
        return false;
    ++next_block_;
    next_address_ += length;
    if (command == download_last)
        starting_.after(start_time);
    return true;
}

void w5j2::start_core()
{
    core_ = std::make_unique<w5j2_core>(
        air_, address_, claims_5_ghz,
        w5j2_host{
            .give = [this](unsigned port, bytes transfer) { give(port, std::move(transfer)); },
            .ready = [this] { ready(w5j2_data_port); }});
    if (starts_silently)
        return;
    bytes running;
    append_le32(running, dlan_event_type);
    append_le32(running, event_running);
    give(w5j2_command_port, std::move(running));
}

}  // namespace machine
