#include "machine/soc/image/halftones.h"

#include <algorithm>
#include <numeric>

#include "machine/soc/image/block_parts.h"

namespace machine {
namespace {

constexpr unsigned white = 0;
constexpr unsigned black = 255;

enum threshold_register : std::uint32_t {
    th_control = 0x00,
    th_cell_shape = 0x04,
    th_limits = 0x1C,
    th_input_table = 0x1000,
    th_cell_table = 0x1800,
};
constexpr unsigned th_bypass_bit = 15;
constexpr unsigned most_cell_pixels = 256;

enum diffusion_register : std::uint32_t {
    ued_config_a = 0x2448,
    ued_config_b = 0x244C,
    ued_weights = 0x246C,
    ued_levels = 0x24E8,
};
constexpr unsigned ued_bypass_bit = 3;
constexpr unsigned ued_level_count = 30;

// Bits behind the point, in errors and in weights.
constexpr unsigned fraction_bits = 8;
constexpr unsigned weight_bits = 12;
// Rows of errors have so many zeros on each side.
constexpr std::ptrdiff_t margin = 2;

std::vector<std::int32_t> read_half_words(device &registers, std::uint32_t table, unsigned count)
{
    std::vector<std::int32_t> values(count);
    for (unsigned i = 0; i < count; ++i)
        values[i] = static_cast<std::uint16_t>(registers.read(table + 4 * i));
    return values;
}

// The level of a dot that grows from nothing at the tone `start` to `top` at the tone `end`.
std::uint8_t dot_level(std::int32_t tone, std::int32_t start, std::int32_t end, std::int32_t top)
{
    if (tone <= start)
        return 0;
    if (tone >= end)
        return static_cast<std::uint8_t>(top);
    return static_cast<std::uint8_t>(((tone - start) * top + (end - start) / 2) / (end - start));
}

}  // namespace

threshold_halftone::threshold_halftone(device &registers, unsigned depth)
{
    if (bit_field(registers.read(th_control), th_bypass_bit))
        return;
    std::uint32_t shape = registers.read(th_cell_shape);
    depth_ = depth;
    rows_ = bit_field(shape, 0, 4) + 1;
    columns_ = std::min(bit_field(shape, 8, 8) + 1, most_cell_pixels / rows_);
    shift_ = bit_field(shape, 16, 8);

    std::vector tones = read_half_words(registers, th_input_table, black + 1);
    std::vector thresholds = read_half_words(registers, th_cell_table, rows_ * columns_);
    std::vector ascending = thresholds;
    std::ranges::sort(ascending);

    // Pixels, widened to 16 bits, are white below the low limit and black above the high one.
    std::uint32_t limits = registers.read(th_limits);
    for (unsigned pixel = white; pixel <= black; ++pixel) {
        if (pixel * 0x101 < bit_field(limits, 0, 16))
            tones[pixel] = 0;
        else if (pixel * 0x101 > bit_field(limits, 16, 16))
            tones[pixel] = tones[black];
    }

    auto top = static_cast<std::int32_t>(highest_level(depth));
    for (std::int32_t start : thresholds) {
        auto next = std::ranges::upper_bound(ascending, start);
        std::int32_t end = next != ascending.end() ? *next : tones[black];
        std::ranges::transform(tones, cell_.emplace_back().begin(),
                               [&](std::int32_t tone) { return dot_level(tone, start, end, top); });
    }
}

void threshold_halftone::apply(pixel_row &row, std::uint32_t y) const
{
    if (cell_.empty())
        return;
    // One column of the cell at a time, so that the inner loop uses one table.
    std::uint8_t *pixels = row.data();
    const std::size_t width = row.size(), columns = columns_;
    for (std::size_t first = 0; first < columns; ++first) {
        std::size_t column = (first + y / rows_ * shift_) % columns;
        const std::uint8_t *levels = cell_[y % rows_ * columns + column].data();
        for (std::size_t x = first; x < width; x += columns)
            pixels[x] = levels[pixels[x]];
    }
}

error_diffusion::error_diffusion(device &registers)
{
    if (bit_field(registers.read(ued_config_a), ued_bypass_bit))
        return;
    depth_ = 1u << std::min(bit_field(registers.read(ued_config_b), 4, 2), 2u);
    for (unsigned i = 0; i < weights_.size(); ++i)
        weights_[i] =
            static_cast<std::uint8_t>(registers.read(ued_weights + i / 4 * 4) >> i % 4 * 8);
    std::int32_t sum = std::max(std::accumulate(weights_.begin(), weights_.end(), 0), 1);
    for (std::int32_t &weight : weights_)
        weight = ((weight << weight_bits) + sum / 2) / sum;

    for (unsigned k = ued_level_count; k-- > 0;) {
        std::uint32_t word = registers.read(ued_levels + 4 * k);
        unsigned threshold = bit_field(word, 0, 8), density = bit_field(word, 13, 8);
        unsigned size = std::min(bit_field(word, 8, 5), highest_level(depth_));
        if (size != 0)
            std::fill(levels_.begin() + overshoot + threshold, levels_.end(),
                      level{.size = static_cast<std::uint16_t>(size),
                            .density = static_cast<std::uint16_t>(density << fraction_bits)});
    }
}

void error_diffusion::apply(pixel_row &row, std::uint32_t y, carried_errors &errors) const
{
    if (depth_ == 8)
        return;
    auto width = static_cast<std::ptrdiff_t>(row.size());
    for (std::vector<std::int32_t> &waiting : errors)
        waiting.resize(row.size() + 2 * margin);
    // This row's errors are read once, and then replaced with the errors that it makes.
    std::int32_t *here = errors[0].data() + margin;
    std::int32_t *below = errors[1].data() + margin;
    std::ptrdiff_t step = y % 2 == 0 ? 1 : -1;

    // White pixels at the ends of a row stay white, and leave no errors.
    std::ptrdiff_t first = 0, end = width;
    if (levels_[overshoot].size == 0) {
        auto is_inked = [](std::uint8_t pixel) { return pixel != white; };
        first = std::ranges::find_if(row, is_inked) - row.begin();
        end = std::find_if(row.rbegin(), row.rend() - first, is_inked).base() - row.begin();
        std::fill(here, here + first, 0);
        std::fill(here + end, here + width, 0);
    }
    if (first == end) {
        std::swap(errors[0], errors[1]);
        return;
    }
    choose_dots(row.data() + first, here + first, end - first, step);

    // No pixel depends on another here, so the compiler can take several at once.
    const std::array weights = weights_;
    for (std::ptrdiff_t x = 0; x < width; ++x)
        below[x] +=
            (here[x + 2 * step] * weights[6] + here[x + step] * weights[1] + here[x] * weights[2] +
             here[x - step] * weights[3] + here[x - 2 * step] * weights[5]) >>
            weight_bits;
    for (std::ptrdiff_t x = 0; x < width; ++x)
        here[x] = here[x] * weights[7] >> weight_bits;
    std::swap(errors[0], errors[1]);
}

// Turns the pixels into dots. `errors` has what earlier rows left for them, and gets their own,
// which are spread along this row only.
void error_diffusion::choose_dots(std::uint8_t *pixels, std::int32_t *errors, std::ptrdiff_t width,
                                  std::ptrdiff_t step) const
{
    constexpr std::int32_t lowest = -(overshoot << fraction_bits);
    constexpr std::int32_t highest = (black + overshoot) << fraction_bits;
    const level *levels = levels_.data() + overshoot;
    const std::int32_t next_weight = weights_[0], second_weight = weights_[4];

    std::int32_t last = 0, before_last = 0;
    for (std::ptrdiff_t x = step > 0 ? 0 : width - 1; x >= 0 && x < width; x += step) {
        std::int32_t tone = pixels[x] << fraction_bits;
        if (pixels[x] != white && pixels[x] != black)
            tone += errors[x] + ((last * next_weight + before_last * second_weight) >> weight_bits);
        if (tone < lowest || tone > highest) [[unlikely]]
            tone = std::clamp(tone, lowest, highest);
        level dot = levels[tone >> fraction_bits];
        pixels[x] = static_cast<std::uint8_t>(dot.size);
        before_last = last;
        last = tone - dot.density;
        errors[x] = last;
    }
}

}  // namespace machine
