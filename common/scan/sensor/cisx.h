// cisx.h: the interleave block, for image sensors that are read out in three segments side by side.
// It joins their pixels to rows. This product's sensor needs none, so scans pass it in bypass.
//
//     onetime_init -> bypass -> open -> start -> close -> bypass
//
// Every interrupt of the block is a fault of the data path, and halts.
#pragma once

#include <cstdint>

#include "common/scan/sensor/scansen.h"

constexpr std::uint8_t CISX_ODMA_NUM_CHANNELS = 3;
constexpr std::uint8_t CISX_IDMA_NUM_CHANNELS = 1;

SCANERR cisx_onetime_init();
// Resets the block, sets the pace of its output, and leaves it in bypass with its interrupts on.
// The pace is "cbiout_pace" in the scan data store, if somebody has set that.
void cisx_set_cbiout_pace();
// The reset alone, which also leaves it in bypass, but with the interrupts off.
void cisx_reset();
void cisx_set_bypass(bool on);

// The block must be closed. `num_sensors` may be 0 or 1, which makes no difference. Fails when
// memory is short.
SCANERR cisx_open(scan_cmode cmode, const cisxsensor &sensor, std::uint32_t num_sensors);
void cisx_start();
void cisx_close();

// The pixels of a line, dummies too.
std::uint32_t cisx_get_total_pixels();
std::uint32_t cisx_get_intpend();
void cisx_irq_enable_all();
void cisx_irq_disable_all();
void cisx_irq_detach();
void cisx_odma_disable(std::uint8_t channel);
void cisx_idma_disable(std::uint8_t channel);

// Halts unless the descriptor lists are as they must be, open or closed, and logs how many rows
// run.
void cisx_sanity();
void cisx_dump();
// Prints the beginning of the first row.
void cisx_ddma_data_peek();
