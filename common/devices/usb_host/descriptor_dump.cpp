// descriptor_dump.cpp: shows the descriptors of a device in the log, field by field.
#include "common/devices/usb_host/usb_host_log.h"
#include "common/devices/usb_host/usb_host_parts.h"
#include "kits/usb_host/usb_host.h"

namespace {

template <typename Descriptor>
struct field {
    const char *format;
    // The + in each lambda below makes an int of the member: only then does the lambda fit here.
    int (*get)(const Descriptor &);
};

// clang-format off
constexpr field<rtu_device_descriptor> device_fields[] = {
    {"Device Length 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bLength; }},
    {"Device bDescriptorType 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bDescriptorType; }},
    {"Device bcdUSB 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bcdUSB; }},
    {"Device bDeviceClass 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bDeviceClass; }},
    {"Device bDeviceSubClass 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bDeviceSubClass; }},
    {"Device bDeviceProtocol 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bDeviceProtocol; }},
    {"Device bMaxPacketSize0 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bMaxPacketSize0; }},
    {"Device idVendor 0x%x \n", [](const rtu_device_descriptor &d) { return +d.idVendor; }},
    {"Device idProduct 0x%x \n", [](const rtu_device_descriptor &d) { return +d.idProduct; }},
    {"Device bcdDevice 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bcdDevice; }},
    {"Device iManufacturer 0x%x \n", [](const rtu_device_descriptor &d) { return +d.iManufacturer; }},
    {"Device iProduct 0x%x \n", [](const rtu_device_descriptor &d) { return +d.iProduct; }},
    {"Device iSerialNumber 0x%x \n", [](const rtu_device_descriptor &d) { return +d.iSerialNumber; }},
    {"Device bNumConfigurations 0x%x \n", [](const rtu_device_descriptor &d) { return +d.bNumConfigurations; }},
};

constexpr field<rtu_config_descriptor> config_fields[] = {
    {"Configure bLength 0x%x \n", [](const rtu_config_descriptor &d) { return +d.bLength; }},
    {"Configure bDescriptorType 0x%x \n", [](const rtu_config_descriptor &d) { return +d.bDescriptorType; }},
    {"Configure wTotalLength 0x%x \n", [](const rtu_config_descriptor &d) { return +d.wTotalLength; }},
    {"Configure bNumInterfaces 0x%x \n", [](const rtu_config_descriptor &d) { return +d.bNumInterfaces; }},
    {"Configure bConfigurationValue 0x%x \n", [](const rtu_config_descriptor &d) { return +d.bConfigurationValue; }},
    {"Configure iConfiguration 0x%x \n", [](const rtu_config_descriptor &d) { return +d.iConfiguration; }},
    {"Configure bmAttributes 0x%x \n", [](const rtu_config_descriptor &d) { return +d.bmAttributes; }},
    {"Configure bMaxPower 0x%x \n", [](const rtu_config_descriptor &d) { return +d.bMaxPower; }},
};

constexpr field<rtu_interface_descriptor> interface_fields[] = {
    {"Interface bLength 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bLength; }},
    {"Interface bDescriptorType 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bDescriptorType; }},
    {"Interface bInterfaceNumber 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bInterfaceNumber; }},
    {"Interface bAlternateSetting 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bAlternateSetting; }},
    {"Interface bNumEndpoints 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bNumEndpoints; }},
    {"Interface bInterfaceClass 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bInterfaceClass; }},
    {"Interface bInterfaceSubClass 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bInterfaceSubClass; }},
    {"Interface bInterfaceProtocol 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.bInterfaceProtocol; }},
    {"Interface iInterface 0x%x \n", [](const rtu_interface_descriptor &d) { return +d.iInterface; }},
};

constexpr field<rtu_endpoint_descriptor> endpoint_fields[] = {
    {"Endpoint %d bLength 0x%x \n", [](const rtu_endpoint_descriptor &d) { return +d.bLength; }},
    {"Endpoint %d bDescriptorType 0x%x \n", [](const rtu_endpoint_descriptor &d) { return +d.bDescriptorType; }},
    {"Endpoint %d bEndPointAddress 0x%x \n", [](const rtu_endpoint_descriptor &d) { return +d.bEndpointAddress; }},
    {"Endpoint %d bmAttributes 0x%x \n", [](const rtu_endpoint_descriptor &d) { return +d.bmAttributes; }},
    {"Endpoint %d wMaxPacketSize 0x%x \n", [](const rtu_endpoint_descriptor &d) { return +d.wMaxPacketSize; }},
    {"Endpoint %d bInterval 0x%x \n", [](const rtu_endpoint_descriptor &d) { return +d.bInterval; }},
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
