// copier_state.h: what the printer's lower parts ask of the copier and tell it. common/copy, which
// lies above them, defines these functions. Any thread may call them.
//
// What belongs to one page travels in its record instead: see copied_page.h.
#pragma once

#include "common/pages/media/media.h"

// From the copy's admission until its end. A copy to a host counts too, though print jobs may run
// beside it.
bool copyapp_is_copy_job();

// A generator has given up a copy, which is put down to a lack of memory: the panel says so, and
// the scan ends.
void copyapp_notify_memory_low();

// A copied page has been delivered.
void copyapp_count_copy_page(media_size_t size);

// Sets the counters of all copied and scanned pages to 0. Returns 0, or -1 when that couldn't be
// stored and holds until the printer is switched off.
int copyapp_clear_page_counts();
