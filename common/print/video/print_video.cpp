#include "common/print/video/print_video.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/base/threads/threads.h"
#include "common/print/video/page_reader.h"
#include "common/print/video/video_driver.h"
#include "kits/board/bus.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_VIDEO);

// Together 120 ms of paper.
constexpr std::uint32_t strip_count = 4;
constexpr std::uint32_t strip_rows = 64;
constexpr std::uint32_t widest_row = media_to_dots(media_custom_max.width);
constexpr std::uint32_t strip_size = strip_rows * page_reader::stride_for(widest_row);

enum video_event : std::uint32_t { page_given = 0x1, progress = 0x2, page_ended = 0x4 };

struct {
    tx_thread thread;
    tx_event_flags events;
    std::uint8_t *memory = nullptr;  // of all strips
    video_strip strips[strip_count];

    const PAGE_DATA *page = nullptr;
    video_phase phase = video_phase::idle;
    bool must_stop = false;
    video_result result;
} video;

void set_event(video_event event)
{
    tx_event_flags_set(video.events, event, TX_OR);
}

void wait_for(video_event event)
{
    tx_event_flags_get(video.events, event, TX_OR_CLEAR, nullptr, TX_WAIT_FOREVER);
}

// Returns false when the page is to be stopped.
template <typename Condition>
bool wait_until(Condition condition)
{
    while (!video.must_stop && !condition())
        wait_for(progress);
    return !video.must_stop;
}

// How much of `wanted`, begun at `start`, lies before the far margin of the paper.
std::uint32_t cut_overhang(std::uint32_t start, std::uint32_t wanted, std::uint32_t paper_dots)
{
    std::uint32_t end = paper_dots - std::min(paper_dots, print_margin_dots);
    return start < end ? std::min(wanted, end - start) : 0;
}

video_layout lay_out(const PAGE_DATA &page)
{
    std::uint32_t paper_width = std::min(media_to_dots(page.paper.width), widest_row);
    video_layout layout{.left = page.left,
                        .top = page.top,
                        .width = cut_overhang(page.left, page.VIDEO_X, paper_width),
                        .rows =
                            cut_overhang(page.top, page.VIDEO_Y, media_to_dots(page.paper.height))};
    // The block needs something to print. A dot in the corner lies in the unprintable margin.
    if (layout.width == 0 || layout.rows == 0)
        return {.left = 0, .top = 0, .width = 1, .rows = 1};
    return layout;
}

void queue_strip(page_reader &reader, std::uint32_t number, std::uint32_t page_rows)
{
    std::uint32_t slot = number % strip_count;
    std::uint8_t *rows = video.memory + slot * strip_size;
    std::uint32_t count = std::min(strip_rows, page_rows - number * strip_rows);
    reader.read(rows, count);
    video.strips[slot] = {bus_address(rows), reader.stride(), count};
    video_queue(video.strips[slot]);
}

void send_rows(page_reader &reader, std::uint32_t rows)
{
    std::uint32_t strips = (rows + strip_rows - 1) / strip_rows;
    std::uint32_t next = 0;
    while (next < std::min(strips, strip_count))
        queue_strip(reader, next++, rows);
    if (reader.failed())
        return;
    video_arm();
    video.phase = video_phase::armed;

    auto has_room = [] { return video_strips_queued() < strip_count || video_had_underrun(); };
    while (next < strips && wait_until(has_room) && !video_had_underrun())
        queue_strip(reader, next++, rows);
    wait_until([] { return video_page_is_done() || video_had_underrun(); });
}

video_result print(const PAGE_DATA &page)
{
    video_layout layout = lay_out(page);
    page_reader reader{page.planes, layout.width};
    layout.bits_per_dot = reader.bits_per_dot();
    LOG_LINE(log_id, LOG_INFO, "[video]page %d: %d x %d dots of %d bits at %d, %d\n",
             page.page_number, layout.width, layout.rows, layout.bits_per_dot, layout.left,
             layout.top);
    video_open(layout, [] { set_event(progress); });
    send_rows(reader, layout.rows);
    const bool underrun = video_had_underrun();
    const std::uint32_t black_dots = video_close();
    return {.bad_data = reader.failed(), .underrun = underrun, .black_dots = black_dots};
}

void run_video_thread(std::uintptr_t)
{
    for (;;) {
        wait_for(page_given);
        video.result = print(*video.page);
        video.phase = video_phase::done;
        set_event(page_ended);
    }
}

}  // namespace

void print_video_start(const PAGE_DATA &page)
{
    DBG_ASSERT(video.phase == video_phase::idle && IS_PAGE_DATA(&page));
    video.page = &page;
    video.must_stop = false;
    video.phase = video_phase::preparing;
    set_event(page_given);
}

video_phase print_video_get_phase()
{
    return video.phase;
}

video_result print_video_finish()
{
    if (video.phase == video_phase::idle)
        return {};
    video.must_stop = true;
    set_event(progress);
    wait_for(page_ended);
    video.phase = video_phase::idle;
    return video.result;
}

void print_video_init()
{
    video.memory =
        static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, strip_count * strip_size));
    DBG_ASSERT(video.memory != nullptr);
    tx_event_flags_create(video.events, "video events");
    threads_start(video.thread, "video_thread", run_video_thread, {.priority = 7, .time_slice = 0});
}
