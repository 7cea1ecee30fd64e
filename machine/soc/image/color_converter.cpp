/*
 * Turns red, green and blue into four toners by interpolating in a table that software loads
 * through registers. write() keeps the registers and, on a write to the table's address or data
 * register, stores an entry or fetches one for reading back. convert() reads the limits once, then
 * gives each pixel either no toner or the result of interpolate(). Entries stay widened in the
 * table, so both ways out of it end in narrow().
 */
#include "machine/soc/image/color_converter.h"

#include <algorithm>

namespace machine {
namespace {

enum : std::uint32_t {
    reg_config = 0x04,
    reg_white_limits = 0x28,
    reg_table_address = 0x44,
    reg_table_write = 0x48,
    reg_table_read = 0x58,
};

constexpr unsigned config_white_mode_bit = 21;
constexpr unsigned config_access_bit = 28;
constexpr unsigned config_bypass_bit = 31;
constexpr unsigned address_read_bit = 16;
constexpr unsigned address_increment_bit = 31;

// From a node to the next along each axis. Rows and planes of the table are padded.
constexpr unsigned blue_stride = 1;
constexpr unsigned green_stride = 18;
// The highest index is 16 * (308 + 18 + 1) = 5232, which fits the table's 8192 entries.
constexpr unsigned red_stride = 308;

constexpr unsigned fraction_bits = 4;
constexpr unsigned whole = 1u << fraction_bits;

// Where a value lies on an axis. The step has the fraction above the axis' stride, so that both are
// sorted together.
struct axis_place {
    std::uint32_t offset, step;
};
constexpr unsigned stride_bits = 16;

template <unsigned stride>
constexpr std::array<axis_place, 256> axis_places = [] {
    // The last cube, from 240 to 255, is only 15 wide, so its fractions are stretched: 248 gives
    // (8 * 16 + 7) / 15 = 9, and 255 gives 16. That full fraction reaches the last node from cube
    // 15, so a cube never starts at node 16, which has no neighbour beyond it.
    constexpr unsigned last_cube = 240;
    std::array<axis_place, 256> places{};
    for (unsigned value = 0; value < places.size(); ++value) {
        unsigned size = value < last_cube ? whole : whole - 1;
        unsigned fraction = (value % whole * whole + size / 2) / size;
        places[value] = {value / whole * stride, fraction << stride_bits | stride};
    }
    return places;
}();

// Without a branch: on a photograph the processor would often predict it wrongly.
inline void sort_descending(std::uint32_t &a, std::uint32_t &b)
{
    // The mask is all ones when a < b, and otherwise zero, which leaves both as they are.
    std::uint32_t difference = (a ^ b) & -std::uint32_t{a < b};
    a ^= difference;
    b ^= difference;
}

// The lanes hold bytes 0, 2, 1 and 3, from the lowest up.
constexpr std::uint32_t even_bytes = 0x00FF00FF;
constexpr std::uint64_t in_every_lane = 0x0001000100010001;

constexpr std::uint64_t widen(std::uint32_t entry)
{
    return (entry & even_bytes) | std::uint64_t{entry >> 8 & even_bytes} << 32;
}

constexpr std::uint32_t narrow(std::uint64_t lanes)
{
    return static_cast<std::uint32_t>((lanes & even_bytes) | (lanes >> 32 & even_bytes) << 8);
}

}  // namespace

void color_converter::write(std::uint32_t offset, std::uint32_t value)
{
    register_block::write(offset, value);
    if (offset != reg_table_address && offset != reg_table_write)
        return;
    if (!bit_field(read(reg_config), config_access_bit))
        report_misuse("colour converter", "its table is used while access is off");

    std::uint32_t address = read(reg_table_address);
    unsigned word = bit_field(address, 0, 10), bank = bit_field(address, 10, 3);
    std::uint64_t &entry = table_[word * banks + bank];
    if (offset == reg_table_write) {
        entry = widen(value);
        // The qualified call keeps this update from coming back into write(), where a set read bit
        // would fetch an entry. A carry out of the ten word bits moves on to word 0 of the next
        // bank.
        register_block::write(reg_table_address,
                              address + bit_field(address, address_increment_bit));
    } else if (bit_field(address, address_read_bit)) {
        register_block::write(reg_table_read, narrow(entry));
    }
}

bool color_converter::is_bypassed()
{
    return bit_field(read(reg_config), config_bypass_bit);
}

inline std::uint32_t color_converter::interpolate(unsigned red, unsigned green, unsigned blue) const
{
    axis_place r = axis_places<red_stride>[red], g = axis_places<green_stride>[green],
               b = axis_places<blue_stride>[blue];
    // Equal fractions may end up in either order, since the corner between them gets weight zero.
    std::uint32_t first = r.step, second = g.step, last = b.step;
    sort_descending(first, second);
    sort_descending(second, last);
    sort_descending(first, second);
    unsigned most = first >> stride_bits, middle = second >> stride_bits,
             least = last >> stride_bits;

    constexpr unsigned diagonal = red_stride + green_stride + blue_stride;
    const std::uint64_t *corner = table_.data() + (r.offset + g.offset + b.offset);
    // The weights add up to 16, so a lane reaches at most 255 * 16 + 8 = 4088 and can't carry into
    // the next. The shift brings in low bits of the lane above, which narrow() masks off.
    std::uint64_t sum = (whole - most) * corner[0] +
                        (most - middle) * corner[bit_field(first, 0, stride_bits)] +
                        (middle - least) * corner[diagonal - bit_field(last, 0, stride_bits)] +
                        least * corner[diagonal];
    return narrow((sum + whole / 2 * in_every_lane) >> fraction_bits);
}

// `rgb` must hold three bytes for each word of `toners`, whose length alone ends the loop. The
// bypass bit isn't looked at here.
void color_converter::convert(std::span<const std::byte> rgb, std::span<std::uint32_t> toners)
{
    constexpr std::uint32_t unreachable = ~0u;  // three limits of 1023
    std::uint32_t limits =
        bit_field(read(reg_config), config_white_mode_bit) ? read(reg_white_limits) : unreachable;
    unsigned white_red = bit_field(limits, 20, 10), white_green = bit_field(limits, 10, 10),
             white_blue = bit_field(limits, 0, 10);
    const auto *pixel = reinterpret_cast<const std::uint8_t *>(rgb.data());
    for (std::uint32_t &result : toners) {
        bool is_white = pixel[0] >= white_red && pixel[1] >= white_green && pixel[2] >= white_blue;
        result = is_white ? 0 : interpolate(pixel[0], pixel[1], pixel[2]);
        pixel += 3;
    }
}

}  // namespace machine
