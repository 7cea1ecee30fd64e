// bootspi_chip.cpp: the commands of serial flashes, sent byte by byte.
#include "common/devices/bootspi/bootspi_chip.h"

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "kits/board/bus.h"

namespace {

enum bspi_register : std::uint32_t { BspiCtrl = 0x00, BspiFifo = 0x20, BspiStatus = 0x30 };

constexpr std::uint32_t status_busy = 0x100;      // the bits below hold the received byte
constexpr std::uint32_t ctrl_end_pulse = 0x8000;  // low for a moment when a command has ended

// Entries of BspiFifo.
constexpr std::uint32_t fifo_receive = 0x000;
constexpr std::uint32_t fifo_send = 0x100;
// By chip-select line.
constexpr std::uint32_t fifo_selects[] = {0x200, 0x600, 0x800, 0xA00, 0xC00, 0xE00};
constexpr std::uint32_t fifo_release = 0x100;  // added to a select

enum flash_command : std::uint8_t {
    write_status = 0x01,
    page_program = 0x02,
    write_disable = 0x04,
    read_status = 0x05,
    write_enable = 0x06,
    fast_read = 0x0B,
    read_identification = 0x9F,
    chip_erase = 0xC7,
    block_erase = 0xD8,
};

// Bits of the chip's status.
constexpr std::uint8_t chip_busy = 0x01;
constexpr std::uint8_t protection = 0x0C;  // of the blocks, against changes

// How often the chip may say that it is busy, once a millisecond.
constexpr int status_attempts = 8'000;
constexpr int program_attempts = 1'000;
constexpr int block_erase_attempts = 2'000;
constexpr int chip_erase_attempts = 400'000;

bootspi_config_t config;

std::uint32_t await_controller()
{
    std::uint32_t status;
    do
        status = bus_read32(config.base + BspiStatus);
    while (status & status_busy);
    return status;
}

void queue(std::uint32_t entry)
{
    await_controller();
    bus_write32(config.base + BspiFifo, entry);
}

// One command: selects the chip for its lifetime.
class frame {
public:
    frame(std::uint32_t chip, flash_command command)
        : select_{fifo_selects[config.first_chip_select + chip]}
    {
        bus_write32(config.base + BspiCtrl, config.active_control);
        queue(select_);
        send(command);
    }
    frame(std::uint32_t chip, flash_command command, std::uint32_t address) : frame{chip, command}
    {
        for (int shift = 16; shift >= 0; shift -= 8)
            send(static_cast<std::uint8_t>(address >> shift));
    }
    ~frame()
    {
        queue(select_ + fifo_release);
        bus_write32(config.base + BspiCtrl, config.idle_control & ~ctrl_end_pulse);
        bus_write32(config.base + BspiCtrl, config.idle_control);
    }
    frame(const frame &) = delete;
    frame &operator=(const frame &) = delete;

    void send(std::uint8_t byte) { queue(fifo_send | byte); }
    std::uint8_t receive()
    {
        queue(fifo_receive);
        return static_cast<std::uint8_t>(await_controller());
    }

private:
    std::uint32_t select_;
};

void send_command(std::uint32_t chip, flash_command command)
{
    frame sent{chip, command};
}

void await_chip(std::uint32_t chip, int attempts)
{
    frame asked{chip, read_status};
    int status = -1;
    for (; attempts > 0 && status != OK; --attempts) {
        if (asked.receive() & chip_busy)
            cpu_spin_delay_usec(1000);
        else
            status = OK;
    }
    DBG_ASSERT(status == OK);
}

}  // namespace

void bspi_controller_init(const bootspi_config_t &board)
{
    config = board;
    bus_write32(config.base + BspiCtrl, config.idle_control);
}

void bspi_read_identification(std::uint32_t chip, std::span<std::uint8_t> bytes)
{
    frame asked{chip, read_identification};
    for (std::uint8_t &byte : bytes)
        byte = asked.receive();
}

void bspi_read_bytes(std::uint32_t chip, std::uint32_t address, std::span<std::uint8_t> bytes)
{
    frame asked{chip, fast_read, address};
    asked.receive();  // a byte without meaning, while the chip fetches the data
    for (std::uint8_t &byte : bytes)
        byte = asked.receive();
}

void bspi_protect(std::uint32_t chip, bool on)
{
    send_command(chip, write_enable);
    {
        frame sent{chip, write_status};
        sent.send(on ? protection : 0);
    }
    await_chip(chip, status_attempts);
}

void bspi_write_page(std::uint32_t chip, std::uint32_t address, std::span<const std::uint8_t> bytes)
{
    send_command(chip, write_enable);
    {
        frame sent{chip, page_program, address};
        for (std::uint8_t byte : bytes)
            sent.send(byte);
    }
    await_chip(chip, program_attempts);
    send_command(chip, write_disable);
}

void bspi_erase_block(std::uint32_t chip, std::uint32_t address)
{
    send_command(chip, write_enable);
    {
        frame sent{chip, block_erase, address};
    }
    await_chip(chip, block_erase_attempts);
    send_command(chip, write_disable);
}

void bspi_erase_chip(std::uint32_t chip)
{
    send_command(chip, write_enable);
    send_command(chip, chip_erase);
    await_chip(chip, chip_erase_attempts);
    send_command(chip, write_disable);
}
