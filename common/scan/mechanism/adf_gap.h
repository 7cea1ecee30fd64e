// adf_gap.h: what pipeline, page gapper and scan manager tell each other about the gap between two
// sheets in the feeder.
#pragma once

#include <cstdint>

// The gapper has stopped picking sheets at a gap.
bool scan_adf_gap_pause_get();
void scan_adf_gap_pause_set(bool paused);
// Sheets picked since the pipeline began to wait.
std::uint32_t scan_adf_pickup_count_get();
void scan_adf_pickup_count_set(std::uint32_t count);
// The motor has to start again.
bool scan_adf_restart_pending_get();
void scan_adf_restart_pending_set(bool pending);
