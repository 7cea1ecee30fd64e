/*
 * Builds the simulated board and ties its parts together. The constructor fills the on-chip
 * memory, puts plain register blocks and devices at their bus addresses, and then makes the
 * engine, the scanner and the panel, which work with the board's members. Interrupt sources have
 * one numbering for the whole board, which controller_inputs() lays down and interrupt() uses. The
 * bus keeps pointers to what is attached, so the members must stay where they are.
 */
#include "machine/board/board.h"

#include <cstring>

#include "machine/board/plain_blocks.h"
#include "machine/core/memory.h"
#include "machine/engine/print_engine.h"
#include "machine/network/cable_verbs.h"
#include "machine/operator/operator.h"
#include "machine/panel/panel_controller.h"
#include "machine/panel/panel_verbs.h"
#include "machine/scanner/scan_mechanism.h"

namespace machine {
namespace {

constexpr std::uint32_t register_page = 0x1000;
// An alias of the vectored controller that the core reaches with one instruction.
constexpr std::uint32_t vic_alias = 0xFFFFF000;

constexpr std::uint32_t gpio_bases[] = {0xFD040000, 0xF8040000, 0xF8041000, 0xF8042000, 0xFD041000};
constexpr std::uint32_t uart_bases[] = {0xFD060000, 0xFD061000, 0xFD062000};
constexpr std::uint32_t stepper_bases[] = {0xF8150000, 0xF8151000, 0xF8152000, 0xF8153000};
constexpr std::uint32_t timer_bases[] = {0xFD020000, 0xF9800500, 0xF9800580};
// The last two timer blocks are 0x80 apart in one page, so a timer gets 0x40 bytes. With a whole
// page each they would overlap.
constexpr std::uint32_t timer_registers = 0x40;

constexpr std::uint32_t flash_window = 0xF6000000;
constexpr std::uint32_t laser_pll_base = 0xFD000120;
// Fills the gap between two plain blocks: one ends at 0xFD000000 + 0x120, the next starts at
// 0xFD000140.
constexpr std::uint32_t laser_pll_registers = 0x20;

constexpr std::uint32_t low_power_mailbox = 0xFD070000;

constexpr std::uint32_t on_chip_base = 0xFF200000;
constexpr std::uint32_t on_chip_size = 0x20000;

// What the boot loader leaves in on-chip memory for the firmware.
constexpr std::uint32_t bus_clock_word = 0x04;
constexpr std::uint32_t cpu_clock_word = 0x08;
constexpr std::uint32_t ram_size_word = 0x0C;
constexpr std::uint32_t bus_mhz = 200;
constexpr std::uint32_t cpu_mhz = 400;

// A new request moves a pending reset, so the 10 us count from the latest one.
constexpr microseconds reset_delay = 10us;

// The file with a chip's content; empty without a folder.
std::string state_file(const std::string &folder, const char *name)
{
    return folder.empty() ? folder : folder + "/" + name;
}

}  // namespace

// Members are set up in the order of their declarations, not of this list. So low_power_ and
// reset_ exist before timers_ uses them, and person_ exists before the body hands it to the
// connect functions.
board::board(const std::string &state_folder, stored_bytes::keep what)
    : on_chip_memory_(on_chip_size),
      eeprom_cells_{eeprom::size, state_file(state_folder, "eeprom.bin"), what},
      flash_cells_{spi_flash::size, state_file(state_folder, "flash.bin"), what},
      // The first block has the watchdog.
      timers_{timer_block{four_interrupts(20), [this] { reset_.after(reset_delay); }},
              timer_block{four_interrupts(74)}, timer_block{four_interrupts(78)}},
      cartridge_cells_{cartridge::size, state_file(state_folder, "cartridge.bin"), what},
      panel_cells_{panel_controller::firmware_size, state_file(state_folder, "panel.bin"), what},
      person_{std::make_unique<printer_operator>()}
{
    place_on_chip_memory();

    // The bus keeps a pointer to each of these blocks. Without the reserve, the growing vector
    // would move the earlier ones and leave those pointers dangling.
    plain_blocks_.reserve(plain_blocks().size());
    for (const plain_block &block : plain_blocks())
        attach(block.base, block.size, plain_blocks_.emplace_back(block.size));
    // This goes over the bus, so the plain blocks must be attached by now. Each word costs the
    // simulated clock one register access, 40 ns.
    for (const reset_value &word : reset_values())
        write_bus(word.address, word.value, 4);

    attach(0xF9500000, register_page, vic_);
    attach(vic_alias, register_page, vic_);
    attach(0xF8050000, register_page, sic0_);
    attach(0xF8051000, register_page, sic1_);
    attach(0xF9800100, 0x100, dec_sic_);
    for (unsigned i = 0; i < std::size(uart_bases); ++i)
        attach(uart_bases[i], register_page, uarts_[i]);
    for (unsigned i = 0; i < std::size(gpio_bases); ++i)
        attach(gpio_bases[i], register_page, banks_[i]);
    for (unsigned i = 0; i < std::size(timer_bases); ++i)
        attach(timer_bases[i], timer_registers, timers_[i]);
    attach(0xF9804000, pwm_blocks::window_size, pwm_);
    attach(0xF9220000, central_dma::channel_count * central_dma::channel_stride, dma_);
    attach(0xF80A0000, register_page, i2c_);
    attach(0xF8071000, register_page, spi_);
    attach(0xFC200000, register_page, boot_spi_);
    attach(0xFC100000, ethernet_mac::window_size, mac_);
    attach(0xFC008000, usb_device_controller::window_size, usb_controller_);
    attach(0xFC001100, usb_host_port::window_size, usb_host_);
    attach(0xFC00F000, usb_phys::window_size, usb_phys_);
    attach(laser_pll_base, laser_pll_registers, laser_pll_);
    attach(low_power_mailbox, register_page, low_power_);

    for (unsigned i = 0; i < std::size(stepper_bases); ++i)
        attach(stepper_bases[i], register_page, steppers_[i]);
    attach(0xF8180000, scan_coprocessor::window_size, scan_coprocessor_);

    // The engine comes first: the scanner takes its converter(), and the panel's verbs take its
    // path().
    connect_engine();
    add_cable_verbs(*person_, ethernet_, usb_host_);
    connect_scanner();
    connect_usb_host();
    connect_panel();
    i2c_.connect(eeprom_);
    boot_spi_.connect(&flash_);
    // A write to this window by the core is a data abort; the content changes only through the
    // cells.
    attach_read_only_memory(flash_window, flash_cells_.get());
}

// Defined here because the unique_ptr members need the complete classes to delete them, and the
// header only declares these.
board::~board() = default;

void board::connect_engine()
{
    engine_ = std::make_unique<print_engine>(print_engine::wiring{
        .pins = pins_,
        .pwm = pwm_,
        .cartridge_cells = cartridge_cells_,
        .video_interrupt = interrupt(12),
        .laser_interrupt = interrupt(39),
        .timer_interrupt = interrupt(82),
    });
    i2c_.connect(engine_->cartridge_chip());
    add_engine_verbs(*person_, *engine_);
}

void board::connect_scanner()
{
    // Blocks 1 and 2 have motors.
    scanner_ = std::make_unique<scan_mechanism>(scan_mechanism::wiring{
        .pins = pins_,
        .pwm = pwm_,
        .voltages = engine_->converter(),
        .front_end = front_end_,
        .flatbed_block = steppers_[1],
        .feeder_block = steppers_[2],
    });
    scan_blocks_.connect(*scanner_);
    add_scanner_verbs(*person_, *scanner_);
}

void board::connect_usb_host()
{
    static constexpr unsigned bank_a = 0, power_pin = 3;
    static constexpr std::uint32_t clock_gates = 0xF8000040, host_clocks = 3u << 30;
    // The port has power while pin 3 of bank 0 is high and bits 30 and 31 of the clock gates, mask
    // 0xC0000000, are both set. The gates are in a plain block, which keeps what the firmware
    // wrote. When the pin is high, the check costs 40 ns, like an access by the core.
    usb_host_.set_power_source([this] {
        return banks_[bank_a].level(power_pin) &&
               (read_bus(clock_gates, 4) & host_clocks) == host_clocks;
    });
    banks_[bank_a].on_write([this] { usb_host_.update_power(); });
}

void board::connect_panel()
{
    panel_ = std::make_unique<panel_controller>(pins_, panel_cells_);
    spi_.connect(0, *panel_);
    add_panel_verbs(*person_, *panel_, engine_->path());
}

void board::place_on_chip_memory()
{
    auto put = [&](std::uint32_t offset, std::uint32_t word) {
        std::memcpy(&on_chip_memory_[offset], &word, sizeof word);
    };
    put(bus_clock_word, bus_mhz);
    put(cpu_clock_word, cpu_mhz);
    put(ram_size_word, static_cast<std::uint32_t>(ram().size()));
    attach_memory(on_chip_base, on_chip_memory_);
}

// The controllers' inputs, by the number of their interrupt source.
std::vector<interrupt_line> board::controller_inputs()
{
    // The position in the finished list is the source number: vic_ has 0 to 31, sic0_ 32 to 63,
    // sic1_ 64 to 73 and dec_sic_ 74 to 99. So source 39 is input 7 of sic0_, and 82 is input 8 of
    // dec_sic_. A changed count shifts the numbers of the controllers after it.
    struct {
        interrupt_controller &controller;
        unsigned inputs;
    } controllers[] = {{vic_, 32}, {sic0_, 32}, {sic1_, 10}, {dec_sic_, 26}};
    std::vector<interrupt_line> lines;
    for (auto &[controller, inputs] : controllers) {
        for (unsigned input = 0; input < inputs; ++input)
            lines.emplace_back(controller, input);
    }
    return lines;
}

std::array<interrupt_line, 4> board::four_interrupts(unsigned first)
{
    return {interrupt(first), interrupt(first + 1), interrupt(first + 2), interrupt(first + 3)};
}

}  // namespace machine
