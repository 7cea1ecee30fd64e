#include "common/print/engine/engine_control.h"

#include <optional>
#include <utility>

#include "common/devices/engine/engine_timer.h"
#include "common/devices/engine/sensors.h"
#include "common/devices/engine/stepper.h"
#include "common/print/engine/engine_pages.h"
#include "common/print/engine/mechanism.h"
#include "common/print/engine/paper_tracker.h"
#include "common/print/toner/consumables.h"
#include "common/print/video/print_video.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr std::uint32_t pages_per_minute = 15;
constexpr std::uint32_t ticks_between_picks = engine_ticks_of_ms(60'000 / pages_per_minute);
// The next page may be on its way, and the mirror takes long to start again.
constexpr std::uint32_t run_on_ticks = engine_ticks_of_ms(2000);
constexpr std::uint32_t preprint_ticks = engine_ticks_of_ms(30'000);

struct {
    void (*on_error)(print_status) = nullptr;
    unsigned power_uid = 0;
    bool is_asleep = false;
    bool is_shut_down = false;

    bool cover_is_open = false;
    bool tray_has_paper = false;
    std::optional<print_status> error;  // a jam or a fault: it stays until the cover is closed
    // After power-on and after the cover was open, a warm-up tests the parts and brings paper that
    // was left inside to a sensor.
    bool needs_check = true;

    paper_tracker paper;
    // The video block has the first waiting page; otherwise the last one in the path, if any.
    bool video_has_waiting_page = false;
    std::uint32_t ticks_to_next_pick = 0;
    std::uint32_t ticks_to_stop = 0;
    std::uint32_t ticks_of_preprint = 0;

    std::optional<print_status> reported;
} control;

// --- what keeps a page from being picked

// Without a page: what would keep any but a report, apart from an empty tray.
std::optional<print_status> obstacle_for(const PAGE_DATA *page)
{
    if (control.cover_is_open)
        return status_cover_open;
    if (control.error)
        return control.error;
    switch (consumable_get_status(toner_cartridge)) {
    case CONSUMABLE_STATUS_UNKNOWN:
        return status_warming_up;
    case CONSUMABLE_STATUS_MISSING:
        return status_no_cartridge;
    case CONSUMABLE_STATUS_MISMATCH:
        return status_cartridge_mismatch;
    case CONSUMABLE_STATUS_OUT:
        if (!page || page->DocType != e_REPORTPAGE)
            return status_cartridge_life_end;
        break;
    default:
        break;
    }
    return page && !control.tray_has_paper ? std::optional{status_paper_out} : std::nullopt;
}

const PAGE_DATA *next_page()
{
    const engine_page *waiting = engine_pages_first_waiting();
    return waiting ? waiting->data : engine_pages_asked();
}

engine_page *page_to_pick()
{
    engine_page *waiting = engine_pages_first_waiting();
    return waiting && !obstacle_for(waiting->data) ? waiting : nullptr;
}

// --- starting and stopping

void drop_video()
{
    print_video_finish();
    control.video_has_waiting_page = false;
}

// Returns the first jam that the captured edges show.
std::optional<print_status> follow_paper()
{
    std::optional<print_status> jam;
    while (std::optional<paper_edge> edge = dec_sensor_take_edge()) {
        paper_tracker::finding found = control.paper.take(*edge);
        if (found.sheet_is_out)
            engine_pages_note_delivery();
        if (!jam)
            jam = found.jam;
    }
    return jam;
}

void stop()
{
    if (!mechanism_runs())
        return;
    mechanism_stop();
    drop_video();
    follow_paper();  // a sheet may have left since the last tick
    control.paper = {};
    control.ticks_of_preprint = 0;
    engine_pages_give_up_path();
    pwr_mgr_go_idle(control.power_uid);
}

void fail(print_status error)
{
    stop();
    control.error = error;
    control.on_error(error);
}

void start()
{
    pwr_mgr_go_active_wait(control.power_uid);
    while (dec_sensor_take_edge()) {
        // from a turn of the motor by the service command
    }
    control.ticks_to_next_pick = 0;
    control.ticks_to_stop = 0;
    mechanism_start();
    if (dec_sensor_is_active(sensor_top))
        fail(status_paper_left_inside);
    else if (dec_sensor_is_active(sensor_exit))
        fail(status_paper_left_at_exit);
}

bool has_work()
{
    if (control.cover_is_open || control.error || control.is_shut_down)
        return false;
    return control.needs_check || control.ticks_of_preprint > 0 || page_to_pick() ||
           !control.paper.is_empty();
}

// --- printing

void stall()
{
    if (control.video_has_waiting_page)
        drop_video();
    engine_pages_stall();
}

void take_video_result()
{
    bool was_waiting = std::exchange(control.video_has_waiting_page, false);
    engine_page &page = was_waiting ? *engine_pages_first_waiting() : *engine_pages_last_in_path();
    video_result result = print_video_finish();
    page.black_dots = result.black_dots;
    if (result.underrun) {
        fail(status_paper_left_inside);  // the sheet has a white gap, and must not be delivered
    } else if (result.bad_data) {
        page.outcome = sheet_bad_data;
        stall();
    }
}

void prepare_video()
{
    engine_page *page = page_to_pick();
    // During the check, paper that was left inside would start the video block.
    if (!page || control.needs_check || print_video_get_phase() != video_phase::idle)
        return;
    mechanism_prepare_for(page->data->media_type);
    control.video_has_waiting_page = true;
    print_video_start(*page->data);
}

void pick_if_due()
{
    engine_page *page = page_to_pick();
    bool video_is_armed =
        control.video_has_waiting_page && print_video_get_phase() == video_phase::armed;
    if (!page || !video_is_armed || !mechanism_is_ready() || control.ticks_to_next_pick > 0 ||
        !control.paper.has_room())
        return;
    control.paper.add(stepper_get_position(), media_to_dots(page->data->paper.height));
    mechanism_pick(*page->data);
    engine_pages_note_pick();
    control.video_has_waiting_page = false;
    control.ticks_to_next_pick = ticks_between_picks;
    control.ticks_of_preprint = 0;
}

std::optional<print_status> find_error()
{
    if (std::optional<print_status> jam = follow_paper())
        return jam;
    if (std::optional<print_status> fault = mechanism_supervise())
        return fault;
    return control.paper.find_late_edge(stepper_get_position());
}

void count_down(std::uint32_t &ticks)
{
    if (ticks > 0)
        --ticks;
}

// --- the status

print_status current_status()
{
    // What stops the next page is reported when those before it are out.
    if (control.paper.is_empty()) {
        const PAGE_DATA *page = next_page();
        if (std::optional<print_status> obstacle = obstacle_for(page))
            return *obstacle;
        if (control.needs_check || (mechanism_runs() && page && !mechanism_is_ready()))
            return status_warming_up;
    }
    if (control.is_asleep)
        return status_sleeping;
    if (consumable_get_status(toner_cartridge) == CONSUMABLE_STATUS_LOW)
        return status_toner_low;
    return control.tray_has_paper ? status_ready : status_tray_empty;
}

void report_tray()
{
    engine_tell_manager({.msgType = MSG_TRAYCONFIG, .param1 = control.tray_has_paper});
}

}  // namespace

void engine_control_start(void (*on_error)(print_status))
{
    control.on_error = on_error;
    control.power_uid = pwr_mgr_get_uid("engine");
    control.cover_is_open = dec_sensor_is_active(sensor_cover);
    control.tray_has_paper = dec_sensor_is_active(sensor_tray);
    report_tray();
    engine_tell_manager({.msgType = MSG_CREDITUPDATE, .param1 = engine_pages_in_flight});
}

void engine_control_tick()
{
    if (print_video_get_phase() == video_phase::done)
        take_video_result();
    if (!mechanism_runs())
        return;
    if (std::optional<print_status> error = find_error())
        return fail(*error);

    count_down(control.ticks_to_next_pick);
    count_down(control.ticks_of_preprint);
    count_down(control.ticks_to_stop);
    if (mechanism_is_ready())
        control.needs_check = false;
    pick_if_due();
    if (has_work())
        control.ticks_to_stop = run_on_ticks;
    else if (control.ticks_to_stop == 0)
        stop();
}

void engine_control_cover_moved()
{
    stop();
    control.cover_is_open = dec_sensor_is_active(sensor_cover);
    control.error.reset();
    control.needs_check = true;
}

void engine_control_tray_paper_changed()
{
    bool had_paper = std::exchange(control.tray_has_paper, dec_sensor_is_active(sensor_tray));
    if (control.tray_has_paper != had_paper)
        report_tray();
    else if (had_paper)
        engine_tell_manager({.msgType = MSG_PAPER_ADDED});
}

void engine_control_cancel()
{
    stall();
}

// A sheet that never left the tray needs no open cover. The check finds one that did.
void engine_control_try_again()
{
    if (control.error != status_jam_at_feed)
        return;
    control.error.reset();
    control.needs_check = true;
}

void engine_control_expect_page(bool expected)
{
    control.ticks_of_preprint = expected && !obstacle_for(nullptr) ? preprint_ticks : 0;
}

void engine_control_set_asleep(bool asleep)
{
    control.is_asleep = asleep;
}

void engine_control_shut_down()
{
    control.is_shut_down = true;
    stop();
}

void engine_control_advance()
{
    if (const PAGE_DATA *asked = engine_pages_asked(); asked && !obstacle_for(asked))
        engine_pages_accept();
    if (!mechanism_runs() && has_work())
        start();
    if (mechanism_runs())
        prepare_video();
    print_status status = current_status();
    if (std::exchange(control.reported, status) != status)
        engine_tell_manager({.msgType = MSG_STATUSUPDATE, .param1 = status});
}
