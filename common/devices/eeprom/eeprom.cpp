/*
 * Reads and writes the serial EEPROM over I2C. eeprom_init() creates the mutex and fills a
 * template from the configuration; eeprom_open() copies that template and adds an I2C handle, so
 * the initialization must come first. Transfers through all handles share the one mutex and keep
 * the power client active while they last. A write goes page by page: it reads what is stored,
 * compares, and sends only the runs of bytes that differ.
 */
#include "common/devices/eeprom/eeprom.h"

#include <algorithm>
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/memory/mlimiter.h"
#include "common/devices/config/storage_config.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/devices_log.h"
#include "common/devices/i2c/i2c.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

struct eeprom_handle_t {
    std::uint32_t device_address;
    std::uint32_t address_size;
    std::uint32_t page_size;
    std::uint32_t number_of_pages;
    i2c_handle_t *i2c;
};

namespace {

// The chip is read by DMA, which is off while the printer saves power.
unsigned power_client = 0;
tx_mutex eeprom_mutex;
eeprom_handle_t handle_template;

// Addresses beyond the end would wrap around in the chip.
bool is_within(const eeprom_handle_t &eeprom, std::uint64_t address, std::uint32_t length)
{
    std::uint32_t size = eeprom.page_size * eeprom.number_of_pages;
    // The length is tested first, so that size - length can't wrap below zero. With 2048 bytes in
    // all, 2 bytes at 2047 fail because 2047 > 2046. The address stays 64 bits wide here, or
    // 0x1'0000'0000 would pass as 0.
    if (length <= size && address <= size - length)
        return true;
    LOG_LINE(devices_log_id, LOG_ERR, "eeprom: %d bytes at 0x%llx are beyond the end\n", length,
             address);
    return false;
}

mem_owner<std::uint8_t> allocate_page(std::uint32_t page_size)
{
    // A page shorter than a cache line still gets a whole line, since a DMA buffer must not share
    // its line with other data.
    std::uint32_t size = std::max(page_size, cpu_get_dcache_line_size());
    // This limiter waits until there is memory.
    auto *Buffer = static_cast<std::uint8_t *>(
        mem_malloc_for_dma(mlimiter_by_name("sys_retry_forever"), size));
    DBG_ASSERT(Buffer);
    return mem_owner<std::uint8_t>{Buffer};
}

// Writes those bytes that differ from the stored ones, run by run. Returns 0, or what went wrong.
int write_differences(const eeprom_handle_t &eeprom, const std::uint8_t *source,
                      const std::uint8_t *stored, std::uint32_t address, std::uint32_t length)
{
    for (std::uint32_t i = 0; i < length;) {
        std::uint32_t begin = i;
        // If "abcde" is stored and "abXYe" is to be written, the first two bytes are skipped one
        // at a time, then the run from 2 to 4 goes out as a single write of 2 bytes at address +
        // 2.
        while (i < length && source[i] != stored[i])
            ++i;
        if (i == begin) {
            ++i;
            continue;
        }
        int written = i2c_write_addr(eeprom.i2c, source + begin, address + begin, i - begin);
        if (written != static_cast<int>(i - begin))
            return written;
    }
    return 0;
}

}  // namespace

void eeprom_init()
{
    tx_status status = tx_mutex_create(eeprom_mutex, "eeprom", true);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    power_client = pwr_mgr_get_uid("eeprom");
    const eeprom_config_t *config;
    eeprom_config(&config);
    handle_template = {.device_address = config->device_address,
                       .address_size = config->address_size,
                       .page_size = config->page_size,
                       .number_of_pages = config->total_size / config->page_size,
                       .i2c = nullptr};
}

int eeprom_open(memory_device_id_t, eeprom_handle_t **handle)
{
    auto *opened = new (mem_system) eeprom_handle_t{handle_template};
    if (!opened)
        return -1;
    // On failure the copy is freed and the caller's pointer stays as it was.
    if (i2c_open(opened->device_address, opened->address_size, &opened->i2c) != 0) {
        mem_delete(opened);
        return -1;
    }
    *handle = opened;
    return 0;
}

int eeprom_close(eeprom_handle_t *Handle)
{
    DBG_ASSERT(Handle != NULL);
    int result = i2c_close(Handle->i2c);
    mem_delete(Handle);
    return result;
}

int eeprom_read(eeprom_handle_t *Handle, void *destination, std::uint64_t address,
                std::uint32_t length)
{
    DBG_ASSERT(Handle != NULL);
    if (!is_within(*Handle, address, length))
        return -1;
    // The guards are undone in reverse order: the power client is released before another thread
    // can get the mutex.
    mutex_guard guard{eeprom_mutex};
    pwr_active_guard power{power_client};
    return i2c_read_addr(Handle->i2c, destination, address, length);
}

int eeprom_write(eeprom_handle_t *Handle, const void *source, std::uint64_t address,
                 std::uint32_t length)
{
    DBG_ASSERT(Handle != NULL);
    if (!is_within(*Handle, address, length))
        return -1;
    mutex_guard guard{eeprom_mutex};
    pwr_active_guard power{power_client};
    std::uint32_t page = Handle->page_size;
    mem_owner<std::uint8_t> Buffer = allocate_page(page);
    auto *bytes = static_cast<const std::uint8_t *>(source);
    // The cast loses nothing, because is_within() has bounded the address by a 32-bit size.
    auto at = static_cast<std::uint32_t>(address);
    for (std::uint32_t done = 0; done < length;) {
        // A piece ends at the page boundary at the latest, since a serial EEPROM wraps around
        // within its page during a write. With pages of 16 bytes, 20 bytes at address 10 are done
        // as 6 and 14.
        std::uint32_t piece = std::min(length - done, page - (at + done) % page);
        int result = i2c_read_addr(Handle->i2c, Buffer.get(), at + done, piece);
        // After a failure the earlier pieces stay written; nothing is rolled back.
        if (result != static_cast<int>(piece))
            return result;
        result = write_differences(*Handle, bytes + done, Buffer.get(), at + done, piece);
        if (result != 0)
            return result;
        done += piece;
    }
    return static_cast<int>(length);
}

int eeprom_report(const eeprom_handle_t *Handle, memory_device_report_t *report)
{
    // A block is reported as one page, so block_size * number_of_blocks is the same size that
    // is_within() allows.
    DBG_ASSERT(Handle != NULL);
    *report = {.page_size = Handle->page_size,
               .block_size = Handle->page_size,
               .number_of_blocks = Handle->number_of_pages,
               .reserved = 0};
    return 0;
}

int eeprom_erase(eeprom_handle_t *, std::uint32_t)
{
    return 0;
}
