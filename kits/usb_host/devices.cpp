// devices.cpp: finds out what is on the port, and tells the class drivers.
#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>

#include "kits/board/bus.h"
#include "kits/kernel/start.h"
#include "kits/usb_host/registers.h"
#include "kits/usb_host/usb_host_parts.h"
#include "machine/core/core.h"

namespace {

constexpr unsigned priority = 14;

enum port_event : std::uint32_t { attached, detached, woken };

constexpr std::uint8_t to_device = 0;  // a bmRequestType
constexpr std::uint8_t get_descriptor = 6, set_configuration = 9;
constexpr std::uint8_t device_type = 1, configuration_type = 2;

struct descriptor_kind {
    std::uint8_t type;
    std::size_t size;  // at least
};
constexpr descriptor_kind interface_kind{4, sizeof(rtu_interface_descriptor)};
constexpr descriptor_kind endpoint_kind{5, sizeof(rtu_endpoint_descriptor)};

struct {
    rtu_device_callback callback = nullptr;
    std::uint32_t base = 0;
    tx_thread thread;
    tx_queue events;
    std::uint32_t event_words[16];
    // Drivers may keep a device that has gone, so none is deleted.
    std::vector<std::unique_ptr<rtu_device>> devices;
    rtu_device *current = nullptr;
    unsigned changes_waiting = 0;  // arrivals and departures among the events
} host;

void report(port_event event)
{
    usb_host_interrupt([event] {
        if (event != woken)
            ++host.changes_waiting;
        tx_queue_send(host.events, &event, TX_NO_WAIT);
    });
}

// The device's pipes fail from now on, also when another one comes before the thread hears of it.
void report_change(bool is_there)
{
    if (host.current)
        host.current->is_there = false;
    report(is_there ? attached : detached);
}

// Fills `descriptor`, whose size says how much to read. Returns false if the device sends less.
bool read_descriptor(std::uint8_t type, std::vector<std::uint8_t> &descriptor)
{
    constexpr std::uint16_t language = 0;
    const auto type_and_index = static_cast<std::uint16_t>(type << 8);  // index 0
    const auto size = static_cast<std::uint16_t>(descriptor.size());
    return usb_host_control(usb_host_from_device, get_descriptor, type_and_index, language, size,
                            descriptor.data()) == size;
}

std::unique_ptr<rtu_device> enumerate()
{
    auto device = std::make_unique<rtu_device>();
    device->device_descriptor.resize(sizeof(rtu_device_descriptor));
    device->configuration.resize(sizeof(rtu_config_descriptor));
    if (!read_descriptor(device_type, device->device_descriptor) ||
        !read_descriptor(configuration_type, device->configuration))
        return nullptr;
    const std::size_t total = rtu_get_config_descriptor(device.get(), 0)->wTotalLength;
    device->configuration.resize(std::max(total, sizeof(rtu_config_descriptor)));
    // The device may tell another length now, by which find_descriptor() would leave the buffer.
    bool is_good = read_descriptor(configuration_type, device->configuration) &&
                   rtu_get_config_descriptor(device.get(), 0)->wTotalLength == total;
    return is_good ? std::move(device) : nullptr;
}

void tell_of_departure(rtu_device &device)
{
    device.is_there = false;
    for (rtu_device_callback callback : std::vector{device.callbacks})
        callback(&device, RTU_DEVICE_DETACHED);
}

void handle(port_event event)
{
    if (event == woken) {
        if (host.current && host.current->woken)
            host.current->woken();
        return;
    }
    if (rtu_device *gone = std::exchange(host.current, nullptr))
        tell_of_departure(*gone);
    --host.changes_waiting;
    // What has come may have gone meanwhile.
    if (host.changes_waiting > 0 || event == detached)
        return;
    std::unique_ptr<rtu_device> device = enumerate();
    if (!device)
        return;
    host.current = device.get();
    host.devices.push_back(std::move(device));
    if (!host.callback)
        return;
    host.current->callbacks.push_back(host.callback);
    host.callback(host.current, RTU_DEVICE_ATTACHED);
}

[[noreturn]] void run_host(std::uintptr_t)
{
    for (;;) {
        port_event event;
        if (tx_queue_receive(host.events, &event, TX_WAIT_FOREVER) == TX_SUCCESS)
            handle(event);
    }
}

// Finds the descriptor of the kind with that index, from 0, among those that follow `at` in the
// configuration. An interface's endpoints end where the next interface begins. Each descriptor
// begins with its length and its type. One that isn't whole ends the search.
const std::uint8_t *find_descriptor(const rtu_config_descriptor *config, const std::uint8_t *at,
                                    descriptor_kind kind, unsigned index)
{
    const std::uint8_t *end = reinterpret_cast<const std::uint8_t *>(config) + config->wTotalLength;
    for (at += at[0]; at + 2 <= end && at[0] >= 2 && at + at[0] <= end; at += at[0]) {
        if (at[1] == kind.type && at[0] >= kind.size) {
            if (index == 0)
                return at;
            --index;
        }
        if (kind.type == endpoint_kind.type && at[1] == interface_kind.type)
            break;
    }
    return nullptr;
}

// The configuration in whose buffer a descriptor lies, or null.
const rtu_config_descriptor *config_of(const void *part)
{
    for (const auto &device : host.devices) {
        const auto &bytes = device->configuration;
        if (!std::less{}(part, static_cast<const void *>(bytes.data())) &&
            std::less{}(part, static_cast<const void *>(bytes.data() + bytes.size())))
            return rtu_get_config_descriptor(device.get(), 0);
    }
    return nullptr;
}

// The port test that was chosen at the console stays.
void write_port(std::uint32_t bits)
{
    std::uint32_t address = host.base + portsc1;
    bus_write32(address, (bus_read32(address) & portsc1_test) | bits);
}

}  // namespace

