#include "common/system/date_time/date_time.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/system/strings/string_mgr.h"

namespace {

constexpr int first_year = 2000;
constexpr int library_first_year = 1900;

constexpr unsigned february = 1;
constexpr unsigned days_of_month[12] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};

}  // namespace

date_time_t *date_time_from_time(const std::time_t *time, date_time_t *record)
{
    *record = {};
    std::tm parts;
    if (!gmtime_r(time, &parts))
        return nullptr;
    record->hour = static_cast<std::uint8_t>(parts.tm_hour);
    record->minute = static_cast<std::uint8_t>(parts.tm_min);
    record->second = static_cast<std::uint8_t>(parts.tm_sec);
    record->weekday = static_cast<std::uint8_t>(parts.tm_wday);
    record->day = static_cast<std::uint8_t>(parts.tm_mday);
    record->month = static_cast<std::uint8_t>(parts.tm_mon);
    record->year = static_cast<std::uint16_t>(parts.tm_year + library_first_year - first_year);
    return record;
}

std::time_t date_time_to_time(const date_time_t *time)
{
    DBG_ASSERT_TEXT("NULL != time", time);
    std::tm parts{};
    parts.tm_sec = time->second;
    parts.tm_min = time->minute;
    parts.tm_hour = time->hour;
    parts.tm_mday = time->day;
    parts.tm_mon = time->month;
    parts.tm_year = time->year + first_year - library_first_year;
    parts.tm_wday = time->weekday;
    return std::mktime(&parts);
}

int date_is_leap_year(unsigned year)
{
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

int date_time_is_valid(const date_time_t *time)
{
    if (time->year > 99 || time->month > 11)
        return 0;
    unsigned days = days_of_month[time->month];
    if (time->month == february && date_is_leap_year(time->year))
        ++days;
    return time->day >= 1 && time->day <= days;
}

unsigned date_hour_12(unsigned hour)
{
    return hour % 12 == 0 ? 12 : hour % 12;
}

int date_time_format_time(char *buffer, const date_time_t *time, date_time_clock clock,
                          bool with_seconds, bool with_suffix)
{
    unsigned hour = time->hour;
    const char *suffix = "";
    if (clock == date_time_12_hours) {
        if (with_suffix)
            suffix = string_mgr_get_string(hour < 12 ? string_before_noon : string_after_noon,
                                           string_mgr_loc_full);
        hour = date_hour_12(hour);
    }
    if (with_seconds)
        return dbg_sprintf(buffer, "%02.2d:%02.2d:%02.2d%s", hour, time->minute, time->second,
                           suffix);
    return dbg_sprintf(buffer, "%02.2d:%02.2d%s", hour, time->minute, suffix);
}

int date_time_format_date(char *buffer, const date_time_t *time, date_time_order order,
                          bool two_digit_year)
{
    int digits = two_digit_year ? 2 : 4;
    int year = two_digit_year ? time->year : time->year + first_year;
    int month = time->month + 1;
    switch (order) {
    case date_month_first:
        return dbg_sprintf(buffer, "%02.2d/%02.2d/%0*.*d", month, time->day, digits, digits, year);
    case date_day_first:
        return dbg_sprintf(buffer, "%02.2d/%02.2d/%0*.*d", time->day, month, digits, digits, year);
    case date_year_first:
        return dbg_sprintf(buffer, "%0*.*d/%02.2d/%02.2d", digits, digits, year, month, time->day);
    }
    return 0;
}
