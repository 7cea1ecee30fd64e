// image_blocks.h: the chip's image-processing blocks, at their addresses and interrupts.
#pragma once

#include <functional>
#include <memory>

#include "machine/soc/interrupt_line.h"

namespace machine {

class image_blocks {
public:
    // Gives the line of an interrupt source, by its number.
    using interrupt_lines = std::function<interrupt_line(unsigned number)>;

    explicit image_blocks(const interrupt_lines &interrupt);
    ~image_blocks();

private:
    struct models;
    std::unique_ptr<models> models_;
};

}  // namespace machine
