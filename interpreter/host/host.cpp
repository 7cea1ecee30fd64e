/*
 * Holds the one record of operations through which the interpreter reaches its host, and supplies
 * a default for it. hostInstall() overwrites `installed`, and host() hands out a reference to it,
 * so a reference taken earlier shows the new operations too. The default's clock is a counter,
 * which read_clock() and sleep_ticks() move on; nothing really waits.
 */
#include "interpreter/host/host.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

constexpr std::size_t heap_size = 8 << 20;
constexpr std::uint32_t us_per_tick = 10000;
constexpr std::uint32_t us_per_look = 10;  // the time passes for a loop that polls the clock, too
constexpr std::uint32_t empty_read_ticks = 20;

// The factory's values of the options that the interpreter asks its host for.
constexpr struct {
    const char *name;
    const char *value;
} options[] = {
    {"OMNCOPIES", "1"},     {"OMINPUTTIMEOUT", "300"}, {"XRESOLUTION", "600"},
    {"YRESOLUTION", "600"}, {"OMMANUALFEED", "0"},     {"OMAUTOCONT", "0"},
    {"OMORIENT", "0"},      {"OMFONTPITCH", "1000"},   {"OMFONTSIZE", "1200"},
    {"OMDUPLEX", "0"},
};

std::uint64_t clock_us;

std::uint32_t read_clock()
{
    clock_us += us_per_look;
    // The cast comes after the division, so the milliseconds run through all 32 bits before they
    // wrap. From 0, the hundredth look gives 1.
    return static_cast<std::uint32_t>(clock_us / 1000);
}

void sleep_ticks(std::uint32_t ticks)
{
    // Widened before the multiplication: in 32 bits, the product would overflow from 429497 ticks
    // on.
    clock_us += std::uint64_t{ticks} * us_per_tick;
}

std::int32_t read_nothing(void *, std::int32_t)
{
    // Passes 200 ms of the counted time, so that waiting for data can run into a timeout.
    sleep_ticks(empty_read_ticks);
    return 0;
}

void get_heap(void **base, std::size_t *size)
{
    // Allocated at the first call and never freed; later calls give the same block. The size that
    // the caller asks for is overwritten.
    static void *heap = std::malloc(heap_size);
    *base = heap;
    *size = heap ? heap_size : 0;
}

void print(const char *format, std::va_list arguments)
{
    std::vfprintf(stderr, format, arguments);
}

// For "OMINPUTTIMEOUT" and a `size` of 2, this copies "30", sets `length` to 2 and answers
// HOST_OPTION_CUT; a `size` of 3 is enough, as no terminator is written. An unknown name leaves
// `buffer` and `length` untouched.
std::int32_t get_option(const char *name, char *buffer, std::int32_t size, std::int32_t *length)
{
    for (const auto &option : options) {
        if (std::strcmp(option.name, name) != 0)
            continue;
        auto needed = static_cast<std::int32_t>(std::strlen(option.value));
        *length = needed < size ? needed : size;
        std::memcpy(buffer, option.value, *length);
        return needed <= size ? HOST_OPTION_GIVEN : HOST_OPTION_CUT;
    }
    return HOST_OPTION_UNKNOWN;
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
    .interruptPoint = [] {},
    .INFgetOptionValue = get_option,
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

// Starts as the default, so host() can be used before anything is installed.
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