// --- controllers

int rtu_ehci_start(std::uint32_t capability_base, unsigned, std::uint32_t)
{
    machine::usb_host_port *port = machine::usb_host_port::installed();
    if (host.base != 0 || !port)
        return RTU_ERROR_SYSTEM;
    host.base = capability_base;
    tx_queue_create(host.events, "usb_host", 1, host.event_words, sizeof host.event_words);
    tx_thread_start(host.thread, "usb_host", run_host, priority);
    port->start({.changed = report_change, .woken = [] { report(woken); }});
    return 0;
}

int rtu_host_suspend(unsigned index)
{
    if (index != 0 || host.base == 0)
        return RTU_ERROR_SYSTEM;
    write_port(portsc1_suspend);
    return 0;
}

int rtu_host_resume(unsigned index)
{
    if (index != 0 || host.base == 0)
        return RTU_ERROR_SYSTEM;
    write_port(portsc1_force_resume);
    return 0;
}

// --- devices

void RTURegisterCallback(rtu_device_callback callback)
{
    host.callback = callback;
}

const rtu_device_descriptor *rtu_get_device_descriptor(const rtu_device *device)
{
    return device
               ? reinterpret_cast<const rtu_device_descriptor *>(device->device_descriptor.data())
               : nullptr;
}

const rtu_config_descriptor *rtu_get_config_descriptor(const rtu_device *device, unsigned index)
{
    return device && index == 0
               ? reinterpret_cast<const rtu_config_descriptor *>(device->configuration.data())
               : nullptr;
}

const rtu_interface_descriptor *rtu_get_interface_descriptor(const rtu_config_descriptor *config,
                                                             unsigned index)
{
    return reinterpret_cast<const rtu_interface_descriptor *>(
        find_descriptor(config, &config->bLength, interface_kind, index));
}

const rtu_endpoint_descriptor *
rtu_get_endpoint_descriptor(const rtu_interface_descriptor *interface, unsigned index)
{
    const rtu_config_descriptor *config = config_of(interface);
    return config ? reinterpret_cast<const rtu_endpoint_descriptor *>(
                        find_descriptor(config, &interface->bLength, endpoint_kind, index))
                  : nullptr;
}

rtu_direction rtu_endpoint_direction(const rtu_endpoint_descriptor *endpoint)
{
    if (rtu_endpoint_type(endpoint) == RTU_TYPE_CONTROL)
        return RTU_CONTROL;
    return endpoint->bEndpointAddress & usb_host_from_device ? RTU_IN : RTU_OUT;
}

std::uint8_t rtu_endpoint_type(const rtu_endpoint_descriptor *endpoint)
{
    return endpoint->bmAttributes & 3;
}

int rtu_claim_interface(rtu_device *device, const rtu_config_descriptor *config,
                        const rtu_interface_descriptor *, rtu_device_callback callback)
{
    if (!device->is_there)
        return RTU_ERROR_DISCONNECTED;
    if (!device->is_configured) {
        int result = usb_host_control(to_device, set_configuration, config->bConfigurationValue, 0,
                                      0, nullptr);
        if (result < 0)
            return result;
        device->is_configured = true;
    }
    if (callback && std::ranges::find(device->callbacks, callback) == device->callbacks.end())
        device->callbacks.push_back(callback);
    return 0;
}

void RTUSetClientData(rtu_device *device, rtu_device_callback callback, void *data)
{
    device->client_data[callback] = data;
}

void *rtu_get_client_data(const rtu_device *device, rtu_device_callback callback)
{
    auto found = device->client_data.find(callback);
    return found == device->client_data.end() ? nullptr : found->second;
}

void rtu_set_remote_wakeup_callback(rtu_device *device, void (*callback)())
{
    device->woken = callback;
}
