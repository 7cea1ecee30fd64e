// print_video.h: the video thread, which keeps the video block supplied with the rows of one page.
// For the engine's control thread only.
#pragma once

#include <cstdint>

#include "common/pages/job/print_records.h"

enum class video_phase : std::uint8_t {
    idle,
    preparing,
    armed,  // the sheet may be picked; it stays so while the sheet is printed
    done,
};

struct video_result {
    // A band can't be read. Found while preparing, it ends the page at once; later, the rest of the
    // sheet stays white.
    bool bad_data = false;
    bool underrun = false;
    std::uint32_t black_dots = 0;
};

// Only when idle. The page is read until print_video_finish().
void print_video_start(const PAGE_DATA &page);
video_phase print_video_get_phase();
// Stops the page if it isn't done, and makes the thread idle.
video_result print_video_finish();

void print_video_init();
