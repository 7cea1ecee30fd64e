// saved_registers.h: a stage's state registers, kept for each slot between strips. Callers check
// the slot.
#pragma once

#include <cstdint>
#include <iterator>

#include "common/devices/pipr/pipr.h"
#include "kits/board/bus.h"

template <std::uint32_t... addresses>
class saved_registers {
public:
    void save(std::uint8_t slot)
    {
        for (std::size_t i = 0; i < std::size(registers); ++i)
            slots_[slot][i] = bus_read32(registers[i]);
    }

    void restore(std::uint8_t slot) const
    {
        for (std::size_t i = 0; i < std::size(registers); ++i)
            bus_write32(registers[i], slots_[slot][i]);
    }

private:
    static constexpr std::uint32_t registers[] = {addresses...};
    std::uint32_t slots_[pipr_slots][std::size(registers)] = {};
};
