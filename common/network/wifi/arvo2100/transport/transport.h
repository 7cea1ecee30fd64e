// transport.h: the ARVO2100 on the USB host port: its registers, its firmware, and the thread
// "bottom half", which carries all messages.
//
//     bulk out: 0x40 + transfer counter (5 bits) | 0 | 0x69 | 0xE5 | transfer length (2) | 0 (2)
//                   | message, as in ../messages/wsm.h, but its length includes these 8 bytes
//     bulk in:  message
//
// Bits 13 to 15 of a message's id count the messages of one direction.
#pragma once

#include <cstddef>
#include <cstdint>

// Tells the Wi-Fi class driver how to drive the module.
void arvo_transport_register();

// The bottom half has something to send. Any thread may call.
void arvo_bh_wakeup();

// --- for the start of the driver

constexpr std::size_t arvo_max_write = 64;
// They return the bytes transferred, or a negative error when the module doesn't answer or the
// write is longer than arvo_max_write.
int arvo_direct_read_reg_32(std::uint32_t address, std::uint32_t *value);
int arvo_fw_write(std::uint32_t address, const void *data, std::size_t length);

// Puts the firmware into the module's memories and starts it. Returns 0 or an error.
int arvo_load_firmware();

// Reads wait for the module's messages from here on.
void arvo_bh_start();
// Returns when the thread has let go of everything.
void arvo_bh_stop();
