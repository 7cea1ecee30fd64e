// adf_page_gapper.h: pauses the scan of a stack of sheets in the gap between two of them, when the
// row counters would overflow, memory is short, the motor is hot, or the client asks for it.
//
// How wide the gap is, the mechanism alone decides. Belongs to the pipeline's message loop.
#pragma once

#include <cstdint>

#include "common/scan/mechanism/adf_paper_path.h"

struct adf_page_gapper {
    bool stop_at_next_page_gap = false;
    bool resume_on_mech_ready = false;         // the scan has paused
    std::uint32_t distance_traveled_rows = 0;  // since the start, or the last pause
    std::uint32_t max_distance_traveled_rows = 0;
    std::uint32_t required_memory = 0;  // bytes to be free before another sheet begins
};

void adf_page_gapper_init(adf_page_gapper &gapper, std::uint32_t required_memory,
                          std::uint32_t max_distance_rows);

// With each buffer of rows: first the distance, then the test.
// True when it decided to stop at the next gap.
bool adf_page_gapper_update_distance(adf_page_gapper &gapper, std::uint32_t rows);
void adf_page_gapper_test_for_pause(adf_page_gapper &gapper, const adf_paper_path &path);

// At each edge of the sensor before the scan line.
void adf_page_gapper_poll(adf_page_gapper &gapper);

// When the mechanism is ready and resume_on_mech_ready is set. Tries again later when memory or the
// client don't allow it yet. SCANERR_ADF_EMPTY ends the scan.
SCANERR adf_page_gapper_resume(adf_page_gapper &gapper, adf_paper_path &path);

// The next sheet waits for memory.
bool adf_page_gapper_lacks_memory(const adf_page_gapper &gapper);

// For scan clients that run out of memory, and have it again. Any thread.
void adf_page_gapper_client_hold();
void adf_page_gapper_client_release();
bool adf_page_gapper_client_held();
