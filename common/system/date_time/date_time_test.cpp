#include "common/system/date_time/date_time.h"

#include <cstdlib>
#include <limits>
#include <string>

#include "common/system/strings/string_mgr.h"
#include "testing/board_fixture.h"
#include "testing/settings_store.h"

namespace {

std::string time_text(const date_time_t &time, date_time_clock clock, bool seconds, bool suffix)
{
    char buffer[32];
    int length = date_time_format_time(buffer, &time, clock, seconds, suffix);
    return {buffer, static_cast<std::size_t>(length)};
}

std::string date_text(const date_time_t &time, date_time_order order, bool two_digit_year)
{
    char buffer[32];
    int length = date_time_format_date(buffer, &time, order, two_digit_year);
    return {buffer, static_cast<std::size_t>(length)};
}

TEST(DateTime, converts_calendar_time_both_ways)
{
    setenv("TZ", "UTC", 1);
    date_time_t record;
    std::time_t time = 0;
    ASSERT_EQ(date_time_from_time(&time, &record), &record);
    EXPECT_EQ(record.weekday, 4);  // Thursday
    EXPECT_EQ(record.day, 1);
    EXPECT_EQ(record.year, static_cast<std::uint16_t>(1970 - 2000));

    time = 1709210096;  // 29 February 2024, 12:34:56
    ASSERT_NE(date_time_from_time(&time, &record), nullptr);
    EXPECT_EQ(date_time_to_time(&record), time);
    EXPECT_EQ(time_text(record, date_time_24_hours, true, true), "12:34:56");

    time = std::numeric_limits<std::time_t>::max();
    EXPECT_EQ(date_time_from_time(&time, &record), nullptr);
    EXPECT_EQ(record.day, 0);
}

class DateTimeTexts : public board_test {};

TEST_F(DateTimeTexts, follow_the_chosen_form)
{
    start_settings_store();
    string_mgr_init();
    date_time_t time{.hour = 0, .minute = 5, .day = 29, .month = 1, .year = 24};
    EXPECT_EQ(time_text(time, date_time_12_hours, false, true), "12:05 AM");
    time.hour = 13;
    EXPECT_EQ(time_text(time, date_time_12_hours, true, true), "01:05:00 PM");
    EXPECT_EQ(time_text(time, date_time_12_hours, false, false), "01:05");
    EXPECT_EQ(time_text(time, date_time_24_hours, false, true), "13:05");
    EXPECT_EQ(date_text(time, date_day_first, false), "29/02/2024");
    EXPECT_EQ(date_text(time, date_month_first, true), "02/29/24");
    EXPECT_EQ(date_text(time, date_year_first, true), "24/02/29");
}

TEST(DateTime, knows_which_days_exist)
{
    struct {
        std::uint16_t year;
        std::uint8_t month, day;
        int valid;
    } cases[] = {
        {24, 1, 29, 1}, {23, 1, 29, 0}, {23, 0, 31, 1}, {23, 3, 31, 0},
        {23, 0, 0, 0},  {23, 12, 1, 0}, {100, 0, 1, 0},
    };
    for (const auto &[year, month, day, valid] : cases) {
        date_time_t time{.day = day, .month = month, .year = year};
        EXPECT_EQ(date_time_is_valid(&time), valid) << year << "-" << +month << "-" << +day;
    }
}

}  // namespace
