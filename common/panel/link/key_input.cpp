/*
 * Decides what becomes of each key code that the link reads. key_input_take() first notes held
 * keys and follows the service sequences, then drops the key, hands it to a notice, or puts it
 * into the single slot `waiting`. The screens empty that slot through panel_key_get(), a dialog
 * through panel_key_get_modal(). panel_key_repeat() makes repetitions of a held key from `held`,
 * which key_input_take() sets, and its own `repeated`. key_input_init() must run first, since it
 * creates the lock around the slot.
 */
#include "common/panel/link/key_input.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/base/debug/console.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/engine/laser.h"
#include "common/panel/link/panel_bus.h"
#include "common/panel/link/panel_keys.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/cloud_prompt.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/status/panel_status.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t sequence_length = 7;
using key_sequence = std::array<std::uint8_t, sequence_length>;

constexpr std::uint32_t power_key_ticks = TX_TICKS_PER_SECOND;

struct {
    tx_mutex lock;
    panel_key waiting = KEY_NONE;
    bool are_reserved = false;

    key_sequence sequence;
    std::size_t sequence_size = 0;
    // What the sequences have chosen. Others may switch the console, too.
    bool console_reads = false;
    bool console_writes = false;

    std::uint32_t power_key_tick = 0;  // when it last worked

    panel_key held = KEY_NONE;  // at the panel, whether the screens have seen it or not
    panel_key repeated = KEY_NONE;
    std::uint32_t repeat_start = 0;
    std::uint32_t repeat_count = 0;
} keys;

// In the order of panel_key.
constexpr const char *names[] = {
    "KEY_NONE",      "KEY_PWRSAVE_WAKEUP", "KEY_BILLCOPY",     "KEY_WIFI",   "KEY_SCAN",
    "KEY_COPY",      "KEY_DOWN",           "KEY_OK",           "KEY_IDCOPY", "KEY_RETURN",
    "KEY_START",     "KEY_STOP",           "KEY_MENU",         "KEY_UP",     "KEY_UP_HOLD",
    "KEY_DOWN_HOLD", "KEY_WIFI_HOLD",      "KEY_HOLD_RELEASE",
};

// --- sequences for service

void switch_console_input()
{
    // The flag starts as false, so the first run of the sequence turns input on, even if something
    // else has done so already.
    keys.console_reads = !keys.console_reads;
    if (keys.console_reads)
        dbg_serial_in_resume();
    else
        dbg_serial_in_suspend();
    dbg_printf(keys.console_reads ? "==enable UART input==\n" : "==disable UART input==\n");
}

void switch_console_output()
{
    keys.console_writes = !keys.console_writes;
    if (keys.console_writes)
        dbg_uart_output_enable();
    else
        dbg_uart_output_disable();
    dbg_printf(keys.console_writes ? "==enable UART output==\n" : "==disable UART output==\n");
}

void clear_laser_type()
{
    lsu_type_set(0);
    dbg_printf("==clean up LSU type==\n");
}

constexpr struct {
    key_sequence sequence;
    void (*run)();
} service_sequences[] = {
    {{KEY_RETURN, KEY_UP, KEY_DOWN, KEY_STOP, KEY_RETURN, KEY_UP, KEY_DOWN}, switch_console_input},
    {{KEY_RETURN, KEY_DOWN, KEY_UP, KEY_STOP, KEY_RETURN, KEY_DOWN, KEY_UP}, switch_console_output},
    {{KEY_RETURN, KEY_UP, KEY_UP, KEY_STOP, KEY_RETURN, KEY_DOWN, KEY_DOWN}, clear_laser_type},
};

// Keys are compared in blocks of seven, not in a sliding window. A stray KEY_OK before a sequence
// shifts it, so its last key falls into the next block and nothing runs. Pressing one of the
// enders first, such as KEY_COPY, empties the block.
void follow_sequences(panel_key key)
{
    constexpr panel_key enders[] = {KEY_SCAN, KEY_COPY, KEY_MENU, KEY_IDCOPY, KEY_BILLCOPY};
    if (std::ranges::find(enders, key) != std::end(enders)) {
        keys.sequence_size = 0;
        return;
    }
    keys.sequence[keys.sequence_size++] = key;
    if (keys.sequence_size < sequence_length)
        return;
    // Emptied at each seventh key, matched or not, which also keeps the index above within 0 to 6.
    keys.sequence_size = 0;
    for (auto &[sequence, run] : service_sequences)
        if (sequence == keys.sequence)
            run();
}

// --- keys for the screens

bool can_repeat(panel_key key)
{
    return key == KEY_UP_HOLD || key == KEY_DOWN_HOLD;
}

// The release may find another key waiting, and be lost to the screens.
void follow_held_key(panel_key key)
{
    if (can_repeat(key))
        keys.held = key;
    else if (key == KEY_HOLD_RELEASE)
        keys.held = KEY_NONE;
}

