// mip_toner.cpp: the table by which the MIP weighs dots when it counts toner, one for each slot.
//
// A toner value has four digits of 4 bits, one for each level of a dot. The table is filled with
// one value, and digits 1 to 3 of four more values lie at fixed places in it.
#include "common/base/debug/assert.h"
#include "common/devices/pipr/mip_driver.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

enum toner_value { value_a, value_b, value_c, value_d, toner_values };

constexpr std::uint16_t board_values[toner_values] = {0xF730, 0x7520, 0x7520, 0xF730};
constexpr unsigned digit_bits = 4;

// In the order in which they are written. `word` counts from the block's base.
constexpr struct {
    toner_value value;
    struct {
        std::uint32_t word;
        unsigned first_bit;
    } digits[3];
} places[] = {
    {value_d, {{31, 4}, {38, 8}, {41, 12}}},
    {value_c, {{35, 4}, {44, 8}, {53, 12}}},
    {value_b, {{27, 4}, {28, 8}, {29, 12}}},
    {value_a, {{34, 20}, {43, 8}, {51, 28}}},
};

struct {
    std::uint16_t filling;
    const std::uint16_t *values;
} slots[pipr_slots];

// Each word holds the value twice.
void fill_table(std::uint16_t value)
{
    for (std::uint32_t i = 0; i < mip_toner_words; ++i)
        register_write(mip_toner_table + 4 * i, {{0, 16, value}, {16, 16, value}});
}

}  // namespace

void mip_toner_fill_slot(std::uint16_t value, std::uint8_t slot)
{
    slots[slot].filling = value;
    fill_table(value);
}

void mip_toner_init_slot(std::uint8_t slot)
{
    slots[slot] = {.filling = board_values[value_c], .values = board_values};
}

void mip_toner_restore_slot(std::uint8_t slot)
{
    DBG_ASSERT_VALUE(slot < pipr_slots, slot);
    fill_table(slots[slot].filling);
    for (const auto &place : places) {
        std::uint32_t value = slots[slot].values[place.value];
        for (const auto &digit : place.digits) {
            value >>= digit_bits;
            register_set(mip_base + 4 * digit.word, {{digit.first_bit, digit_bits, value}});
        }
    }
}
