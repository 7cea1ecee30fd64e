// video_block.h: the block that reads a page's rows from memory and modulates the laser with them.
//
//     0x000  control  1 arms it for the next sheet; 0 stops it and drops all descriptors
//     0x004  status   bit 0: a descriptor is done, bit 1: the page is done, bit 2: a line came
//                     without data. Each interrupts until a 1 is written to it.
//     0x008  depth    1 or 2 bits a dot
//     0x00C  left     dots from the paper's left edge to the first of a row
//     0x010  top      lines from the top sensor's edge to the first row
//     0x014  width    dots in a row
//     0x018  rows
//     0x01C  toner    since it was armed: 3 for each black dot, less for a grey one
//     0x800  queue    takes the address of a descriptor: {first row's address, stride, rows}
//     0x804  queued   how many descriptors aren't done
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>

#include "machine/core/bus.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class video_block : public device {
public:
    struct line {
        unsigned left;  // dots from the paper's edge
        unsigned count;
        unsigned bits_per_dot;
        std::span<const std::uint8_t> dots;
    };

    explicit video_block(interrupt_line interrupt) : interrupt_{interrupt} {}

    // A sheet's leading edge has reached the top sensor.
    void start_page();
    bool is_in_page() const { return state_ == state::in_page; }
    // For each beam detect in a page. Empty in the top margin and when the data is late.
    std::optional<line> next_line();
    // Whether it might run out of data within so many lines.
    bool lacks_data_for(unsigned lines) const;

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    enum class state { stopped, armed, in_page };
    struct descriptor {
        std::uint32_t address, stride, rows;
    };

    void set_armed(bool armed);
    void queue(std::uint32_t address);
    std::optional<line> fetch_row();
    void set_status(std::uint32_t status);

    interrupt_line interrupt_;
    state state_ = state::stopped;
    std::uint32_t status_ = 0;
    std::uint32_t depth_ = 1, left_ = 0, top_ = 0, width_ = 0, rows_ = 0;
    std::uint32_t top_lines_left_ = 0;  // until the first row
    std::uint32_t rows_left_ = 0;
    std::uint32_t toner_ = 0;
    bool has_underrun_ = false;
    std::deque<descriptor> descriptors_;
};

}  // namespace machine
