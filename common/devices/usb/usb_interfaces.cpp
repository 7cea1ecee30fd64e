#include "common/devices/usb/usb_interfaces.h"

#include <algorithm>
#include <array>

#include "common/devices/usb/usb_dc.h"
#include "common/devices/usb/usb_log.h"

namespace {

constexpr std::uint16_t usb_version = 0x0200, bcdDevice = 0x0100;
constexpr std::uint8_t interrupt_interval = 8;  // 8 ms at full speed, 16 ms at high speed
constexpr std::uint8_t self_powered = 0xC0;     // the highest bit is always set
constexpr std::uint8_t max_power = 49;          // in units of 2 mA
constexpr std::uint8_t configurations = 1, configuration_value = 1, no_string = 0;
constexpr std::size_t fixed_strings = 10;  // the device's three, and seven that are kept free
// A descriptor's length is one byte, and a character takes two.
constexpr std::size_t longest_string = 126;

struct {
    usb_config_record record;
    std::deque<usb_intf_details_t> interfaces;
    std::vector<std::string> usb2StringTable{fixed_strings};  // from index 1 on
    std::uint8_t next_endpoint = 1;
    std::uint8_t next_interface = 0;
} registry;

constexpr std::uint8_t low(unsigned value)
{
    return value & 0xFF;
}
constexpr std::uint8_t high(unsigned value)
{
    return value >> 8 & 0xFF;
}

// Adds a descriptor: its length, its type, and the fields in the order of USB 2.0, section 9.6.
void append(usb_bytes &to, usb_descriptor_type type, const usb_bytes &fields)
{
    to.insert(to.end(), {low(2 + fields.size()), type});
    to.insert(to.end(), fields.begin(), fields.end());
}

usb_bytes descriptor(usb_descriptor_type type, const usb_bytes &fields)
{
    usb_bytes whole;
    append(whole, type, fields);
    return whole;
}

int add_setting(std::uint16_t id, const usb_intf_config_t &config, std::uint8_t number,
                std::uint8_t alternate)
{
    USB_LOG(LOG_DEBUG, "USB_usbdevice: USB Init Interface %s\n", config.name);
    unsigned needed_endpoints = config.has_interrupt_in ? 2 : 1;
    if (registry.next_endpoint + needed_endpoints > usb_dc_endpoints || usb_dev_find_intf(id))
        return -1;
    registry.usb2StringTable.push_back(config.name);
    std::uint8_t bulk = registry.next_endpoint++;
    std::uint8_t interrupt = config.has_interrupt_in ? registry.next_endpoint++ : 0;
    registry.interfaces.push_back({.id = id,
                                   .config = config,
                                   .bInterfaceNumber = number,
                                   .bAlternateSetting = alternate,
                                   .iInterface = low(registry.usb2StringTable.size()),
                                   .OutNum = bulk,
                                   .InNum = bulk,
                                   .IntNum = interrupt});
    return 0;
}

void append_setting(usb_bytes &to, const usb_intf_details_t &setting, std::uint16_t bulk_max_packet)
{
    const usb_intf_config_t &config = setting.config;
    std::uint8_t endpoints = config.has_interrupt_in ? 3 : 2;
    append(to, usb_interface_descriptor,
           {setting.bInterfaceNumber, setting.bAlternateSetting, endpoints, config.bInterfaceClass,
            config.bInterfaceSubClass, config.bInterfaceProtocol, setting.iInterface});
    append(to, usb_endpoint_descriptor,
           {setting.OutNum, usb_bulk, low(bulk_max_packet), high(bulk_max_packet), 0});
    append(to, usb_endpoint_descriptor,
           {low(usb_address_in | setting.InNum), usb_bulk, low(bulk_max_packet),
            high(bulk_max_packet), 0});
    if (setting.IntNum != 0)
        append(to, usb_endpoint_descriptor,
               {low(usb_address_in | setting.IntNum), usb_interrupt, usb_interrupt_packet_size, 0,
                interrupt_interval});
}

template <typename Condition>
usb_intf_details_t *find_if(Condition condition)
{
    auto found = std::ranges::find_if(registry.interfaces, condition);
    return found == registry.interfaces.end() ? nullptr : &*found;
}

}  // namespace

