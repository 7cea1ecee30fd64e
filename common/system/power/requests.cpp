/*
 * Keeps the record of who needs power and what has been requested, from which the manager's
 * threads learn how far down to go. Requests change the record with interrupts masked and then
 * post a message that makes a thread look at it. Sleep takes two steps:
 * pwr_mgr_request_power_down() sets may_save and signals the semaphore, and the thread that waits
 * for it turns this into `saving`. A client or a full wake clears both flags at once, so
 * pwr_wanted_depth() returns 0 from then on, however far the way down has got.
 */
#include "common/system/power/requests.h"

#include "common/base/debug/assert.h"
#include "common/system/power/pwr_drivers.h"
#include "common/system/power/pwr_log.h"
#include "kits/kernel/guards.h"

namespace {

// One bit each in the 64 bits of active_clients.
constexpr unsigned most_clients = 64;
constexpr std::uint32_t all_is_on = 1;  // in the state event group

// The messages only wake the manager's thread. The requests are kept in the record below, so a full
// queue loses nothing.
enum message_type : std::uint32_t {
    msg_save_power = 0x100F1,
    msg_request_state = 0x100F2,
    msg_go_idle = 0x100F4,
    msg_go_active = 0x100F5,
    msg_powered_up = 0x100F6,
    msg_powered_down = 0x100F7,
};
struct power_message {
    std::uint32_t type;
    std::uint32_t argument;
};
constexpr unsigned queue_length = 100;

struct {
    tx_event_flags state_event{.name = "pwr mgr state", .flags = all_is_on};
    tx_queue queue;
    power_message queue_storage[queue_length];
    tx_timer idle_timer;
    tx_semaphore idle;

    // Changed with interrupts masked.
    std::uint64_t active_clients = 0;  // a bit for each client
    bool may_save = false;             // the idle time is over, or the user wants it
    bool user_waits = false;           // for the clients to finish, so that the printer sleeps
    bool saving = false;               // may_save, and no thread had work left: the groups go down
    bool io_held = false;              // input and output stay on until `io_until`
    std::uint32_t io_until = 0;        // a tick count

    pwr_mgr_state_t state = pwr_mgr_initializing_e;
    std::uint16_t idle_seconds = 60;
    std::uint8_t cause = PWR_CAUSE_IDLE;
    unsigned next_uid = 0;
} power;

void post(message_type type, std::uint32_t argument)
{
    power_message message = {type, argument};
    // Interrupt handlers get here too, and they must not wait.
    tx_queue_send(power.queue, &message, TX_NO_WAIT);
}

void idle_time_over(std::uintptr_t)
{
    // In any other state the expiry is ignored; pwr_arrive_ready() starts the timer again.
    if (power.state == pwr_mgr_ready_e)
        pwr_mgr_request_power_down(PWR_CAUSE_IDLE);
}

void hold_io(std::uint32_t milliseconds)
{
    // Rounds up, so that the time is never cut short: with ticks of 10 ms, 1 ms gives one tick and
    // 500 ms give 50.
    std::uint32_t ticks = (milliseconds + TX_MSEC_PER_TICK - 1) / TX_MSEC_PER_TICK;
    irq_guard masked;
    // The longer hold wins. A request for 0 ms always ends here.
    if (ticks <= pwr_io_ticks_left())
        return;
    power.io_until = tx_time_get() + ticks;
    power.io_held = true;
}

}  // namespace

void pwr_mgr_init_objects()
{
    // ThreadX takes the message size in 32-bit words: 8 / 4 = 2.
    tx_queue_create(power.queue, "pwr mgr msg queue", sizeof(power_message) / 4,
                    power.queue_storage, sizeof power.queue_storage);
    tx_timer_create(power.idle_timer, "pwr mgr idle timer", idle_time_over, 0, 0, 0, false);
    tx_semaphore_create(power.idle, "pwr mgr idle", 0);
    pwr_drivers_init();
}

