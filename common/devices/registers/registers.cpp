#include "common/devices/registers/registers.h"

#include "common/base/shell/cmd.h"
#include "kits/board/bus.h"

namespace {

constexpr int register_bits = 32;

std::uint32_t write_over(std::uint32_t address, std::uint32_t value, register_fields fields)
{
    for (const register_field &field : fields)
        value = (value & ~field.mask()) | field.bits();
    bus_write32(address, value);
    return value;
}

void print_rule()
{
    for (int bit = 0; bit < register_bits; ++bit)
        cmd_printf("---");
    cmd_printf("-\n");
}

}  // namespace

std::uint32_t register_write(std::uint32_t address, register_fields fields)
{
    return write_over(address, 0, fields);
}

std::uint32_t register_set(std::uint32_t address, register_fields fields)
{
    return write_over(address, bus_read32(address), fields);
}

void register_dump(std::uint32_t base, std::initializer_list<register_line> lines)
{
    for (const register_line &line : lines)
        cmd_printf(line.format, bus_read32(base + line.offset));
}

void register_dump_bits(const char *name, std::uint32_t address)
{
    std::uint32_t value = bus_read32(address);
    cmd_printf("Register %s :: Location @ 0x%08lx :: Value = 0x%08lx\n", name, address, value);
    print_rule();
    for (int bit = register_bits; bit-- > 0;)
        cmd_printf("|%02d", bit);
    cmd_printf("|\n");
    for (int bit = register_bits; bit-- > 0;)
        cmd_printf("| %01ld", value >> bit & 1);
    cmd_printf("|\n");
    print_rule();
}
