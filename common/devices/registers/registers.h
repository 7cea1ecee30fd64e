// registers.h: setting and printing register fields, for drivers that have many.
#pragma once

#include <cstdint>
#include <initializer_list>

// A value for `width` bits of a register, from `first_bit` up. What doesn't fit is cut off.
struct register_field {
    unsigned first_bit;
    unsigned width;
    std::uint32_t value;

    constexpr std::uint32_t largest() const { return ~0u >> (32 - width); }
    constexpr bool fits() const { return value <= largest(); }
    constexpr std::uint32_t mask() const { return largest() << first_bit; }
    constexpr std::uint32_t bits() const { return value << first_bit & mask(); }
};

using register_fields = std::initializer_list<register_field>;

// Where a field lies, so that it can have a name. Called with a value, it gives the field:
//
//     constexpr register_place strength_offset{8, 12};
//     register_set(STRENGTH, {strength_offset(100)});
struct register_place {
    unsigned first_bit;
    unsigned width;

    constexpr register_field operator()(std::uint32_t value) const
    {
        return {first_bit, width, value};
    }
    // The field's value in a register that holds `word`.
    constexpr std::uint32_t read_from(std::uint32_t word) const
    {
        return (word >> first_bit) & (~0u >> (32 - width));
    }
};

// Writes the whole register: its other bits become 0. Returns the value.
std::uint32_t register_write(std::uint32_t address, register_fields fields);
// Keeps the register's other bits. Returns the new value.
std::uint32_t register_set(std::uint32_t address, register_fields fields);

inline void register_set_bit(std::uint32_t address, unsigned bit, bool on)
{
    register_set(address, {{bit, 1, on}});
}

// Keeps a bit set for as long as the guard lives, such as one that opens a block's memory.
class register_bit_guard {
public:
    register_bit_guard(std::uint32_t address, unsigned bit) : address_{address}, bit_{bit}
    {
        register_set_bit(address_, bit_, true);
    }
    ~register_bit_guard() { register_set_bit(address_, bit_, false); }
    register_bit_guard(const register_bit_guard &) = delete;
    register_bit_guard &operator=(const register_bit_guard &) = delete;

private:
    std::uint32_t address_;
    unsigned bit_;
};

// --- for debug commands

// A line of a dump. The format takes the register's value.
struct register_line {
    std::uint32_t offset;
    const char *format;
};
// Prints the registers at these offsets from `base`.
void register_dump(std::uint32_t base, std::initializer_list<register_line> lines);

// Prints each bit under its number.
void register_dump_bits(const char *name, std::uint32_t address);
