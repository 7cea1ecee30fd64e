/*
 * Brings up the I2C controller once and supplies the register access and opening steps that the
 * reads and writes of this driver share. i2cInit() has to run first, since register addresses come
 * from the configuration it fetches. A handle holds just the device address and address size;
 * i2c_begin() and then i2c_send_place() turn them into bus traffic at the start of a transfer. The
 * mutex, the semaphore and send_stop are common to all handles.
 */
#include "common/devices/i2c/i2c.h"

#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/base/debug/memlog.h"
#include "common/base/memory/memory.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/config/i2c_config.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/i2c/i2c_controller.h"
#include "common/devices/polling/polling.h"
#include "kits/board/bus.h"

tx_mutex i2cMutex;
tx_semaphore i2cintsync;
bool send_stop = false;

namespace {

// Master, fast mode, with repeated starts, 7-bit addresses.
constexpr std::uint32_t con_master = 0x65;

constexpr std::uint32_t tar_address = 0x3FF;
constexpr std::uint32_t tar_long_address = 1u << 12;

constexpr std::uint32_t version_with_stop = 0x3131352A;  // "115*": 1.15
constexpr std::uint32_t settle_usec = 10;
constexpr std::uint32_t poll_usec = 10;
constexpr int most_polls = 10'000;

const i2c_block_t *config = nullptr;
bool fBIInitialized = false;  // i2cInit() has run

void enable(bool on)
{
    bus_write_bits(i2c_register_address(IC_ENABLE), 1, on);
    i2c_await(IC_ENABLE_STATUS, 1, on, poll_usec, most_polls);
}

// How long the clock is high and low, and how early data is stable, in bus clocks.
void set_timing()
{
    // At a bus of 100 MHz this gives 500 and 600 clocks (5 and 6 us) for standard mode, 90 and 160
    // (0.9 and 1.6 us) for fast mode, and 30 (300 ns) of setup. Multiplying before dividing keeps
    // the fractions.
    std::uint32_t bus_mhz = hwconfig_bus_mhz();
    i2c_write_register(IC_SS_SCL_HCNT, 5 * bus_mhz);
    i2c_write_register(IC_SS_SCL_LCNT, 6 * bus_mhz);
    i2c_write_register(IC_FS_SCL_HCNT, 9 * bus_mhz / 10);
    i2c_write_register(IC_FS_SCL_LCNT, 16 * bus_mhz / 10);
    i2c_write_register(IC_SDA_SETUP, bus_mhz * 300 / 1000);
}

}  // namespace

unsigned i2c_interrupt()
{
    return config->interrupt;
}

std::uint32_t i2c_register_address(i2c_register offset)
{
    return config->base + offset;
}

std::uint32_t i2c_read_register(i2c_register offset)
{
    return bus_read32(i2c_register_address(offset));
}

void i2c_write_register(i2c_register offset, std::uint32_t value)
{
    bus_write32(i2c_register_address(offset), value);
}

bool i2c_await(i2c_register offset, std::uint32_t mask, std::uint32_t value, std::uint32_t usec,
               int attempts)
{
    return reg_poll(i2c_register_address(offset), value, mask, usec, attempts,
                    poll_until::equals) == 0;
}

void i2c_begin(const i2c_handle_t &i2c, i2c_place place)
{
    // Drops the read/write bit: 0xA0 becomes 0x50. With one-byte addresses, place 0x230 then adds
    // its bits 8 to 10, which makes 0x52.
    std::uint32_t target = i2c.info.device_address >> 1 & tar_address;
    if (i2c.info.address_size != 2 && place)
        target |= *place >> 8 & 7;
    enable(false);
    bus_write_bits(i2c_register_address(IC_TAR), tar_address | tar_long_address, target);
    enable(true);
    i2c_read_register(IC_CLR_INTR);
    i2c_read_register(IC_CLR_TX_ABRT);
    cpu_spin_delay_usec(settle_usec);
}

void i2c_send_place(const i2c_handle_t &i2c, i2c_place place, std::uint32_t last_flag)
{
    if (!place)
        return;
    // The high byte goes first: 0x230 is sent as 0x02, 0x30. With one-byte addresses i2c_begin()
    // has already put the upper bits into the target.
    if (i2c.info.address_size == 2)
        i2c_write_register(IC_DATA_CMD, *place >> 8 & 0xFF);
    i2c_write_register(IC_DATA_CMD, (*place & 0xFF) | last_flag);
}

void i2cInit()
{
    if (fBIInitialized)
        return;
    tx_status status = tx_mutex_create(i2cMutex, "i2cMutex", true);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    // Starts at 0, so that a reader waits until the DMA signals completion.
    status = tx_semaphore_create(i2cintsync, "i2cintsync", 0);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    i2c_config(&config);
    // The reads themselves clear the interrupts, so their values are dropped.
    for (std::uint32_t clear = IC_CLR_INTR; clear <= IC_CLR_GEN_CALL; clear += 4)
        i2c_read_register(static_cast<i2c_register>(clear));
    i2c_await(IC_RAW_INTR_STAT, ~int_transmit_empty, 0, poll_usec, most_polls);

    enable(false);
    i2c_write_register(IC_CON, con_master);
    set_timing();
    i2c_write_register(IC_RX_TL, 0);
    i2c_write_register(IC_TX_TL, 0);
    // Keeps the controller's interrupts off until a long write unmasks the one it needs.
    i2c_write_register(IC_INTR_MASK, 0);
    enable(true);

    std::uint32_t version = i2c_read_register(IC_COMP_VERSION);
    cpu_spin_delay_usec(settle_usec);
    // With any other version send_stop stays false, and a short write to an address then asks the
    // memory whether it has finished instead of sleeping.
    if (version == version_with_stop) {
        send_stop = true;
        logger_memlog_printf("I2C: i2cInit: setting the send_stop to true \n");
    }
    i2c_cmd_init();
    fBIInitialized = true;
}

int i2c_open(std::uint32_t device_address, std::uint32_t address_size, i2c_handle_t **handle)
{
    DBG_ASSERT(fBIInitialized == true);
    // The caller owns the handle until i2c_close(). On failure *handle is left as it was.
    auto *opened = new (mem_system) i2c_handle_t{{device_address, address_size}};
    if (!opened)
        return -1;
    *handle = opened;
    return 0;
}

int i2c_close(i2c_handle_t *i2c)
{
    DBG_ASSERT(i2c != NULL);
    mem_delete(i2c);
    return 0;
}

void i2c_get_info(const i2c_handle_t *Handle, i2c_info_t *info)
{
    DBG_ASSERT(Handle != NULL);
    DBG_ASSERT(fBIInitialized == true);
    *info = Handle->info;
}
