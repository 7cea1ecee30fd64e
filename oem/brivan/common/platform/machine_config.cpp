/*
 * Keeps the factory data of this machine in memory, with two stored copies behind it, and answers
 * questions about its model, features, serial numbers and addresses. plat_machine_config_init
 * loads the copies through load_copy and creates the lock, so it must run before any setter.
 * Changes go through plat_set_config_item, which checks them and has store() write both copies.
 * Questions about the model and its features use the configuration word to find a row of
 * machine_models.
 */
#include "oem/brivan/common/platform/machine_config.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/logger.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/guards.h"
#include "oem/brivan/common/platform/log_id.h"

namespace {

constexpr std::uint32_t block_version = 1;

struct {
    tx_mutex lock;
    // Starts as the defaults, which therefore get stored when neither copy is usable.
    machine_config config = machine_config_defaults;
    // The EEPROM holds the primary copy, and the flash a backup.
    nvram_handle_t *primary = nullptr;
    nvram_handle_t *backup = nullptr;
    // The copy accepted last, or "default" if none was.
    const char *source = "default";
} machine;

// By plat_config_item_t. The zeros at the end of the serial numbers always stay.
constexpr struct {
    std::size_t offset;
    std::size_t size;
} item_places[] = {
    {offsetof(machine_config, word), 4},
    {offsetof(machine_config, mac_address), 6},
    {offsetof(machine_config, wifi_region), 1},
    {offsetof(machine_config, wifi_wws), 1},
    {offsetof(machine_config, serial_number), 13},
    {offsetof(machine_config, formatter_serial_number), 17},
};
// The item is the index, so rows must follow the order of plat_config_item_t. This catches a wrong
// number of rows, not a wrong order.
static_assert(std::size(item_places) == PLAT_CONFIG_ITEMS);

// Compares the whole word, so the series and every feature bit must match. Null if no model has
// it.
const machine_model *find_model(std::uint32_t word)
{
    auto model = std::ranges::find(machine_models, word, &machine_model::configuration);
    return model == machine_models.end() ? nullptr : &*model;
}

// Falls back to the first model, so the table must not be empty.
const machine_model &model()
{
    const machine_model *known = find_model(machine.config.word);
    return known ? *known : machine_models.front();
}

// Asks the model's row, not the stored word: with an unlisted word, the first model's features
// count.
bool has_feature(std::uint32_t bit)
{
    return (model().configuration & bit) != 0;
}

// Serial numbers go into descriptors, web pages and requests.
template <std::size_t Size>
bool is_serial_number(const char (&text)[Size])
{
    auto is_digit_or_capital = [](char ch) {
        return (ch >= '0' && ch <= '9') || (ch >= 'A' && ch <= 'Z');
    };
    // The number must fill its array: char[14] needs exactly 13 digits or capitals and then the
    // zero. A shorter number fails, because its padding zeros are neither.
    return text[Size - 1] == '\0' && std::all_of(text, text + Size - 1, is_digit_or_capital);
}

bool is_valid(const machine_config &config)
{
    return is_serial_number(config.serial_number) &&
           is_serial_number(config.formatter_serial_number);
}

// Takes a stored copy, and replaces one that is missing or damaged. No reset changes the machine.
// `name` is the copy's, for the log.
int load_copy(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t,
              std::uintptr_t name)
{
    machine_config stored;
    std::memcpy(&stored, location, sizeof stored);
    if (init_type == NVRAM_OK && is_valid(stored)) {
        machine.config = stored;
        machine.source = reinterpret_cast<const char *>(name);
        return NVRAM_WRITE_IF_CHANGED;
    }
    // What is in memory replaces the bad copy: the defaults when the backup is loaded, and the
    // backup's data, if that was good, when the primary copy is.
    std::memcpy(location, &machine.config, sizeof machine.config);
    return NVRAM_WRITE_LOCATION;
}

// Returns -1 unless both copies were queued for writing.
int store(const machine_config &config)
{
    // Memory changes first and keeps the new values even if a write can't be queued.
    machine.config = config;
    int result = 0;
    for (nvram_handle_t *copy : {machine.primary, machine.backup}) {
        // A failure doesn't end the loop, so the other copy still gets its chance. A copy that was
        // never registered counts as failed.
        if (!copy || nvram_set_var(copy, &config) != 0)
            result = -1;
    }
    return result;
}

}  // namespace

// The backup comes first: the primary copy then overrides it, or is made anew from it.
void plat_machine_config_init()
{
    tx_mutex_create(machine.lock, "machine config", true);
    nvram_register_var(&machine.backup, "MCFB", block_version, sizeof(machine_config), load_copy,
                       reinterpret_cast<std::uintptr_t>("backup"));
    // Remembers what the backup gave, before the primary copy can override it. If the two differ,
    // the backup is rewritten below. The fields leave no padding (4 + 6 + 1 + 1 + 14 + 18 = 44
    // bytes), so memcmp sees only data.
    machine_config backup = machine.config;
    nvram_register_eeprom_var(&machine.primary, "MCFG", block_version, sizeof(machine_config),
                              load_copy, reinterpret_cast<std::uintptr_t>("stored"));
    if (machine.backup && std::memcmp(&backup, &machine.config, sizeof backup) != 0)
        nvram_set_var(machine.backup, &machine.config);
    LOG_LINE(platform_log_id, LOG_INFO, "Platform Config:%s word 0x%08x\n", machine.source,
             machine.config.word);
}

