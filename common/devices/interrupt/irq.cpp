/*
 * Takes interrupts from one vectored controller, and from three secondary ones that cascade into
 * it, to the handlers that drivers attach. irq_controller_init() has to run first: it fetches the
 * configuration and sets up the tables. For each request irq_serve_request() calls the vector the
 * hardware names, which is a slot's stub, the fallback for sources without a slot, or the routine
 * of a secondary controller; all of them reach the handler through serve(). Drivers attach before
 * they enable. The tables outlive power-down, so interrupt_hw_up() can program the controllers
 * from them again.
 */
#include "common/devices/interrupt/irq.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/devices/config/interrupt_config.h"
#include "common/devices/devices_log.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"
#include "kits/kernel/start.h"

namespace {

enum vic_register : std::uint32_t {
    vic_irq_status = 0x000,
    vic_select = 0x00C,
    vic_enable = 0x010,  // written: sets bits
    vic_enable_clear = 0x014,
    vic_software_clear = 0x01C,
    vic_default_vector = 0x034,
    vic_vectors = 0x100,
    vic_controls = 0x200,
};
// Reading it gives the vector of the most urgent source; writing it ends the service.
constexpr std::uint32_t current_vector_address = 0xFFFFF030;

enum sic_register : std::uint32_t {
    sic_enable = 0x00,
    sic_reserved_1 = 0x04,
    sic_raw_status = 0x08,
    sic_clear = 0x0C,
    sic_reserved_2 = 0x10,
    sic_enable_clear = 0x14,
};

constexpr unsigned vic_sources = 32;
constexpr unsigned vic_slots = 32;
constexpr unsigned stub_slots = 26;  // those above belong to the secondary controllers
constexpr std::uint32_t slot_enabled = 0x20;
// Can't be mistaken for an interrupt number, as those are below NUM_IRQS.
constexpr unsigned no_source = ~0u;
constexpr std::uint32_t all = 0xFFFFFFFF;

// The secondary controllers, in the order in which they are initialised.
struct secondary {
    // Members of the configuration rather than addresses, because the configuration is only
    // fetched at run time.
    std::uint32_t interrupt_config_t::*base;
    std::uint32_t interrupt_config_t::*cascade;
    // The number of the controller's bit 0. place_of() relies on these rising from entry to entry.
    unsigned first_number;
};
constexpr secondary secondaries[] = {
    {&interrupt_config_t::sic0_base_address, &interrupt_config_t::sic0_irq_number, 32},
    {&interrupt_config_t::sic1_base_address, &interrupt_config_t::sic1_irq_number, 64},
    {&interrupt_config_t::dec_sic_base_address, &interrupt_config_t::dec_sic_irq_number, 74},
};

const interrupt_config_t *config = nullptr;
// Indexed by interrupt number; null means that nothing is attached.
irq_handler_t irq_handler[NUM_IRQS];
std::uint32_t irq_arg[NUM_IRQS];
// The interrupt number that each slot serves, or no_source.
unsigned slot_owners[vic_slots];
std::uint32_t unvectored = all;  // sources that have no slot

// The sources that were enabled at power-down.
struct {
    // Set by interrupt_hw_down(), so that interrupt_hw_up() restores only what was really saved,
    // and only once.
    bool down = false;
    std::uint32_t vic = 0;
    std::uint32_t sic[std::size(secondaries)] = {};
} saved;

// The registers that enable and disable a source, and its bit in both.
struct source_place {
    std::uint32_t enable;  // the registers' addresses
    std::uint32_t enable_clear;
    std::uint32_t bit;
    // The two kinds of controller differ in how their enable register is written; see
    // irq_enable().
    bool vectored;
};

source_place place_of(unsigned int_num)
{
    if (int_num < vic_sources) {
        std::uint32_t vic = config->vic_base_address;
        return {vic + vic_enable, vic + vic_enable_clear, 1u << int_num, true};
    }
    const secondary *found = secondaries;
    // The last controller that starts at or below the number wins: 70 belongs to the second, as
    // bit 6 (70 - 64), and 80 to the third, also as bit 6 (80 - 74).
    for (const secondary &controller : secondaries) {
        if (int_num >= controller.first_number)
            found = &controller;
    }
    std::uint32_t sic = config->*found->base;
    return {sic + sic_enable, sic + sic_enable_clear, 1u << (int_num - found->first_number), false};
}

// The cascade lines belong to this driver. If one were disabled like an ordinary source, every
// source behind it would fall silent.
void assert_no_cascade(unsigned int_num)
{
    DBG_ASSERT(int_num != config->sic0_irq_number);
    DBG_ASSERT(int_num != config->sic0_fiq_number);
    DBG_ASSERT(int_num != config->sic1_irq_number);
    DBG_ASSERT(int_num != config->sic1_fiq_number);
    DBG_ASSERT(int_num != config->dec_sic_irq_number);
    DBG_ASSERT(int_num != config->dec_sic_fiq_number);
}

// --- dispatch

void serve(unsigned int_num)
{
    // The handler of a source that was served just before may have detached this one.
    if (irq_handler[int_num])
        irq_handler[int_num](irq_arg[int_num]);
}

// A vector is called without arguments, so each slot needs a function of its own that knows its
// number. The owner is looked up at the time of the call, so a slot can change hands without a new
// vector.
template <unsigned slot>
void vector_stub()
{
    serve(slot_owners[slot]);
}

using vector_t = void (*)();

template <unsigned... slots>
constexpr std::array<vector_t, sizeof...(slots)>
make_stubs(std::integer_sequence<unsigned, slots...>)
{
    return {vector_stub<slots>...};
}
constexpr auto stubs = make_stubs(std::make_integer_sequence<unsigned, stub_slots>{});

void serve_unvectored()
{
    // Sources that have a slot come through their own vector and are left out here.
    std::uint32_t pending = bus_read32(config->vic_base_address + vic_irq_status) & unvectored;
    // Clearing the lowest set bit each time serves lower numbers first: 0b1010 serves 1, then 3.
    for (; pending != 0; pending &= pending - 1)
        serve(std::countr_zero(pending));
}

template <unsigned index>
void serve_secondary()
{
    const secondary &controller = secondaries[index];
    std::uint32_t base = config->*controller.base;
    // The raw status also shows disabled sources, so it is combined with the enabled ones.
    std::uint32_t pending = bus_read32(base + sic_raw_status) & bus_read32(base + sic_enable);
    for (; pending != 0; pending &= pending - 1) {
        unsigned bit = std::countr_zero(pending);
        serve(controller.first_number + bit);
        // Acknowledges just the source that was served, and only after its handler has run; others
        // that are pending keep their bits.
        bus_write32(base + sic_clear, 1u << bit);
    }
}
// In the order of `secondaries`, since write_slots() uses one index for both.
constexpr vector_t secondary_vectors[] = {serve_secondary<0>, serve_secondary<1>,
                                          serve_secondary<2>};

// --- initialisation

void mask_everything()
{
    std::uint32_t vic = config->vic_base_address;
    bus_write32(vic + vic_enable_clear, all);
    bus_write32(vic + vic_software_clear, all);
    bus_write32(vic + vic_select, 0);
    for (const secondary &controller : secondaries) {
        std::uint32_t base = config->*controller.base;
        bus_write32(base + sic_enable_clear, all);
        bus_write32(base + sic_reserved_1, 0);
        bus_write32(base + sic_reserved_2, 0);
        bus_write32(base + sic_clear, all);
    }
}

void forget_handlers()
{
    std::ranges::fill(slot_owners, no_source);
    std::ranges::fill(irq_handler, nullptr);
    unvectored = all;
    for (const secondary &controller : secondaries) {
        unsigned cascade = config->*controller.cascade;
        // Reserves the slot, so that write_control() switches it on along with the others.
        slot_owners[cascade] = cascade;  // its slot has the same number
        // A cascade has no entry in irq_handler, so the fallback must not pick it up.
        unvectored &= ~(1u << cascade);
    }
}

void write_control(unsigned slot)
{
    // Source 5 is written as 0x25, its number with the enable bit; a free slot is written as 0.
    unsigned owner = slot_owners[slot];
    bus_write32(config->vic_base_address + vic_controls + 4 * slot,
                owner == no_source ? 0 : owner | slot_enabled);
}

void write_vector(unsigned slot, vector_t vector)
{
    bus_write32(config->vic_base_address + vic_vectors + 4 * slot, bus_address(vector));
}

// Programs the controllers from the driver's tables, and enables the secondary ones.
void write_slots()
{
    bus_write32(config->vic_base_address + vic_default_vector, bus_address(serve_unvectored));
    for (unsigned slot = 0; slot < vic_slots; ++slot)
        write_control(slot);
    // The control entries cover all slots, but stubs exist only for the first 26. The cascades get
    // their own vectors below.
    for (unsigned slot = 0; slot < stub_slots; ++slot)
        write_vector(slot, stubs[slot]);
    for (unsigned i = 0; i < std::size(secondaries); ++i) {
        unsigned cascade = config->*secondaries[i].cascade;
        write_vector(cascade, secondary_vectors[i]);
        // Enabled only once its vector is in place, so that no request can arrive at an unset one.
        bus_write32(config->vic_base_address + vic_enable, 1u << cascade);
    }
}

// Gives the source the first free slot from first_slot on. If there is none, the source stays in
// `unvectored` and is served by the fallback, so attaching still works. The caller has interrupts
// masked.
void take_slot(unsigned int_num, unsigned first_slot)
{
    for (unsigned slot = first_slot; slot < stub_slots; ++slot) {
        if (slot_owners[slot] != no_source)
            continue;
        slot_owners[slot] = int_num;
        unvectored &= ~(1u << int_num);
        write_control(slot);
        return;
    }
}

void free_slot(unsigned int_num)
{
    // A source that never got a slot matches nothing, and its bit in `unvectored` stays set.
    for (unsigned slot = 0; slot < stub_slots; ++slot) {
        if (slot_owners[slot] != int_num)
            continue;
        slot_owners[slot] = no_source;
        unvectored |= 1u << int_num;
        write_control(slot);
    }
}

}  // namespace

