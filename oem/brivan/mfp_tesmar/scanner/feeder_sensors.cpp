/*
 * Turns the edges of three gpio levers into events for the scan manager and into bits of
 * ADF_ERR_FLAG. The interrupt handler only sets a bit in `edges`; the task collects the bits, lets
 * the pins settle and compares each level with the one last reported, so a bounce that ends where
 * it began tells nothing. Questions from outside get either the pin as it is now or that last
 * report, and the two may differ for a while. adfsensor_init() has to run first, since it opens
 * the pins and, with a feeder, creates the flags.
 */
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/threads/posix_ostools.h"
#include "common/devices/gpio/gpio.h"
#include "common/scan/manager/feeder_status.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/support/scanlog.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"
#include "kits/kernel/kernel.h"
#include "kits/kernel/mechanics.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder.h"
#include "oem/brivan/mfp_tesmar/scanner/scanmech_brivan.h"

namespace {

// Bits of `edges`.
constexpr std::uint32_t cover_edge = 1, paper_present_edge = 2, paper_in_path_edge = 4;
constexpr std::uint32_t all_edges = cover_edge | paper_present_edge | paper_in_path_edge;

struct sensor {
    std::uint32_t edge;
    gpio_bank_id_t bank;
    unsigned pin;
    // The raw level that counts as active: the cover's pin is high when open, both paper pins are
    // low when they feel paper.
    unsigned active_level;
    gpio_handle_t handle = nullptr;
    bool reported = false;  // whether it was active at the last report
};
sensor cover{.edge = cover_edge, .bank = GPIO_BANK_C, .pin = 31, .active_level = 1};
sensor paper_present{.edge = paper_present_edge, .bank = GPIO_BANK_C, .pin = 30, .active_level = 0};
sensor paper_in_path{.edge = paper_in_path_edge, .bank = GPIO_BANK_D, .pin = 6, .active_level = 0};
sensor *const sensors[] = {&cover, &paper_present, &paper_in_path};

// 10 ms.
constexpr std::uint32_t filter_nsec = 10'000'000;
constexpr std::uint32_t settle_ticks = 2;
// Comes on top of settle_ticks, so the cover is read 10 ticks after the task has woken.
constexpr std::uint32_t cover_settle_ticks = 8;

tx_event_flags edges;  // the sensors that may have changed
int power_driver;
std::uint8_t ADF_ERR_FLAG;  // a mask of adf_error
std::int32_t edge_place;    // of the feeder's motor, when paper_in_path last changed

bool is_active(const sensor &s)
{
    unsigned level = 0;
    gpio_read(s.handle, &level);
    return level == s.active_level;
}

// Returns whether the sensor has changed since the last report.
bool update(sensor &s)
{
    // The pin is read once, so the level that is compared is also the one that is stored. A call
    // uses the change up: a second one returns false until the pin changes again.
    const bool now = is_active(s);
    return std::exchange(s.reported, now) != now;
}

void forget_jam()
{
    // Has to be read before the bit is cleared. Idle is published only if there was a jam to take
    // back, and not while the scan manager is busy.
    const bool was_jammed = (ADF_ERR_FLAG & adf_error_jam) != 0;
    adf_error_set(adf_error_jam, false);
    if (was_jammed && scanman_get_state() == SMSTATE_IDLE)
        scanman_publish_idle();
}

void report_paper_in_path()
{
    // A pause draws the sheet back, perhaps over the lever, and then forward again. `reported`
    // stays untouched meanwhile, so an end that goes 0, 1, 0 gives no events. Setting the bit
    // again makes the task return here after settle_ticks.
    if (smech_paper_retraces()) {
        tx_event_flags_set(edges, paper_in_path_edge, TX_OR);  // look again soon
    } else if (update(paper_in_path)) {
        // Stored before the event goes out, so that a receiver measures from this edge and not
        // from the one before.
        edge_place = scan_get_place(smot_feeder);
        scanmech_send_adf_event(ADF_EVENT_PAGE_POSITION, paper_in_path.reported);
        // With the cover closed, a lever that falls means that the stuck sheet has gone. With the
        // cover open, that is left to report_cover(), which looks once it is closed.
        if (!paper_in_path.reported && !is_active(cover) && scanman_get_state() == SMSTATE_IDLE)
            forget_jam();
    }
}

void report_cover()
{
    mechanics_sleep(cover_settle_ticks);
    // A cover that was opened and closed again within the wait is not reported.
    if (!update(cover))
        return;
    scanmech_send_adf_event(ADF_EVENT_COVER, cover.reported);
    if (cover.reported) {
        adf_error_set(adf_error_cover_open, true);
        scanlog_print1("adfsensor_task: cover_state=1,adf cover open error set\n");
        return;
    }
    // All three errors go at first; the look at the path below sets the jam again if a sheet still
    // lies there.
    adf_error_set(adf_error_cover_open | adf_error_mispick | adf_error_jam, false);
    // The sheet may have been taken out a moment ago. During a pause, that is reported later.
    report_paper_in_path();
    // Asks the pin and not `reported`, which is out of date while the motor retraces.
    if (is_active(paper_in_path)) {
        scanmech_send_adf_event(ADF_EVENT_PAPER_JAM, 1);
        adf_error_set(adf_error_jam, true);
        return;
    }
    scanlog_print1("adfsensor_task: cover_state=0,adf error clear\n");
    scanlog_print1("piece back here!!!\n");
    // Reached only with an empty path. The motor belongs to another thread, so this one may only
    // ask for the move.
    smech_adf_piece_back_request();
}

// With the cover open, or a sheet in the path, the tray's lever says nothing.
void report_paper_present()
{
    // update() stands first because it must record the change even when nothing is sent. Paper
    // taken out under an open cover is therefore known afterwards, but never gets an event of its
    // own.
    if (!update(paper_present) || is_active(cover) || paper_in_path.reported)
        return;
    scanmech_send_adf_event(ADF_EVENT_PAPER_PRESENT, paper_present.reported);
    forget_jam();
}

void *adfsensor_task(void *)
{
    for (;;) {
        std::uint32_t changed = 0;
        // Takes all waiting bits and clears them in one step. An edge that comes while the reports
        // run sets its bit again and gets another round.
        const tx_status status =
            tx_event_flags_get(edges, all_edges, TX_OR_CLEAR, &changed, TX_WAIT_FOREVER);
        DBG_ASSERT(status == TX_SUCCESS);
        mechanics_sleep(settle_ticks);
        // The cover goes first, because closing it clears errors and looks at the path. If the
        // path's bit is set as well, the later call finds nothing new.
        if ((changed & cover_edge) != 0)
            report_cover();
        if ((changed & paper_present_edge) != 0)
            report_paper_present();
        if ((changed & paper_in_path_edge) != 0)
            report_paper_in_path();
    }
}

void adfsensor_isr(gpio_handle_t, unsigned, void *user_data)
{
    tx_event_flags_set(edges, static_cast<const sensor *>(user_data)->edge, TX_OR);
}

void look_at_all()
{
    tx_event_flags_set(edges, all_edges, TX_OR);
}

// While the core sleeps, the pins report no edges: paper may have come or gone meanwhile.
int follow_power(std::uint8_t level, std::uint8_t)
{
    // Levers that are as they were stay silent, since update() finds no change.
    if (level == pwr_mgr_on_e)
        look_at_all();
    pwr_mgr_followed(power_driver, level);
    return pwr_mgr_accepted;
}

// The group comes up for the network alone, too, whose clients ask for the paper.
void register_power_driver()
{
    constexpr char name[] = "adfs";
    power_driver = pwr_mgr_register_driver(name, follow_power, pwr_group_feeder_sensors);
    pwr_mgr_set_driver_mode(name, pwr_mgr_lowest_power_e);
}

void watch(sensor &s)
{
    int res =
        gpio_register_isr(s.handle, adfsensor_isr, &s, filter_nsec, GPIO_ISR_TYPE_EITHER_EDGE);
    DBG_ASSERT(res == 0);
    // An edge from before this moment would otherwise interrupt at once. What is lost here is
    // found by look_at_all() at the end of adfsensor_init().
    gpio_clear_isr(s.handle);
    res = gpio_enable_isr(s.handle);
    DBG_ASSERT(res == 0);
}

}  // namespace

