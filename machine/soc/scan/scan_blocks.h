// scan_blocks.h: the blocks that turn what the image sensor sees into rows in memory.
//
//     0xF9600000  test input                  interrupt 47
//     0xF9610000  chip interleave (CISX)      46
//     0xF9640000  scan interface (SCIF)       38
//     0xF9680000  input correction (PIC)      11
//     0xF96C0000  enhancement (PIE)           10
#pragma once

#include <functional>
#include <memory>

#include "machine/scanner/scanner.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class scan_blocks {
public:
    // Gives the line of an interrupt source, by its number.
    using interrupt_lines = std::function<interrupt_line(unsigned number)>;

    explicit scan_blocks(const interrupt_lines &interrupt);
    ~scan_blocks();

    // From now on the image sensor sees what that scanner shows it. Tests may use one of their own.
    void connect(scanner &source);

private:
    struct models;
    std::unique_ptr<models> models_;
};

}  // namespace machine
