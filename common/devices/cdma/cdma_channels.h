// cdma_channels.h: the driver's records and the registers of a channel. Only the driver's own
// sources use them.
#pragma once

#include <cstdint>

#include "common/devices/cdma/cdma.h"
#include "common/devices/config/cdma_config.h"
#include "common/devices/devices_log.h"
#include "kits/kernel/kernel.h"

enum cdma_register : std::uint32_t {
    ChCfg = 0x00,
    ChCtrl = 0x04,
    ChStatus = 0x08,
    ChSrc = 0x0C,
    ChDst = 0x14,
    ChFixedValue = 0x1C,
    ChIntEn = 0x20,
    ChIntStatus = 0x24,
    ChIntClr = 0x28,
    ChTimer = 0x30,
    ChLink = 0x38,
};

// Bits of ChCfg.
constexpr std::uint32_t cfg_enable = 1u << 0;
constexpr unsigned cfg_destination_id_shift = 12;
constexpr unsigned cfg_flow_shift = 20;
constexpr std::uint32_t cfg_flow = 7;  // before the shift
constexpr std::uint32_t cfg_halt = 1u << 23;

// Bits of ChCtrl, and of a descriptor's control word.
constexpr unsigned ctrl_destination_burst_shift = 4;
constexpr unsigned ctrl_source_width_shift = 8;
constexpr unsigned ctrl_destination_width_shift = 10;
constexpr std::uint32_t ctrl_source_increment = 1u << 12;
constexpr std::uint32_t ctrl_destination_increment = 1u << 13;
constexpr unsigned ctrl_count_shift = 16;
constexpr cdma_width_t memory_width = cdma_4_bytes;  // whatever the configuration says

// Bits of ChIntEn, ChIntStatus and ChIntClr.
constexpr std::uint32_t int_time_out = 1u << 1;
constexpr std::uint32_t int_complete = 1u << 2;

// Bits of ChLink that don't belong to the address.
constexpr std::uint32_t link_flags = 3;

// What is still to be moved when the descriptors under way are done.
struct cdma_rest_t {
    std::uint32_t source;
    std::uint32_t destination;
    std::uint32_t length;
    std::uint32_t time_out;  // what CdmaTransfer() was given
};

struct cdma_channel_t {
    tx_event_flags idle;  // the busy lock: a flag, since an interrupt gives it back
    bool open;
    cdma_rest_t rest;
    cdma_callback_t callback;
    void *context;
    cdma_config_t config;
};

extern cdma_channel_t *cdma_channel;

const cdma_block_t &cdma_block();
std::uint32_t cdma_read(unsigned channel, cdma_register offset);
void cdma_write(unsigned channel, cdma_register offset, std::uint32_t value);
void cdma_write_bits(unsigned channel, cdma_register offset, std::uint32_t mask,
                     std::uint32_t value);
void cdma_clear_status(unsigned channel);

// The channel of a handle, which must be an open one's.
unsigned cdma_channel_of(cdma_handle_t handle);

// The busy lock. Taking it returns false when a transfer holds it.
bool cdma_take(unsigned channel);
void cdma_release(unsigned channel);

// Starts the stopped channel with its first descriptor. `configuration` is the value of ChCfg,
// whose enable and halt bits are set as needed.
void cdma_start(unsigned channel, const cdma_descriptor_t &first, std::uint32_t configuration);

// Attach and detach the interrupt handler, if the channel has an interrupt of its own.
void cdma_attach_interrupt(unsigned channel);
void cdma_detach_interrupt(unsigned channel);

// Registers the command "cdma".
void cdma_cmd_init();
// Registers the power driver "cdma".
void cdma_pwr_init();
