// times.h: seconds since 1970, and the two words in which a FAT volume keeps them.
#pragma once

#include <cstdint>

struct fat_time {
    std::uint16_t date = 0;  // 0: unknown
    std::uint16_t time = 0;  // in steps of 2 seconds
};

std::uint32_t fat_to_seconds(fat_time time);
// Times that the format can't hold become unknown.
fat_time fat_from_seconds(std::uint32_t seconds);

// The time of new and changed entries.
std::uint32_t fskit_now();
