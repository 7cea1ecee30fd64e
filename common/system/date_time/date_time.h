// date_time.h: a compact date and time, and its texts for displays and reports.
#pragma once

#include <cstdint>
#include <ctime>

struct date_time_t {
    std::uint8_t hour;
    std::uint8_t minute;
    std::uint8_t second;
    std::uint8_t reserved;
    std::uint8_t weekday;  // 0: Sunday
    std::uint8_t day;      // 1 to 31
    std::uint8_t month;    // 0: January
    std::uint16_t year;    // since 2000; earlier ones wrap around
};

// The record of a calendar time in UTC. Returns null, and clears the record, when there is none.
date_time_t *date_time_from_time(const std::time_t *time, date_time_t *record);
// The calendar time of a record in local time, or -1.
std::time_t date_time_to_time(const date_time_t *time);

// Works for calendar years and for the record's, from 2000 to 2099.
int date_is_leap_year(unsigned year);
// 1 for a day that exists, from 2000 to 2099. The time of day isn't checked.
int date_time_is_valid(const date_time_t *time);
// How a 12-hour clock shows the hours 0 to 23: as 1 to 12.
unsigned date_hour_12(unsigned hour);

enum date_time_clock { date_time_12_hours, date_time_24_hours };
enum date_time_order { date_year_first, date_month_first, date_day_first };

// Write the text into the buffer, which needs room for 32 characters, and return its length. The
// suffix says in the user's language whether it is before noon, and belongs to the 12-hour clock.
int date_time_format_time(char *buffer, const date_time_t *time, date_time_clock clock,
                          bool with_seconds, bool with_suffix);
int date_time_format_date(char *buffer, const date_time_t *time, date_time_order order,
                          bool two_digit_year);
