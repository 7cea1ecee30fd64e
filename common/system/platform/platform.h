// platform.h: which machine this is, and the settings that belong to it as a whole.
//
// Any thread may ask and set. Where nothing else is said, getters return 0; they don't wait, and
// their texts stay valid. Setters return when the change is on its way into the store, with 0 or a
// negative value.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/settings/nvram/nvram.h"

struct Observer_t;
struct Subject_t;

// --- the machine's names

int plat_get_manufacturer(const char **name);
// What hosts and users see, such as "KS4150nw Series".
int plat_get_model_name(const char **name);
// The name up to its first blank. -1 when the machine isn't one that this firmware knows.
constexpr std::size_t plat_model_word_size = 16;
int plat_get_model_word(char (&word)[plat_model_word_size]);
int plat_get_sku(const char **sku);
int plat_get_firmware_version(const char **version);

int plat_get_serial_number(const char **number);            // of the product, 13 characters
int plat_get_formatter_serial_number(const char **number);  // of the main board, 17 characters

// --- how hosts know it

int plat_get_usb_vid(std::uint16_t *id);
int plat_get_usb_pid(std::uint16_t *id);
int plat_get_usb_langid(std::uint16_t *id);

// The IEEE 1284 device id: its length, two bytes with the higher first that count themselves, and
// the text with its ending zero.
int plat_get_1284_device_id(const char **id);
// The compatible id in it, by which hosts find a driver.
int plat_get_1284_cid(const char **cid);
// Makes the device id of the machine as it is now.
void plat_build_1284_device_id();

// --- what the machine has

// The machine's type is the series that its model belongs to.
enum machine_series : std::uint8_t {
    series_k4300 = 50,
    series_k4100 = 51,
    series_k4150 = 52,
    series_ks4000 = 53,
    series_ks4150 = 54,
    series_k4200 = 100,
    series_ks4200 = 101,
};
std::uint8_t plat_get_machine_type();

// These return 1 for yes, 0 for no.
int plat_net_supported();   // Ethernet
int plat_wifi_supported();  // Wi-Fi
int plat_adf_supported();   // an automatic document feeder
int plat_fax_supported();
int plat_fb_supported();  // a flatbed

// Kinds of machines: with a flatbed but no feeder ("fb"), or with a feeder but no fax ("adf"), and
// with just these connections. All have USB.
int plat_is_fb_usb_only();
int plat_is_fb_wifi_only();
int plat_is_fb_net_wifi();
int plat_is_adf_usb_only();

// --- factory data, which survives every reset

enum plat_config_item_t : std::uint8_t {
    PLAT_CONFIG_WORD,  // 32 bits: the model, and what it has
    PLAT_CONFIG_MAC_ADDRESS,
    PLAT_CONFIG_WIFI_REGION,
    PLAT_CONFIG_WIFI_WWS,
    PLAT_CONFIG_SERIAL_NUMBER,  // the two texts, without an ending zero
    PLAT_CONFIG_FORMATTER_SERIAL_NUMBER,
    PLAT_CONFIG_ITEMS,
};
// -1 when the item has another length, no machine has such a value, or it can't be stored.
int plat_set_config_item(plat_config_item_t item, const void *value, std::size_t length);

// Six bytes, all 0 as long as the machine has no address.
int plat_get_mac_address(const std::uint8_t **address);
int plat_set_mac_address(const std::uint8_t *address);

// One of wifi_region_us and its like in common/network/wifi/settings/wifi_settings.h, or 0.
int plat_get_wifi_region(std::uint8_t *code);
int plat_set_wifi_region(const std::uint8_t *code);
// Whether the radio is limited to the channels that are allowed worldwide.
int plat_get_wifi_wws(std::uint8_t *world_wide_safe);
int plat_set_wifi_wws(const std::uint8_t *world_wide_safe);

// --- countries

// The maker's own codes. They are stored, and also choose the language of panel and reports, and
// the radio channels.
enum plat_country : std::uint8_t {
    country_like_japan = 7,  // another one with its radio channels
    country_canada = 11,
    country_china = 14,
    country_other = 25,  // in English
    country_france = 29,
    country_germany = 30,
    country_israel = 42,
    country_italy = 43,
    country_japan = 44,
    country_norway = 64,
    country_portugal = 72,
    country_russia = 74,
    country_like_canada = 77,  // another one with its radio channels
    country_spain = 82,
    country_sweden = 85,
    country_taiwan = 88,
    country_turkey = 91,
    country_arabic = 92,  // all Arabic countries
    country_united_states = 95,
};

