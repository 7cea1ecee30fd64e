#include "interpreter/output/queue/page_times.h"

#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/time/timer.h"

namespace {

struct {
    int page = 1;  // the next one of this job

    // Readings of timerNow().
    std::uint32_t start;
    std::uint32_t firstPage;  // when it was done
    std::uint32_t lastPage;   // the same of the latest
} times;

double seconds(std::uint32_t milliseconds)
{
    return milliseconds / 1000.0;
}

double per_minute(int pages, std::uint32_t milliseconds)
{
    return milliseconds > 0 ? pages * 60 / seconds(milliseconds) : 0;
}

}  // namespace

void accumTimeStartJob()
{
    std::uint32_t now = timerNow();
    times = {1, now, now, now};
    BIOSprintf("ACCUMTIME starting job systime=%.3fs\n", seconds(now));
}

void accumTimePage()
{
    std::uint32_t now = timerNow();
    BIOSprintf("ACCUMTIME done with page %d systime=%.2fs since last page=%.2fs\n", times.page,
               seconds(now), seconds(timerElapsed(now, times.lastPage)));
    times.lastPage = now;
    if (times.page == 1)
        times.firstPage = now;
    ++times.page;
}

void accumTimeEndJob()
{
    int pages = times.page - 1;
    if (pages < 1)
        return;
    std::uint32_t now = timerNow();
    std::uint32_t all = timerElapsed(now, times.start);
    std::uint32_t others = timerElapsed(now, times.firstPage);
    BIOSprintf("\nACCUMTIME total(incl/excl pg 1): pages=%d elapsed=%.2f/%.2fs ppm=%.2f/%.2f\n\n",
               pages, seconds(all), seconds(others), per_minute(pages, all),
               per_minute(pages - 1, others));
}