int plat_set_config_item(plat_config_item_t item, const void *value, std::size_t length)
{
    // The length must match exactly: 13 for the serial number, without its zero.
    if (item >= PLAT_CONFIG_ITEMS || length != item_places[item].size)
        return -1;
    mutex_guard guard{machine.lock};
    // The change is made in a copy, so a refused value leaves the current data as it was.
    machine_config changed = machine.config;
    std::memcpy(reinterpret_cast<char *>(&changed) + item_places[item].offset, value, length);
    // Both serial numbers are checked, whichever item changes. A new word must also belong to a
    // listed model.
    if (!is_valid(changed) || (item == PLAT_CONFIG_WORD && !find_model(changed.word)))
        return -1;
    return store(changed);
}

int plat_get_model_name(const char **name)
{
    *name = model().name;
    return 0;
}

// Unlike plat_get_model_name, this fails for an unlisted word and leaves `word` untouched.
int plat_get_model_word(char (&word)[plat_model_word_size])
{
    const machine_model *known = find_model(machine.config.word);
    if (!known)
        return -1;
    // Takes the name up to its first space, or all of it, cut to leave room for the zero: "AB12
    // Pro" would give "AB12".
    std::size_t length = std::min(std::strcspn(known->name, " "), sizeof word - 1);
    std::memcpy(word, known->name, length);
    word[length] = '\0';
    return 0;
}

int plat_get_sku(const char **sku)
{
    *sku = model().sku;
    return 0;
}

// Points into the live data, so a later change of the item shows through the pointer.
int plat_get_serial_number(const char **number)
{
    *number = machine.config.serial_number;
    return 0;
}

int plat_get_formatter_serial_number(const char **number)
{
    *number = machine.config.formatter_serial_number;
    return 0;
}

int plat_get_usb_pid(std::uint16_t *id)
{
    *id = model().usb_product_id;
    return 0;
}

std::uint8_t plat_get_machine_type()
{
    return model().configuration & machine_type_mask;
}

int plat_net_supported()
{
    return has_feature(machine_has_net);
}

int plat_wifi_supported()
{
    return has_feature(machine_has_wifi);
}

int plat_adf_supported()
{
    int supported = has_feature(machine_has_adf);
    LOG_LINE(platform_log_id, LOG_INFO, "Platform Config:adf supported = 0x%x\n", supported);
    return supported;
}

int plat_fax_supported()
{
    return has_feature(machine_has_fax);
}

int plat_fb_supported()
{
    int supported = has_feature(machine_has_fb);
    LOG_LINE(platform_log_id, LOG_INFO, "Platform Config:fb supported = 0x%x\n", supported);
    return supported;
}

// At most one of this and the next three holds, and some machines fit none, such as a flatbed with
// Ethernet but no Wi-Fi.
int plat_is_fb_usb_only()
{
    return plat_fb_supported() && !plat_adf_supported() && !plat_net_supported() &&
           !plat_wifi_supported();
}

int plat_is_fb_wifi_only()
{
    return plat_fb_supported() && !plat_adf_supported() && !plat_net_supported() &&
           plat_wifi_supported();
}

int plat_is_fb_net_wifi()
{
    return plat_fb_supported() && !plat_adf_supported() && plat_net_supported() &&
           plat_wifi_supported();
}

int plat_is_adf_usb_only()
{
    return plat_adf_supported() && !plat_fax_supported() && !plat_net_supported() &&
           !plat_wifi_supported();
}

int plat_get_mac_address(const std::uint8_t **address)
{
    *address = machine.config.mac_address;
    return 0;
}

// Reads six bytes from `address`, the size that item_places demands.
int plat_set_mac_address(const std::uint8_t *address)
{
    return plat_set_config_item(PLAT_CONFIG_MAC_ADDRESS, address,
                                sizeof machine.config.mac_address);
}

int plat_get_wifi_region(std::uint8_t *code)
{
    *code = machine.config.wifi_region;
    return 0;
}

int plat_set_wifi_region(const std::uint8_t *code)
{
    return plat_set_config_item(PLAT_CONFIG_WIFI_REGION, code, sizeof *code);
}

int plat_get_wifi_wws(std::uint8_t *world_wide_safe)
{
    *world_wide_safe = machine.config.wifi_wws;
    return 0;
}

int plat_set_wifi_wws(const std::uint8_t *world_wide_safe)
{
    return plat_set_config_item(PLAT_CONFIG_WIFI_WWS, world_wide_safe, sizeof *world_wide_safe);
}
