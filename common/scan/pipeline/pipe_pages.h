// pipe_pages.h: the rows that the cutter has cut, as pages for the client.
#pragma once

#include <cstdint>

struct icebuf;

// For each scan: no page has begun.
void pipe_pages_start();
// Gives the client the rows, and keeps the descriptor. Tells it about the beginning of a page with
// the first rows, and about its end when every channel has sent its last.
void pipe_send_cut_rows(std::uint8_t page_side, icebuf &buffer, bool last);
