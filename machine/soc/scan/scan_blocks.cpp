/*
 * Builds the scan blocks and wires them with callbacks, so that a line from the scan interface or
 * the test input passes through the interleave into the correction within one call.
 */
#include "machine/soc/scan/scan_blocks.h"

#include "machine/soc/scan/chip_interleave.h"
#include "machine/soc/scan/input_correction.h"
#include "machine/soc/scan/pie_block.h"
#include "machine/soc/scan/scan_interface.h"
#include "machine/soc/scan/test_input.h"

namespace machine {

struct scan_blocks::models {
    explicit models(const interrupt_lines &interrupt)
        : correction{0xF9680000, interrupt(11)},
          interleave{0xF9610000, interrupt(46),
                     [this](const sensor_line &line) { correction.take_line(line); }},
          interface{0xF9640000, interrupt(38),
                    [this](const sensor_line &line) { interleave.take_line(line); }},
          enhancement{0xF96C0000, interrupt(10)},
          test{0xF9600000, interrupt(47),
               [this](const sensor_line &line) { interleave.take_line(line); }}
    {
    }

    // The receivers are declared before the blocks that feed them, so they are destroyed after
    // them and the callbacks' targets outlive their callers.
    input_correction correction;
    chip_interleave interleave;
    scan_interface interface;
    pie_block enhancement;
    test_input test;
};

scan_blocks::scan_blocks(const interrupt_lines &interrupt)
    : models_{std::make_unique<models>(interrupt)}
{
}

// Defined here because the unique_ptr needs the complete type of models to delete it.
scan_blocks::~scan_blocks() = default;

void scan_blocks::connect(scanner &source)
{
    models_->interface.connect(source);
}

}  // namespace machine
