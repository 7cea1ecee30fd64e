#include "machine/soc/scan/scan_blocks.h"

#include "machine/soc/scan/chip_interleave.h"
#include "machine/soc/scan/input_correction.h"
#include "machine/soc/scan/pie_block.h"
#include "machine/soc/scan/scan_interface.h"
#include "machine/soc/scan/test_input.h"

namespace machine {

struct scan_blocks::models {
    const interrupt_lines &interrupt;  // valid only while the models are built

    input_correction correction{0xF9680000, interrupt(11)};
    chip_interleave interleave{0xF9610000, interrupt(46),
                               [this](const sensor_line &line) { correction.take_line(line); }};
    scan_interface interface{0xF9640000, interrupt(38),
                             [this](const sensor_line &line) { interleave.take_line(line); }};
    pie_block enhancement{0xF96C0000, interrupt(10)};
    test_input test{0xF9600000, interrupt(47),
                    [this](const sensor_line &line) { interleave.take_line(line); }};
};

scan_blocks::scan_blocks(const interrupt_lines &interrupt) : models_{new models{interrupt}} {}

scan_blocks::~scan_blocks() = default;

void scan_blocks::connect(scanner &glass)
{
    models_->interface.connect(glass);
}

}  // namespace machine
