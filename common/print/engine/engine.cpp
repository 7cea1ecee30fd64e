// engine.cpp: the engine's three threads. All decisions are made in the control thread; the other
// two feed its queue, and do what may have to wait for the heap or the console.
#include "common/print/engine/engine.h"

#include "common/base/debug/logger.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/engine/engine_timer.h"
#include "common/devices/engine/sensors.h"
#include "common/pages/status/print_status.h"
#include "common/print/engine/engine_control.h"
#include "common/print/engine/engine_pages.h"
#include "common/print/toner/consumables.h"
#include "common/print/toner/toner.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/router/message_queue.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_ENGINE);
constexpr unsigned collector_priority = 13;
constexpr unsigned control_priority = 14;
constexpr std::uint32_t queue_length = 32;

// How long engine_shutdown() waits for the control thread.
constexpr std::uint32_t longest_shutdown_ticks = TX_TICKS_PER_SECOND;

// What the control thread gets beside the router's messages.
enum control_message : std::uint32_t {
    msg_tick = MSG_LAST_MSG + 1,
    msg_cover_moved,
    msg_tray_paper_changed,
    msg_look_again,
    msg_power_level,  // in param1: a pwr_mgr_level_t
    msg_shut_down,
};

// Bits of "engine err flags".
enum engine_event : std::uint32_t {
    cover_event = 0x01,
    tray_event = 0x02,
    toner_event = 0x04,
    error_event = 0x08,
    tick_event = 0x10,
    ipage_print_info_event = 0x40,  // a report is done, and the cartridge at its life's end
    any_event = 0xFF,
};

struct {
    tx_thread interface_thread, control_thread, collector_thread;
    message_queue<queue_length> mailbox, control;
    tx_event_flags events;
    tx_semaphore has_shut_down;
    int power_driver = 0;
    print_status last_error = status_ready;
    bool is_started = false;
} engine;

void tell_control(const MESSAGE &message)
{
    tx_queue_send(engine.control.queue, &message, TX_WAIT_FOREVER);
}

void set_event(engine_event event)
{
    tx_event_flags_set(engine.events, event, TX_OR);
}

// --- the interface thread reads the mailbox

void take_preprint(PAGE_DATA *request)
{
    bool is_usual = (request->media_size == media_a4 || request->media_size == media_letter) &&
                    request->preprint_media_type == media_type_plain;
    page_data_free(request);
    if (is_usual)
        tell_control({.msgType = MSG_PREPRINT});
}

// At the end of the cartridge's life only reports are printed. One may wait now, so the control
// thread looks again at what it may print.
void take_report_done()
{
    if (sjm_get_active_job_count() != 0 ||
        consumable_get_status(toner_cartridge) != CONSUMABLE_STATUS_OUT)
        return;
    dbg_printf("[ec]msg print info page\n");
    set_event(ipage_print_info_event);
}

void run_interface(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message = engine.mailbox.receive();
        if (message.msgType == MSG_PREPRINT)
            take_preprint(static_cast<PAGE_DATA *>(message.param3));
        else if (message.msgType == MSG_IPAGE_DONE)
            take_report_done();
        else
            tell_control(message);
    }
}

// --- the collector thread hears the sensors, the timer and the toner interface, and logs the
// errors

void pass_on(std::uint32_t events)
{
    if (events & (cover_event | tray_event))
        pwr_mgr_request_state(pwr_mgr_full_wake);  // somebody stands at the printer
    if (events & cover_event)
        tell_control({.msgType = msg_cover_moved});
    if (events & tray_event)
        tell_control({.msgType = msg_tray_paper_changed});
    if (events & tick_event)  // after the sensors' changes, which it has to know
        tell_control({.msgType = msg_tick});
    if (events & (toner_event | ipage_print_info_event))
        tell_control({.msgType = msg_look_again});
    if (events & ipage_print_info_event)
        dbg_printf("[ec]toner life end,print info page\n");
    if (events & error_event)
        LOG_LINE(log_id, LOG_ERR, "[ec]error 0x%08x: %s\n", engine.last_error,
                 print_status_text(engine.last_error));
}

