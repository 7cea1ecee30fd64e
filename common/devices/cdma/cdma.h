// cdma.h: the central DMA controller: channels that move data while the core does other things.
//
// A channel belongs to the client that opened it, and carries out one transfer at a time: a call
// that finds it busy fails at once. Addresses are as devices see them (see kits/board/bus.h).
// Callbacks run in interrupt context, while the channel still counts as busy.
//
// While the printer saves power nothing moves, and no transfer ends: whoever has one under way
// keeps the printer awake (see pwr_active_guard in common/system/power/pwr_mgr.h).
#pragma once

#include <cstdint>

using cdma_handle_t = const int *;
// `completion` is always 1.
using cdma_callback_t = void (*)(void *context, std::uint32_t completion);

void cdma_init();

// Returns 0.
int CdmaGetNumChannels(std::uint32_t *count);

// --- channels

// Takes the lowest free channel.
constexpr int CDMA_FIND_CHANNEL = -1;

// Returns 0, or -1 when the channel is taken, or none is free.
int CdmaOpen(int channel, cdma_handle_t *handle);
// Returns 0, or -1 when the channel is busy, and then stays open.
int CdmaClose(cdma_handle_t handle);

enum cdma_flow_t : std::uint8_t {
    cdma_memory_to_memory,
    cdma_memory_to_peripheral,
    cdma_peripheral_to_memory,
    cdma_peripheral_to_peripheral,
};

// How many accesses each has isn't known.
enum cdma_burst_t : std::uint8_t {
    cdma_short_burst = 0,
    cdma_medium_burst = 2,
    cdma_long_burst = 3,
};
enum cdma_width_t : std::uint8_t { cdma_1_byte, cdma_2_bytes, cdma_4_bytes };
enum cdma_endian_t : std::uint8_t { cdma_little_endian, cdma_big_endian };

struct cdma_config_t {
    cdma_burst_t source_burst;
    cdma_burst_t destination_burst;
    cdma_width_t source_width;  // of a peripheral's data register
    cdma_width_t destination_width;
    cdma_endian_t source_endian;  // the bytes of an access are swapped when the sides differ
    cdma_endian_t destination_endian;
    cdma_flow_t flow_control;
    std::uint32_t source_peripheral;  // the number of its DMA request, 0 to 63
    std::uint32_t destination_peripheral;
    std::uint8_t source_increment;  // 0 or 1
    std::uint8_t destination_increment;
    std::uint8_t fixed_value_option;  // 0: `fixed_value` isn't used
    std::uint8_t timebase;            // a count of the channel's timer lasts 10^timebase us; 0 to 5
    std::uint32_t fixed_value;
};

// The settings stay with the channel. Return 0; setting returns -1 while the channel is busy.
int CdmaSetConfig(cdma_handle_t handle, const cdma_config_t *config);
int CdmaGetConfig(cdma_handle_t handle, cdma_config_t *config);

// --- single transfers

// Moves `length` bytes, and returns as many, or 0 when the channel is busy or when a peripheral is
// to fill memory that doesn't begin at a cache line. Memory addresses that aren't multiples of 4,
// and memory that would be copied onto itself, halt the firmware.
//
// With a callback the call returns at once. A copy of memory that is too short for the controller
// is then done already, and the callback isn't called. `time_out` doesn't end such a transfer.
//
// Without a callback the call waits, for `time_out` ticks or, with 0, as long as it takes. When the
// time has run out the result is -1, and nothing moves any more.
int CdmaTransfer(cdma_handle_t handle, std::uint32_t source, std::uint32_t destination,
                 std::uint32_t length, std::uint32_t time_out, cdma_callback_t callback,
                 void *context);

// Ends a transfer with a callback, which isn't called then. Returns 0, or -1 when it had ended
// already.
int CdmaTransferHalt(cdma_handle_t handle);

// --- prepared lists of descriptors, which move in one go. Starting one needs a callback and a
// context.

struct cdma_descriptor_t {
    std::uint32_t source;
    std::uint32_t destination;
    std::uint32_t next;     // 0 at the end
    std::uint32_t control;  // the byte count in bits 16 to 31, and those of cdma_channels.h
};

// Moves by the channel's settings. Returns 0, or -1 when it is busy.
int CdmaDescriptorTransfer(cdma_handle_t handle, const cdma_descriptor_t *descriptor,
                           cdma_callback_t callback, void *context);

struct cdma_chain_t;

// Has room for so many descriptors, and for so many words with each. When memory is short, or when
// more is added, the firmware halts.
cdma_chain_t *CdmaChainCreate(std::uint32_t descriptors, std::uint32_t words_each);
// Null is fine.
void CdmaChainFree(cdma_chain_t *chain);

// Adds a descriptor that writes these words to the addresses from `destination` on.
void CdmaChainAddDescriptor(cdma_chain_t *chain, std::uint32_t destination,
                            const std::uint32_t *words, std::uint32_t word_count);

// Starts the chain, at the pace of a peripheral or, with CDMA_NO_PERIPHERAL, at once. Returns 0, or
// -1 when the channel is busy.
constexpr std::uint32_t CDMA_NO_PERIPHERAL = 64;
int CdmaChainTransfer(cdma_handle_t handle, const cdma_chain_t *chain, std::uint32_t peripheral,
                      cdma_callback_t callback, void *context);

// Ends the chain after the descriptor that is running, with a callback as usual. Returns 0.
int CdmaChainStop(cdma_handle_t handle);
// Where the next descriptor is, 0 at the end.
std::uint32_t CdmaGetLink(cdma_handle_t handle);
