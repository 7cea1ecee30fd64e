// firmware.cpp: puts the ARVO2100's firmware into its memories.
#include <algorithm>
#include <initializer_list>

#include "common/network/wifi/arvo2100/firmware/arvo_firmware_image.h"
#include "common/network/wifi/arvo2100/transport/transport.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint32_t instruction_memory = 0x00010000, data_memory = 0x00800000;

// The module needs these values before and after its firmware is written. Only the bit that halts
// its core is understood; the other names are guesses.
constexpr std::uint32_t interrupts = 0x16100008;
constexpr std::uint32_t clock_a = 0x0B000130, clock_b = 0x0B000134, clocks_for_loading = 15;
constexpr std::uint32_t core_control = 0x16101000, core_halt = 0x100;
constexpr std::uint32_t memory_control = 0x1610007C, memory_access = 0x2;
constexpr std::uint32_t boot_control = 0x1610102C, boot_mask = 0xFFFF, boot_bits = 0x10003;

int write_register(std::uint32_t address, std::uint32_t value)
{
    return arvo_fw_write(address, &value, sizeof value);
}

// What can't be read isn't written back.
int change_register(std::uint32_t address, std::uint32_t keep, std::uint32_t set)
{
    std::uint32_t value;
    int error = arvo_direct_read_reg_32(address, &value);
    return error < 0 ? error : write_register(address, (value & keep) | set);
}

// Carries the steps out until one fails. Returns 0, or that one's error.
int run(std::initializer_list<int (*)()> steps)
{
    for (auto step : steps) {
        if (int error = step(); error < 0)
            return error;
    }
    return 0;
}

int arvo_before_load_firmware()
{
    return run({
        [] { return write_register(interrupts, 0xFFFFFFFF); },
        [] { return write_register(clock_a, clocks_for_loading); },
        [] { return write_register(clock_b, clocks_for_loading); },
        [] { return change_register(core_control, ~0u, core_halt); },
        [] { return change_register(memory_control, ~0u, memory_access); },
    });
}

int arvo_load_firmware_generic(byte_span image, std::uint32_t address)
{
    WIFI_LOG(LOG_INFO, "%s: addr %x: len %x\n", __func__, address, image.size());
    for (std::size_t offset = 0; offset < image.size(); offset += arvo_max_write) {
        std::size_t length = std::min(arvo_max_write, image.size() - offset);
        int error =
            arvo_fw_write(address + static_cast<std::uint32_t>(offset), &image[offset], length);
        if (error < 0) {
            WIFI_LOG(LOG_ERR, "%s:put = 0x%x\n", __func__, offset);
            return error;
        }
    }
    return 0;
}

int arvo_after_load_firmware()
{
    return run({
        [] { return write_register(interrupts, 0); },
        [] { return write_register(clock_a, 0); },
        [] { return write_register(clock_b, 0); },
        [] { return change_register(boot_control, boot_mask, boot_bits); },
        [] { return change_register(core_control, ~core_halt, 0); },
    });
}

}  // namespace

int arvo_load_firmware()
{
    int error = run({
        arvo_before_load_firmware,
        [] { return arvo_load_firmware_generic(arvo_iccm_image(), instruction_memory); },
        [] { return arvo_load_firmware_generic(arvo_dccm_image(), data_memory); },
        arvo_after_load_firmware,
    });
    if (error == 0)
        WIFI_LOG(LOG_INFO, "%s: FIRMWARE DOWNLOAD SUCCESS\n", __func__);
    return error;
}
