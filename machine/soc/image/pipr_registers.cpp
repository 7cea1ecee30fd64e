/*
 * Gives three register blocks the behaviour that plain storage lacks: ports that step through a
 * memory, counters, and memories reached through a strobe. Each class overrides read() and
 * write(), handles its special offsets there and leaves the others to register_block. The pipeline
 * feeds the accumulator and the MIP through add() and count_toner(), and the driver collects the
 * results through the registers. Some accesses have side effects: reading an edger port moves its
 * address, and reading the toner count clears it.
 */
#include "machine/soc/image/pipr_registers.h"

#include <utility>

#include "machine/soc/image/pixel_rows.h"

namespace machine {
namespace {

enum edger_register : std::uint32_t {
    edger_address_a = 0x30,
    edger_write_a = 0x38,
    edger_read_a = 0x3C,
    edger_address_b = 0x40,
    edger_write_b = 0x48,
    edger_read_b = 0x4C,
};

enum accumulator_register : std::uint32_t {
    accumulator_enable = 0x00,
    accumulator_restart = 0x04,
    accumulator_counts = 0x10,  // the low word and the high word of each
    accumulator_counts_end = 0x20,
};

enum mip_register : std::uint32_t {
    mip_config = 0x000,
    mip_vertical_move = 0x008,  // 8 entries of 2 bits; bits 16 to 18 select the last one in use
    mip_toner = 0x064,
    mip_line_address = 0x0E8,
    mip_line_write = 0x0EC,
    mip_line_read = 0x0F8,
    mip_tie_address = 0x104,
    mip_tie_write = 0x108,
    mip_tie_read = 0x114,
    mip_first_save_restore = 0x124,
};
constexpr unsigned mip_access_bit = 1;
constexpr unsigned mip_strobe_bit = 31;
constexpr unsigned mip_address_bits = 14;
constexpr std::uint32_t line_entries = 5120, line_entry_words = 3;
constexpr std::uint32_t tie_entries = 2560, tie_entry_words = 2;
constexpr std::uint32_t toner_of_full_dot = 15;

}  // namespace

std::uint32_t edger_registers::read(std::uint32_t offset)
{
    if (offset == edger_read_a || offset == edger_read_b)
        return next_word(offset);
    return register_block::read(offset);
}

void edger_registers::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == edger_write_a || offset == edger_write_b)
        next_word(offset) = value;
    else
        register_block::write(offset, value);
}

// Serves reads and writes alike by returning a reference, and moves the address on: with address 5
// it returns word 5 and leaves 6 in the register. Only the index wraps at the store's size, not
// the register. A port that isn't one of B's counts as A's, so callers check the offset first.
std::uint32_t &edger_registers::next_word(std::uint32_t port)
{
    bool is_b = port == edger_read_b || port == edger_write_b;
    std::uint32_t address_register = is_b ? edger_address_b : edger_address_a;
    // The qualified calls go straight to the stored registers, past the overrides above.
    std::uint32_t address = register_block::read(address_register);
    register_block::write(address_register, address + 1);
    return stores_[is_b][address % store_words];
}

std::uint32_t accumulator_registers::read(std::uint32_t offset)
{
    if (offset < accumulator_counts || offset >= accumulator_counts_end)
        return register_block::read(offset);
    // Each count takes two words: offset 0x1C is word 3, the high word of count 1. High words show
    // 4 bits, so a count reads as 36 bits.
    std::uint32_t word = (offset - accumulator_counts) / 4;
    std::uint64_t count = counts_[word / 2];
    return static_cast<std::uint32_t>(word % 2 == 0 ? count : count >> 32 & 0xF);
}

void accumulator_registers::write(std::uint32_t offset, std::uint32_t value)
{
    // A restart is an action and isn't stored; it needs bit 0 set. Writes to the counts' offsets
    // are stored, but reads there still return the counts.
    if (offset != accumulator_restart)
        register_block::write(offset, value);
    else if (value & 1)
        counts_ = {};
}

