// board_pins.cpp: each pad's function.
#include "common/devices/config/board_pins.h"

#include <cstdint>

#include "kits/board/bus.h"

namespace {

// The chip's banks of pins, by the addresses of their registers.
constexpr std::uint32_t A = 0xFD040000;
constexpr std::uint32_t B = 0xF8040000;
constexpr std::uint32_t C = 0xF8041000;
constexpr std::uint32_t D = 0xF8042000;

// The pad's electrical setting. Nobody knows what each of these bits does.
constexpr std::uint32_t plain = 1u << 12;
constexpr std::uint32_t with_16 = plain | 1u << 16;
constexpr std::uint32_t with_17 = plain | 1u << 17;

// What most pads are connected to isn't known, nor which block of the chip a function stands for.
// The general-purpose pins that are known have names where they are used: see engine_config.cpp,
// wifi_power.cpp, ../scanner, common/panel/link and common/scan/motors.
//
// The pads are set in this order, so a later row for the same pin wins.
constexpr struct {
    std::uint32_t bank;
    std::uint8_t pin;
    std::uint8_t function;  // 0: a general-purpose pin. Others connect it to the chip's blocks
    std::uint32_t setting;
} pads[] = {
    {A, 18, 1, plain},   {A, 19, 1, plain},   {A, 20, 1, plain},   {A, 21, 1, plain},
    {A, 1, 1, plain},    {A, 0, 1, plain},    {A, 2, 1, with_17},  {A, 3, 0, with_16},
    {B, 1, 1, plain},    {B, 2, 1, plain},    {B, 3, 1, plain},    {B, 4, 1, plain},
    {B, 5, 1, plain},    {B, 6, 0, plain},    {B, 7, 1, plain},    {B, 11, 1, plain},
    {B, 12, 1, plain},   {B, 13, 1, plain},   {B, 14, 1, plain},   {D, 6, 0, plain},
    {C, 30, 0, plain},   {C, 31, 0, plain},   {D, 1, 0, plain},    {A, 31, 0, with_16},
    {C, 20, 0, with_16}, {D, 22, 1, plain},   {D, 23, 1, plain},   {B, 15, 0, with_17},
    {D, 9, 1, with_16},  {D, 10, 1, with_16}, {D, 11, 1, plain},   {D, 12, 1, with_16},
    {D, 13, 1, with_16}, {D, 14, 1, with_16}, {D, 20, 1, plain},   {C, 23, 1, with_16},
    {C, 24, 1, with_16}, {C, 25, 1, with_16}, {C, 26, 0, with_16}, {C, 2, 2, plain},
    {C, 3, 0, with_17},  {C, 4, 2, with_17},  {C, 7, 0, with_16},  {C, 12, 0, with_17},
    {C, 13, 0, with_17}, {D, 16, 0, plain},   {A, 23, 0, with_17}, {D, 0, 2, plain},
    {C, 21, 2, plain},   {C, 22, 2, plain},   {C, 28, 1, plain},   {C, 29, 1, plain},
    {A, 24, 0, with_17}, {A, 25, 2, plain},   {A, 26, 2, plain},   {A, 27, 4, plain},
    {A, 28, 4, plain},   {A, 29, 4, plain},   {A, 30, 2, plain},   {B, 8, 2, with_16},
    {B, 9, 2, plain},    {B, 10, 2, plain},   {B, 27, 2, with_17}, {B, 28, 2, plain},
    {B, 29, 2, plain},   {B, 30, 0, plain},   {B, 31, 2, plain},   {C, 0, 2, plain},
    {C, 1, 2, plain},    {C, 8, 2, plain},    {C, 9, 2, plain},    {C, 11, 2, plain},
    {C, 14, 2, plain},   {C, 16, 2, plain},   {C, 9, 0, plain},    {C, 11, 0, plain},
    {A, 5, 0, with_16},  {D, 3, 1, with_16},  {D, 2, 1, with_17},  {D, 4, 1, with_17},
    {D, 5, 1, with_17},  {A, 12, 4, plain},   {A, 11, 4, plain},   {D, 7, 0, plain},
    {B, 20, 0, with_16}, {B, 22, 0, with_16}, {C, 27, 0, 0},       {A, 8, 0, with_16},
    {A, 9, 0, with_17},  {A, 10, 0, with_16}, {D, 20, 1, plain},
};

constexpr std::uint32_t output_register = 0x04;
constexpr std::uint32_t direction_register = 0x08;  // 1: output
constexpr std::uint32_t pad_registers = 0x80;
constexpr std::uint32_t function_bits = 7;

// This pin of bank C is an output from the start, and high. What it drives isn't known.
constexpr std::uint32_t high_pin = 1u << 27;

std::uint32_t pad_register(std::uint32_t bank, unsigned pin)
{
    return bank + pad_registers + 4 * pin;
}

void set_direction(std::uint32_t bank, unsigned pin, bool output)
{
    bus_write_bits(bank + direction_register, 1u << pin, output ? 1u << pin : 0);
}

}  // namespace

void board_pins_init()
{
    for (const auto &pad : pads) {
        bus_write32(pad_register(pad.bank, pad.pin), pad.setting | pad.function);
        if (pad.function == 0)
            set_direction(pad.bank, pad.pin, false);
    }
    bus_write_bits(C + direction_register, high_pin, high_pin);
    bus_write_bits(C + output_register, high_pin, high_pin);
}

void board_pin_net_select(bool on)
{
    constexpr std::uint32_t lamp_function = 1;
    for (unsigned pin = 6; pin <= 7; ++pin)
        bus_write_bits(pad_register(A, pin), plain | function_bits, on ? plain | lamp_function : 0);
}

void board_pin_scan_motor(unsigned motor, board_pin_function function)
{
    unsigned step_mode_pin = motor == 0 ? 9 : 11;
    bus_write_bits(pad_register(C, step_mode_pin), function_bits, function);
    set_direction(C, step_mode_pin, function == board_pin_output);
}
