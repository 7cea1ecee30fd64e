// registers.h: the registers of a USB host controller (EHCI) that drivers use as well as the stack.
#pragma once

#include <cstdint>

// Offsets from the controller's capability registers, each with its bits.
constexpr std::uint32_t usbcmd = 0x40, usbcmd_run = 1 << 0, usbcmd_schedules = 3 << 4;
constexpr std::uint32_t usbsts = 0x44, usbsts_halted = 1 << 12;
constexpr std::uint32_t portsc1 = 0x84, portsc1_force_resume = 1 << 6, portsc1_suspend = 1 << 7;
constexpr unsigned portsc1_test_shift = 16;
constexpr std::uint32_t portsc1_test = 0xF << portsc1_test_shift;  // the mode of a port test