// A plat_country, or 0xFF for no country. A machine begins with China.
int plat_get_country_code(std::uint8_t *code);
// The country that the panel and the reports go by: the same one, once a country was chosen.
int plat_get_oem_country_code(std::uint8_t *code);
// Sets both. -1 for a country that the machine isn't sold in.
int plat_set_country_code(std::uint8_t code);
// The paper that is usual in the machine's country, as a media size code.
int plat_get_country_media_size(std::uint16_t *size);

constexpr std::uint8_t plat_region_europe = 1;  // all others count as elsewhere
int plat_get_region(std::uint8_t *region);

// --- other settings

// How long a pipe waits for its sender, in seconds. Never 0.
int plat_get_io_timeout(std::uint16_t *seconds);
int plat_set_io_timeout(std::uint16_t seconds);

// Whether the machine can switch itself off, so that the panel offers it.
int plat_get_power_off_enable(std::uint8_t *enable);

// When the time of auto_off_delay runs.
enum auto_off_condition_t : std::uint16_t {
    AUTO_OFF_NOT_CONNECTED,  // nothing is connected, and nothing is done
    AUTO_OFF_IDLE,           // nothing is done
};

// The maker's settings as they are stored. Fields without a name are kept for the maker's
// service tools.
struct oem_settings_record {
    std::uint16_t auto_off_condition = AUTO_OFF_NOT_CONNECTED;
    std::uint16_t auto_off_delay = 240;  // in minutes, 0: never
    std::uint8_t spare_4[2] = {};
    std::uint8_t country_code = country_other;  // until one is chosen
    std::uint8_t spare_7 = 0;
    std::uint8_t spare_8 = 0;
    std::uint8_t spare_9[7] = {};
    std::uint16_t sleep_delay = 60;  // in seconds
    std::uint8_t spare_18[2] = {};
    std::uint8_t toner_save = 0;
    std::uint8_t spare_21 = 0;
    std::uint8_t menu_timeout = 1;  // the panel's menus close by themselves
    std::uint8_t spare_23 = 0;
    std::uint16_t spare_24 = 30;
    std::uint8_t spare_26 = 0;
    std::uint8_t spare_27 = 13;
    std::uint8_t paper_inform = 1;  // the panel asks about paper that was put in
    std::uint8_t spare_29[3] = {};
};
const oem_settings_record &plat_oem_settings();
// Changes one field: plat_set_oem_setting(&oem_settings_record::toner_save, 1). The country has a
// setter of its own. The fields of 16 bits say when the machine saves power: changing one
// notifies of PLAT_EVENT_POWER_SAVING.
int plat_set_oem_setting(std::uint8_t oem_settings_record::*field, std::uint8_t value);
int plat_set_oem_setting(std::uint16_t oem_settings_record::*field, std::uint16_t value);

int plat_get_sleep_delay(std::uint16_t *seconds);
int plat_set_sleep_delay(std::uint16_t seconds);
int plat_get_paper_inform(std::uint8_t *on);

// --- the machine's life

int plat_get_boot_count(std::uint32_t *count);
// The whole hours of all times that the machine was on.
int plat_get_uptime(std::uint32_t *hours);
void plat_count_hour();

// --- restore of defaults

// Requests that the settings return to their defaults at the next start.
int plat_set_restore_pending(std::uint8_t flag);
// For the init callbacks of settings: turns the type into a reset while a restore is going on.
int plat_check_restore_pending(nvram_init_type_t *init_type);
// Marks a pending restore as done. If the power fails before this call, the next start repeats it.
void plat_finish_restore();

// --- change notification

constexpr std::uint32_t PLATFORM_EVENT_ID = 0x504C4154;

enum plat_event_t : std::uint8_t {
    PLAT_EVENT_COUNTRY_CODE = 1,
    PLAT_EVENT_WEB_PASSWORD = 2,  // the web server notifies of it
    PLAT_EVENT_POWER_SAVING = 3,  // the sleep delay, or when the machine switches itself off
};
int plat_var_attach_observer(Observer_t *observer);
// For the observer: what has changed.
plat_event_t plat_var_get_event(const Subject_t *subject);
void plat_var_notify(plat_event_t event);

// --- start and end

// Loads the stored settings, and counts the start.
void plat_vars_init();
// Loads the factory data.
void plat_machine_config_init();
// At the end of the machine's first run, stores the firmware's version as the one it came with.
void plat_shutdown();
