/*
 * Corrects lines of pixels in place with a dark level, a gain and a quadratic coefficient for each
 * pixel. A table arrives by DMA in read_table(), which only keeps its bytes. The next process()
 * after a new table or a register write has prepare() unpack and scale them into factors_. Each
 * line then takes its colour's part of the factors: dark is subtracted, gain multiplied, and
 * correct_quadratic() works on that result.
 */
#include "machine/soc/scan/shading_stage.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace machine {
namespace {

enum : std::uint32_t {
    reg_table_format = 0x24,
    reg_bypasses = 0x34,
    reg_quadratic = 0x3C,
    reg_dark_offset = 0x40,
    reg_dark_multiplier = 0x44,
    reg_gain_offset = 0x48,
    reg_gain_multiplier = 0x4C,
};

constexpr unsigned bypass_dark_bit = 1;
constexpr unsigned bypass_gain_bit = 2;
constexpr unsigned bypass_quadratic_bit = 4;
constexpr unsigned bypass_all_bit = 8;

constexpr std::uint32_t largest_dark = 0x7FFF;
constexpr std::uint32_t largest_gain = 0x7FFFF;
// Gains have 15 bits behind the point, so the largest, 0x7FFFF, is just below 16.
constexpr std::uint32_t gain_of_one = 0x8000;
constexpr unsigned gain_fraction = 15;

// A table value as its multiplier and offset registers scale it.
struct scale {
    std::uint32_t multiplier, shift, offset, largest;

    // A value of 2048 with multiplier 256, shift 4 and offset 0 gives 32768, a gain of one.
    // Limiting before the offset as well as after it keeps the sum far from wrapping.
    std::uint32_t operator()(std::uint32_t value) const
    {
        std::uint32_t scaled = std::min(value * multiplier >> shift, largest);
        return std::min(scaled + offset, largest);
    }
};

}  // namespace

shading_stage::shading_stage(std::uint32_t registers, std::uint32_t table_engine,
                             interrupt_line interrupt)
    : registers_{registers},
      engine_{"shading table DMA", raster_dma::input, interrupt, [this] { read_table(); }}
{
    attach(table_engine, register_page, engine_);
}

void shading_stage::read_table()
{
    std::span<const std::byte> bytes = engine_.buffer();
    // Each buffer replaces the whole table rather than adding to it.
    table_.assign(bytes.begin(), bytes.end());
    engine_.advance(bytes.size());
    table_is_new_ = true;
}

void shading_stage::prepare()
{
    auto scale_of = [&](std::uint32_t multiplier, std::uint32_t offset, unsigned offset_bits,
                        std::uint32_t largest) {
        std::uint32_t word = registers_.read(multiplier);
        return scale{bit_field(word, 0, 16), bit_field(word, 16, 4),
                     bit_field(registers_.read(offset), 0, offset_bits), largest};
    };
    scale dark = scale_of(reg_dark_multiplier, reg_dark_offset, 14, largest_dark);
    scale gain = scale_of(reg_gain_multiplier, reg_gain_offset, 16, largest_gain);
    std::uint32_t bypasses = registers_.read(reg_bypasses);
    bool no_dark = bit_field(bypasses, bypass_dark_bit);
    bool no_gain = bit_field(bypasses, bypass_gain_bit);

    // Entries have 12 bits with code 0, and 4 more with each further code.
    unsigned entry_bytes = (12 + 4 * bit_field(registers_.read(reg_table_format), 23, 3)) / 8;
    // Code 3 makes 24 bits, or 3 bytes, and code 5 makes 4 bytes. With an unsupported size there
    // are no entries, and process() leaves pixels as they are.
    bool is_known = entry_bytes == 3 || entry_bytes == 4;
    std::size_t entries = is_known ? table_.size() / entry_bytes : 0;
    factors_.gain.resize(entries);
    factors_.dark.resize(entries);
    factors_.quadratic.resize(entries);
    for (std::size_t i = 0; i < entries; ++i) {
        const std::byte *entry = &table_[i * entry_bytes];
        // Bytes come lowest first: 34 12 AB (hex) is 0xAB1234, with dark 0x234 and gain 0xAB1. An
        // entry of 3 bytes leaves the quadratic coefficient 0, which changes nothing.
        std::uint32_t word = 0;
        for (unsigned k = 0; k < entry_bytes; ++k)
            word |= std::to_integer<std::uint32_t>(entry[k]) << 8 * k;
        factors_.dark[i] = static_cast<std::uint16_t>(no_dark ? 0 : dark(bit_field(word, 0, 12)));
        factors_.gain[i] = no_gain ? gain_of_one : gain(bit_field(word, 12, 12));
        factors_.quadratic[i] = static_cast<std::uint8_t>(word >> 24);
    }
}

