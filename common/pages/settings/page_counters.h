// page_counters.h: how many pages the printer has delivered in its life, by size. No reset of the
// settings clears them. A count that anyone has read is in the flash already, so that a power
// failure doesn't take it back.
#pragma once

#include <cstdint>

#include "common/pages/media/media.h"

// The counter that a size belongs to, beside the total.
page_counter page_counter_of(media_size_t size);

std::uint32_t page_counters_get(page_counter counter);
// Both wait for the flash.
void page_counters_add(media_size_t size);
void page_counters_clear();

void page_counters_init();
