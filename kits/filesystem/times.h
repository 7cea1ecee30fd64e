// times.h: seconds since 1970, and the two words in which a FAT volume keeps them.
#pragma once

#include <cstdint>

struct fat_time {
    std::uint16_t date = 0;  // from the top: 7 bits years since 1980, 4 month, 5 day; 0: unknown
    std::uint16_t time = 0;  // from the top: 5 bits hours, 6 minutes, 5 seconds / 2
};

// 0 for an unknown time.
std::uint32_t fat_to_seconds(fat_time time);
// Times that the format can't hold become unknown.
fat_time fat_from_seconds(std::uint32_t seconds);

// The time of new and changed entries, 0 where there is no clock.
std::uint32_t fskit_now();
