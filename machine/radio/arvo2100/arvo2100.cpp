#include "machine/radio/arvo2100/arvo2100.h"

#include <zlib.h>

#include <algorithm>

#include "common/base/bytes/byte_reader.h"
#include "machine/core/bus.h"

namespace machine {
namespace {

// USB 2.0, vendor 0x007A, product 0x8888.
constexpr std::uint8_t device_bytes[] = {18,   1,    0,    2,    0xFF, 0, 0, 64, 0x7A,
                                         0x00, 0x88, 0x88, 0x00, 1,    0, 0, 0,  1};
constexpr std::uint8_t address_in = 0x80 | arvo2100::bulk_in, address_out = arvo2100::bulk_out;
constexpr std::uint8_t configuration_bytes[] = {
    9, 2, 32,          0, 1, 1,    0,    0xA0, 250,  // configuration, which can wake the host
    9, 4, 0,           0, 2, 0xFF, 0xFF, 0xFF, 0,    // interface
    7, 5, address_in,  2, 0, 2,    0,                // 512 bytes
    7, 5, address_out, 2, 0, 2,    0,                // the same
};

constexpr std::uint8_t request_read = 0, request_write = 1;

constexpr auto start_time = 20ms;

// The image ends with the checksum of all before it.
bool is_intact(frame_view image)
{
    std::size_t sealed = image.size() - 4;
    return crc32(0, image.data(), static_cast<uInt>(sealed)) ==
           byte_reader{image.subspan(sealed)}.le32();
}

arvo_version read_version(frame_view data)
{
    byte_reader in{data};
    arvo_version read;
    std::ranges::copy(in.bytes(read.label.size()), read.label.begin());
    read.version = in.le16();
    read.api = in.le16();
    read.build = in.le16();
    read.type = in.le16();
    read.capabilities = in.le32();
    return read;
}

}  // namespace

std::span<const std::uint8_t> arvo2100::device_descriptor() const
{
    return device_bytes;
}

std::span<const std::uint8_t> arvo2100::configuration_descriptor() const
{
    return configuration_bytes;
}

void arvo2100::power(bool on)
{
    starting_.cancel();
    core_.reset();
    registers_.clear();
    instructions_ = {instructions_start, bytes(on ? instructions_size : 0)};
    data_ = {data_start, bytes(on ? data_size : 0)};
}

void arvo2100::suspend(bool suspended)
{
    if (core_)
        core_->host_sleeps(suspended);
}

usb_result arvo2100::control(const usb_setup_packet &setup, std::span<const std::uint8_t> data)
{
    byte_reader in{setup};
    in.skip(1);  // the kind of request
    std::uint8_t request = in.u8();
    std::uint32_t address = in.le32();  // in the packet's fields for value and index
    if (request == request_write && write(address, data))
        return {usb_status::done, data.size()};
    if (request != request_read)
        return {usb_status::stalled, 0};
    bytes value;
    append_le32(value, read(address));
    return {usb_status::done, value.size(), value};
}

std::uint32_t arvo2100::read(std::uint32_t address) const
{
    auto found = registers_.find(address);
    return found == registers_.end() ? 0 : found->second;
}

bool arvo2100::is_held() const
{
    return read(core_control) & core_is_held;
}

bool arvo2100::write(std::uint32_t address, frame_view data)
{
    for (memory *each : {&instructions_, &data_}) {
        if (address < each->start || address - each->start >= each->cells.size())
            continue;
        std::size_t place = address - each->start;
        if (!is_held() || data.size() > each->cells.size() - place) {
            report_misuse("arvo2100", "%zu bytes written to 0x%08x while the core %s", data.size(),
                          address, is_held() ? "is held" : "runs");
            return false;
        }
        std::ranges::copy(data, each->cells.begin() + static_cast<std::ptrdiff_t>(place));
        return true;
    }
    if (data.size() != 4) {
        report_misuse("arvo2100", "%zu bytes written to register 0x%08x", data.size(), address);
        return false;
    }
    bool was_held = is_held();
    registers_[address] = byte_reader{data}.le32();
    if (is_held()) {
        starting_.cancel();
        core_.reset();
    } else if (was_held) {
        starting_.after(start_time);
    }
    return true;
}

void arvo2100::start_core()
{
    if (!is_intact(instructions_.cells) || !is_intact(data_.cells))
        return;
    core_ = std::make_unique<arvo_core>(
        air_, address_,
        arvo_host{.give = [this](bytes message) { give(bulk_in, std::move(message)); },
                  .ready = [this] { ready(bulk_out); }});
    core_->report_start(read_version(data_.cells));
}

bool arvo2100::take(unsigned, std::span<const std::uint8_t> transfer)
{
    if (core_)
        return core_->take(transfer);
    report_misuse("arvo2100", "a transfer of %zu bytes without firmware", transfer.size());
    return true;
}

}  // namespace machine
