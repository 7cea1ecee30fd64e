// ui_sys_platform.h: the machine's settings that the panel's menus show and change, and power.
//
// Functions that return an int give 0, or -1 when they failed.
#pragma once

#include <cstdint>

#include "common/devices/ethernet/eth_mac.h"
#include "common/system/platform/platform.h"

enum pwr_wake_event : std::uint32_t;

// --- settings of the machine

// Whether toner is saved.
bool ui_sys_get_ink_saving();
void ui_sys_set_ink_saving(bool on);
// How long the printer does nothing before it sleeps, in seconds. Stored, and the power manager
// follows it.
std::uint16_t ui_sys_get_sleep_delay();
void ui_sys_set_sleep_delay(std::uint16_t seconds);
// When the time until the printer switches itself off runs: an auto_off_condition_t.
std::uint16_t ui_sys_get_auto_off_condition();
void ui_sys_set_auto_off_condition(std::uint16_t condition);
// That time in minutes; 0: it never does.
std::uint16_t ui_sys_get_auto_off_delay();
void ui_sys_set_auto_off_delay(std::uint16_t minutes);
// Whether the panel asks about paper that was put in.
bool ui_sys_get_paper_inform();
void ui_sys_set_paper_inform(bool on);

// The others are read as plat_oem_settings(), and set with this.
template <typename Field>
void ui_sys_set_oem_setting(Field oem_settings_record::*field, Field value)
{
    plat_set_oem_setting(field, value);
}

// The administrator's password for the web site; an empty one removes it. Only a hash is stored, so
// it can't be read.
int ui_sys_set_web_password(const char *password);

// --- country and language. platform.h has the countries' codes, and says how the two getters
// differ.

std::uint8_t ui_sys_get_country_code();
void ui_sys_set_country_code(std::uint8_t code);
std::uint8_t ui_sys_get_oem_country_code();

// The language of texts outside the panel: see string_mgr.h.
std::uint8_t ui_sys_get_language();
void ui_sys_set_language(std::uint8_t language);
std::uint8_t ui_sys_get_default_language();
void ui_sys_set_default_language(std::uint8_t language);

const char *ui_sys_get_firmware_version();

// --- USB. A change holds from the next start on.

bool ui_sys_usb_is_high_speed();
void ui_sys_usb_set_high_speed(bool high);

// --- Ethernet

// The stored setting. A change returns whether it succeeded.
eth_link_option ui_sys_wired_get_speed();
bool ui_sys_wired_set_speed(eth_link_option speed);
bool ui_sys_wired_link_is_up();
// The address of the link that carries the main interface now, which may be the Wi-Fi station's.
// Zeros when none is up.
void ui_sys_wired_get_mac(std::uint8_t (&address)[6]);
// The speed, and all settings of the main interface. Returns whether it succeeded.
bool ui_sys_wired_restore_defaults();

// --- power

// Whether an event may wake the printer.
bool ui_sys_pwr_wake_bit_get(pwr_wake_event event);
int ui_sys_pwr_wake_bit_set(pwr_wake_event event, bool on);
// Asks the power manager to wake the printer. The argument is for the log.
int ui_sys_pwr_request(std::uint32_t argument);
// The power manager's own times: until the printer sleeps, and from then until it switches itself
// off. 0: never. The idle seconds aren't stored: the next change that the platform reports
// (plat_event_t) sets them to the sleep delay above.
std::uint16_t ui_sys_pwr_idle_seconds_get();
void ui_sys_pwr_idle_seconds_set(std::uint16_t seconds);
std::uint16_t ui_sys_pwr_off_minutes_get();
int ui_sys_pwr_off_minutes_set(std::uint16_t minutes);
