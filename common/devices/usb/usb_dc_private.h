// usb_dc_private.h: what the two halves of the controller's driver share.
#pragma once

#include "common/devices/usb/usb_dc.h"
#include "common/devices/usb/usb_registers.h"

// In on-chip memory, which only the bus reaches: two queue heads for each endpoint, and then the
// transfer descriptors (dTDs).
constexpr std::uint32_t DRIVER_MEMORY = 0xFF21F000;
constexpr std::uint32_t first_dtd = DRIVER_MEMORY + 2 * usb_dc_endpoints * dqh_size;

constexpr std::uint32_t usb_dc_queue_head(unsigned endpoint, usb_direction direction)
{
    return DRIVER_MEMORY + (2 * endpoint + direction) * dqh_size;
}

// Moves an endpoint bit, or bits of ENDPTCTRL, to the half of that direction.
constexpr std::uint32_t usb_dc_half(std::uint32_t bits, usb_direction direction)
{
    return bits << 16 * direction;
}
constexpr std::uint32_t usb_dc_both_halves(std::uint32_t bits)
{
    return bits << 16 | bits;
}

// Forgets all transfers, after a reset of the controller.
void usb_dc_init_transfers();
// Tells the services of the transfers that have ended.
void usb_dc_complete_transfers();
