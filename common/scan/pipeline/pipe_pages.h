// pipe_pages.h: the rows that the cutter has cut, as pages for the client.
#pragma once

#include <cstdint>

struct icebuf;

void pipe_pages_start();
// Tells the client about the beginning of a page with its first rows, and about its end when every
// channel has sent its last.
void pipe_send_cut_rows(std::uint8_t page_side, icebuf &buffer, bool last);
