// saved_registers.h: a stage's state registers, kept for each slot between strips. Callers check
// the slot.
#pragma once

#include <array>
#include <cstdint>

#include "common/devices/pipr/pipr.h"
#include "kits/board/bus.h"

template <std::uint32_t... addresses>
class saved_registers {
public:
    void save(std::uint8_t slot) { slots_[slot] = {bus_read32(addresses)...}; }

    void restore(std::uint8_t slot) const
    {
        auto value = slots_[slot].begin();
        (bus_write32(addresses, *value++), ...);
    }

private:
    std::array<std::uint32_t, sizeof...(addresses)> slots_[pipr_slots] = {};
};
