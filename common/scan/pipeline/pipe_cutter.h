// pipe_cutter.h: cuts the endless rows of a feeder scan into pages.
//
// The sensor never stops between two sheets. The cutter holds back some 300 rows of each channel,
// until the sheets' edges are known: pipe_feeder.h adds a marker for each edge, by turns the first
// row of a page and its last. Rows between pages are dropped.
//
// There is a cutter for each side of the sheet; the second is for a second sensor.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/icebuf.h"

// `page_side` is 0 for the front and 1 for the back.
constexpr std::uint8_t MAX_PIPE_CUTTERS = 2;
constexpr std::uint8_t MAX_PIPE_CUTTER_CHANNELS = 6;
constexpr std::uint32_t pipe_cutter_reserve_rows = 300;

// Gets rows of a page; `last` marks the channel's last ones. The cutter keeps the descriptor, and
// the data unless the receiver takes it.
using pipe_cutter_send = void (*)(std::uint8_t page_side, icebuf &buffer, bool last);
// Gets every buffer when the cutter is done with it.
using pipe_cutter_recycle = void (*)(icebuf *&buffer);

// Of a longer sheet, the first `page_rows` make the page. It ends when the whole sheet has passed,
// so that a jammed one never makes a page.
void pipe_cutter_open(std::uint8_t page_side, std::span<const std::uint8_t> channels,
                      std::uint32_t page_rows, pipe_cutter_send send, pipe_cutter_recycle recycle);
// Closes the cutters of both sides, and frees what they hold.
void pipe_cutter_close();

// Takes the next buffer of a channel. An older one may leave.
void pipe_cutter_add_buffer(std::uint8_t page_side, icebuf *&buffer);
// For all channels of both sides: the next page begins with this row, or the page ends with it.
// Rows are counted from the first that came.
void pipe_cutter_add_marker(std::int32_t rownum);
// Moves later markers of one side by so many rows.
void pipe_cutter_set_page_side_offset(std::uint8_t page_side, std::int32_t offset);
// Cuts all rows that are held, without waiting for more. The last ones of a page whose end has no
// marker yet stay.
void pipe_cutter_flush();
// Whether a marker is still to come into effect.
bool pipe_cutter_has_markers();

unsigned pipe_cutter_count_open_channels(std::uint8_t page_side);
