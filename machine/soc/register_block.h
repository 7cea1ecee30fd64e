// register_block.h: a block that the firmware only sets up: its registers keep what was written.
#pragma once

#include <cstdint>
#include <vector>

#include "machine/core/bus.h"

namespace machine {

class register_block : public device {
public:
    // `size` is in bytes.
    explicit register_block(std::uint32_t size) : words_(size / 4) {}
    std::uint32_t read(std::uint32_t offset) override { return words_[offset / 4]; }
    void write(std::uint32_t offset, std::uint32_t value) override { words_[offset / 4] = value; }

private:
    std::vector<std::uint32_t> words_;
};

}  // namespace machine
