// consumables.cpp: the toner thread, which follows the cartridge and keeps its chip up to date.
#include "common/print/toner/consumables.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/engine/sensors.h"
#include "common/pages/settings/page_counters.h"
#include "common/print/toner/consumable_oids.h"
#include "common/print/toner/toner.h"
#include "common/settings/nvram/stored_record.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_CONSUMABLES);

constexpr unsigned level_step_percent = 10;
constexpr std::size_t most_listeners = 8;

// Indexed by consumable_status_t.
constexpr const char *status_names[] = {"good", "none", "mismatch", "life end", "low"};

struct toner_settings {
    char key[33] = "tesmar-cartridge";  // of the cartridges' digest
};

using listener_list = std::array<consumable_listener_t, most_listeners>;

struct {
    tx_thread thread;
    tx_queue queue;  // only wakes the thread
    std::uint32_t storage[1];
    unsigned power_uid = 0;
    stored_record<toner_settings> settings;
    bool must_read = false;

    tx_mutex usage_lock{.name = "TONER_MSG_MUTEX", .inherit = true};
    cartridge_counters usage;          // what the chip doesn't know yet
    std::uint32_t dots_left_over = 0;  // too few for a toner unit

    tx_mutex lock{.name = "TONER_mutex", .inherit = true};
    cartridge_record cartridge;
    consumable_status_t status = CONSUMABLE_STATUS_UNKNOWN;
    unsigned percent = 0;
    listener_list status_listeners{}, level_listeners{};
} toner;

template <typename Counter>
void add_saturating(Counter &counter, std::uint32_t amount)
{
    counter += std::min<std::uint32_t>(amount, std::numeric_limits<Counter>::max() - counter);
}

void add(cartridge_counters &counters, const cartridge_counters &more)
{
    add_saturating(counters.toner_used, more.toner_used);
    add_saturating(counters.sheets, more.sheets);
    add_saturating(counters.a4_letter_sheets, more.a4_letter_sheets);
    add_saturating(counters.a5_sheets, more.a5_sheets);
    add_saturating(counters.b5_executive_sheets, more.b5_executive_sheets);
}

// Rounded up, so that 0 means empty.
unsigned percent_left(const cartridge_record &cartridge)
{
    std::uint64_t all = std::uint64_t{cartridge.yield_pages} * toner_units_per_page;
    std::uint32_t used = cartridge.counters.toner_used;
    return used >= all ? 0 : 100 - static_cast<unsigned>(std::uint64_t{used} * 100 / all);
}

consumable_status_t status_of(chip_verdict verdict, unsigned percent)
{
    if (verdict == chip_verdict::absent)
        return CONSUMABLE_STATUS_MISSING;
    if (verdict == chip_verdict::foreign)
        return CONSUMABLE_STATUS_MISMATCH;
    if (percent == 0)
        return CONSUMABLE_STATUS_OUT;
    return percent <= consumable_low_percent ? CONSUMABLE_STATUS_LOW : CONSUMABLE_STATUS_OK;
}

// --- listeners

// Null stands for a free place in the list.
int replace_listener(listener_list &list, consumable_listener_t from, consumable_listener_t to)
{
    DBG_ASSERT(from != nullptr || to != nullptr);
    mutex_guard guard{toner.lock};
    auto place = std::ranges::find(list, from);
    if (place == list.end())
        return -1;
    *place = to;
    return 0;
}

// Without the lock: a listener may wait for a thread that asks for the level.
void notify(listener_list list)
{
    for (consumable_listener_t listener : list) {
        if (listener)
            listener(toner_cartridge);
    }
}

// --- the thread

void publish(chip_verdict verdict, const cartridge_record &cartridge)
{
    consumable_status_t old_status = toner.status;
    unsigned old_level = consumable_get_percent_remaining_stepped(toner_cartridge);
    {
        mutex_guard guard{toner.lock};
        toner.cartridge = cartridge;
        toner.percent = percent_left(cartridge);
        toner.status = status_of(verdict, toner.percent);
    }
    if (toner.status != old_status) {
        LOG_LINE(log_id, LOG_INFO, "[toner]cartridge %s, %d%%\n", status_names[toner.status],
                 toner.percent);
        notify(toner.status_listeners);
    }
    if (consumable_get_percent_remaining_stepped(toner_cartridge) != old_level)
        notify(toner.level_listeners);
}

byte_span stored_key()
{
    const auto &key = toner.settings->key;
    return as_byte_span({key, strnlen(key, sizeof key)});
}

chip_verdict read_cartridge(cartridge_record &cartridge)
{
    cartridge = {};
    if (!dec_sensor_is_active(sensor_cartridge))
        return chip_verdict::absent;
    return cartridge_chip_read(stored_key(), &cartridge);
}

cartridge_counters take_usage()
{
    mutex_guard guard{toner.usage_lock};
    return std::exchange(toner.usage, {});
}

void store_usage(cartridge_record &cartridge, const cartridge_counters &usage)
{
    add(cartridge.counters, usage);
    if (cartridge_chip_write(cartridge.counters) != 0)
        LOG_LINE(log_id, LOG_ERR, "[toner]the chip doesn't take its counters\n");
}

