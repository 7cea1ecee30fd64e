// usb_control.cpp: endpoint 0 and the standard requests (USB 2.0, chapter 9).
#include <algorithm>
#include <utility>

#include "common/base/bytes/byte_reader.h"
#include "common/devices/usb/usb_device_private.h"
#include "common/devices/usb/usb_endpoints.h"
#include "common/devices/usb/usb_interfaces.h"
#include "common/devices/usb/usb_log.h"
#include "common/devices/usb/usb_writes.h"

namespace {

constexpr std::uint16_t status_remote_wakeup = 1 << 1;
constexpr std::uint8_t os_string_index = 0xEE;  // of the string that Windows asks every device for
constexpr std::uint16_t highest_address = 127;

const usb_reply stall = std::nullopt, accepted = usb_bytes{};

struct {
    alignas(usb_dc_alignment) std::uint8_t buffer[4096];  // of the data stage, in either direction
    usb_setup setup;
    bool awaits_data = false;
    std::uint16_t test_selector = 0;  // to be entered after the status stage
    usb_bus_speed speed = usb_full_speed;
} ep0;

std::uint16_t status_of(std::uint8_t component)
{
    std::uint16_t value = 0;
    usb_dc_get_status(component, &value);
    return value;
}

usb_bytes word(std::uint16_t value)
{
    return {static_cast<std::uint8_t>(value), static_cast<std::uint8_t>(value >> 8)};
}

bool is_configured()
{
    return status_of(usb_status_device_state) == usb_state_configured;
}

bool has_address()
{
    return is_configured() || status_of(usb_status_device_state) == usb_state_addressed;
}

std::uint16_t bulk_max_packet(bool at_other_speed = false)
{
    return (ep0.speed == usb_high_speed) != at_other_speed ? usb_high_speed_packet_size
                                                           : usb_full_speed_packet_size;
}

// The component for the halt of the endpoint that a request names; 0 when there is no such
// endpoint.
std::uint8_t halt_component(const usb_setup &setup)
{
    unsigned address = setup.wIndex;
    bool exists = (address & ~(usb_address_in | usb_address_number)) == 0 &&
                  usb_dc_ep_is_enabled(address & usb_address_number, usb_direction_of(address));
    return exists ? usb_status_halt | address : 0;
}

usb_intf_details_t *selected_setting(unsigned interface_number)
{
    for (usb_intf_details_t &setting : usb_dev_interfaces()) {
        if (setting.is_selected && setting.bInterfaceNumber == interface_number)
            return &setting;
    }
    return nullptr;
}

// Ends the halts of the setting's endpoints, which also resets their toggles.
void usb_dev_reset_data_toggles(const usb_intf_details_t &setting)
{
    USB_LOG(LOG_DEBUG, "USB_usbdevice: %s - EP: %d\n", __func__, setting.OutNum);
    usb_dc_set_status(usb_status_halt | setting.OutNum, 0);
    usb_dc_set_status(usb_status_halt | usb_address_in | setting.InNum, 0);
    if (setting.IntNum != 0)
        usb_dc_set_status(usb_status_halt | usb_address_in | setting.IntNum, 0);
}

void select(usb_intf_details_t &wanted)
{
    if (!wanted.is_selected) {
        if (usb_intf_details_t *before = selected_setting(wanted.bInterfaceNumber))
            usb_dev_deinit_intf_endpoints(*before);
        usb_dev_init_intf_endpoints(wanted, bulk_max_packet());
    }
    usb_dev_reset_data_toggles(wanted);
}

// --- the standard requests

usb_reply get_device_status(const usb_setup &)
{
    return word(status_of(usb_status_device));
}

usb_reply get_interface_status(const usb_setup &setup)
{
    return usb_dev_find_setting(setup.wIndex, 0) ? word(0) : stall;
}

usb_reply get_endpoint_status(const usb_setup &setup)
{
    return halt_component(setup) ? word(status_of(halt_component(setup))) : stall;
}

usb_reply clear_device_feature(const usb_setup &setup)
{
    if (!has_address() || setup.wValue != usb_device_remote_wakeup)
        return stall;
    usb_dc_set_status(usb_status_device, status_of(usb_status_device) & ~status_remote_wakeup);
    return accepted;
}

usb_reply clear_endpoint_feature(const usb_setup &setup)
{
    if (!has_address() || setup.wValue != usb_endpoint_halt || !halt_component(setup))
        return stall;
    unsigned endpoint = setup.wIndex & usb_address_number;
    if (endpoint != 0 && usb_direction_of(setup.wIndex) == usb_in)  // 0 has no queue of writes
        usb_dev_flush_in(endpoint);
    usb_dc_set_status(halt_component(setup), 0);
    return accepted;
}

usb_reply set_device_feature(const usb_setup &setup)
{
    if (setup.wValue == usb_device_remote_wakeup)
        usb_dc_set_status(usb_status_device, status_of(usb_status_device) | status_remote_wakeup);
    else if (setup.wValue == usb_test_mode && (setup.wIndex & 0xFF) == 0 &&
             ep0.speed == usb_high_speed)
        ep0.test_selector = setup.wIndex;
    else
        return stall;
    return accepted;
}

usb_reply set_endpoint_feature(const usb_setup &setup)
{
    if (setup.wValue != usb_endpoint_halt || !halt_component(setup))
        return stall;
    usb_dc_set_status(halt_component(setup), 1);
    return accepted;
}

usb_reply set_address(const usb_setup &setup)
{
    if (setup.wValue > highest_address)
        return stall;
    usb_dc_set_status(usb_status_address, setup.wValue);
    usb_dev_notify(usb_event_address_set, setup.wValue);
    return accepted;
}

usb_reply get_descriptor(const usb_setup &setup)
{
    std::uint8_t type = setup.wValue >> 8, index = setup.wValue & 0xFF;
    // Observers get the type as it stands in wValue.
    switch (type) {
    case usb_device_descriptor:
        usb_dev_notify(usb_event_device_descriptor_read, type << 8);
        return usb_dev_device_descriptor();
    case usb_configuration_descriptor:
    case usb_other_speed_descriptor: {
        usb_dev_notify(usb_event_configuration_descriptor_read, type << 8);
        usb_bytes descriptor =
            usb_dev_build_config_descriptor(bulk_max_packet(type == usb_other_speed_descriptor));
        descriptor[1] = type;
        return descriptor;
    }
    case usb_string_descriptor:
        if (index != os_string_index)
            return usb_dev_string_descriptor(index);
        usb_dev_notify(usb_event_os_string_read, setup.wValue);
        return stall;
    case usb_qualifier_descriptor:
        return usb_dev_qualifier_descriptor();
    case usb_class_descriptor:
        return usb_dev_dispatch_to_interfaces(setup, usb_request_type::class_descriptor);
    default:
        return stall;
    }
}

usb_reply get_configuration(const usb_setup &)
{
    return usb_bytes{static_cast<std::uint8_t>(status_of(usb_status_configuration))};
}

// With configuration 0 the endpoints go on working.
usb_reply set_configuration(const usb_setup &setup)
{
    std::uint8_t value = setup.wValue & 0xFF;
    if (value > 1 || (value == 0 && !has_address()))
        return stall;
    for (usb_intf_details_t &setting : usb_dev_interfaces()) {
        if (value == 1 && setting.bAlternateSetting == 0)
            select(setting);
    }
    if (value == 1 && status_of(usb_status_configuration) == 1)
        usb_dev_notify(usb_event_configured_again, 1);
    usb_dc_set_status(usb_status_configuration, value);
    usb_dc_set_status(usb_status_device_state,
                      value == 1 ? usb_state_configured : usb_state_addressed);
    return accepted;
}

usb_reply get_interface(const usb_setup &setup)
{
    const usb_intf_details_t *setting = selected_setting(setup.wIndex);
    return is_configured() && setting ? usb_bytes{setting->bAlternateSetting} : stall;
}

usb_reply set_interface(const usb_setup &setup)
{
    usb_intf_details_t *wanted = usb_dev_find_setting(setup.wIndex, setup.wValue);
    if (!wanted)
        return stall;
    if (wanted->is_selected)
        usb_dev_drop_web_request(*wanted);
    select(*wanted);
    usb_dev_end_stream(*wanted);
    usb_dev_notify(usb_event_interface_set, setup.wIndex);
    return accepted;
}

usb_reply synch_frame(const usb_setup &setup)
{
    return halt_component(setup) ? word(status_of(usb_status_frame_count)) : stall;
}

constexpr struct {
    std::uint8_t bmRequestType, bRequest;
    usb_reply (*answer)(const usb_setup &);
} standard_requests[] = {
    {usb_from_device, usb_get_status, get_device_status},
    {usb_from_interface, usb_get_status, get_interface_status},
    {usb_from_endpoint, usb_get_status, get_endpoint_status},
    {usb_to_device, usb_clear_feature, clear_device_feature},
    {usb_to_endpoint, usb_clear_feature, clear_endpoint_feature},
    {usb_to_device, usb_set_feature, set_device_feature},
    {usb_to_endpoint, usb_set_feature, set_endpoint_feature},
    {usb_to_device, usb_set_address, set_address},
    {usb_from_device, usb_get_descriptor, get_descriptor},
    {usb_from_interface, usb_get_descriptor, get_descriptor},
    {usb_from_device, usb_get_configuration, get_configuration},
    {usb_to_device, usb_set_configuration, set_configuration},
    {usb_from_interface, usb_get_interface, get_interface},
    {usb_to_interface, usb_set_interface, set_interface},
    {usb_from_endpoint, usb_synch_frame, synch_frame},
};

// --- the stages of a request

usb_reply dispatch(const usb_setup &setup)
{
    constexpr std::uint8_t kind_mask = 0x60, class_kind = 0x20, vendor_kind = 0x40;
    if ((setup.bmRequestType & kind_mask) == class_kind)
        return usb_dev_dispatch_to_interfaces(setup, usb_request_type::class_request);
    if ((setup.bmRequestType & kind_mask) == vendor_kind)
        return usb_dev_dispatch_to_interfaces(setup, usb_request_type::vendor_request);
    for (const auto &known : standard_requests) {
        if (known.bmRequestType == setup.bmRequestType && known.bRequest == setup.bRequest)
            return known.answer(setup);
    }
    return stall;
}

void answer_request()
{
    usb_reply reply = dispatch(ep0.setup);
    if (!reply)
        return usb_dc_stall_ep(0, usb_out);
    // Without a data stage, an empty IN transfer is the status stage.
    bool has_data_stage = ep0.setup.is_to_host() && ep0.setup.wLength > 0;
    std::size_t length =
        has_data_stage
            ? std::min<std::size_t>({reply->size(), ep0.setup.wLength, sizeof ep0.buffer})
            : 0;
    std::copy_n(reply->begin(), length, ep0.buffer);
    usb_dc_send(0, ep0.buffer, length);
    if (has_data_stage)
        usb_dc_recv(0, nullptr, 0);  // the status stage
}

void abandon_request()
{
    usb_dc_cancel_transfer(0, usb_out);
    usb_dc_cancel_transfer(0, usb_in);
    ep0.awaits_data = false;
    ep0.test_selector = 0;
}

void take_setup()
{
    std::uint8_t packet[8];
    usb_dc_read_setup(0, packet);
    abandon_request();
    byte_reader in{packet};
    ep0.setup = {in.u8(), in.u8(), in.le16(), in.le16(), in.le16()};
    USB_LOG(LOG_DEBUG, "USB_usbdevice: setup type %x length %d\n", ep0.setup.bmRequestType,
            ep0.setup.wLength);
    if (ep0.setup.is_to_host() || ep0.setup.wLength == 0)
        return answer_request();
    ep0.awaits_data = ep0.setup.wLength <= sizeof ep0.buffer &&
                      usb_dc_recv(0, ep0.buffer, ep0.setup.wLength) == usb_dc_ok;
    if (!ep0.awaits_data)
        usb_dc_stall_ep(0, usb_out);
}

}  // namespace

