#include "interpreter/host/host.h"

#include <cstdio>
#include <cstdlib>

// Until a host is installed, the interpreter runs in a plain process: no data, no options, no
// pages, its console on the standard error, and a clock that only moves when somebody sleeps.
namespace {

constexpr std::size_t heap_size = 8 << 20;
constexpr std::uint32_t us_per_tick = 10000;
constexpr std::uint32_t us_per_look = 10;  // whoever polls the clock gets on, too
constexpr std::uint32_t empty_read_ticks = 20;

std::uint64_t clock_us;

std::uint32_t read_clock()
{
    clock_us += us_per_look;
    return static_cast<std::uint32_t>(clock_us / 1000);
}

void sleep_ticks(std::uint32_t ticks)
{
    clock_us += std::uint64_t{ticks} * us_per_tick;
}

std::int32_t read_nothing(void *, std::int32_t)
{
    sleep_ticks(empty_read_ticks);
    return 0;
}

void get_heap(void **base, std::size_t *size)
{
    static void *heap = std::malloc(heap_size);
    *base = heap;
    *size = heap ? heap_size : 0;
}

void print(const char *format, std::va_list arguments)
{
    std::vfprintf(stderr, format, arguments);
}

const HostOperations plain_host = {
    .INFread = read_nothing,
    .answer = nullptr,
    .INFwrite = [](const void *, std::int32_t) { return 0; },
    .JuxioWriteData = [](const char *, std::int32_t) {},
    .INFgetJuxheap = get_heap,
    .INFprint = print,
    .JuxioMsecTime = read_clock,
    .JuxioSleep = sleep_ticks,
    .INFgetOptionValue = [](const char *, char *, std::int32_t, std::int32_t *) { return 1; },
    .InfGetCancelFlag = [] { return 0; },
    .InfClearCancelFlag = [] {},
    .JuxioInit = [](std::int32_t, std::int32_t) {},
    .EndOfJob = [] { return 0; },
    .CreatePageOutputQueueSet =
        [](std::int32_t, std::int32_t, std::int32_t, std::int32_t, std::int32_t, void *,
           PageOutputQueueCallback) { return static_cast<PageOutputQueueSet *>(nullptr); },
    .AddPageToPageOutputQueueSet =
        [](PageOutputQueueSet *, const PageOutputDescription *, std::int32_t) {
            return static_cast<PageOutputQueuePage *>(nullptr);
        },
    .CompletePageOutputQueueSet = [](PageOutputQueueSet *) { return 0; },
    .AddBandToPageOutputQueuePage = [](PageOutputQueuePage *, std::int32_t, const void *,
                                       std::int32_t) { return 0; },
    .FinishPageOutputQueuePage = [](PageOutputQueuePage *) { return 0; },
    .AbortPageOutputQueuePage = [](PageOutputQueueSet *) {},
    .DestroyPageOutputQueueSet = [](PageOutputQueueSet *) {},
    .stop = [](std::int32_t code) { std::exit(code); },
};

HostOperations installed = plain_host;

}  // namespace

void hostInstall(const HostOperations &operations)
{
    installed = operations;
}

const HostOperations &host()
{
    return installed;
}

const HostOperations &hostPlain()
{
    return plain_host;
}
