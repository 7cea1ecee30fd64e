// ddma_engine.h: the engines that work through the descriptors of ddma.h: PIC's, those of the
// interleave and of the test input. All have these registers, from a base of their own on, which is
// the argument `engine`.
#pragma once

#include <cstdint>

#include "common/scan/buffers/ddma.h"

enum ddma_engine_register : std::uint32_t {
    ddma_cfg = 0x00,
    ddma_status = 0x04,
    ddma_line_size = 0x08,
    ddma_int_en = 0x0C,
    ddma_int_pend = 0x10,
    ddma_int_ack = 0x14,
    ddma_desc_write = 0x1C,  // the descriptor to begin with
    ddma_desc_read = 0x20,
    ddma_xfer_len = 0x24,
    ddma_xferaddr = 0x28,
    ddma_xferburs = 0x2C,
    ddma_reader_reset = 0x30,  // of engines that read from memory
    ddma_writer_reset = 0x34,  // of those that write to it
};

constexpr unsigned ddma_cfg_enable_bit = 16;
// Bits 8 to 10 of ddma_cfg have no name in common: PIC's writers choose the bits of a sample with
// them, the interleave's engines a burst.
constexpr std::uint32_t DDMA_STATUS_BUSY = 1u << 0;
constexpr std::uint32_t DDMA_STATUS_IDLE = 0x56;  // the whole status of an idle engine

// Causes of an interrupt, in ddma_int_en, ddma_int_pend and ddma_int_ack.
constexpr std::uint32_t DDMA_INT_NOT_OWNED = 1u << 0;  // it met a descriptor that isn't its own
constexpr std::uint32_t DDMA_INT_FIN = 1u << 1;        // it has finished a buffer

bool ddma_engine_is_enabled(std::uint32_t engine);
bool ddma_engine_is_busy(std::uint32_t engine);
// Holds the engine in reset for so long. `reset` is ddma_reader_reset or ddma_writer_reset.
void ddma_engine_reset(std::uint32_t engine, ddma_engine_register reset, std::uint32_t usec);
void ddma_engine_start_at(std::uint32_t engine, ddma_descriptor *desc);
// Starts the engine at the channel's oldest buffer, unless it is busy.
void ddma_engine_start(std::uint32_t engine, const ddma_channel &dch);

// Frees the descriptors that the engine has finished, oldest first. For interrupt handlers: `done`
// is called before each is free, and may load the channel.
void ddma_channel_retire(ddma_channel &dch, void (*done)(std::uint8_t channel));
// Frees all descriptors. The engine must be stopped.
void ddma_channel_clear(ddma_channel &dch);
