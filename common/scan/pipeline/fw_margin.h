// fw_margin.h: the margin stage: it fills the gaps between the sensor's chips in the rows that PIC
// has written. See row_stage.h.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/pipeline/row_stage.h"
#include "common/scan/settings/scanvar.h"

// The messages for finished buffers of its read side and its write side.
constexpr std::uint32_t SMSG_FWMARGIN_RDMA_DATA = 800;
constexpr std::uint32_t SMSG_FWMARGIN_WDMA_DATA = 801;

extern row_stage fw_margin;

void fw_margin_onetime_init();

// Before it is opened: sets the stage up for the area and the depth of the scan's rows.
void fw_margin_setup(const scanvar &sv);
// Opens both sides, with `buffers` buffers a channel for the new rows. Returns false when memory is
// short.
bool fw_margin_open(std::span<const std::uint8_t> channels, int buffers, std::int32_t total_rows,
                    std::uint32_t rows_per_buffer, std::uint32_t bytes_per_row);
