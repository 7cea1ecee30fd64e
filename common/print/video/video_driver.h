// video_driver.h: the video block, which sends a page's rows from memory to the laser.
//
//     video_open(layout, on_progress);
//     video_queue(strip); ...       // the first strips
//     video_arm();                  // it starts by itself when paper reaches the top sensor
//     video_queue(strip); ...       // the others, as earlier ones are done
//     video_close();
#pragma once

#include <cstdint>

struct video_layout {
    std::uint32_t bits_per_dot;  // 1 or 2
    std::uint32_t left;          // dots from the paper's left edge
    std::uint32_t top;           // lines from its leading edge
    std::uint32_t width;
    std::uint32_t rows;
};

// The hardware's descriptor. It and its rows must stay until it is done.
struct video_strip {
    std::uint32_t address;  // of the first row, as the hardware sees it
    std::uint32_t stride;   // bytes from one row to the next
    std::uint32_t rows;
};

// Waits until the block is free. `on_progress` is called in the driver's thread when a strip or
// the page is done.
void video_open(const video_layout &layout, void (*on_progress)());
void video_queue(const video_strip &strip);
void video_arm();

// How many strips aren't done.
std::uint32_t video_strips_queued();
bool video_page_is_done();
// Whether a line of this page has stayed white because its data was late.
bool video_had_underrun();

// Stops the page wherever it is. Returns the toner that it took, in black dots.
std::uint32_t video_close();

void video_init();
