#include "common/print/video/video_driver.h"

#include "common/base/threads/threads.h"
#include "common/devices/config/engine_config.h"
#include "common/devices/config/video_config.h"
#include "common/devices/interrupt/irq.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"

namespace {

constexpr unsigned queue_length = 8;

// A monochrome engine uses the first channel only.
constexpr unsigned channel = 0;

enum video_register : std::uint32_t {
    reg_control = 0x000,
    reg_status = 0x004,
    reg_depth = 0x008,
    reg_left = 0x00C,
    reg_top = 0x010,
    reg_width = 0x014,
    reg_rows = 0x018,
    reg_toner = 0x01C,
    reg_queue = 0x800,
    reg_queued = 0x804,
};
constexpr std::uint32_t control_armed = 0x1;
constexpr std::uint32_t status_page_done = 0x2;
constexpr std::uint32_t status_underrun = 0x4;
constexpr std::uint32_t toner_of_black_dot = 3;  // in reg_toner, at either depth

struct {
    tx_semaphore free;
    tx_thread thread;
    tx_queue queue;
    std::uint32_t storage[queue_length];
    std::uint32_t base = 0;
    void (*on_progress)() = nullptr;
    std::uint32_t status = 0;  // every bit that was set since video_open()
} video;

std::uint32_t read(video_register offset)
{
    return bus_read32(video.base + offset);
}

void write(video_register offset, std::uint32_t value)
{
    bus_write32(video.base + offset, value);
}

// The message only wakes the thread, whose callback looks at the newest state: a full queue loses
// nothing.
void serve_interrupt(std::uint32_t)
{
    std::uint32_t status = read(reg_status);
    write(reg_status, status);
    video.status |= status;
    tx_queue_send(video.queue, &status, TX_NO_WAIT);
}

void report_progress(std::uintptr_t)
{
    for (;;) {
        std::uint32_t status;
        tx_queue_receive(video.queue, &status, TX_WAIT_FOREVER);
        if (video.on_progress)
            video.on_progress();
    }
}

}  // namespace

void video_open(const video_layout &layout, void (*on_progress)())
{
    tx_semaphore_get(video.free, TX_WAIT_FOREVER);
    video.on_progress = on_progress;
    video.status = 0;
    video_clock_gate(true);
    write(reg_depth, layout.bits_per_dot);
    write(reg_left, layout.left);
    write(reg_top, engine_config().top_sensor_to_transfer + layout.top);
    write(reg_width, layout.width);
    write(reg_rows, layout.rows);
}

void video_queue(const video_strip &strip)
{
    cpu_maintain_cache(strip.stride * strip.rows);
    write(reg_queue, bus_address(&strip));
}

void video_arm()
{
    write(reg_control, control_armed);
}

std::uint32_t video_strips_queued()
{
    return read(reg_queued);
}

bool video_page_is_done()
{
    return video.status & status_page_done;
}

bool video_had_underrun()
{
    return video.status & status_underrun;
}

std::uint32_t video_close()
{
    write(reg_control, 0);
    std::uint32_t black_dots = read(reg_toner) / toner_of_black_dot;
    video_clock_gate(false);
    video.on_progress = nullptr;
    tx_semaphore_put(video.free);
    return black_dots;
}

void video_init()
{
    const video_hw_config_t *config;
    video_hw_config(&config);
    video.base = config->channel_bases[channel];
    video_clock_enable(true);

    tx_semaphore_create(video.free, "VIDEO", 1);
    tx_queue_create(video.queue, "video driver queue", 1, video.storage, sizeof video.storage);
    threads_start(video.thread, "video_driver", report_progress,
                  {.stack_size = 4096, .priority = 6, .time_slice = 0});
    irq_attach_handler(config->channel_interrupts[channel], irq_any_slot, serve_interrupt, 0);
    irq_enable(config->channel_interrupts[channel]);
}
