// usb_protocol.h: the numbers of USB 2.0, chapter 9, and of the printer class that several files of
// the port need.
#pragma once

#include <cstdint>

// The first byte of a control request: which way its data goes, and whom it is for.
enum usb_control_type : std::uint8_t {
    usb_to_device = 0x00,
    usb_to_interface = 0x01,
    usb_to_endpoint = 0x02,
    usb_to_printer = 0x21,  // a request of the printer class
    usb_from_device = 0x80,
    usb_from_interface = 0x81,
    usb_from_endpoint = 0x82,
    usb_from_printer = 0xA1,
};
enum usb_standard_request : std::uint8_t {
    usb_get_status = 0,
    usb_clear_feature = 1,
    usb_set_feature = 3,
    usb_set_address = 5,
    usb_get_descriptor = 6,
    usb_get_configuration = 8,
    usb_set_configuration = 9,
    usb_get_interface = 10,
    usb_set_interface = 11,  // the value is the interface's new setting, the index its number
    usb_synch_frame = 12,
};
enum usb_printer_request : std::uint8_t {
    usb_get_device_id = 0,
    usb_get_port_status = 1,
    usb_soft_reset = 2,
};
enum usb_feature : std::uint16_t {
    usb_endpoint_halt = 0,
    usb_device_remote_wakeup = 1,
    usb_test_mode = 2,
};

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
