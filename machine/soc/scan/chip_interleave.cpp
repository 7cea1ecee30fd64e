/*
 * Divides a line into three segments, sends them through memory and passes on the row that comes
 * back. The order is fixed: split fills the segments, the writers put them down one after another,
 * and only then can the reader fetch the row.
 */
#include "machine/soc/scan/chip_interleave.h"

namespace machine {
namespace {

constexpr std::uint32_t reg_config = 0x00;
constexpr std::uint32_t reg_first_segment = 0x08;
constexpr std::uint32_t config_bypass = 1u << 24;

// From the block's base, where the output engines are.
constexpr std::uint32_t reader_offset = 0x3000;
constexpr std::uint32_t registers_offset = 0x4000;

}  // namespace

chip_interleave::chip_interleave(std::uint32_t base, interrupt_line interrupt, line_output output)
    : output_{std::move(output)}, writers_{raster_dma{"CISX ODMA 0", raster_dma::output, interrupt,
                                                      [] {}, raster_dma::chain::endless},
                                           raster_dma{"CISX ODMA 1", raster_dma::output, interrupt,
                                                      [] {}, raster_dma::chain::endless},
                                           raster_dma{"CISX ODMA 2", raster_dma::output, interrupt,
                                                      [] {}, raster_dma::chain::endless}},
      reader_{"CISX IDMA", raster_dma::input, interrupt, [] {}, raster_dma::chain::endless},
      registers_{base + registers_offset}
{
    for (unsigned i = 0; i < segments; ++i)
        attach(base + i * register_page, register_page, writers_[i]);
    attach(base + reader_offset, register_page, reader_);
}

void chip_interleave::take_line(const sensor_line &line)
{
    // Bypass is tested first, so that such a line leaves the engines and their buffers untouched.
    if (registers_.read(reg_config) & config_bypass)
        return output_(line);
    split(line.pixels);
    std::size_t pixels = 0;
    for (unsigned i = 0; i < segments; ++i) {
        writers_[i].put(std::as_bytes(std::span{segments_[i]}));
        pixels += segments_[i].size();
    }
    // The row has room for the data pixels alone, since split has dropped the dummies.
    row_.resize(pixels);
    reader_.take(std::as_writable_bytes(std::span{row_}));
    output_({line.color, row_});
}

void chip_interleave::split(std::span<const std::uint16_t> pixels)
{
    struct {
        unsigned dummies, data;
    } remaining[segments];
    for (unsigned i = 0; i < segments; ++i) {
        std::uint32_t word = registers_.read(reg_first_segment + i * 4);
        remaining[i] = {.dummies = bit_field(word, 16, 10), .data = bit_field(word, 0, 16)};
        segments_[i].clear();
    }
    unsigned turn = 0;
    // Dummies left over don't keep the loop going, and a short line ends it early. Otherwise at
    // least one of three turns uses up a pixel, so it always ends.
    while (!pixels.empty() &&
           (remaining[0].data > 0 || remaining[1].data > 0 || remaining[2].data > 0)) {
        auto &[dummies, data] = remaining[turn];
        // A finished segment gives up its turn without using a pixel. With one dummy each and 2, 2
        // and 1 data pixels, pixels 0 to 2 are dropped, 3 and 6 go to segment 0, 4 and 7 to
        // segment 1, and 5 to segment 2.
        if (dummies > 0 || data > 0) {
            if (dummies > 0) {
                --dummies;
            } else {
                --data;
                segments_[turn].push_back(pixels.front());
            }
            pixels = pixels.subspan(1);
        }
        turn = (turn + 1) % segments;
    }
}

}  // namespace machine
