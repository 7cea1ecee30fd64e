// usb_interfaces.h: the registry of the port's interfaces, and the descriptors that tell the host
// of them.
//
// The registry is filled during start-up. After that only `is_selected` changes, under usb_lock().
#pragma once

#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "common/devices/usb/usb_device.h"

using usb_bytes = std::vector<std::uint8_t>;

struct usb_setup {
    std::uint8_t bmRequestType;
    std::uint8_t bRequest;
    std::uint16_t wValue;
    std::uint16_t wIndex;
    std::uint16_t wLength;

    bool is_to_host() const { return bmRequestType & 0x80; }
};

// The data for the host, which may be empty. Without a value the request is stalled.
using usb_reply = std::optional<usb_bytes>;

// What a handler is asked for: a request of the interface's class or of the vendor, or the
// descriptor that the class defines.
enum class usb_request_type : std::uint8_t { class_request, vendor_request, class_descriptor };

using usb_request_handler = usb_reply (*)(const usb_setup &setup, usb_request_type type);

// Each interface has a bulk endpoint in each direction.
struct usb_intf_config_t {
    bool has_interrupt_in = false;
    std::uint8_t bInterfaceClass, bInterfaceSubClass, bInterfaceProtocol;
    const char *name;
    bool no_zero_length = false;  // a write of whole packets isn't followed by an empty one
    usb_request_handler handler = nullptr;
};

// An interface, or an alternate setting of one.
struct usb_intf_details_t {
    std::uint16_t id;  // a usb_interface_id
    usb_intf_config_t config;
    std::uint8_t bInterfaceNumber, bAlternateSetting, iInterface;
    std::uint8_t OutNum, InNum, IntNum;  // endpoints; IntNum may be 0: none
    bool is_selected = false;            // by the host; its endpoints work
    bool is_open = false;                // by usbDevOpen()
};

struct usb_config_record {
    std::uint16_t vendor_id, product_id, language_id;
    std::string manufacturer, product, serial_number;
};

void usb_dev_set_config(const usb_config_record &record);

// Add an interface, or setting 1 of the one that was added as `base_id`, with the next free
// endpoints. Return 0, or -1 when `id` is taken, `base_id` is unknown or no endpoint is left.
int usbDevInterfaceAdd(std::uint16_t id, const usb_intf_config_t &interfaceConfig);
int usb_dev_alternate_add(std::uint16_t id, const usb_intf_config_t &interfaceConfig,
                          std::uint16_t base_id);

// Returns 0, or -1 when there is no such interface, or it is open already.
int usbDevOpen(usb_handle *handle, std::uint16_t id);

std::deque<usb_intf_details_t> &usb_dev_interfaces();
// Return null when there is none.
usb_intf_details_t *usb_dev_find_intf(std::uint16_t id);
usb_intf_details_t *usb_dev_find_setting(unsigned interface_number, unsigned alternate);
// Offers the request to each interface, and returns the first reply.
usb_reply usb_dev_dispatch_to_interfaces(const usb_setup &setup, usb_request_type type);

// --- descriptors

usb_bytes usb_dev_device_descriptor();
usb_bytes usb_dev_qualifier_descriptor();
usb_bytes usb_dev_build_config_descriptor(std::uint16_t bulk_max_packet);
// Index 0 gives the language. An unknown index gets a text that says so.
usb_bytes usb_dev_string_descriptor(unsigned index);
