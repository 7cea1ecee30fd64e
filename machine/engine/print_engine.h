// print_engine.h: the print mechanism: tray, paper path, fuser, laser unit, high voltage and
// cartridge. The firmware reaches it through pins, registers and I2C only. See docs/engine.md.
//
// A line reaches the paper only with the mirror locked, the voltages on and its data in time, and
// stays there only if the fuser is in range. Otherwise it is white, and the misuse is reported.
#pragma once

#include <list>
#include <optional>
#include <string>

#include "machine/engine/adc.h"
#include "machine/engine/cartridge.h"
#include "machine/engine/developer.h"
#include "machine/engine/engine_timer.h"
#include "machine/engine/fuser.h"
#include "machine/engine/laser_unit.h"
#include "machine/engine/mechanism_clock.h"
#include "machine/engine/paper_drive.h"
#include "machine/engine/paper_path.h"
#include "machine/engine/video_block.h"

namespace machine {

class board_pins;
class printer_operator;
class pwm_blocks;

class print_engine {
public:
    // What the board connects it to.
    struct wiring {
        board_pins &pins;
        const pwm_blocks &pwm;
        stored_bytes &cartridge_cells;
        interrupt_line video_interrupt, laser_interrupt, timer_interrupt;
    };

    // Puts the engine's register blocks on the bus.
    explicit print_engine(const wiring &wires);

    // From 1, the real machine's, to mechanism_clock::highest_speed, the default.
    void set_speed(unsigned speed) { clock_.set_speed(speed); }
    void connect(output_bin *bin) { path_.connect(bin); }
    i2c_device &cartridge_chip() { return cartridge_; }
    adc &converter() { return adc_; }

    // --- what a person does

    struct paper_stack {
        paper_size size;
        unsigned count = 0;
    };
    // The smallest and the largest paper that the tray is made for, in millimetres.
    static constexpr unsigned least_width = 76, least_length = 135;
    static constexpr unsigned most_width = 216, most_length = 356;
    static bool takes(paper_size size);
    // Replaces what is in the tray. Without a stack the paper is endless and always of the size
    // that the firmware expects, and a cartridge that runs low is replaced.
    void load(std::optional<paper_stack> stack);
    void set_cover_open(bool open);
    void set_cartridge_signer(cartridge::signer maker) { cartridge_.set_signer(std::move(maker)); }
    // Without a kind the cartridge is taken out. From now on none is replaced by itself.
    void change_cartridge(std::optional<cartridge::kind> kind);

    paper_path &path() { return path_; }
    paper_drive &drive() { return drive_; }
    machine::fuser &fuser() { return fuser_; }
    laser_unit &laser() { return laser_; }
    // Takes all paper out of the path.
    void clear_path();

    // --- what a person sees

    const std::optional<paper_stack> &tray() const { return tray_; }
    bool cover_is_open() const { return cover_open_; }
    const machine::cartridge &cartridge() const { return cartridge_; }
    const mechanism_clock &clock() const { return clock_; }
    bool heater_is_on() const;
    bool high_voltage_is_on() const;

private:
    // Passes accesses on to a block, and has the clock look at the demand after each write.
    class watched_block : public device {
    public:
        watched_block(device &block, mechanism_clock &clock) : block_{block}, clock_{clock} {}
        std::uint32_t read(std::uint32_t offset) override { return block_.read(offset); }
        void write(std::uint32_t offset, std::uint32_t value) override
        {
            block_.write(offset, value);
            clock_.reconsider();
        }

    private:
        device &block_;
        mechanism_clock &clock_;
    };

    mechanism_clock::demand demand() const;
    void run_slice();
    void catch_up_with_rest();
    void pick();
    void step();
    void sense_paper();
    void expose_line();
    void complain_once(const char *device_name, const char *text);
    void fit_cartridge(std::optional<cartridge::kind> kind);
    void replace_low_cartridge();

    board_pins &pins_;
    const pwm_blocks &pwm_;
    mechanism_clock clock_{[this] { return demand(); }, [this] { run_slice(); }};
    engine_timer timer_;
    adc adc_;
    machine::fuser fuser_;
    laser_unit laser_;
    video_block video_;
    machine::developer developer_;
    paper_drive drive_;
    paper_path path_{[this] { clock_.reconsider(); }};
    machine::cartridge cartridge_;
    std::list<watched_block> blocks_;

    std::optional<paper_stack> tray_;
    bool cover_open_ = false;
    bool replaces_cartridges_ = true;
    bool solenoid_was_on_ = false;
    bool at_top_sensor_ = false, at_exit_sensor_ = false;
    bool has_complained_ = false;  // since the last pick
};

// Teaches the operator "load", "jam", "cartridge" and the other verbs of the engine.
void add_engine_verbs(printer_operator &person, print_engine &engine);

}  // namespace machine
