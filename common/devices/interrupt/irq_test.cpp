#include "common/devices/interrupt/irq.h"

#include <vector>

#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "testing/board_fixture.h"

namespace {

// Any source of the vectored controller can be raised by software.
constexpr std::uint32_t raise_register = 0xF9500018;
constexpr std::uint32_t drop_register = 0xF950001C;

std::vector<unsigned> served;

void note_and_drop(std::uint32_t number)
{
    served.push_back(number);
    bus_write32(drop_register, 1u << number);
}

void raise(std::initializer_list<unsigned> numbers)
{
    std::uint32_t bits = 0;
    for (unsigned number : numbers)
        bits |= 1u << number;
    served.clear();
    cpu_set_irq_masked(true);
    bus_write32(raise_register, bits);
    cpu_set_irq_masked(false);
}

void attach(unsigned number, unsigned first_slot)
{
    irq_attach_handler(number, first_slot, note_and_drop, number);
    irq_enable(number);
}

}  // namespace

class Interrupts : public board_test {};

TEST_F(Interrupts, are_served_by_their_slots_and_the_others_by_their_numbers)
{
    attach(20, irq_unvectored);
    attach(12, 5);
    attach(10, 5);
    attach(18, irq_unvectored);
    attach(14, 3);
    raise({10, 12, 14, 18, 20});
    EXPECT_THAT(served, testing::ElementsAre(14, 12, 10, 18, 20));
}

TEST_F(Interrupts, without_a_free_slot_are_served_all_the_same)
{
    constexpr unsigned last_slots = 24;  // 24 and 25: those above belong to the controllers
    for (unsigned number : {5, 6, 7})
        attach(number, last_slots);
    raise({5, 6, 7});
    EXPECT_THAT(served, testing::ElementsAre(5, 6, 7));
    irq_detach_handler(5);
    irq_detach_handler(7);
    attach(7, last_slots);
    raise({6, 7});
    EXPECT_THAT(served, testing::ElementsAre(7, 6));
}

TEST_F(Interrupts, tell_whether_they_were_enabled)
{
    // One source of each controller.
    for (unsigned number : {3u, 40u, 73u, 99u}) {
        irq_attach_handler(number, irq_any_slot, note_and_drop, number);
        EXPECT_EQ(irq_enable(number), 0);
        EXPECT_EQ(irq_enable(number), 1);
        EXPECT_EQ(irq_disable(number), 1);
        EXPECT_EQ(irq_disable(number), 0);
    }
}

TEST_F(Interrupts, are_as_before_when_the_power_was_down)
{
    attach(10, 5);
    attach(20, irq_unvectored);
    irq_disable(10);
    interrupt_hw_down();
    raise({10, 20});
    EXPECT_TRUE(served.empty());
    interrupt_hw_up();
    raise({10, 20});
    EXPECT_THAT(served, testing::ElementsAre(20));
    EXPECT_EQ(irq_enable(10), 0);
    cpu_relax();
    EXPECT_THAT(served, testing::ElementsAre(20, 10));

    // The secondary controllers work again: the tick is one of their sources.
    tx_thread_sleep(1);
}

TEST_F(Interrupts, refuse_misuse)
{
    attach(10, 5);
    EXPECT_HALT(attach(10, 5), "irq_handler[int_num] == 0");
    EXPECT_HALT(irq_enable(11), "irq_handler[int_num] != 0");
    EXPECT_HALT(irq_disable(100), "int_num < NUM_IRQS");
    constexpr unsigned secondary_controller = 28;
    EXPECT_HALT(irq_disable(secondary_controller), "int_num != config->sic0_irq_number");
}
