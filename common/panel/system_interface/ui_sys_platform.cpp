/*
 * Gives the panel's menus one place to read and change settings that belong to the platform, the
 * string manager, USB, Ethernet and the power manager. It keeps no copy of them. Getters that are
 * filled through a pointer first set a fallback, which is what the menu sees if the module writes
 * nothing. The OEM settings are read from the record that plat_oem_settings() returns, but written
 * one field at a time through a pointer to the member.
 */
#include "common/panel/system_interface/ui_sys_platform.h"

#include <cstring>

#include "common/devices/usb/usb_device.h"
#include "common/network/http/http_login.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/network/link/ethernet/net_eth.h"
#include "common/panel/panel_log.h"
#include "common/panel/system_interface/ui_sys_network.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"
#include "common/system/strings/string_mgr.h"

bool ui_sys_get_ink_saving()
{
    return plat_oem_settings().toner_save != 0;
}

void ui_sys_set_ink_saving(bool on)
{
    plat_set_oem_setting(&oem_settings_record::toner_save, std::uint8_t{on});
}

std::uint16_t ui_sys_get_sleep_delay()
{
    std::uint16_t seconds = 0;
    plat_get_sleep_delay(&seconds);
    return seconds;
}

void ui_sys_set_sleep_delay(std::uint16_t seconds)
{
    plat_set_sleep_delay(seconds);
}

std::uint16_t ui_sys_get_auto_off_condition()
{
    return plat_oem_settings().auto_off_condition;
}

void ui_sys_set_auto_off_condition(std::uint16_t condition)
{
    plat_set_oem_setting(&oem_settings_record::auto_off_condition, condition);
}

std::uint16_t ui_sys_get_auto_off_delay()
{
    return plat_oem_settings().auto_off_delay;
}

void ui_sys_set_auto_off_delay(std::uint16_t minutes)
{
    plat_set_oem_setting(&oem_settings_record::auto_off_delay, minutes);
}

bool ui_sys_get_paper_inform()
{
    // Only 1 counts as on, so a stored 2 would read as off. For toner_save above, anything but 0
    // is on.
    return plat_oem_settings().paper_inform == 1;
}

void ui_sys_set_paper_inform(bool on)
{
    plat_set_oem_setting(&oem_settings_record::paper_inform, std::uint8_t{on});
}

int ui_sys_set_web_password(const char *password)
{
    // `password` must not be null, since strlen() reads it. The length leaves out the closing
    // zero, so an empty password is passed with length 0.
    return http_set_password(password, std::strlen(password));
}

// --- country and language

std::uint8_t ui_sys_get_country_code()
{
    std::uint8_t code = 0;
    plat_get_country_code(&code);
    return code;
}

void ui_sys_set_country_code(std::uint8_t code)
{
    plat_set_country_code(code);
}

std::uint8_t ui_sys_get_oem_country_code()
{
    std::uint8_t code = 0;
    plat_get_oem_country_code(&code);
    return code;
}

std::uint8_t ui_sys_get_language()
{
    return string_mgr_get_language();
}

void ui_sys_set_language(std::uint8_t language)
{
    string_mgr_set_language(language);
}

std::uint8_t ui_sys_get_default_language()
{
    return string_mgr_get_default_language();
}

void ui_sys_set_default_language(std::uint8_t language)
{
    string_mgr_set_default_language(language);
}

const char *ui_sys_get_firmware_version()
{
    // Starts as an empty text, so that the log line and the caller have a string even if the
    // platform sets none. The caller gets a pointer that it doesn't own.
    const char *version = "";
    plat_get_firmware_version(&version);
    LOG_LINE(panel_log_id, LOG_NOTICE, "ui_system_interface_platform datecode: %s!\n", version);
    return version;
}

// --- USB and Ethernet

bool ui_sys_usb_is_high_speed()
{
    // High speed is the fallback, so a query that writes nothing reads as true.
    std::uint8_t speed = USB_SPEED_HIGH1;
    usb_device_get_speed(&speed);
    return speed == USB_SPEED_HIGH1;
}

void ui_sys_usb_set_high_speed(bool high)
{
    usb_device_set_speed(high ? USB_SPEED_HIGH1 : USB_SPEED_FULL1);
}

eth_link_option ui_sys_wired_get_speed()
{
    eth_link_option speed{};
    net_eth_get_var_speed(&speed);
    return speed;
}

bool ui_sys_wired_set_speed(eth_link_option speed)
{
    return net_eth_set_var_speed(speed) == NET_ETH_OK;
}

bool ui_sys_wired_link_is_up()
{
    // Starts as down, so a link counts as up only once the driver has reported a speed.
    eth_link_option speed = ETH_LINK_DOWN;
    net_eth_get_link_speed(&speed);
    return speed != ETH_LINK_DOWN;
}

void ui_sys_wired_get_mac(std::uint8_t (&address)[6])
{
    // `address` is a reference to an array, so sizeof gives its 6 bytes; with a pointer parameter
    // it would give the size of the pointer.
    net_iface_get_link_phys_addr(ui_sys_net_get_link_index(ui_sys_main_interface), address,
                                 sizeof address);
}

bool ui_sys_wired_restore_defaults()
{
    // The speed is Ethernet's own setting and not among the interface's variables, so it needs a
    // call of its own.
    net_eth_set_var_speed(ETH_LINK_AUTO);
    return net_iface_var_restore_defaults(net_iface_main_index(), NET_IFACE_VAR_ALL) ==
           NET_IFACE_OK;
}

// --- power

bool ui_sys_pwr_wake_bit_get(pwr_wake_event event)
{
    std::uint32_t events = 0;
    pwr_schema_get_wake_on_events(&events);
    return (events & event) != 0;
}

int ui_sys_pwr_wake_bit_set(pwr_wake_event event, bool on)
{
    std::uint32_t events = 0;
    pwr_schema_get_wake_on_events(&events);
    // Changes one event and keeps the others: with events 0x5, turning 0x1 off stores 0x4, and
    // turning 0x2 on stores 0x7.
    return pwr_schema_set_wake_on_events(on ? events | event : events & ~event);
}

int ui_sys_pwr_request(std::uint32_t argument)
{
    return pwr_mgr_request_state(pwr_mgr_full_wake, argument);
}

std::uint16_t ui_sys_pwr_idle_seconds_get()
{
    return pwr_mgr_get_idle_time();
}

void ui_sys_pwr_idle_seconds_set(std::uint16_t seconds)
{
    pwr_mgr_set_idle_time(seconds);
}

std::uint16_t ui_sys_pwr_off_minutes_get()
{
    return pwr_schema_get_power_off_delay_in_minutes();
}

int ui_sys_pwr_off_minutes_set(std::uint16_t minutes)
{
    return pwr_schema_set_power_off_delay_in_minutes(minutes);
}
