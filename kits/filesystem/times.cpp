/*
 * Converts between seconds since 1970 and FAT's packed date and time words, by way of
 * std::chrono's calendar types and with no time zone applied.
 */
#include "kits/filesystem/times.h"

#include <chrono>

#include "kits/filesystem/hooks.h"

using namespace std::chrono;

std::uint32_t fat_to_seconds(fat_time time)
{
    year_month_day date{year{1980 + (time.date >> 9)}, month{time.date >> 5 & 0xFu},
                        day{time.date & 0x1Fu}};
    // The unknown date 0 unpacks to month 0 and day 0, so it fails here and yields 0.
    if (!date.ok())
        return 0;
    seconds since = sys_days{date}.time_since_epoch() + hours{time.time >> 11} +
                    minutes{time.time >> 5 & 0x3F} + seconds{(time.time & 0x1F) * 2};
    return static_cast<std::uint32_t>(since.count());
}

fat_time fat_from_seconds(std::uint32_t since)
{
    sys_seconds point{seconds{since}};
    year_month_day date{floor<days>(point)};
    int years = static_cast<int>(date.year()) - 1980;
    // The largest input falls in 2106, 126 years after 1980, so only the lower end of the range
    // needs a check.
    if (years < 0)
        return {};
    hh_mm_ss time{point - floor<days>(point)};
    return {static_cast<std::uint16_t>(static_cast<unsigned>(years) << 9 |
                                       static_cast<unsigned>(date.month()) << 5 |
                                       static_cast<unsigned>(date.day())),
            static_cast<std::uint16_t>(time.hours().count() << 11 | time.minutes().count() << 5 |
                                       time.seconds().count() / 2)};
}

std::uint32_t fskit_now()
{
    fat_time now;
    fskit_date_and_time(&now.date, &now.time);
    return fat_to_seconds(now);
}
