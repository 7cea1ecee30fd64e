// usb_protocol.h: the numbers of USB 2.0, chapter 9, that several files of the port need.
#pragma once

#include <cstdint>

enum usb_descriptor_type : std::uint8_t {
    usb_device_descriptor = 1,
    usb_configuration_descriptor = 2,
    usb_string_descriptor = 3,
    usb_interface_descriptor = 4,
    usb_endpoint_descriptor = 5,
    usb_qualifier_descriptor = 6,
    usb_other_speed_descriptor = 7,
    usb_class_descriptor = 0x21,  // each class defines its own
};

// An endpoint's address is its number, with this bit for the IN direction.
constexpr std::uint8_t usb_address_in = 0x80;
constexpr std::uint8_t usb_address_number = 0x0F;

// The largest packets of the port's endpoints, in bytes.
constexpr std::uint8_t usb_control_packet_size = 64;
constexpr std::uint8_t usb_interrupt_packet_size = 8;
constexpr std::uint16_t usb_full_speed_packet_size = 64;  // of bulk endpoints
constexpr std::uint16_t usb_high_speed_packet_size = 512;