void usb_dev_set_config(const usb_config_record &record)
{
    registry.record = record;
    std::ranges::copy(std::array{record.manufacturer, record.product, record.serial_number},
                      registry.usb2StringTable.begin());
}

int usbDevInterfaceAdd(std::uint16_t id, const usb_intf_config_t &interfaceConfig)
{
    int result = add_setting(id, interfaceConfig, registry.next_interface, 0);
    if (result == 0)
        ++registry.next_interface;
    return result;
}

int usb_dev_alternate_add(std::uint16_t id, const usb_intf_config_t &interfaceConfig,
                          std::uint16_t base_id)
{
    const usb_intf_details_t *base = usb_dev_find_intf(base_id);
    if (!base) {
        USB_LOG(LOG_ERR,
                "USB_usbdevice: %s - usb_dev_intf_descriptor_setup failed: interface_number does "
                "not exist\n",
                "usb_alt_intf_descriptor_setup");
        return -1;
    }
    return add_setting(id, interfaceConfig, base->bInterfaceNumber, 1);
}

int usbDevOpen(usb_handle *handle, std::uint16_t id)
{
    usb_handle found = usb_dev_find_intf(id);
    bool is_free = found && !found->is_open;
    *handle = is_free ? found : nullptr;
    if (!is_free)
        return -1;
    found->is_open = true;
    return 0;
}

std::deque<usb_intf_details_t> &usb_dev_interfaces()
{
    return registry.interfaces;
}

usb_intf_details_t *usb_dev_find_intf(std::uint16_t id)
{
    return find_if([=](const usb_intf_details_t &each) { return each.id == id; });
}

usb_intf_details_t *usb_dev_find_setting(unsigned interface_number, unsigned alternate)
{
    return find_if([=](const usb_intf_details_t &each) {
        return each.bInterfaceNumber == interface_number && each.bAlternateSetting == alternate;
    });
}

usb_reply usb_dev_dispatch_to_interfaces(const usb_setup &setup, usb_request_type type)
{
    for (const usb_intf_details_t &each : registry.interfaces) {
        if (usb_reply reply = each.config.handler ? each.config.handler(setup, type) : std::nullopt)
            return reply;
    }
    return std::nullopt;
}

// Class, subclass and protocol of the device are 0, since each interface has its own.
usb_bytes usb_dev_device_descriptor()
{
    const usb_config_record &ids = registry.record;
    auto string = [](std::uint8_t index) {
        return low(registry.usb2StringTable[index - 1].empty() ? 0 : index);
    };
    return descriptor(usb_device_descriptor,
                      {low(usb_version), high(usb_version), 0, 0, 0, usb_control_packet_size,
                       low(ids.vendor_id), high(ids.vendor_id), low(ids.product_id),
                       high(ids.product_id), low(bcdDevice), high(bcdDevice), string(1), string(2),
                       string(3), configurations});
}

usb_bytes usb_dev_qualifier_descriptor()
{
    return descriptor(usb_qualifier_descriptor, {low(usb_version), high(usb_version), 0, 0, 0,
                                                 usb_control_packet_size, configurations, 0});
}

usb_bytes usb_dev_build_config_descriptor(std::uint16_t bulk_max_packet)
{
    usb_bytes whole = descriptor(
        usb_configuration_descriptor,
        {0, 0, registry.next_interface, configuration_value, no_string, self_powered, max_power});
    for (unsigned number = 0; number < registry.next_interface; ++number) {
        for (unsigned alternate = 0;
             const usb_intf_details_t *setting = usb_dev_find_setting(number, alternate);
             ++alternate)
            append_setting(whole, *setting, bulk_max_packet);
    }
    // The total length, for which the two zeros have kept the place.
    whole[2] = low(whole.size());
    whole[3] = high(whole.size());
    return whole;
}

usb_bytes usb_dev_string_descriptor(unsigned index)
{
    if (index == 0)
        return descriptor(usb_string_descriptor,
                          {low(registry.record.language_id), high(registry.record.language_id)});
    bool is_known =
        index <= registry.usb2StringTable.size() && !registry.usb2StringTable[index - 1].empty();
    std::string text = is_known ? registry.usb2StringTable[index - 1].substr(0, longest_string)
                                : "BAD STRING Index";
    usb_bytes utf16;
    for (char ch : text)
        utf16.insert(utf16.end(), {low(ch), 0});
    return descriptor(usb_string_descriptor, utf16);
}
