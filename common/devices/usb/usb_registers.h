// usb_registers.h: the device controller's registers, and the records that it reads from memory.
//
// An endpoint bit is bit n for endpoint n's OUT direction, and bit 16 + n for its IN direction.
#pragma once

#include <cstdint>

// Offsets from the capability registers' base.
constexpr std::uint32_t CAPLENGTH = 0x00;  // its lowest byte: the offset of the registers below
constexpr std::uint32_t HCSPARAMS = 0x04, hcsparams_port_power = 1 << 4;
constexpr std::uint32_t DCCPARAMS = 0x24, dccparams_endpoints = 0x1F;

// Offsets from the operational registers' base. In USBSTS, ENDPTNAK, ENDPTSETUPSTAT and
// ENDPTCOMPLETE, a written 1 clears the bit: so a register that is written back to itself is
// cleared.
enum usb_register : std::uint32_t {
    USBCMD = 0x00,
    USBSTS = 0x04,
    USBINTR = 0x08,
    DEVICEADDR = 0x14,
    ENDPOINTLISTADDR = 0x18,
    BURSTSIZE = 0x20,
    ENDPTNAK = 0x38,
    ENDPTNAKEN = 0x3C,
    PORTSC1 = 0x44,
    USBMODE = 0x68,
    ENDPTSETUPSTAT = 0x6C,
    ENDPTPRIME = 0x70,
    ENDPTFLUSH = 0x74,
    ENDPTSTATUS = 0x78,
    ENDPTCOMPLETE = 0x7C,
    ENDPTCTRL0 = 0x80,
};

constexpr usb_register ENDPTCTRL(unsigned endpoint)
{
    return static_cast<usb_register>(ENDPTCTRL0 + 4 * endpoint);
}

std::uint32_t usb_read(usb_register which);
void usb_write(usb_register which, std::uint32_t value);
void usb_write_bits(usb_register which, std::uint32_t mask, bool are_set);

constexpr std::uint32_t usbcmd_run = 1 << 0;
constexpr std::uint32_t usbcmd_reset = 1 << 1;
// The controller clears a tripwire when what is being read has changed meanwhile.
constexpr std::uint32_t usbcmd_setup_tripwire = 1 << 13;
constexpr std::uint32_t usbcmd_add_dtd_tripwire = 1 << 14;

// Bits of USBSTS and USBINTR.
constexpr std::uint32_t usbsts_transfer = 1 << 0;
constexpr std::uint32_t usbsts_error = 1 << 1;
constexpr std::uint32_t usbsts_port_change = 1 << 2;
constexpr std::uint32_t usbsts_bus_reset = 1 << 6;
constexpr std::uint32_t usbsts_suspend = 1 << 8;
constexpr std::uint32_t usbsts_nak = 1 << 16;

// Bits of PORTSC1.
constexpr std::uint32_t portsc_connected = 1 << 0;
constexpr std::uint32_t portsc_change_flags = 1 << 1 | 1 << 3 | 1 << 5;  // a 1 clears them
constexpr std::uint32_t portsc_suspended = 1 << 7;
constexpr std::uint32_t portsc_in_reset = 1 << 8;
constexpr std::uint32_t portsc_high_speed = 1 << 9;
constexpr std::uint32_t portsc_phy_low_power = 1 << 23;
constexpr std::uint32_t portsc_force_full_speed = 1 << 24;

// Bits of ENDPTCTRL's OUT half; the IN half is 16 bits higher.
constexpr std::uint32_t endptctrl_stall = 1 << 0;
constexpr unsigned endptctrl_type_shift = 2;
constexpr std::uint32_t endptctrl_toggle_reset = 1 << 6;
constexpr std::uint32_t endptctrl_enable = 1 << 7;

// --- queue heads: one for each direction of each endpoint

constexpr std::uint32_t dqh_size = 64;
constexpr std::uint32_t dqh_capabilities = 0;  // with the packet size from bit 16 on
constexpr std::uint32_t dqh_current = 4;
constexpr std::uint32_t dqh_next = 8;
constexpr std::uint32_t dqh_token = 12;  // of the current dTD, as it progresses
constexpr std::uint32_t dqh_setup = 40;

constexpr std::uint32_t dqh_interrupt_on_setup = 1 << 15;
constexpr std::uint32_t dqh_no_zero_length = 1 << 29;

// --- transfer descriptors

constexpr std::uint32_t dtd_size = 32;
constexpr std::uint32_t dtd_next = 0;
constexpr std::uint32_t dtd_token = 4;        // with the bytes that remain from bit 16 on
constexpr std::uint32_t dtd_pages = 8;        // the addresses of five pages
constexpr std::uint32_t dtd_terminate = 1;    // in place of the next dTD's address
constexpr std::uint32_t dtd_longest = 16384;  // bytes that one dTD moves at most

// Bits of a token.
constexpr std::uint32_t token_errors = 1 << 3 | 1 << 5 | 1 << 6;  // transaction, buffer, halted
constexpr std::uint32_t token_active = 0x80;
constexpr std::uint32_t token_interrupt = 0x8000;