void run_collector(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        std::uint32_t events;
        tx_event_flags_get(engine.events, any_event, TX_OR_CLEAR, &events, TX_WAIT_FOREVER);
        pass_on(events);
    }
}

// --- the control thread

void serve_tick()
{
    // A tick from before the last stop has been withdrawn.
    if (engine_timer_is_pending())
        engine_control_tick();
    engine_control_advance();
    engine_timer_acknowledge();
}

void handle(const MESSAGE &message)
{
    switch (message.msgType) {
    case MSG_PAGEPRESTART:
        return engine_pages_ask(static_cast<PAGE_DATA *>(message.param3));
    case MSG_PAGESTART:
        return engine_pages_add(static_cast<PAGE_DATA *>(message.param3));
    case MSG_CANCELPAGE:
        return engine_control_cancel();
    case MSG_ERRCLEAR:
        return engine_pages_end_stall();
    case MSG_PREPRINT:
    case MSG_PREPRINT_CANCEL:
        return engine_control_expect_page(message.msgType == MSG_PREPRINT);
    case MSG_USER_ERR_RECOVERY:
        return engine_control_try_again();
    case msg_cover_moved:
        return engine_control_cover_moved();
    case msg_tray_paper_changed:
        return engine_control_tray_paper_changed();
    case msg_power_level:
        return engine_control_set_asleep(message.param1 != pwr_mgr_on_e);
    case msg_shut_down:
        engine_control_shut_down();
        tx_semaphore_put(engine.has_shut_down);
        return;
    }
}

void run_control(std::uintptr_t)
{
    SysWaitForInit();
    engine_control_start([](print_status error) {
        engine.last_error = error;
        set_event(error_event);
    });
    engine_control_advance();
    for (;;) {
        MESSAGE message = engine.control.receive();
        if (message.msgType == msg_tick) {
            serve_tick();
        } else {
            handle(message);
            engine_control_advance();
        }
    }
}

// The engine keeps the printer awake while it runs, so everything is off already.
int follow_power(std::uint8_t level, std::uint8_t)
{
    tell_control({.msgType = msg_power_level, .param1 = level});
    pwr_mgr_followed(engine.power_driver, level);
    return pwr_mgr_accepted;
}

void create_thread(tx_thread &thread, const char *name, tx_entry entry, unsigned priority)
{
    threads_start(thread, name, entry, {.priority = priority, .time_slice = 0});
}

}  // namespace

void engine_init()
{
    engine.mailbox.create("engine intf queue");
    engine.control.create("engine ctrl queue");
    tx_event_flags_create(engine.events, "engine err flags");
    tx_semaphore_create(engine.has_shut_down, "engine shutdown", 0);
    router_register_queue(ENGINEID, &engine.mailbox.queue);
    engine.power_driver = pwr_mgr_register_driver("eng_", follow_power, pwr_group_engine);

    engine_timer_init([] { set_event(tick_event); });
    dec_sensor_watch(sensor_cover, [] { set_event(cover_event); });
    dec_sensor_watch(sensor_tray, [] { set_event(tray_event); });
    dec_sensor_watch(sensor_cartridge, toner_cartridge_changed);
    consumable_register_status_listener([](unsigned) { set_event(toner_event); });
    toner_cartridge_changed();

    create_thread(engine.interface_thread, "engine_intf_thread", run_interface, control_priority);
    create_thread(engine.control_thread, "engine_ctrl_thread", run_control, control_priority);
    create_thread(engine.collector_thread, "err_collect_thread", run_collector, collector_priority);
    engine.is_started = true;
}

void engine_shutdown()
{
    if (!engine.is_started)
        return;
    tell_control({.msgType = msg_shut_down});
    tx_semaphore_get(engine.has_shut_down, longest_shutdown_ticks);
}
