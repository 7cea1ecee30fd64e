#include "common/settings/nvram/nvram.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/threads/threads.h"
#include "common/devices/config/memory_device.h"
#include "common/devices/config/storage_config.h"
#include "common/settings/nvram/backup_log.h"
#include "common/settings/nvram/block_store.h"
#include "common/settings/nvram/nvram_cmd.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_NVRAM);
constexpr char platform_label[] = "PLAT";
constexpr int backup_log_line_limit = 103;

// Events for the write thread.
constexpr std::uint32_t flag_changed = 1u << 0;
constexpr std::uint32_t flag_report = 1u << 1;  // put `write_done` after the next write

constexpr unsigned write_priority = 20;  // behind the services whose settings it writes
constexpr std::uint32_t retry_ticks = 10 * 60 * TX_TICKS_PER_SECOND;

tx_mutex NVMLock;  // the content of the blocks

struct {
    bool started = false;
    tx_mutex init_functions;  // held while owners are called, one after the other
    tx_mutex flash_writer;    // held by the one thread that writes the flash's log
    tx_semaphore write_done;  // also when the memory couldn't be written
    tx_event_flags events;
    tx_thread write_thread;
    unsigned power_client = 0;

    block_store flash{NVMLock};
    block_store eeprom{NVMLock};
} nvram;

bool write_changes(block_store &store)
{
    if (!store.is_open() || store.write_changes())
        return true;
    LOG_LINE(log_id, LOG_ERR, "NVRAM: settings can't be written\n");
    return false;
}

bool write_flash_changes()
{
    mutex_guard guard{nvram.flash_writer};
    return write_changes(nvram.flash);
}

// The EEPROM's bus has no power while the printer sleeps, which it never does during start-up. The
// flash's bus always has.
bool write_eeprom_changes()
{
    bool can_sleep = pwr_mgr_get_state() != pwr_mgr_initializing_e;
    if (!can_sleep || !nvram.eeprom.has_changes())
        return write_changes(nvram.eeprom);
    pwr_mgr_go_active_wait(nvram.power_client);
    bool written = write_changes(nvram.eeprom);
    pwr_mgr_go_idle(nvram.power_client);
    return written;
}

void run_write_thread(std::uintptr_t)
{
    bool all_written = true;
    for (;;) {
        std::uint32_t flags = 0;
        tx_event_flags_get(nvram.events, flag_changed | flag_report, TX_OR_CLEAR, &flags,
                           all_written ? TX_WAIT_FOREVER : retry_ticks);
        bool flash_written = write_flash_changes();
        bool eeprom_written = write_eeprom_changes();
        all_written = flash_written && eeprom_written;
        backup_log_write_lines();
        if (flags & flag_report)
            tx_semaphore_put(nvram.write_done);
    }
}

void create_objects()
{
    tx_mutex_create(NVMLock, "NVMLock", true);
    tx_mutex_create(nvram.init_functions, "NVRAMUseInitFuncList", true);
    tx_mutex_create(nvram.flash_writer, "NVRAMFlashWriter", true);
    tx_semaphore_create(nvram.write_done, "NVMWaitSem", 0);
    tx_event_flags_create(nvram.events, "NVRAMWR");
    nvram.power_client = pwr_mgr_get_uid("nvram");
    tx_status tx_status =
        threads_start(nvram.write_thread, "NVRAMWriteThread", run_write_thread,
                      {.stack_size = 4096, .priority = write_priority, .time_slice = 0});
    DBG_ASSERT_VALUE(tx_status == TX_SUCCESS, tx_status);
    nvram_cmd_init(nvram.flash, nvram.eeprom);
    nvram.started = true;
}

nvram_init_type_t init_type_for(const nv_record_t *stored, std::uint32_t version,
                                std::uint32_t size)
{
    if (!stored || stored->header.length == 0)
        return NVRAM_NEW;
    if (stored->header.version != version)
        return NVRAM_VERSION_CHANGED;
    return stored->header.length == size ? NVRAM_OK : NVRAM_BAD;
}

bool is_registered(const char *label)
{
    for (block_store *store : {&nvram.flash, &nvram.eeprom}) {
        nvram_handle_t *block = store->find(label);
        if (block && block->init)
            return true;
    }
    return false;
}

// Returns null when memory is short.
nvram_handle_t *write_block(block_store &store, const char *label, std::uint32_t version,
                            const void *data, std::uint32_t size)
{
    nv_record_owner record = nv_record_make(label, version, data, size);
    nvram_handle_t *block = record ? store.put(std::move(record)) : nullptr;
    tx_event_flags_set(nvram.events, flag_changed, TX_OR);
    return block;
}

// A zeroed buffer for the block's owner. Waits when memory is short.
mem_owner<std::byte> make_location(std::uint32_t size)
{
    return mem_owner<std::byte>{static_cast<std::byte *>(
        mem_calloc_limited(mlimiter_by_name("sys_retry_forever"), 1, size, 0, __FILE__, __LINE__))};
}

