// board.h: the printer's board. It puts the devices at their addresses and wires them up, and gives
// the program and the tests what is connected to them.
//
// RAM must be in its place before (see core/memory.h). The board must stay while firmware runs. All
// of this is for the core's host thread: others go through machine::post().
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "machine/devices/analog_front_end.h"
#include "machine/devices/eeprom.h"
#include "machine/devices/spi_flash.h"
#include "machine/devices/stored_bytes.h"
#include "machine/network/cable.h"
#include "machine/radio/air.h"
#include "machine/soc/board_pins.h"
#include "machine/soc/boot_spi.h"
#include "machine/soc/central_dma.h"
#include "machine/soc/ethernet_mac.h"
#include "machine/soc/gpio_bank.h"
#include "machine/soc/i2c_master.h"
#include "machine/soc/image/image_blocks.h"
#include "machine/soc/interrupt_controllers.h"
#include "machine/soc/low_power.h"
#include "machine/soc/pll.h"
#include "machine/soc/pwm_blocks.h"
#include "machine/soc/register_block.h"
#include "machine/soc/scan/scan_blocks.h"
#include "machine/soc/scan_coprocessor.h"
#include "machine/soc/spi_master.h"
#include "machine/soc/stepper_block.h"
#include "machine/soc/tick.h"
#include "machine/soc/timer_block.h"
#include "machine/soc/uart.h"
#include "machine/usb/host_port.h"
#include "machine/usb/usb_cable.h"
#include "machine/usb/usb_phys.h"

namespace machine {

class panel_controller;
class print_engine;
class printer_operator;
class scan_mechanism;

class board {
public:
    // The folder holds a file for each chip that keeps something: flash, EEPROM, cartridge and
    // panel. Without a folder they are new. `what` says whether changes reach the files.
    explicit board(const std::string &state_folder = {},
                   stored_bytes::keep what = stored_bytes::keep::changes);
    ~board();

    // The line of a UART. The console is number 0.
    uart &serial(unsigned number) { return uarts_[number]; }
    board_pins &pins() { return pins_; }
    const low_power_processor &low_power() const { return low_power_; }

    central_dma &dma() { return dma_; }
    scan_blocks &scan() { return scan_blocks_; }

    // What is plugged into the network socket. It has no far end until somebody connects one.
    cable &ethernet() { return ethernet_; }

    // Its networks are for the program, or a test, to put there.
    machine::air &air() { return air_; }

    usb_cable &usb() { return usb_; }
    // Where the Wi-Fi module is plugged in.
    usb_host_port &usb_host() { return usb_host_; }
    print_engine &engine() { return *engine_; }
    scan_mechanism &scanner() { return *scanner_; }
    panel_controller &panel() { return *panel_; }
    // Who loads paper, clears jams and so on. The parts of the machine add the verbs: see
    // operator.h.
    printer_operator &person() { return *person_; }

    // The buses, with the chips on them and what these keep.
    i2c_master &i2c() { return i2c_; }
    spi_master &spi() { return spi_; }
    boot_spi &boot_bus() { return boot_spi_; }
    machine::eeprom &eeprom() { return eeprom_; }
    spi_flash &flash() { return flash_; }
    stored_bytes &eeprom_cells() { return eeprom_cells_; }
    stored_bytes &flash_cells() { return flash_cells_; }

    // Has `action` called when the firmware resets the chip, or the watchdog does.
    void on_reset(std::function<void()> action) { reset_action_ = std::move(action); }

private:
    interrupt_line interrupt(unsigned number) { return {low_power_, number}; }
    std::vector<interrupt_line> controller_inputs();
    std::array<interrupt_line, 4> four_interrupts(unsigned first);
    void place_on_chip_memory();
    void connect_engine();
    void connect_scanner();
    void connect_usb_host();
    void connect_panel();

    // The numbers below are the chip's: of interrupt sources, counted through all controllers, of a
    // controller's inputs, and of the DMA controller's request lines.

    std::vector<std::byte> on_chip_memory_;
    std::vector<register_block> plain_blocks_;

    vectored_controller vic_;
    secondary_controller sic0_{{vic_, 28}};
    secondary_controller sic1_{{vic_, 30}};
    secondary_controller dec_sic_{{vic_, 26}};
    low_power_processor low_power_{controller_inputs(), {vic_, 24}};

    tick tick_{interrupt(54)};
    std::array<uart, 3> uarts_{uart{interrupt(0)}, uart{interrupt(62)}, uart{interrupt(61)}};
    std::array<gpio_bank, 5> banks_{gpio_bank{interrupt(17)}, gpio_bank{interrupt(48)},
                                    gpio_bank{interrupt(49)}, gpio_bank{interrupt(68)},
                                    gpio_bank{interrupt(69)}};
    board_pins pins_{banks_};

    central_dma dma_{interrupt(9)};
    i2c_master i2c_{interrupt(36), {dma_, 10}, {dma_, 11}};
    spi_master spi_{interrupt(1), {dma_, 6}, {dma_, 7}};
    image_blocks image_blocks_{[this](unsigned number) { return interrupt(number); }};
    scan_blocks scan_blocks_{[this](unsigned number) { return interrupt(number); }};
    boot_spi boot_spi_;
    pll laser_pll_;

    machine::air air_;
    cable ethernet_;
    ethernet_phy phy_{ethernet_, interrupt(18)};
    ethernet_mac mac_{phy_, interrupt(3)};

    usb_phys usb_phys_;
    usb_device_controller usb_controller_{interrupt(4)};
    usb_cable usb_{usb_controller_};
    usb_host_port usb_host_;

    stored_bytes eeprom_cells_;
    stored_bytes flash_cells_;
    machine::eeprom eeprom_{eeprom_cells_};
    spi_flash flash_{flash_cells_};

    std::function<void()> reset_action_ = [] {};
    event reset_{[this] { reset_action_(); }};
    std::array<timer_block, 3> timers_;
    pwm_blocks pwm_;

    // The last one shares the interrupt of the first.
    std::array<stepper_block, 4> steppers_{
        stepper_block{interrupt(6), {dma_, 32}}, stepper_block{interrupt(7), {dma_, 33}},
        stepper_block{interrupt(8), {dma_, 34}}, stepper_block{interrupt(6), {dma_, 35}}};
    analog_front_end front_end_;
    scan_coprocessor scan_coprocessor_{front_end_};

    stored_bytes cartridge_cells_;
    std::unique_ptr<print_engine> engine_;
    std::unique_ptr<scan_mechanism> scanner_;
    stored_bytes panel_cells_;
    std::unique_ptr<panel_controller> panel_;
    std::unique_ptr<printer_operator> person_;
};

}  // namespace machine
