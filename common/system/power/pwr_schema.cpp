/*
 * Works out a level for each power driver from the board's rules, the user's wake events and the
 * wake type, and switches the printer off when it has saved power for long enough.
 * pwr_schema_init() loads the settings and starts a thread, which waits for the idle signal,
 * starts power saving and looks at the off clock about once a second. Changed events or a new wake
 * type lead to pwr_schema_apply(), which computes all levels afresh. The result of the last
 * computation also tells whether the core stops.
 */
#include "common/system/power/pwr_schema.h"

#include <algorithm>

#include "common/base/observer/observer.h"
#include "common/base/threads/threads.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/settings/nvram/stored_record.h"
#include "common/system/platform/platform.h"
#include "common/system/power/off_clock.h"
#include "common/system/power/power_config.h"
#include "common/system/power/pwr_drivers.h"
#include "common/system/power/pwr_log.h"
#include "common/system/power/requests.h"
#include "kits/kernel/guards.h"

namespace {

// The block "PWRS".
constexpr std::uint32_t block_version = 1;
struct power_settings {
    std::uint32_t wake_on_events = pwr_wake_on_everything;
    std::uint16_t power_off_minutes = 0;
    // Fills the record up to 8 bytes, so that it has no padding with undefined content.
    std::uint16_t spare = 0;
};
static_assert(sizeof(power_settings) == 8);

struct {
    stored_record<power_settings> settings;
    // Not part of the stored settings: pwr_schema_init() sets it from the board's configuration at
    // each start.
    std::uint32_t wake_type = 0;
    bool core_stops = false;

    tx_thread thread;
    Observer_t platform_observer;
    // Runs while the printer saves power.
    off_clock clock;
} schema;

// Stores a changed setting, and applies it to the drivers.
template <typename T>
void change(T power_settings::*setting, T value)
{
    // An unchanged value causes neither a write nor a new round of levels.
    if ((*schema.settings).*setting == value)
        return;
    // Must come before pwr_schema_apply(), which reads the setting back from the record.
    schema.settings.change([=](power_settings &settings) { settings.*setting = value; });
    pwr_schema_apply();
}

// --- from rules to levels

std::uint8_t merge(std::uint8_t mode, std::uint8_t preference)
{
    // A higher level saves more power, so the minimum limits the depth: pwr_mgr_off_e (3) with
    // power_mode_up_to_lowest becomes 2, while 1 stays 1. A plain level replaces the mode,
    // whatever it was.
    switch (preference) {
    case power_mode_any:
    case power_mode_up_to_off:
        return mode;
    case power_mode_up_to_lowest:
        return std::min<std::uint8_t>(mode, pwr_mgr_lowest_power_e);
    case power_mode_up_to_reduced:
        return std::min<std::uint8_t>(mode, pwr_mgr_reduced_power_e);
    default:  // a level
        return preference;
    }
}

void merge(power_mode_vector &modes, const power_mode_vector &preferences)
{
    for (unsigned domain = 0; domain < power_domains; ++domain)
        modes[domain] = merge(modes[domain], preferences[domain]);
}

const power_mode_vector &vector_of(const power_config_t &config, std::uint32_t wake_type)
{
    switch (wake_type) {
    case PWR_WAKE_TYPE_REDUCED:
        return config.wake_type_reduced;
    case PWR_WAKE_TYPE_ALL:
        return config.wake_type_all;
    case PWR_WAKE_TYPE_CHOSEN:
        return config.wake_type_chosen;
    // The setter lets only the three types through, but the board's configuration may start with
    // another one.
    default:
        return config.wake_type_other;
    }
}

power_mode_vector compute_modes(std::uint32_t events, std::uint32_t wake_type)
{
    const power_config_t *config;
    power_config(&config);
    const struct {
        pwr_wake_event event;
        const power_wake_rule &rule;
    } rules[] = {
        {PWR_WAKE_USB, config->usb},
        {PWR_WAKE_ETHERNET, config->ethernet},
        {PWR_WAKE_WIFI, config->wifi},
        {PWR_WAKE_PANEL, config->panel},
    };
    // The order counts, because a plain level in a later vector replaces what the earlier ones
    // gave.
    power_mode_vector modes = config->base;
    // With only PWR_WAKE_USB in the mask, `allowed` is merged for USB and `ignored` for the other
    // three.
    for (const auto &[event, rule] : rules)
        merge(modes, events & event ? rule.allowed : rule.ignored);
    merge(modes, vector_of(*config, wake_type));
    // Looks at the merged level, so it has to follow all other rules.
    if (modes[power_domain_asic] == pwr_mgr_reduced_power_e)
        merge(modes, config->asic_reduced);
    return modes;
}

void set_modes()
{
    static constexpr struct {
        power_domain domain;
        const char *driver;
    } domain_drivers[] = {
        {power_domain_usb_device, "usbd"}, {power_domain_ethernet, "eth_"},
        {power_domain_wifi, "wifi"},       {power_domain_panel, "cp__"},
        {power_domain_asic, "asic"},       {power_domain_asic, "pwrs"},
    };
    power_mode_vector modes = compute_modes(schema.settings->wake_on_events, schema.wake_type);
    for (const auto &[domain, driver] : domain_drivers) {
        // Without a rule for its domain the driver keeps the mode it has.
        if (modes[domain] != power_mode_any)
            pwr_mgr_set_driver_mode(driver, modes[domain]);
    }
    power_config_driver_modes(modes);
    schema.core_stops = modes[power_domain_asic] != pwr_mgr_reduced_power_e;
}

// --- idle and off

void update_clock()
{
    schema.clock.update(pwr_saves_power(), schema.settings->power_off_minutes);
}

// Runs when the tick is about to stop. The clock is updated first, so that the sleep is limited by
// the time that is really left; the thread below can't do it while the core stands still.
void prepare_for_sleep(std::uint32_t)
{
    update_clock();
    schema.clock.limit_sleep();
}

void run(std::uintptr_t)
{
    for (;;) {
        // The wait also paces the loop: when it times out after a second, only the clock is looked
        // at.
        if (pwr_wait_for_idle(TX_TICKS_PER_SECOND))
            pwr_save_power();
        update_clock();
        if (schema.clock.is_over())
            pwr_mgr_go_off_power(0);
    }
}

void follow_platform()
{
    std::uint16_t seconds;
    plat_get_sleep_delay(&seconds);
    // Setting the idle time restarts it, so an unrelated change of the platform must not get that
    // far.
    if (seconds != pwr_mgr_get_idle_time())
        pwr_mgr_set_idle_time(seconds);
}

}  // namespace

