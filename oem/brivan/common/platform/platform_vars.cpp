// platform_vars.cpp: the platform's settings: the block "PLAT", with the machine's lifetime
// counters, country and I/O time-out, and "OEM*", with the maker's settings.
#include <cstddef>
#include <cstring>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/observer/observer.h"
#include "common/base/version/version.h"
#include "common/pages/media/media.h"
#include "common/panel/system_interface/restore_request.h"
#include "common/settings/nvram/stored_record.h"
#include "common/system/platform/platform.h"
#include "oem/brivan/common/platform/countries.h"
#include "oem/brivan/common/platform/log_id.h"

namespace {

struct plat_record {
    std::uint32_t boot_count = 0;
    std::uint32_t uptime_hours = 0;
    char install_version[10] = {};  // the first firmware; without an ending zero when it is long
    std::uint16_t io_timeout = 15;  // in seconds
    std::uint8_t country_code = country_china;
    std::uint8_t region = plat_region_europe;
    std::uint8_t spare_22[3] = {};
    std::uint8_t restore_pending = 0;
    std::uint8_t power_off_enable = 1;
    std::uint8_t spare_27 = 0;
};
static_assert(offsetof(plat_record, restore_pending) == 25 && sizeof(plat_record) == 28);

static_assert(offsetof(oem_settings_record, country_code) == 6);
static_assert(offsetof(oem_settings_record, sleep_delay) == 16);
static_assert(offsetof(oem_settings_record, toner_save) == 20);
static_assert(offsetof(oem_settings_record, spare_24) == 24);
static_assert(offsetof(oem_settings_record, paper_inform) == 28);
static_assert(sizeof(oem_settings_record) == 32);

struct platform_changes : Subject_t {
    plat_event_t event;
};

struct {
    stored_record<plat_record> plat;
    stored_record<oem_settings_record> oem;
    bool restoring = false;  // for the whole run, since some settings are opened late
    platform_changes changes;
} vars;

// Counters and the first firmware's version outlive every reset.
void restore_settings(plat_record &record)
{
    const plat_record defaults;
    record.io_timeout = defaults.io_timeout;
    record.country_code = defaults.country_code;
}

// When the panel has asked for a restore, plat_check_restore_pending() marks it in vars.plat, and
// put() stores the mark.
int load_plat(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t,
              std::uintptr_t)
{
    if (init_type == NVRAM_OK) {
        vars.plat.take(location);
        vars.restoring = vars.plat->restore_pending != 0;
    }
    plat_check_restore_pending(&init_type);
    if (init_type == NVRAM_OK && vars.plat->io_timeout != 0)
        return NVRAM_WRITE_IF_CHANGED;
    plat_record record = *vars.plat;
    restore_settings(record);
    return vars.plat.put(record, location);
}

}  // namespace

void plat_vars_init()
{
    subject_init(&vars.changes, PLATFORM_EVENT_ID);
    vars.plat.open("PLAT", 1, load_plat);
    vars.oem.open("OEM*", 1);
    vars.plat.change([](plat_record &record) { ++record.boot_count; });

    LOG_LINE(platform_log_id, LOG_INFO, "Install version %.10s\n", vars.plat->install_version);
    LOG_LINE(platform_log_id, LOG_INFO, "Powerup count = %d\n", vars.plat->boot_count);
    LOG_LINE(platform_log_id, LOG_INFO, "Uptime = %d hours\n", vars.plat->uptime_hours);
    LOG_LINE(platform_log_id, LOG_INFO, "IOTimeout %d\n", vars.plat->io_timeout);
}

void plat_shutdown()
{
    if (vars.plat->boot_count != 1)
        return;
    vars.plat.change([](plat_record &record) {
        std::string_view{fw_version_string}.copy(record.install_version,
                                                 sizeof record.install_version);
    });
}

// --- "PLAT"

int plat_get_boot_count(std::uint32_t *count)
{
    *count = vars.plat->boot_count;
    return 0;
}

int plat_get_uptime(std::uint32_t *hours)
{
    *hours = vars.plat->uptime_hours;
    return 0;
}