void adfsensor_init()
{
    for (sensor *s : sensors) {
        const int res = gpio_open(&s->handle, s->bank, s->pin, GPIO_DIRECTION_INPUT,
                                  GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
        DBG_ASSERT(res == 0);
        // The state at startup counts as reported, so only later changes give events.
        s->reported = is_active(*s);
    }
    if (!scanplat_has_adf()) {
        scanlog_print2("THIS IS FLATBED MACHINE!!!\nDISABLE ADF SENSOR!!!\n");
        return;
    }
    scanlog_print2("THIS IS ADF MACHINE!!!\nENABLE ADF SENSOR!!!\n");
    const tx_status status = tx_event_flags_create(edges, "adfsensor flags");
    DBG_ASSERT(status == TX_SUCCESS);
    // Above the threads that compute pages: sheets move on while this one waits for its turn.
    constexpr int priority = posix_middle_priority + 3;
    px_thread *thread = nullptr;
    posix_create_thread(&thread, adfsensor_task, nullptr, "Adfsensor App", posix_usual_stack_size,
                        priority);
    // The flags must exist by now, as the handler sets them from the first edge on.
    for (sensor *s : sensors)
        watch(*s);
    register_power_driver();
    look_at_all();  // for what has changed since the first look
}

bool adf_get_sensor_pip()
{
    return is_active(paper_in_path);
}

bool adf_get_sensor_pp()
{
    return is_active(paper_present);
}

bool adf_get_sensor_cover()
{
    return is_active(cover);
}

// Counts from where the motor was when the task looked, so the steps made during the filter and
// settle times are missing.
std::int32_t adf_get_steps_since_edge()
{
    return scan_get_place(smot_feeder) - edge_place;
}

bool adf_get_paper_in_path()
{
    return paper_in_path.reported;
}

bool adf_get_paper_present()
{
    return paper_present.reported;
}

bool adf_get_cover_state()
{
    // Without a feeder the cover counts as closed, whatever its pin says.
    return scanplat_has_adf() && cover.reported;
}

void adf_error_set(std::uint8_t errors, bool set)
{
    {
        // Several threads change the mask. Without the guard, two that change different bits at
        // the same time could lose one of them.
        const irq_guard guard;
        ADF_ERR_FLAG = set ? ADF_ERR_FLAG | errors : ADF_ERR_FLAG & ~errors;
    }
    scanlog_print1("%s: ADF_ERR_FLAG=0x%x\n", __func__, ADF_ERR_FLAG);
}

std::uint8_t adf_get_error_flags()
{
    return ADF_ERR_FLAG;
}