// Each enabled channel gets the full amount; it isn't divided between them.
void accumulator_registers::add(std::uint32_t amount)
{
    for (unsigned channel = 0; channel < counts_.size(); ++channel) {
        if (bit_field(read(accumulator_enable), channel))
            counts_[channel] += amount;
    }
}

mip_registers::mip_registers(std::uint32_t base)
    : attached_registers{base},
      memories_{{{.address_register = mip_line_address,
                  .write_registers = mip_line_write,
                  .read_registers = mip_line_read,
                  .words_per_entry = line_entry_words,
                  .words = std::vector<std::uint32_t>(line_entry_words * line_entries)},
                 {.address_register = mip_tie_address,
                  .write_registers = mip_tie_write,
                  .read_registers = mip_tie_read,
                  .words_per_entry = tie_entry_words,
                  .words = std::vector<std::uint32_t>(tie_entry_words * tie_entries)}}}
{
}

std::uint32_t mip_registers::read(std::uint32_t offset)
{
    // Reading takes the toner counted so far and starts again from 0, so each amount is reported
    // once.
    return offset == mip_toner ? std::exchange(toner_, 0) : register_block::read(offset);
}

void mip_registers::write(std::uint32_t offset, std::uint32_t value)
{
    // Stored first, because strobe() reads the data words and the access bit back from the
    // registers.
    register_block::write(offset, value);
    // An access takes two steps: optional data words, then the address with the strobe bit. Data
    // written since the last completed access makes it a write, otherwise it is a read. A write to
    // the configuration cancels pending data.
    for (memory &target : memories_) {
        std::uint32_t write_registers_end = target.write_registers + 4 * target.words_per_entry;
        if (offset == mip_config)
            target.written = false;
        else if (offset >= target.write_registers && offset < write_registers_end)
            target.written = true;
        else if (offset == target.address_register && bit_field(value, mip_strobe_bit))
            strobe(target, bit_field(value, 0, mip_address_bits));
    }
}

void mip_registers::strobe(memory &target, std::uint32_t address)
{
    std::uint32_t first = address * target.words_per_entry;
    // Both numbers are multiples of the entry size, so a first word in range means that the whole
    // entry is. The last line entry, 5119, covers words 15357 to 15359.
    if (first >= target.words.size() || !bit_field(read(mip_config), mip_access_bit)) {
        report_misuse("MIP", "entry %u is out of range, or access is off", address);
        return;
    }
    for (std::uint32_t i = 0; i < target.words_per_entry; ++i) {
        // One data word is enough to write the whole entry; registers not set again supply their
        // earlier values.
        if (target.written)
            target.words[first + i] = register_block::read(target.write_registers + 4 * i);
        // Filled after a write too, so the read registers then show the new entry.
        register_block::write(target.read_registers + 4 * i, target.words[first + i]);
    }
    target.written = false;
}

bool mip_registers::is_bypassed()
{
    return bit_field(read(mip_config), bypass_bit);
}

unsigned mip_registers::row_copies(std::uint32_t y)
{
    std::uint32_t moves = read(mip_vertical_move);
    // The entries repeat down the page. With 0x10009 the last entry is 1, and the entries hold 1
    // and 2: even rows come out once, odd rows twice.
    return bit_field(moves, y % (bit_field(moves, 16, 3) + 1) * 2, 2);
}

void mip_registers::count_toner(std::uint32_t sum_of_levels, unsigned depth)
{
    // Scales levels so that a full dot counts 15. Multiplying first keeps small levels from being
    // lost: with a highest level of 255, a sum of 1000 gives 15000 / 255 = 58, while 15 / 255
    // would be 0.
    toner_ += sum_of_levels * toner_of_full_dot / highest_level(depth);
}

std::uint32_t mip_registers::image()
{
    return read(mip_first_save_restore);
}

// The number lives in an ordinary register, so a driver that writes an earlier number back selects
// that image again.
void mip_registers::set_image(std::uint32_t number)
{
    write(mip_first_save_restore, number);
}

}  // namespace machine