// --- for clients

unsigned pwr_mgr_get_uid(const char *name)
{
    irq_guard masked;
    // Ids count up from 0 and aren't given back, so a client should ask once and keep its id.
    unsigned uid = power.next_uid++;
    DBG_ASSERT(uid < most_clients);
    LOG_LINE(power_log_id, LOG_INFO, "PWR: client %d is %s\n", uid, name);
    return uid;
}

void pwr_mgr_go_active_wait(unsigned uid)
{
    DBG_ASSERT(uid < most_clients);
    {
        irq_guard masked;
        // The bit keeps new requests for sleep out, and the next line cancels one already made.
        // Both need the same masked section, or a request could slip in between.
        power.active_clients |= std::uint64_t{1} << uid;
        pwr_stop_saving();
    }
    post(msg_go_active, uid);
    std::uint32_t flags;
    // Returns at once if the printer is on. The flag can't be cleared wrongly after the section
    // above, because pwr_leave_ready() does so only while `saving` is set. The wait leaves the
    // flag set for other clients.
    tx_event_flags_get(power.state_event, all_is_on, TX_OR, &flags, TX_WAIT_FOREVER);
}

void pwr_mgr_go_idle(unsigned uid)
{
    DBG_ASSERT(uid < most_clients);
    bool user_waits;
    {
        irq_guard masked;
        power.active_clients &= ~(std::uint64_t{1} << uid);
        if (power.active_clients == 0)
            pwr_mgr_start_idle_timer();
        // Read before the mask ends, as new work may clear it at any time after.
        user_waits = power.user_waits;
    }
    // If another client is still active, the request is refused and merely sets user_waits again.
    if (user_waits)
        pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    post(msg_go_idle, uid);
}

int pwr_mgr_request_state(std::uint32_t request, std::uint32_t argument)
{
    // The lower half is the kind, the upper half the time: pwr_mgr_io_wake(500) is 0x01F48001.
    std::uint32_t kind = request & 0xFFFF;
    if (kind == pwr_mgr_full_wake) {
        irq_guard masked;
        pwr_stop_saving();
        pwr_mgr_start_idle_timer();
    } else if (kind == pwr_mgr_timed_io_wake) {
        // Leaves `saving` alone: the groups of pages stay down, and the printer goes back to sleep
        // when the time is over.
        hold_io(request >> 16 & pwr_mgr_longest_io_msec);
    } else {
        return -1;
    }
    LOG_LINE(power_log_id, LOG_DEBUG, "PWR: request 0x%x, %d\n", request, argument);
    post(msg_request_state, request);
    return 0;
}

int pwr_mgr_request_power_down(std::uint8_t cause)
{
    {
        irq_guard masked;
        // An idle request needn't be remembered, since the idle time starts again when the last
        // client finishes.
        if (power.active_clients != 0) {
            if (cause == PWR_CAUSE_PANEL_KEY)
                power.user_waits = true;
            return -1;
        }
        power.may_save = true;
    }
    pwr_mgr_set_sleep_cause(cause);
    // Comes after may_save is set, because the thread that this wakes reads it.
    tx_semaphore_put(power.idle);
    return 0;
}

void pwr_mgr_set_sleep_cause(std::uint8_t cause)
{
    power.cause = cause;
}

// --- the idle time

void pwr_mgr_start_idle_timer()
{
    irq_guard masked;
    tx_timer_deactivate(power.idle_timer);
    // Without a callback the timer doesn't exist yet.
    if (power.idle_seconds == 0 || !power.idle_timer.callback)
        return;
    // ThreadX wants a timer deactivated before it is changed. The 0 makes it expire just once; an
    // idle time of 30 s is 3000 ticks.
    tx_timer_change(power.idle_timer, power.idle_seconds * TX_TICKS_PER_SECOND, 0);
    tx_timer_activate(power.idle_timer);
}