void run_toner_thread(std::uintptr_t)
{
    SysWaitForInit();
    chip_verdict verdict = chip_verdict::absent;
    cartridge_record cartridge;
    for (;;) {
        std::uint32_t message;
        tx_queue_receive(toner.queue, &message, TX_WAIT_FOREVER);
        pwr_active_guard awake{toner.power_uid};
        if (std::exchange(toner.must_read, false))
            verdict = read_cartridge(cartridge);
        // After a change during a transfer, the record is of no use. Another message is queued.
        if (toner.must_read)
            continue;
        cartridge_counters usage = take_usage();
        if (verdict == chip_verdict::genuine && usage.sheets > 0)
            store_usage(cartridge, usage);
        if (!toner.must_read)
            publish(verdict, cartridge);
    }
}

void wake_thread()
{
    std::uint32_t message = 0;
    tx_queue_send(toner.queue, &message, TX_NO_WAIT);
}

// --- commands

int show_toner(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cartridge_record cartridge = toner_get_cartridge();
    bool is_known = toner.status != CONSUMABLE_STATUS_UNKNOWN;
    cmd_printf("cartridge \"%s\": %s, %d%% left, %u sheets\n", cartridge.model,
               is_known ? status_names[toner.status] : "not read", toner.percent,
               cartridge.counters.sheets);
    return CMD_OK;
}

int set_key(int argc, char **argv)
{
    if (argc != 2 || std::strlen(argv[1]) >= sizeof toner.settings->key)
        return CMD_USAGE_ERROR;
    int result = toner.settings.change([=](toner_settings &s) {
        std::ranges::fill(s.key, '\0');
        std::strcpy(s.key, argv[1]);
    });
    if (toner.status != CONSUMABLE_STATUS_UNKNOWN)
        toner_cartridge_changed();
    return result == 0 ? CMD_OK : CMD_ERROR;
}

constexpr cmd_definition commands[] = {
    {"toner", "The toner cartridge", nullptr, nullptr, nullptr, cmd_harmless},
    {"toner show", "Show its state and level", "", nullptr, show_toner, cmd_harmless},
    {"toner key", "Store the key that genuine cartridges are made with", "<text>", nullptr,
     set_key},
};

void check_number(unsigned consumable_num)
{
    DBG_ASSERT(consumable_num < consumable_get_num_consumables());
}

}  // namespace

// --- for the rest of the printer

unsigned consumable_get_num_consumables()
{
    return 1;
}

consumable_status_t consumable_get_status(unsigned consumable_num)
{
    check_number(consumable_num);
    return toner.status;
}

unsigned consumable_get_percent_remaining(unsigned consumable_num)
{
    check_number(consumable_num);
    return toner.percent;
}

unsigned consumable_get_percent_remaining_stepped(unsigned consumable_num)
{
    return consumable_get_percent_remaining(consumable_num) / level_step_percent *
           level_step_percent;
}

int consumable_register_status_listener(consumable_listener_t listener)
{
    return replace_listener(toner.status_listeners, nullptr, listener);
}

int consumable_unregister_status_listener(consumable_listener_t listener)
{
    return replace_listener(toner.status_listeners, listener, nullptr);
}

int consumable_register_level_listener(consumable_listener_t listener)
{
    return replace_listener(toner.level_listeners, nullptr, listener);
}

int consumable_unregister_level_listener(consumable_listener_t listener)
{
    return replace_listener(toner.level_listeners, listener, nullptr);
}

// --- for the engine

void toner_cartridge_changed()
{
    toner.must_read = true;
    wake_thread();
}

void toner_add_sheet(media_size_t size, std::uint32_t black_dots)
{
    cartridge_counters sheet{.sheets = 1};
    page_counter counter = page_counter_of(size);
    if (counter == pages_a4_letter)
        sheet.a4_letter_sheets = 1;
    else if (counter == pages_a5)
        sheet.a5_sheets = 1;
    else if (counter == pages_b5_executive)
        sheet.b5_executive_sheets = 1;
    {
        mutex_guard guard{toner.usage_lock};
        toner.dots_left_over += black_dots;
        sheet.toner_used = toner.dots_left_over / black_dots_per_toner_unit;
        toner.dots_left_over %= black_dots_per_toner_unit;
        add(toner.usage, sheet);
    }
    wake_thread();
}

cartridge_record toner_get_cartridge()
{
    mutex_guard guard{toner.lock};
    return toner.cartridge;
}

cartridge_digest toner_sign_cartridge(byte_span identity)
{
    return cartridge_sign(stored_key(), identity);
}

void toner_interface_init()
{
    toner.settings.open("TONR", 1);
    toner.power_uid = pwr_mgr_get_uid("toner");
    tx_queue_create(toner.queue, "toner queue", 1, toner.storage, sizeof toner.storage);
    threads_start(toner.thread, "Toner_check_thread", run_toner_thread, {.time_slice = 0});
    consumable_oids_init();
    cmd_register_all(commands);
}