void irq_controller_init()
{
    interrupt_config(&config);
    DBG_ASSERT_TEXT("NULL != config->vic_base_address", config->vic_base_address);
    DBG_ASSERT_TEXT("NULL != config->sic0_base_address", config->sic0_base_address);
    DBG_ASSERT_TEXT("NULL != config->sic1_base_address", config->sic1_base_address);
    DBG_ASSERT_TEXT("NULL != config->dec_sic_base_address", config->dec_sic_base_address);
    // Everything is masked before the tables are emptied, so that no source can interrupt while
    // they are being rebuilt.
    mask_everything();
    forget_handlers();
    write_slots();
}

void irq_serve_request()
{
    tx_irq_enter();
    auto vector = reinterpret_cast<vector_t>(bus_pointer_to(bus_read32(current_vector_address)));
    vector();
    // Comes after the handler, because this write tells the controller that the service has ended.
    bus_write32(current_vector_address, 0);
    tx_irq_leave();
}

void irq_attach_handler(unsigned int_num, unsigned first_slot, irq_handler_t handler,
                        std::uint32_t arg)
{
    DBG_ASSERT(int_num < NUM_IRQS);
    assert_no_cascade(int_num);
    DBG_ASSERT(handler != 0);
    // One handler per source: the old one has to be detached before another is attached.
    DBG_ASSERT(irq_handler[int_num] == 0);
    // Keeps an interrupt from seeing the handler without its argument or a slot that is half set
    // up.
    irq_guard masked;
    irq_handler[int_num] = handler;
    irq_arg[int_num] = arg;
    if (int_num < vic_sources)
        take_slot(int_num, first_slot);
}

