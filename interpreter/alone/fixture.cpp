#include "interpreter/alone/fixture.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <utility>

#include "interpreter/main/main.h"
#include "interpreter/runtime/nodes/job.h"

// Only one set exists at a time, and it holds one page.
struct PageOutputQueueSet {
    PageOutputQueueCallback done;
    bool complete;
    bool aborted;
};

struct PageOutputQueuePage {
    interpreter_page page;
};

namespace {

constexpr std::uint32_t empty_read_ticks = 20;

// A job may switch its time-out off. The host then gives up after an hour without data.
constexpr std::uint32_t ticks_an_hour = 60 * 60 * 100;
constexpr std::uint32_t longest_silence = ticks_an_hour / empty_read_ticks;  // in empty reads

struct interpreter_stopped {
    int code;
};

struct {
    const interpreter_settings *settings;
    const std::vector<std::string_view> *jobs;
    std::size_t next_job;
    std::string_view data;  // of the current job, still to be read
    std::uint32_t silence;  // empty reads since there was data
    bool has_started;
    int points_to_cancel = -1;  // interrupt points until the user cancels; -1: the user doesn't
    bool is_cancelled;
    interpreter_run run;
    PageOutputQueueSet set;
    PageOutputQueuePage page;
    bool page_in_use;
} alone;

// Stays when a run ends, since the interpreter may not have given it up. The next run uses it
// again, which saves a short run most of its page faults.
struct {
    std::unique_ptr<std::byte[]> memory;
    std::size_t size;
} pool;

void get_pool(void **base, std::size_t *size)
{
    if (alone.settings->pool_size == 0)
        return hostPlain().INFgetJuxheap(base, size);
    *size = alone.settings->pool_size;
    if (pool.size != *size)
        pool = {std::make_unique_for_overwrite<std::byte[]>(*size), *size};
    *base = pool.memory.get();
}

void start_next_job()
{
    bool has_waited = alone.silence >= longest_silence;
    if (alone.next_job < alone.jobs->size()) {
        if (has_waited || !jobFirstRunning())
            alone.data = (*alone.jobs)[alone.next_job++];
    } else if (has_waited) {
        throw interpreter_stopped{0};
    }
}

std::int32_t read_job(void *buffer, std::int32_t maximum)
{
    if (!alone.has_started) {
        alone.has_started = true;
        if (alone.settings->on_start)
            alone.settings->on_start();
    }
    if (alone.data.empty())
        start_next_job();
    if (alone.data.empty()) {
        ++alone.silence;
        hostPlain().JuxioSleep(empty_read_ticks);
        return 0;
    }
    alone.silence = 0;
    std::size_t count = std::min<std::size_t>(maximum, alone.data.size());
    std::memcpy(buffer, alone.data.data(), count);
    alone.data.remove_prefix(count);
    return static_cast<std::int32_t>(count);
}

void keep_answer(const void *data, std::int32_t count)
{
    alone.run.replies.append(static_cast<const char *>(data), count);
}

void print(const char *format, std::va_list arguments)
{
    if (alone.settings->show_console) {
        std::vfprintf(stderr, format, arguments);
        return;
    }
    std::va_list again;
    va_copy(again, arguments);
    int length = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    std::string text(length + 1, 0);
    std::vsnprintf(text.data(), text.size(), format, arguments);
    alone.run.console.append(text, 0, length);
}

std::int32_t get_option(const char *name, char *buffer, std::int32_t size, std::int32_t *length)
{
    for (const auto &[option, value] : alone.settings->options) {
        if (option != name)
            continue;
        *length = std::min<std::int32_t>(size, value.size());
        std::memcpy(buffer, value.data(), *length);
        return *length < static_cast<std::int32_t>(value.size()) ? HOST_OPTION_CUT
                                                                 : HOST_OPTION_GIVEN;
    }
    return hostPlain().INFgetOptionValue(name, buffer, size, length);
}

PageOutputQueueSet *create_set(std::int32_t, std::int32_t, std::int32_t, std::int32_t, std::int32_t,
                               void *, PageOutputQueueCallback done)
{
    alone.set = {.done = done};
    return &alone.set;
}

std::size_t bytes_to_keep(const PageOutputDescription &description)
{
    if (!alone.settings->keep_pixels)
        return 0;
    std::size_t lines = std::max(description.lines, 0);
    return lines * description.pixelsPerLine * description.bitsPerPixel / 8;
}

PageOutputQueuePage *add_page(PageOutputQueueSet *, const PageOutputDescription *description,
                              std::int32_t)
{
    if (alone.page_in_use)
        return nullptr;
    alone.page_in_use = true;
    alone.page.page.description = *description;
    alone.page.page.pixels.clear();
    alone.page.page.pixels.reserve(bytes_to_keep(*description));
    return &alone.page;
}

std::int32_t complete_set(PageOutputQueueSet *set)
{
    set->complete = true;
    return 0;
}

// Bands may reach beyond the last line of the page.
std::int32_t add_band(PageOutputQueuePage *page, std::int32_t, const void *data, std::int32_t count)
{
    std::vector<std::uint8_t> &pixels = page->page.pixels;
    std::size_t size = bytes_to_keep(page->page.description);
    std::size_t taken = std::min<std::size_t>(count, size - pixels.size());
    const auto *bytes = static_cast<const std::uint8_t *>(data);
    pixels.insert(pixels.end(), bytes, bytes + taken);
    return 0;
}

std::int32_t finish_page(PageOutputQueuePage *page)
{
    if (!alone.set.aborted && alone.settings->on_page)
        alone.settings->on_page(page->page);
    else if (!alone.set.aborted)
        alone.run.pages.push_back(std::move(page->page));
    alone.page_in_use = false;
    alone.set.done(&alone.set, page, 0);
    if (alone.set.complete)
        alone.set.done(&alone.set, nullptr, 0);
    return 0;
}

void pass_interrupt_point()
{
    if (alone.points_to_cancel == 0)
        alone.is_cancelled = true;
    if (alone.points_to_cancel >= 0)
        --alone.points_to_cancel;
}

HostOperations host_operations()
{
    HostOperations operations = hostPlain();
    operations.INFread = read_job;
    operations.answer = keep_answer;
    operations.JuxioWriteData = [](const char *text, std::int32_t length) {
        alone.run.messages.append(text, length);
    };
    operations.INFgetJuxheap = get_pool;
    operations.INFprint = print;
    operations.INFgetOptionValue = get_option;
    operations.CreatePageOutputQueueSet = create_set;
    operations.AddPageToPageOutputQueueSet = add_page;
    operations.CompletePageOutputQueueSet = complete_set;
    operations.AddBandToPageOutputQueuePage = add_band;
    operations.FinishPageOutputQueuePage = finish_page;
    operations.AbortPageOutputQueuePage = [](PageOutputQueueSet *set) { set->aborted = true; };
    operations.interruptPoint = pass_interrupt_point;
    operations.InfGetCancelFlag = []() -> std::int32_t { return alone.is_cancelled; };
    operations.InfClearCancelFlag = [] { alone.is_cancelled = false; };
    operations.stop = [](std::int32_t code) { throw interpreter_stopped{code}; };
    return operations;
}

// Switches are emptied as they are read, so the interpreter gets copies. It is told to end when no
// more jobs come.
int run_with_switches(std::vector<std::string> switches)
{
    char program[] = "page";
    char finite[] = "-osOMSYSTEM:OMFOREVER=0";
    std::vector<char *> arguments{program, finite};
    for (std::string &text : switches)
        arguments.push_back(text.data());
    try {
        Juxmain(static_cast<int>(arguments.size()), arguments.data());
    } catch (const interpreter_stopped &stopped) {
        return stopped.code;
    }
}

}  // namespace

interpreter_run interpreter_run_jobs(const std::vector<std::string_view> &jobs,
                                     const interpreter_settings &settings)
{
    alone = {};
    alone.settings = &settings;
    alone.jobs = &jobs;
    hostInstall(host_operations());
    alone.run.exit_code = run_with_switches(settings.switches);
    hostInstall(hostPlain());
    return std::move(alone.run);
}

interpreter_run interpreter_run_job(std::string_view job, const interpreter_settings &settings)
{
    return interpreter_run_jobs({job}, settings);
}

void interpreter_cancel_after(int interrupt_points)
{
    alone.points_to_cancel = interrupt_points;
}
