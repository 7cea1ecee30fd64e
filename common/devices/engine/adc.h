// adc.h: the analog inputs of the print engine and the scanner's motors. Any thread may read.
#pragma once

#include <cstdint>

#include "common/devices/config/engine_config.h"

// The channel comes from board_adc_lookup().
std::uint32_t dec_adc_read_mv(const adc_channel_t *channel);

// Registers the command "adc".
void dec_adc_init();
