// adf_page_gapper.h: pauses the scan of a stack of sheets in the gap between two of them, when the
// row counters would overflow, memory is short, the motor is hot, or the client asks for it.
//
// How far apart the sheets are fed, the mechanism alone decides. For the pipeline's message loop.
#pragma once

#include <cstdint>

#include "common/scan/mechanism/adf_paper_path.h"

struct adf_page_gapper {
    bool stop_at_next_page_gap = false;        // a pause was decided
    bool resume_on_mech_ready = false;         // the scan has paused
    std::uint32_t distance_traveled_rows = 0;  // since the start, or the last pause
    std::uint32_t max_distance_traveled_rows = 0;
    std::uint32_t required_memory = 0;  // bytes to be free before another sheet begins
};

void adf_page_gapper_init(adf_page_gapper &gapper, std::uint32_t required_memory,
                          std::uint32_t max_distance_rows);

// Both are called with each buffer of rows. The first adds its rows to the distance, and returns
// true when that decided on a pause. The second begins the pause that was decided on, if it can.
bool adf_page_gapper_update_distance(adf_page_gapper &gapper, std::uint32_t rows);
void adf_page_gapper_test_for_pause(adf_page_gapper &gapper, const adf_paper_path &path);

// At each edge of a sheet that the sensor before the scan line reports: decides whether to pause.
void adf_page_gapper_poll(adf_page_gapper &gapper);

// Ends the pause. For when the mechanism is ready and resume_on_mech_ready is set. That stays set
// while memory or the client don't allow it yet: then try again later. SCANERR_ADF_EMPTY: there is
// no further sheet. Other errors come from the mechanism.
SCANERR adf_page_gapper_resume(adf_page_gapper &gapper, adf_paper_path &path);

// The scan has paused, and the next sheet waits for memory.
bool adf_page_gapper_lacks_memory(const adf_page_gapper &gapper);

// Between these two the running scan pauses at the next gap, and doesn't go on. For scan clients
// that run out of memory. Any thread.
void adf_page_gapper_client_hold();
void adf_page_gapper_client_release();
bool adf_page_gapper_client_held();
