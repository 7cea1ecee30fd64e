// udma.h: what the drivers of all UDMA channels share. A channel is named by its registers' base.
#pragma once

#include <cstdint>

enum UDMA_REGS_t : std::uint32_t {
    UDMA_UCR = 0x00,   // configuration
    UDMA_USR = 0x04,   // status
    UDMA_UPR = 0x08,   // parameters
    UDMA_UIER = 0x0C,  // interrupt enable
    UDMA_UIPR = 0x10,  // interrupt pending
    UDMA_UICR = 0x14,  // interrupt clear
    UDMA_UIFR = 0x18,  // interrupt force
    UDMA_UDR = 0x1C,   // writing starts a chain; reading gives the descriptor in hand
    UDMA_UBAR = 0x20,  // burst address
    UDMA_UBLR = 0x24,  // burst length
};

// The registers of the block's own side of the channel follow at this offset.
constexpr std::uint32_t udma_core_offset = 0x800;

// Bits of the four interrupt registers.
constexpr std::uint32_t udma_int_not_owned = 1u << 0;  // it met a descriptor that isn't its own
constexpr std::uint32_t udma_int_done = 1u << 1;       // a descriptor is finished
constexpr std::uint32_t udma_int_all = 0x3F;

// Set in a descriptor's first word until the engine has finished it.
constexpr std::uint32_t DESC_CTRL_OWNERSHIP = 1u << 24;

// What bits 3 and 4 of a channel's configuration mean isn't known, nor bit 4 of its parameters.
struct udma_cfg_t {
    bool bit4 = false;
    bool bit3 = false;
    std::uint32_t beat_code = 0;  // 1: bursts of 8 beats, 2: of 16
    bool enable = true;
};
// The value of UDMA_UCR.
std::uint32_t udma_pack_config(const udma_cfg_t &cfg);
// The beat code for bursts of so many beats; 0 for other numbers than 8 and 16.
std::uint32_t udma_beat_code(std::uint32_t beats);

struct udma_params_t {
    std::uint8_t longest_burst;  // 8, 16 or 32 beats
    std::uint8_t bus_width;      // in bits
    bool bit4;
    std::uint8_t address_bits;  // 16 or 32
};
// What the channel can do, from its register UDMA_UPR.
void udma_decode_config(std::uint32_t base, udma_params_t *params);

// Takes the address of a channel's register UDMA_UCR. Clears its enable bit and sets it again,
// which resets the channel.
void udma_pulse_enable(std::uint32_t address);
bool udma_is_busy(std::uint32_t base);