int register_var(block_store &store, nvram_handle_t **handle, const char *label,
                 std::uint32_t version, std::uint32_t size, nvram_init_fn init,
                 std::uintptr_t user_data)
{
    *handle = nullptr;
    mutex_guard guard{nvram.init_functions};
    DBG_ASSERT_TEXT("FindInitFuncEntry(Label, &NVRAMInitFuncList) == NULL", !is_registered(label));

    // A block without an owner is never changed, so its record stays valid.
    nvram_handle_t *block = store.find(label);
    const nv_record_t *stored = block ? block->record.get() : nullptr;
    nvram_init_type_t init_type = init_type_for(stored, version, size);
    std::uint32_t location_size = size;
    if (init_type == NVRAM_VERSION_CHANGED)
        location_size = std::max(size, stored->header.length);
    auto location = make_location(location_size);
    if (init_type == NVRAM_OK || init_type == NVRAM_VERSION_CHANGED)
        std::memcpy(location.get(), stored->body(), stored->header.length);

    int result = init(init_type, stored ? stored->header.version : 0, location.get(), location_size,
                      user_data);
    if (result != NVRAM_WRITE_IF_CHANGED && result != NVRAM_WRITE_LOCATION)
        return -1;
    if (!store.is_open() || !store.has_room(label, size))
        return -1;
    bool is_as_stored =
        init_type == NVRAM_OK && std::memcmp(location.get(), stored->body(), size) == 0;
    if (!is_as_stored)
        block = write_block(store, label, version, location.get(), size);
    if (!block)
        return -1;
    std::memcpy(block->label, label, sizeof block->label);
    block->version = version;
    block->size = size;
    block->init = init;
    block->user_data = user_data;
    *handle = block;
    return 0;
}

mem_owner<std::byte> copy_content(const nvram_handle_t &block)
{
    auto copy = make_location(block.size);
    mutex_guard guard{NVMLock};
    std::memcpy(copy.get(), block.record->body(), block.size);
    return copy;
}

void reset(nvram_handle_t &block, nvram_init_type_t reset_type)
{
    auto before = copy_content(block), location = copy_content(block);
    int result = block.init(reset_type, block.version, location.get(), block.size, block.user_data);
    bool is_new = result == NVRAM_WRITE_LOCATION ||
                  (result == NVRAM_WRITE_IF_CHANGED &&
                   std::memcmp(before.get(), location.get(), block.size) != 0);
    // The owner has its defaults now, so they must be stored, however short memory is.
    while (is_new && nvram_set_var(&block, location.get()) != 0)
        tx_thread_sleep(1);
}

void reset_blocks(nvram_init_type_t reset_type, const char *spared_label)
{
    mutex_guard guard{nvram.init_functions};
    for (block_store *store : {&nvram.flash, &nvram.eeprom}) {
        for (nvram_handle_t *block = store->first(); block; block = block->next) {
            if (block->init && !(spared_label && nv_same_label(block->label, spared_label)))
                reset(*block, reset_type);
        }
    }
}

}  // namespace

int nvram_register_var(nvram_handle_t **handle, const char *label, std::uint32_t version,
                       std::uint32_t size, nvram_init_fn init, std::uintptr_t user_data)
{
    return register_var(nvram.flash, handle, label, version, size, init, user_data);
}

int nvram_register_eeprom_var(nvram_handle_t **handle, const char *label, std::uint32_t version,
                              std::uint32_t size, nvram_init_fn init, std::uintptr_t user_data)
{
    return register_var(nvram.eeprom, handle, label, version, size, init, user_data);
}

int nvram_set_var(nvram_handle_t *handle, const void *data)
{
    DBG_ASSERT(handle != NULL);
    DBG_ASSERT(data != NULL);
    return write_block(*handle->store, handle->label, handle->version, data, handle->size) ? 0 : -1;
}

// After a failure the write thread tries again, since every change wakes it.
void nvram_flush()
{
    if (nvram.started)
        write_flash_changes();
}

int nvram_delete_var(const char *label)
{
    mutex_guard guard{nvram.init_functions};
    for (block_store *store : {&nvram.flash, &nvram.eeprom}) {
        nvram_handle_t *block = store->find(label);
        if (block && !block->init && block->record->header.length > 0)
            return write_block(*store, label, 0, nullptr, 0) ? 0 : -1;
    }
    return -1;
}

void nvram_reset_all(nvram_init_type_t reset_type)
{
    reset_blocks(reset_type, nullptr);
}

void nvram_reset_all_except_platform(nvram_init_type_t reset_type)
{
    reset_blocks(reset_type, platform_label);
}

int nvram_init()
{
    if (!nvram.started)
        create_objects();
    if (nvram.flash.is_open())
        return 0;
    nv_open_memories();
    nvram.eeprom.open(nv_partition(NV_EEPROM), nv_eeprom_areas, nv_eeprom_page_size);
    backup_log_open(nv_partition(NV_BACKUP_LOG));
    const nv_partition_t &container = nv_partition(NV_CONTAINER);
    if (container.size == 0) {
        LOG_LINE(log_id, LOG_ERR, "NV_DEV_SHIM(%d): Invalid memory device\n", MEM_SPI0);
        return -1;
    }
    if (!nvram.flash.open(container, nv_container_areas, nv_flash_page_size)) {
        LOG_LINE(log_id, LOG_ERR, "NV_DEV_SHIM(%d): problem with container partition on %s\n",
                 MEM_SPI0, memdev_name(MEM_SPI0));
        return -1;
    }
    return 0;
}

void nvram_shutdown()
{
    if (!nvram.started)
        return;
    mutex_guard guard{nvram.init_functions};  // one caller waits at a time
    tx_event_flags_set(nvram.events, flag_report, TX_OR);
    tx_semaphore_get(nvram.write_done, TX_WAIT_FOREVER);
}

int nvram_backup_log_printf(const char *format, ...)
{
    char text[128];
    std::va_list arguments;
    va_start(arguments, format);
    int length = format && *format ? dbg_vsnprintf(text, sizeof text, format, arguments) : -1;
    va_end(arguments);
    if (length < 0 || length >= backup_log_line_limit || !nvram.started)
        return length;
    if (!backup_log_add(text, static_cast<std::size_t>(length)))
        return -1;
    tx_event_flags_set(nvram.events, flag_changed, TX_OR);
    return length;
}
