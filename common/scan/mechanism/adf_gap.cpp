/*
 * Keeps three values in one static record, with a plain getter and setter for each. Nothing here
 * takes a lock, derives one value from another or resets them when a scan begins.
 */
#include "common/scan/mechanism/adf_gap.h"

namespace {

struct {
    bool paused = false;
    std::uint32_t pickup_count = 0;
    bool restart_pending = false;
} adf_gap;

}  // namespace

bool scan_adf_gap_pause_get()
{
    return adf_gap.paused;
}

void scan_adf_gap_pause_set(bool paused)
{
    adf_gap.paused = paused;
}

std::uint32_t scan_adf_pickup_count_get()
{
    return adf_gap.pickup_count;
}

void scan_adf_pickup_count_set(std::uint32_t count)
{
    adf_gap.pickup_count = count;
}

bool scan_adf_restart_pending_get()
{
    return adf_gap.restart_pending;
}

void scan_adf_restart_pending_set(bool pending)
{
    adf_gap.restart_pending = pending;
}