// The power key works only while the printer has nothing to do, and not twice within a second: some
// people press it twice, and the second press would undo the first.
bool accepts_power_key()
{
    if (panel_has_job() || sts_msg().msgT != MSG_READY)
        return false;
    std::uint32_t tick = asic_pwr_get_system_ticks();  // the printer may sleep between two presses
    // Unsigned subtraction stays right when the counter wraps: from 0xFFFFFFF0 to 0x10 are 32
    // ticks. A refused press leaves power_key_tick alone, so the second is counted from the last
    // press that worked.
    if (tick - keys.power_key_tick < power_key_ticks) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "press PWR_SAVE key interval time < 1s ===\n");
        return false;
    }
    keys.power_key_tick = tick;
    return true;
}

// How long a held key waits for its next repetition: see panel_key_repeat().
std::uint32_t present_period(std::uint32_t first_period, std::uint32_t acceleration)
{
    if (acceleration == 0)
        return first_period;
    // With a first period of 60, an acceleration of 3 and 100 ticks per second, 5 repetitions (3
    // s) lead to 30 ticks, and 10 to 15 ticks. The higher threshold is tested first, as it implies
    // the lower one. With an acceleration, first_period must not be 0, because it divides.
    if (keys.repeat_count >= acceleration * 2 * TX_TICKS_PER_SECOND / first_period)
        return first_period / 4;
    if (keys.repeat_count >= acceleration * TX_TICKS_PER_SECOND / first_period)
        return first_period / 2;
    return first_period;
}

panel_key take_waiting()
{
    panel_key key;
    {
        mutex_guard guard{keys.lock};
        key = std::exchange(keys.waiting, KEY_NONE);
    }
    // An empty slot ends here, so mere polling restarts neither the menu timeout nor the idle
    // timer.
    if (key == KEY_NONE)
        return key;
    LOG_LINE(panel_log_id, LOG_NOTICE, "get_key:0x%x,%s, tick:%d\n", key, panel_key_name(key),
             tx_time_get());
    pnl_timeout_event_set(MENU_TIMEOUT_CNT_RESTART_EVT);
    if (warmflg_get() == warmup_runs)
        LOG_LINE(panel_log_id, LOG_NOTICE, "get_key: warming up,not reset LP TIMER******\n");
    else if (ui_mode_get() != ui_mode_power_save)
        pwr_mgr_start_idle_timer();
    return key;
}

}  // namespace

void key_input_init()
{
    tx_mutex_create(keys.lock, "key_led_update_semaphore", true);
}

void key_input_take(std::uint8_t code)
{
    if (code == KEY_NONE || code > KEY_LAST_CODE)
        return;
    auto key = static_cast<panel_key>(code);
    // These two see the key before a check below can drop it, so a release ends the repetition
    // even when the screens don't get it.
    follow_held_key(key);
    follow_sequences(key);
    // Keys that are pressed behind a notice about new firmware are lost. Only STOP waits until the
    // notice has gone, and may then end a job.
    if (fw_update_running_get() && key != KEY_STOP)
        return;
    if (notify_delay_active()) {
        notify_delay_key_set();
        return;
    }
    // Checked after the notices, so that a press lost to one doesn't start the second in which the
    // next is refused.
    if (key == KEY_PWRSAVE_WAKEUP && !accepts_power_key())
        return;
    {
        mutex_guard guard{keys.lock};
        if (keys.waiting == KEY_NONE)
            keys.waiting = key;
    }
    // Reserved keys raise no event here: the dialog has to ask for them with
    // panel_key_get_modal().
    if (cloud_prompt_active())
        ui_status_event_set(ui_status_prompt_key);
    else if (!keys.are_reserved)
        pnl_sts_event_set(UI_EVT_KEY);
}

panel_key panel_key_get()
{
    return keys.are_reserved ? KEY_NONE : take_waiting();
}

panel_key panel_key_get_modal()
{
    return take_waiting();
}

void panel_keys_reserve(bool reserved)
{
    keys.are_reserved = reserved;
}

bool panel_keys_reserved_get()
{
    return keys.are_reserved;
}

const char *panel_key_name(std::uint8_t key)
{
    return key < std::size(names) ? names[key] : names[KEY_NONE];
}

panel_key panel_key_repeat(panel_key key, std::uint32_t period_ticks, std::uint32_t acceleration)
{
    // The first call with a held key starts the clock and returns the key at once; later calls
    // with KEY_NONE return KEY_NONE until the period is over, then the held key. If the release
    // has already come, `held` is empty and the key acts just once.
    if (keys.repeated == KEY_NONE && can_repeat(key)) {
        keys.repeated = key;
        keys.repeat_start = tx_time_get();
    }
    if (keys.held == KEY_NONE) {
        keys.repeated = KEY_NONE;
        keys.repeat_count = 0;
    }
    if (keys.repeated == KEY_NONE)
        return key;
    pnl_sts_event_set(UI_EVT_KEY);
    if (tx_time_get() - keys.repeat_start < present_period(period_ticks, acceleration))
        return key;
    ++keys.repeat_count;
    // Counted from now, so a caller that comes late gets one repetition and not several in a row.
    keys.repeat_start = tx_time_get();
    return keys.repeated;
}
