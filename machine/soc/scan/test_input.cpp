/*
 * Takes test lines from memory at a fixed pace and passes them on word by word. Register writes
 * and the engine's callback both lead to schedule(), which sets a one-shot timer. When that is
 * over, read_line() takes a line from the engine, hands its words to the joiner and calls
 * schedule() again for the next.
 */
#include "machine/soc/scan/test_input.h"

namespace machine {
namespace {

enum : std::uint32_t {
    reg_config = 0x00,
    reg_interrupt_enable = 0x10,
    reg_interrupt_pending = 0x14,
    reg_engine = 0x40,
};

constexpr std::uint32_t config_path_on = 1u << 1;
constexpr unsigned engine_interrupt = 1;

constexpr microseconds line_time = 20us;

}  // namespace

test_input::test_input(std::uint32_t base, interrupt_line interrupt, line_output output)
    : interrupts_{interrupt, interrupt_collector::no_inputs},
      engine_{"test input DMA", raster_dma::input, interrupts_.input(engine_interrupt),
              [this] { schedule(); }, raster_dma::chain::growing},
      pixels_{std::move(output)}
{
    attach(base, register_page, *this);
}

std::uint32_t test_input::read(std::uint32_t offset)
{
    if (offset >= reg_engine)
        return engine_.read(offset - reg_engine);
    switch (offset) {
    case reg_config:
        return config_;
    case reg_interrupt_enable:
        return interrupts_.enabled();
    case reg_interrupt_pending:
        return interrupts_.status();
    default:
        return 0;
    }
}

void test_input::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset >= reg_engine) {
        engine_.write(offset - reg_engine, value);
    } else if (offset == reg_config) {
        config_ = value;
        schedule();
    } else if (offset == reg_interrupt_enable) {
        interrupts_.enable(value);
    }
}

void test_input::schedule()
{
    if ((config_ & config_path_on) && engine_.has_buffer() && !line_.pending())
        line_.after(line_time);
}

void test_input::read_line()
{
    // The path may have been turned off while the line was under way, since a write to the
    // register doesn't cancel the event.
    if (!(config_ & config_path_on))
        return;
    words_.resize(engine_.line_bytes() / sizeof words_[0]);
    std::size_t bytes = engine_.take(std::as_writable_bytes(std::span{words_}));
    words_.resize(bytes / sizeof words_[0]);
    for (std::uint32_t word : words_)
        pixels_.put(word);
    // When the engine gave nothing, the chain of lines stops here until its callback or a
    // configuration write sets it off again.
    if (!words_.empty())
        schedule();
}

}  // namespace machine