void usb_dev_ep0_service(const usb_dc_event &event)
{
    USB_LOG(LOG_DEBUG,
            "USB_usbdevice: service ep0 buffer %x length %d direction %x ep %d setup %x\n",
            event.buffer, event.length, event.direction, 0, event.is_setup);
    if (event.is_setup)
        take_setup();
    else if (event.direction == usb_out && std::exchange(ep0.awaits_data, false))
        answer_request();
    else if (event.direction == usb_in && ep0.test_selector != 0)
        usb_dc_set_status(usb_status_test_mode, std::exchange(ep0.test_selector, 0));
}

void usb_dev_apply_speed_choice()
{
    usb_dc_set_status(usb_device_forces_full_speed() ? usb_status_force_full_speed
                                                     : usb_status_allow_high_speed,
                      0);
}

void usb_dev_bus_reset_service(const usb_dc_event &)
{
    usb_dev_apply_speed_choice();
    usb_dc_set_status(usb_status_configuration, 0);
    abandon_request();
    for (usb_direction direction : {usb_out, usb_in})
        usb_dc_init_ep(0, usb_control_packet_size, direction, usb_control, false);
    usb_dev_cancel_all();
}

void usb_dev_speed_service(const usb_dc_event &event)
{
    ep0.speed = static_cast<usb_bus_speed>(event.length);
    if (!usb_dev_cable_connected())
        usb_dev_cancel_all();
}
