// descriptor_dump.cpp: shows the descriptors of a device in the log, field by field.
#include "common/devices/usb_host/usb_host_log.h"
#include "common/devices/usb_host/usb_host_parts.h"
#include "kits/usb_host/usb_host.h"

namespace {

template <typename Descriptor>
struct field {
    const char *format;
    int (*get)(const Descriptor &);
};

template <auto which, typename Descriptor>
int member(const Descriptor &descriptor)
{
    return descriptor.*which;
}

// clang-format off
constexpr field<rtu_device_descriptor> device_fields[] = {
    {"Device Length 0x%x \n", member<&rtu_device_descriptor::bLength>},
    {"Device bDescriptorType 0x%x \n", member<&rtu_device_descriptor::bDescriptorType>},
    {"Device bcdUSB 0x%x \n", member<&rtu_device_descriptor::bcdUSB>},
    {"Device bDeviceClass 0x%x \n", member<&rtu_device_descriptor::bDeviceClass>},
    {"Device bDeviceSubClass 0x%x \n", member<&rtu_device_descriptor::bDeviceSubClass>},
    {"Device bDeviceProtocol 0x%x \n", member<&rtu_device_descriptor::bDeviceProtocol>},
    {"Device bMaxPacketSize0 0x%x \n", member<&rtu_device_descriptor::bMaxPacketSize0>},
    {"Device idVendor 0x%x \n", member<&rtu_device_descriptor::idVendor>},
    {"Device idProduct 0x%x \n", member<&rtu_device_descriptor::idProduct>},
    {"Device bcdDevice 0x%x \n", member<&rtu_device_descriptor::bcdDevice>},
    {"Device iManufacturer 0x%x \n", member<&rtu_device_descriptor::iManufacturer>},
    {"Device iProduct 0x%x \n", member<&rtu_device_descriptor::iProduct>},
    {"Device iSerialNumber 0x%x \n", member<&rtu_device_descriptor::iSerialNumber>},
    {"Device bNumConfigurations 0x%x \n", member<&rtu_device_descriptor::bNumConfigurations>},
};

constexpr field<rtu_config_descriptor> config_fields[] = {
    {"Configure bLength 0x%x \n", member<&rtu_config_descriptor::bLength>},
    {"Configure bDescriptorType 0x%x \n", member<&rtu_config_descriptor::bDescriptorType>},
    {"Configure wTotalLength 0x%x \n", member<&rtu_config_descriptor::wTotalLength>},
    {"Configure bNumInterfaces 0x%x \n", member<&rtu_config_descriptor::bNumInterfaces>},
    {"Configure bConfigurationValue 0x%x \n", member<&rtu_config_descriptor::bConfigurationValue>},
    {"Configure iConfiguration 0x%x \n", member<&rtu_config_descriptor::iConfiguration>},
    {"Configure bmAttributes 0x%x \n", member<&rtu_config_descriptor::bmAttributes>},
    {"Configure bMaxPower 0x%x \n", member<&rtu_config_descriptor::bMaxPower>},
};

constexpr field<rtu_interface_descriptor> interface_fields[] = {
    {"Interface bLength 0x%x \n", member<&rtu_interface_descriptor::bLength>},
    {"Interface bDescriptorType 0x%x \n", member<&rtu_interface_descriptor::bDescriptorType>},
    {"Interface bInterfaceNumber 0x%x \n", member<&rtu_interface_descriptor::bInterfaceNumber>},
    {"Interface bAlternateSetting 0x%x \n", member<&rtu_interface_descriptor::bAlternateSetting>},
    {"Interface bNumEndpoints 0x%x \n", member<&rtu_interface_descriptor::bNumEndpoints>},
    {"Interface bInterfaceClass 0x%x \n", member<&rtu_interface_descriptor::bInterfaceClass>},
    {"Interface bInterfaceSubClass 0x%x \n", member<&rtu_interface_descriptor::bInterfaceSubClass>},
    {"Interface bInterfaceProtocol 0x%x \n", member<&rtu_interface_descriptor::bInterfaceProtocol>},
    {"Interface iInterface 0x%x \n", member<&rtu_interface_descriptor::iInterface>},
};

constexpr field<rtu_endpoint_descriptor> endpoint_fields[] = {
    {"Endpoint %d bLength 0x%x \n", member<&rtu_endpoint_descriptor::bLength>},
    {"Endpoint %d bDescriptorType 0x%x \n", member<&rtu_endpoint_descriptor::bDescriptorType>},
    {"Endpoint %d bEndPointAddress 0x%x \n", member<&rtu_endpoint_descriptor::bEndpointAddress>},
    {"Endpoint %d bmAttributes 0x%x \n", member<&rtu_endpoint_descriptor::bmAttributes>},
    {"Endpoint %d wMaxPacketSize 0x%x \n", member<&rtu_endpoint_descriptor::wMaxPacketSize>},
    {"Endpoint %d bInterval 0x%x \n", member<&rtu_endpoint_descriptor::bInterval>},
};
// clang-format on

template <typename Descriptor, std::size_t count, typename... Number>
void dump(const Descriptor &descriptor, const field<Descriptor> (&fields)[count], Number... number)
{
    for (const field<Descriptor> &f : fields)
        USB_HOST_LOG(LOG_DEBUG, f.format, number..., f.get(descriptor));
}

}  // namespace

void usb_dump_device(const rtu_device_descriptor &device)
{
    USB_HOST_LOG(LOG_DEBUG, "USB MW5J2+ARVO2100\n");
    dump(device, device_fields);
    USB_HOST_LOG(LOG_DEBUG, "USB WLAN Device found with VID 0x%X PID 0x%X\n", device.idVendor,
                 device.idProduct);
}

void usb_dump_configuration(const rtu_config_descriptor &config)
{
    dump(config, config_fields);
    const rtu_interface_descriptor *interface = rtu_get_interface_descriptor(&config, 0);
    if (!interface)
        return;
    dump(*interface, interface_fields);
    for (int i = 0;
         const rtu_endpoint_descriptor *endpoint = rtu_get_endpoint_descriptor(interface, i); ++i) {
        USB_HOST_LOG(LOG_DEBUG, "Endpoint %d Direction 0x%x \n", i,
                     rtu_endpoint_direction(endpoint));
        dump(*endpoint, endpoint_fields, i);
    }
}