std::uint16_t pwr_mgr_get_idle_time()
{
    return power.idle_seconds;
}

void pwr_mgr_set_idle_time(std::uint16_t seconds)
{
    power.idle_seconds = seconds;
    pwr_mgr_start_idle_timer();
}

bool pwr_wait_for_idle(std::uint32_t ticks)
{
    return tx_semaphore_get(power.idle, ticks) == TX_SUCCESS;
}

void pwr_save_power()
{
    {
        irq_guard masked;
        // A wake since the request has cleared may_save, so a signal left over in the semaphore
        // can't start the way down. `saving` is never set without may_save.
        power.saving = power.may_save;
    }
    post(msg_save_power, power.cause);
}

// --- for drivers

void pwr_mgr_powered_up(int driver)
{
    // Noted before the message is posted, so that the thread finds the report even if the queue is
    // full.
    pwr_drivers_note_report(driver, true);
    post(msg_powered_up, static_cast<std::uint32_t>(driver));
}

void pwr_mgr_powered_down(int driver)
{
    pwr_drivers_note_report(driver, false);
    post(msg_powered_down, static_cast<std::uint32_t>(driver));
}

void pwr_mgr_followed(int driver, std::uint8_t level)
{
    if (level == pwr_mgr_on_e)
        pwr_mgr_powered_up(driver);
    else
        pwr_mgr_powered_down(driver);
}

// --- for the manager's threads

std::uint32_t pwr_io_ticks_left()
{
    irq_guard masked;
    // The signed difference stays right when the tick count wraps: from 0xFFFFFFFB to 5 it is 10.
    auto left = static_cast<std::int32_t>(power.io_until - tx_time_get());
    // Forget a time that is over: after half a round of the tick count it would lie ahead again.
    if (left <= 0)
        power.io_held = false;
    return power.io_held ? static_cast<std::uint32_t>(left) : 0;
}

unsigned pwr_wanted_depth()
{
    irq_guard masked;
    if (!power.saving)
        return 0;
    // A hold limits the way down to the groups of pages; otherwise all groups may go.
    return pwr_io_ticks_left() > 0 ? pwr_page_groups : pwr_groups;
}

bool pwr_wait_for_message(std::uint32_t ticks)
{
    power_message message;
    // The content is only logged. After a message or a timeout, the caller has to look at the
    // record itself.
    if (tx_queue_receive(power.queue, &message, ticks) != TX_SUCCESS)
        return false;
    LOG_LINE(power_log_id, LOG_DEBUG, "PWR: message 0x%x, 0x%x\n", message.type, message.argument);
    return true;
}

void pwr_stop_saving()
{
    // Call it with interrupts masked, so that no request for sleep is seen half cancelled.
    power.may_save = power.saving = power.user_waits = false;
}

bool pwr_leave_ready()
{
    irq_guard masked;
    // The check and the clearing of the flag share one masked section. A wake comes either before,
    // and the printer stays on, or after, and the client then waits for the flag.
    if (!power.saving)
        return false;
    tx_event_flags_set(power.state_event, ~all_is_on, TX_AND);
    return true;
}

void pwr_arrive_ready()
{
    tx_event_flags_set(power.state_event, all_is_on, TX_OR);
    // The timer starts even while clients are active; when it expires, the request is simply
    // refused.
    pwr_mgr_start_idle_timer();
}

void pwr_set_state(pwr_mgr_state_t state)
{
    power.state = state;
}

bool pwr_saves_power()
{
    // Every state between the two counts as saving, also while the groups are coming up.
    return power.state != pwr_mgr_ready_e && power.state != pwr_mgr_initializing_e;
}

pwr_mgr_state_t pwr_mgr_get_state()
{
    return power.state;
}

std::uint8_t pwr_sleep_cause()
{
    return power.cause;
}

std::uint64_t pwr_active_clients()
{
    return power.active_clients;
}
