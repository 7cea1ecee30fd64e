#include "common/devices/engine/laser.h"

#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/base/threads/threads.h"
#include "common/devices/config/video_config.h"
#include "common/devices/interrupt/irq.h"
#include "common/settings/nvram/stored_record.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

namespace {

constexpr unsigned queue_length = 4;

enum laser_register : std::uint32_t { laser_control = 0x00, laser_status = 0x04 };
constexpr std::uint32_t control_mirror = 0x1;
constexpr std::uint32_t control_diode = 0x2;
constexpr std::uint32_t status_locked = 0x1;
constexpr std::uint32_t status_beam = 0x2;

constexpr const char *state_names[] = {"off", "no lock", "no beam", "ready"};

struct lsu_settings {
    std::uint8_t type = 0;
};

struct {
    tx_thread thread;
    tx_queue queue;
    std::uint32_t storage[queue_length];
    std::uint32_t base = 0;
    bool is_on = false;
    std::uint32_t status = 0;  // as the last interrupt read it
    stored_record<lsu_settings> settings;
} laser;

void write_control()
{
    irq_guard masked;
    std::uint32_t diode = laser.status & status_locked ? control_diode : 0;
    bus_write32(laser.base + laser_control, laser.is_on ? control_mirror | diode : 0);
}

// The message only wakes the thread, which acts on the newest status: a full queue loses nothing.
void serve_interrupt(std::uint32_t)
{
    laser.status = bus_read32(laser.base + laser_status);
    tx_queue_send(laser.queue, &laser.status, TX_NO_WAIT);
}

void follow_mirror(std::uintptr_t)
{
    for (;;) {
        std::uint32_t status;
        tx_queue_receive(laser.queue, &status, TX_WAIT_FOREVER);
        write_control();
    }
}

int run_lsu(int argc, char **argv)
{
    if (argc == 1) {
        cmd_printf("lsu %s, type %d\n", state_names[static_cast<int>(dec_laser_get_state())],
                   lsu_type_get());
        return CMD_OK;
    }
    std::string_view word = argv[1];
    std::uint32_t type;
    if (argc == 2 && word == "on")
        dec_laser_start();
    else if (argc == 2 && word == "off")
        dec_laser_stop();
    else if (argc == 3 && word == "type" && str_to_u32(argv[2], &type) == 0 && type <= UINT8_MAX)
        lsu_type_set(static_cast<std::uint8_t>(type));
    else
        return CMD_USAGE_ERROR;
    return CMD_OK;
}

}  // namespace

void dec_laser_start()
{
    laser.is_on = true;
    write_control();
}

void dec_laser_stop()
{
    laser.is_on = false;
    write_control();
}

laser_state dec_laser_get_state()
{
    if (!laser.is_on)
        return laser_state::off;
    if (!(laser.status & status_locked))
        return laser_state::no_lock;
    return laser.status & status_beam ? laser_state::ready : laser_state::no_beam;
}

void lsu_type_set(std::uint8_t type)
{
    bool stored = laser.settings.change([=](lsu_settings &s) { s.type = type; }) == 0;
    dbg_printf(stored ? "[lsu]set succ\n" : "[lsu]set fail\n");
}

std::uint8_t lsu_type_get()
{
    return laser.settings->type;
}

void dec_laser_init()
{
    const video_hw_config_t *video;
    video_hw_config(&video);
    laser.base = video->laser_base;
    laser.settings.open("LSU ", 1);
    dbg_register_assert_hook(dec_laser_stop);

    tx_queue_create(laser.queue, "Dec Laser Msg Queue", 1, laser.storage, sizeof laser.storage);
    threads_start(laser.thread, "tDecLaserMgrRcvMsg", follow_mirror,
                  {.stack_size = 4096, .priority = 13, .time_slice = 0});
    irq_attach_handler(video->laser_interrupt, irq_unvectored, serve_interrupt, 0);
    irq_enable(video->laser_interrupt);
    cmd_register("lsu", "Show or switch the laser scanning unit", "[on | off | type <number>]",
                 nullptr, run_lsu);
}