void pwr_schema_init()
{
    const power_config_t *config;
    power_config(&config);
    schema.wake_type = config->wake_type;
    schema.settings.open("PWRS", block_version);
    // The observer hears only of later changes, so the present value is fetched here.
    follow_platform();
    schema.platform_observer.update = [](Observer_t *, Subject_t *) { follow_platform(); };
    plat_var_attach_observer(&schema.platform_observer);
    asic_pwr_add_low_power_cmd(ASIC_LOW_POWER_TICK_STOPS, prepare_for_sleep);
    // Priority 31 is the lowest of ThreadX's usual 32, so this thread starts power saving only
    // when no other thread has work left.
    threads_start(schema.thread, "pwr schema", run,
                  {.stack_size = 2048, .priority = 31, .time_slice = 0});
}

void pwr_schema_apply()
{
    // Other holders of the mutex see either the old levels or the new ones, never a mixture.
    mutex_guard drivers_stay{pwr_event_mutex()};
    set_modes();
}

bool pwr_schema_core_stops()
{
    return schema.core_stops;
}

int pwr_schema_get_wake_on_events(std::uint32_t *mask)
{
    *mask = schema.settings->wake_on_events;
    return 0;
}

int pwr_schema_set_wake_on_events(std::uint32_t mask)
{
    LOG_LINE(power_log_id, LOG_INFO, "pwr_schema_set_wake_on_events 0x%x\n", mask);
    change(&power_settings::wake_on_events, mask);
    return 0;
}

std::uint16_t pwr_schema_get_power_off_delay_in_minutes()
{
    return schema.settings->power_off_minutes;
}

int pwr_schema_set_power_off_delay_in_minutes(std::uint16_t minutes)
{
    LOG_LINE(power_log_id, LOG_INFO,
             "pwr_schema_set_power_off_delay_in_minutes:pwr off time:%d min\n", minutes);
    change(&power_settings::power_off_minutes, minutes);
    return 0;
}

int pwr_schema_set_wake_type(std::uint32_t type)
{
    // The types can't be combined: 3 is refused as well, and then the old type stays.
    if (type != PWR_WAKE_TYPE_REDUCED && type != PWR_WAKE_TYPE_ALL && type != PWR_WAKE_TYPE_CHOSEN)
        return -1;
    schema.wake_type = type;
    pwr_schema_apply();
    return 0;
}
