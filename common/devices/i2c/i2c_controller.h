// i2c_controller.h: the registers of the controller, and the steps that reading and writing share.
// Only the driver's own sources use them.
#pragma once

#include <cstdint>
#include <optional>

#include "common/devices/devices_log.h"
#include "common/devices/i2c/i2c.h"
#include "kits/kernel/kernel.h"

// Reading a register from IC_CLR_INTR to IC_CLR_GEN_CALL clears interrupts.
enum i2c_register : std::uint32_t {
    IC_CON = 0x00,
    IC_TAR = 0x04,
    IC_DATA_CMD = 0x10,
    IC_SS_SCL_HCNT = 0x14,
    IC_SS_SCL_LCNT = 0x18,
    IC_FS_SCL_HCNT = 0x1C,
    IC_FS_SCL_LCNT = 0x20,
    IC_INTR_STAT = 0x2C,
    IC_INTR_MASK = 0x30,
    IC_RAW_INTR_STAT = 0x34,
    IC_RX_TL = 0x38,
    IC_TX_TL = 0x3C,
    IC_CLR_INTR = 0x40,
    IC_CLR_TX_ABRT = 0x54,
    IC_CLR_GEN_CALL = 0x68,
    IC_ENABLE = 0x6C,
    IC_STATUS = 0x70,
    IC_RXFLR = 0x78,
    IC_TX_ABRT_SOURCE = 0x80,
    IC_DMA_CR = 0x88,
    IC_DMA_TDLR = 0x8C,
    IC_DMA_RDLR = 0x90,
    IC_SDA_SETUP = 0x94,
    IC_ENABLE_STATUS = 0x9C,
    IC_COMP_VERSION = 0xF8,
};

// Bits of IC_DATA_CMD.
constexpr std::uint32_t cmd_read = 0x100;
constexpr std::uint32_t cmd_stop = 0x200;  // older controllers stop when the FIFO runs empty

// Bits of the interrupt registers.
constexpr std::uint32_t int_transmit_empty = 1u << 4;
constexpr std::uint32_t int_abort = 1u << 6;

// Bits of IC_STATUS.
constexpr std::uint32_t status_has_room = 1u << 1;
constexpr std::uint32_t status_active = 1u << 5;

// What fits the controller's FIFO together with an address.
constexpr std::uint32_t i2c_fifo_bytes = 4;

struct i2c_handle_t {
    i2c_info_t info;
};

// Where in the memory a transfer begins. Without it no address is sent, and a read begins where the
// last transfer ended.
using i2c_place = std::optional<std::uint32_t>;

extern tx_mutex i2cMutex;        // one transfer at a time
extern tx_semaphore i2cintsync;  // the DMA has received what was to be read
extern bool send_stop;           // the controller honours cmd_stop

std::uint32_t i2c_register_address(i2c_register offset);
std::uint32_t i2c_read_register(i2c_register offset);
void i2c_write_register(i2c_register offset, std::uint32_t value);

// Reads the register until the bits of `mask` are `value`, each time after so many microseconds.
// Returns false when they never are.
bool i2c_await(i2c_register offset, std::uint32_t mask, std::uint32_t value, std::uint32_t usec,
               int attempts);

// Addresses the device, and clears the status of the last transfer.
void i2c_begin(const i2c_handle_t &i2c, i2c_place place);
// Sends the memory address. `last_flag` goes with its last byte: cmd_stop, or 0 when data follows.
void i2c_send_place(const i2c_handle_t &i2c, i2c_place place, std::uint32_t last_flag = 0);

unsigned i2c_interrupt();

// Registers the command "i2c".
void i2c_cmd_init();