void irq_detach_handler(unsigned int_num)
{
    DBG_ASSERT(int_num < NUM_IRQS);
    assert_no_cascade(int_num);
    irq_guard masked;
    // The source is switched off before its handler goes.
    irq_disable(int_num);
    irq_handler[int_num] = nullptr;
    if (int_num < vic_sources)
        free_slot(int_num);
}

// Returns 1 if the source was enabled before, else 0. irq_disable() returns the same, so a caller
// can restore the earlier state.
int irq_enable(unsigned int_num)
{
    DBG_ASSERT(int_num < NUM_IRQS);
    assert_no_cascade(int_num);
    DBG_ASSERT(irq_handler[int_num] != 0);
    source_place source = place_of(int_num);
    // Masks interrupts from the read to the write: for a secondary controller the new value is
    // built from the old, and a change made by a handler in between would be lost.
    irq_guard masked;
    std::uint32_t before = bus_read32(source.enable);
    // The vectored controller's register takes only the bits to set.
    bus_write32(source.enable, source.vectored ? source.bit : before | source.bit);
    return (before & source.bit) != 0;
}

int irq_disable(unsigned int_num)
{
    DBG_ASSERT(int_num < NUM_IRQS);
    assert_no_cascade(int_num);
    source_place source = place_of(int_num);
    irq_guard masked;
    std::uint32_t before = bus_read32(source.enable);
    // The clearing register takes just the bits to clear, for both kinds of controller.
    bus_write32(source.enable_clear, source.bit);
    return (before & source.bit) != 0;
}

void interrupt_hw_down()
{
    std::uint32_t vic = config->vic_base_address;
    // The cascades go first, which keeps them out of saved.vic; write_slots() enables them again
    // at power-up.
    for (const secondary &controller : secondaries)
        bus_write32(vic + vic_enable_clear, 1u << config->*controller.cascade);

    saved.vic = bus_read32(vic + vic_enable);
    bus_write32(vic + vic_enable_clear, saved.vic);
    for (std::size_t i = 0; i < std::size(secondaries); ++i) {
        std::uint32_t sic = config->*secondaries[i].base;
        saved.sic[i] = bus_read32(sic + sic_enable);
        bus_write32(sic + sic_enable_clear, saved.sic[i]);
    }
    // Logs only if some source was still enabled.
    if (saved.vic | saved.sic[0] | saved.sic[1] | saved.sic[2])
        LOG_LINE(devices_log_id, LOG_NOTICE,
                 "\n\n\n\n%s() VIC %#x ; SIC0 %#x; SIC1 %#x; DEC_SIC %#x\r\n", __func__, saved.vic,
                 saved.sic[0], saved.sic[1], saved.sic[2]);
    saved.down = true;
}

void interrupt_hw_up()
{
    if (!saved.down)
        return;
    saved.down = false;
    // Puts the controllers into a known state, then restores slots and vectors from the tables.
    // forget_handlers() isn't called, so attached handlers stay. The saved sources are enabled
    // last, when their vectors are valid again.
    mask_everything();
    write_slots();
    // Most drivers mask their sources before power-down. Those without a power driver may still be
    // waiting for an interrupt.
    bus_write32(config->vic_base_address + vic_enable, saved.vic);
    // The whole set is written at once, as mask_everything() has left nothing enabled here.
    for (std::size_t i = 0; i < std::size(secondaries); ++i)
        bus_write32(config->*secondaries[i].base + sic_enable, saved.sic[i]);
}