void shading_stage::process(line_color color, std::span<std::uint16_t> pixels)
{
    if (registers_.take_written() || std::exchange(table_is_new_, false))
        prepare();
    std::uint32_t bypasses = registers_.read(reg_bypasses);
    // The colours' factors follow one another, each as long as a line: with 5000 pixels, green
    // begins at entry 5000. The table must be laid out for this line length. If it is too short,
    // the line passes unchanged.
    std::size_t first = plane_of(color) * pixels.size();
    if (bit_field(bypasses, bypass_all_bit) || first + pixels.size() > factors_.gain.size())
        return;

    const std::uint32_t *gain = &factors_.gain[first];
    const std::uint16_t *dark = &factors_.dark[first];
    for (std::size_t i = 0; i < pixels.size(); ++i) {
        // Pixels below the dark level become 0 instead of wrapping. A pixel of 1000 with dark 200
        // and gain 0xC000, or 1.5, becomes 1200. The product can exceed 32 bits.
        std::uint32_t above = pixels[i] > dark[i] ? pixels[i] - dark[i] : 0;
        std::uint64_t corrected = std::uint64_t{gain[i]} * above >> gain_fraction;
        pixels[i] = static_cast<std::uint16_t>(std::min<std::uint64_t>(corrected, 0xFFFF));
    }
    if (!bit_field(bypasses, bypass_quadratic_bit))
        correct_quadratic(pixels, first);
}

// x * (1 -+ a * min(x * b, 1) * (1 - x)), where x is the pixel / 65536,
// a = strength * coefficient / 65536, and b = slope / 8. The coefficient's top bit means plus.
void shading_stage::correct_quadratic(std::span<std::uint16_t> pixels, std::size_t first)
{
    std::uint32_t word = registers_.read(reg_quadratic);
    std::int64_t strength = bit_field(word, 8, 8);
    std::int64_t slope = bit_field(word, 16, 8);
    for (std::size_t i = 0; i < pixels.size(); ++i) {
        std::uint8_t coefficient = factors_.quadratic[first + i];
        std::int64_t x = pixels[i];
        // Here 256 stands for 1. With x = 32768, slope 8, strength 128 and coefficient 0x40, reach
        // is 128 and amount 4096.
        std::int64_t reach = std::min<std::int64_t>((x >> 4) * slope >> 7, 256);
        std::int64_t amount = strength * (coefficient & 0x7F) * reach >> 8;
        std::int64_t sign = coefficient & 0x80 ? 1 : -1;
        // The factor has 14 bits behind the point. The same example gives 15360 + 512 = 15872, and
        // the pixel becomes 31744. A negative factor counts as 0, and the last shift rounds to the
        // nearest.
        std::int64_t factor = ((0x10000 + sign * amount) >> 2) - sign * (amount * x >> 18);
        std::int64_t corrected = ((x * std::max<std::int64_t>(factor, 0) >> 13) + 1) >> 1;
        pixels[i] = static_cast<std::uint16_t>(std::min<std::int64_t>(corrected, 0xFFFF));
    }
}

}  // namespace machine
