#include "common/devices/registers/pad_margins.h"

#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

void pad_set_margins(std::uint32_t base, pad_margin_t left, pad_margin_t right)
{
    constexpr register_place count{0, 16}, flag{16, 1};
    register_write(base + pad_left, {count(left.count), flag(left.flag)});
    bus_write32(base + pad_left_value, left.value);
    register_write(base + pad_right, {count(right.count), flag(right.flag)});
    bus_write32(base + pad_right_value, right.value);
}
