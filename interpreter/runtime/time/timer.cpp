#include "interpreter/runtime/time/timer.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "interpreter/host/host.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

constexpr std::uint32_t trace_timers = 0x400;

}  // namespace

std::uint32_t timerNow()
{
    return host().JuxioMsecTime();
}

std::uint32_t timerElapsed(std::uint32_t later, std::uint32_t earlier)
{
    return later - earlier;
}

int timerSleep(std::uint32_t ticks)
{
    host().JuxioSleep(ticks);
    return 0;
}

void *setTimer(std::uint32_t milliseconds, void (*)(void *), void *)
{
    DBGprint(DBGSYSTEM, trace_timers, "setTimer %u\n", milliseconds);
    return nullptr;
}

void get_current_time(std::uint32_t *seconds, std::uint32_t *microseconds)
{
    BIOSprintf("Please do something about get_current_time() in realtime\n");
    *seconds = 0;
    *microseconds = 0;
}

void timePrintNow(int newline)
{
    std::uint32_t seconds, microseconds;
    get_current_time(&seconds, &microseconds);
    unsigned hours = seconds / 3600;
    unsigned minutes = seconds % 3600 / 60;
    unsigned hundredths = microseconds / 10000;
    if (hours)
        BIOSprintf("%u:%02u:%02u.%02u", hours, minutes, seconds % 60, hundredths);
    else
        BIOSprintf("%u:%02u.%02u", minutes, seconds % 60, hundredths);
    if (newline)
        BIOSprintf("\n");
}

void traceTimed(int whom, int bit, const char *format, ...)
{
    if (!(DBGmask(whom) >> std::min(bit, 31) & 1))
        return;
    char message[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
    BIOSprintf("%s at ", message);
    timePrintNow(1);
}
