// pipenet.h: lets PIE read its rows from the network in place of PIC, for developers.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/icebuf.h"
#include "common/scan/support/scan_msg.h"

SCANERR pipenet_open(std::span<const std::uint8_t> channels, std::uint32_t rows,
                     std::uint32_t rows_per_buffer, std::uint32_t bytes_per_row);
void pipenet_close();
// Whether the message was one of the network's.
bool pipenet_handle(const scan_msg_t &message);
bool pipenet_discard(const scan_msg_t &message);
// Takes a buffer that PIE has read, to fill it again.
void pipenet_return(icebuf *&buffer);
