/*
 * Combines interrupt inputs into the core's request line in two layers. A secondary controller
 * latches its enabled inputs and drives an interrupt_line, while the vectored controller follows
 * the present level of its inputs and picks a vector for the firmware. Register writes and input
 * changes both end in update(), which recomputes the output from the stored state, so a new path
 * that changes this state must call it too.
 */
#include "machine/soc/interrupt_controllers.h"

#include "machine/core/core.h"

namespace machine {
namespace {

enum vic_register : std::uint32_t {
    vic_irq_status = 0x000,
    vic_select = 0x00C,
    vic_enable = 0x010,
    vic_enable_clear = 0x014,
    vic_software = 0x018,
    vic_software_clear = 0x01C,
    vic_current_vector = 0x030,
    vic_default_vector = 0x034,
    vic_vectors = 0x100,
    vic_controls = 0x200,
};
constexpr std::uint32_t slot_enabled = 0x20;
// The low five bits number the source: a control of 0x25 enables the slot for source 5.
constexpr std::uint32_t slot_source = 0x1F;

enum sic_register : std::uint32_t {
    sic_enable = 0x00,
    sic_raw_status = 0x08,
    sic_clear = 0x0C,
    sic_enable_clear = 0x14,
};

void set_bit(std::uint32_t &word, unsigned bit, bool value)
{
    word = (word & ~(1u << bit)) | static_cast<std::uint32_t>(value) << bit;
}

}  // namespace

std::uint32_t vectored_controller::current_vector() const
{
    // The lowest matching slot wins. The choice is made anew at each read and changes no state, so
    // the same vector comes back until the source is quiet or disabled.
    for (unsigned slot = 0; slot < slots; ++slot) {
        std::uint32_t control = controls_[slot];
        if ((control & slot_enabled) && (pending() >> (control & slot_source) & 1))
            return vectors_[slot];
    }
    return default_vector_;
}

void vectored_controller::update() const
{
    set_irq_line(pending() != 0);
}

std::uint32_t vectored_controller::read(std::uint32_t offset)
{
    if (offset >= vic_vectors && offset < vic_vectors + sizeof vectors_)
        return vectors_[(offset - vic_vectors) / 4];
    if (offset >= vic_controls && offset < vic_controls + sizeof controls_)
        return controls_[(offset - vic_controls) / 4];
    switch (offset) {
    case vic_irq_status:
        return pending();
    case vic_select:
        return fast_;
    case vic_enable:
        return enabled_;
    case vic_software:
        return software_;
    case vic_current_vector:
        return current_vector();
    case vic_default_vector:
        return default_vector_;
    default:
        return 0;
    }
}

void vectored_controller::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset >= vic_vectors && offset < vic_vectors + sizeof vectors_)
        vectors_[(offset - vic_vectors) / 4] = value;
    if (offset >= vic_controls && offset < vic_controls + sizeof controls_)
        controls_[(offset - vic_controls) / 4] = value;
    switch (offset) {
    case vic_select:
        fast_ = value;
        break;
    case vic_enable:
        // Ones enable sources and zeros change nothing, whereas the secondary controller's enable
        // register replaces the whole mask.
        enabled_ |= value;
        break;
    case vic_enable_clear:
        enabled_ &= ~value;
        break;
    case vic_software:
        software_ |= value;
        break;
    case vic_software_clear:
        software_ &= ~value;
        break;
    case vic_default_vector:
        default_vector_ = value;
        break;
    }
    update();
}

void vectored_controller::set_input(unsigned input, bool high)
{
    // Nothing is latched here: when the input falls, its request goes too, unless the software bit
    // holds it.
    set_bit(inputs_, input, high);
    update();
}

void secondary_controller::update()
{
    // A short pulse on an enabled input stays remembered after the input falls. Masking with
    // enabled_ also forgets the requests of a source that is being disabled.
    remembered_ = (remembered_ | inputs_) & enabled_;
    output_.set(remembered_ != 0);
}

std::uint32_t secondary_controller::read(std::uint32_t offset)
{
    switch (offset) {
    case sic_enable:
        return enabled_;
    case sic_raw_status:
        // Includes inputs that are high but not enabled, which don't drive the output.
        return remembered_ | inputs_;
    default:
        return 0;
    }
}

void secondary_controller::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case sic_enable:
        enabled_ = value;
        break;
    case sic_enable_clear:
        enabled_ &= ~value;
        break;
    case sic_clear:
        // If the input is still high and enabled, update() below sets the bit again at once, so
        // the device must be quieted first.
        remembered_ &= ~value;
        break;
    }
    update();
}

void secondary_controller::set_input(unsigned input, bool high)
{
    set_bit(inputs_, input, high);
    update();
}

}  // namespace machine