void plat_count_hour()
{
    vars.plat.change([](plat_record &record) { ++record.uptime_hours; });
}

int plat_get_io_timeout(std::uint16_t *seconds)
{
    *seconds = vars.plat->io_timeout;
    return 0;
}

int plat_set_io_timeout(std::uint16_t seconds)
{
    if (seconds == 0)
        return -1;
    return vars.plat.change([=](plat_record &record) { record.io_timeout = seconds; });
}

int plat_get_region(std::uint8_t *region)
{
    DBG_ASSERT(NULL != region);
    *region = vars.plat->region;
    return 0;
}

int plat_get_power_off_enable(std::uint8_t *enable)
{
    *enable = vars.plat->power_off_enable;
    return 0;
}

// --- "OEM*"

const oem_settings_record &plat_oem_settings()
{
    return *vars.oem;
}

int plat_set_oem_setting(std::uint8_t oem_settings_record::*field, std::uint8_t value)
{
    return vars.oem.change([=](oem_settings_record &record) { record.*field = value; });
}

// The numbers of 16 bits say when the machine saves power.
int plat_set_oem_setting(std::uint16_t oem_settings_record::*field, std::uint16_t value)
{
    int result = vars.oem.change([=](oem_settings_record &record) { record.*field = value; });
    plat_var_notify(PLAT_EVENT_POWER_SAVING);
    return result;
}

int plat_get_sleep_delay(std::uint16_t *seconds)
{
    *seconds = vars.oem->sleep_delay;
    return 0;
}

int plat_set_sleep_delay(std::uint16_t seconds)
{
    return plat_set_oem_setting(&oem_settings_record::sleep_delay, seconds);
}

int plat_get_paper_inform(std::uint8_t *on)
{
    *on = vars.oem->paper_inform;
    return 0;
}

// --- countries

int plat_get_country_code(std::uint8_t *code)
{
    DBG_ASSERT(NULL != code);
    *code = vars.plat->country_code;
    return 0;
}

int plat_get_oem_country_code(std::uint8_t *code)
{
    *code = vars.oem->country_code;
    return 0;
}

int plat_get_country_media_size(std::uint16_t *size)
{
    const country *known = country_find(vars.plat->country_code);
    *size = known ? known->media_size : std::uint16_t{media_a4};
    return 0;
}

int plat_set_country_code(std::uint8_t code)
{
    if (!country_find(code))
        return -1;
    int result = vars.oem.change([=](oem_settings_record &record) { record.country_code = code; });
    int other_result = vars.plat.change([=](plat_record &record) { record.country_code = code; });
    plat_var_notify(PLAT_EVENT_COUNTRY_CODE);
    return result != 0 ? result : other_result;
}

// --- restore of defaults

int plat_set_restore_pending(std::uint8_t flag)
{
    return vars.plat.change([=](plat_record &record) { record.restore_pending = flag; });
}

int plat_check_restore_pending(nvram_init_type_t *init_type)
{
    if (ui_restore_request_get()) {
        ui_restore_request_clear();
        plat_set_restore_pending(1);
        vars.restoring = true;
    }
    if (vars.restoring)
        *init_type = NVRAM_RESET_4;
    return 0;
}

void plat_finish_restore()
{
    if (!vars.restoring)
        return;
    // Wait until the defaults are written.
    nvram_shutdown();
    plat_set_restore_pending(0);
}

// --- being told of changes

int plat_var_attach_observer(Observer_t *observer)
{
    subject_attach(&vars.changes, observer);
    return 0;
}

plat_event_t plat_var_get_event(const Subject_t *subject)
{
    VALIDATE_OBJECT_KEY(subject, Subject_t, subject_observer_oid_key, PLATFORM_EVENT_ID);
    return static_cast<const platform_changes *>(subject)->event;
}

void plat_var_notify(plat_event_t event)
{
    mutex_guard guard{vars.changes.observers.mutex};
    vars.changes.event = event;
    subject_notify(&vars.changes);
}
