// pipr_registers.h: the stages of the raster pipeline whose registers do more than keep a value.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "machine/soc/image/block_parts.h"

namespace machine {

// The edger (edge enhancement), of which only the two line stores are modelled. Each is read and
// written through data ports that advance its address.
class edger_registers : public attached_registers {
public:
    using attached_registers::attached_registers;

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    static constexpr std::size_t store_words = 5120;

    std::uint32_t &next_word(std::uint32_t port);

    std::array<std::array<std::uint32_t, store_words>, 2> stores_{};
};

// The accumulator, which sums a plane's pixels in two counters of 36 bits.
class accumulator_registers : public attached_registers {
public:
    using attached_registers::attached_registers;

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;
    // Adds to the counters that are enabled.
    void add(std::uint32_t amount);

private:
    std::array<std::uint64_t, 2> counts_{};
};

// The MIP, the pipeline's last stage, which repeats rows and counts toner. Its line buffer and tie
// table each have an address register with a strobe bit. A strobe stores the write registers if one
// was written since the last strobe and the last write to the configuration, and then fills the
// read registers.
class mip_registers : public attached_registers {
public:
    static constexpr unsigned bypass_bit = 0;  // of the configuration, the first register

    explicit mip_registers(std::uint32_t base);

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

    bool is_bypassed();
    // How often row `y` comes out. The vertical move register has a list of such numbers, which
    // apply to the rows in turn.
    unsigned row_copies(std::uint32_t y);
    // Counts dots of `depth` bits by the sum of their levels. A full dot counts 15. To read the
    // count clears it.
    void count_toner(std::uint32_t sum_of_levels, unsigned depth);

    // The first save/restore register says which image the pipeline is working on.
    std::uint32_t image();
    void set_image(std::uint32_t number);

private:
    struct memory {
        std::uint32_t address_register, write_registers, read_registers;
        std::uint32_t words_per_entry;
        std::vector<std::uint32_t> words;
        bool written = false;  // a write register, since the last strobe
    };

    void strobe(memory &target, std::uint32_t address);

    std::array<memory, 2> memories_;
    std::uint32_t toner_ = 0;
};

}  // namespace machine
