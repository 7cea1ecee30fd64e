#include "common/devices/usb/usb_dc.h"

#include <array>
#include <utility>

#include "common/devices/config/usb_config.h"
#include "common/devices/usb/usb_dc_private.h"
#include "common/devices/usb/usb_log.h"
#include "kits/board/bus.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr unsigned vector_slot = 3;
constexpr std::uint32_t stopping_ticks = 2;
constexpr std::uint32_t device_mode_without_lockout = 0x0A;
constexpr std::uint32_t burst_sizes = 8 << 8 | 8;  // words, in either direction
// Parts of DEVICEADDR: where the address begins, and a bit that delays it until the status stage
// ends.
constexpr unsigned address_shift = 25;
constexpr std::uint32_t address_after_status_stage = 1 << 24;
constexpr std::uint16_t test_packet_selector = 0x0400;  // as in wIndex, whose high byte counts

// USB 2.0, section 7.1.20.
constexpr std::uint8_t test_packet[53] = {
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0xAA, 0xAA, 0xAA, 0xAA, 0xAA,
    0xAA, 0xAA, 0xAA, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xEE, 0xFE, 0xFF, 0xFF,
    0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x7F, 0xBF, 0xDF, 0xEF, 0xF7,
    0xFB, 0xFD, 0xFC, 0x7E, 0xBF, 0xDF, 0xEF, 0xF7, 0xFB, 0xFD, 0x7E};

struct usb_dc_state_t {
    std::uint32_t registers = 0;
    unsigned endpoints = 0;
    irq_handler_t irq_handler = nullptr;
    bool is_running = false;
    std::array<usb_dc_service, usb_service_types> services{};
    std::array<std::uint16_t, usb_status_device + 1> status{};  // by component
    std::uint16_t state_before_suspend = usb_state_initial;
    std::uint16_t error_count = 0;  // for a debugger
} dc;

std::uint16_t &device_state = dc.status[usb_status_device_state];

void set_port_bits(std::uint32_t mask, std::uint32_t value)
{
    usb_write(PORTSC1, (usb_read(PORTSC1) & ~(mask | portsc_change_flags)) | value);
}

bool is_busy(unsigned endpoint, usb_direction direction)
{
    return (usb_read(ENDPTPRIME) | usb_read(ENDPTSTATUS)) & usb_dc_half(1u << endpoint, direction);
}

void init_chip()
{
    usb_write_bits(USBCMD, usbcmd_run, false);
    tx_thread_sleep(stopping_ticks);
    usb_write(USBCMD, usbcmd_reset);
    while (usb_read(USBCMD) & usbcmd_reset) {
    }
    usb_write(USBMODE, device_mode_without_lockout);
    usb_write(ENDPTSETUPSTAT, 0);  // clears nothing; why it is written isn't known
    for (unsigned endpoint = 0; endpoint < dc.endpoints; ++endpoint) {
        for (usb_direction direction : {usb_out, usb_in}) {
            std::uint32_t head = usb_dc_queue_head(endpoint, direction);
            bus_write32(head + dqh_capabilities,
                        usb_control_packet_size << 16 | dqh_interrupt_on_setup);
            bus_write32(head + dqh_next, dtd_terminate);
        }
    }
    usb_write(ENDPOINTLISTADDR, DRIVER_MEMORY);
    if (bus_read32(asic_usb_op_base(0, 0) + HCSPARAMS) & hcsparams_port_power)
        usb_write(PORTSC1, usb_read(PORTSC1));  // clears the flags of changes that are set
    usb_dc_init_transfers();
    usb_write(ENDPTCTRL0, usb_dc_both_halves(endptctrl_toggle_reset));
    usb_write(USBINTR, usbsts_transfer | usbsts_error | usbsts_port_change | usbsts_bus_reset |
                           usbsts_suspend);
    device_state = usb_state_initial;
    usb_write(BURSTSIZE, burst_sizes);
    usb_write(USBCMD, dc.is_running ? usbcmd_run : 0);
}

// The service hears of the reset before the endpoints are cleared, and again afterwards.
void handle_bus_reset()
{
    usb_dc_notify_service({USB_SERVICE_BUS_RESET});
    usb_write(DEVICEADDR, 0);
    usb_write(ENDPTSETUPSTAT, usb_read(ENDPTSETUPSTAT));
    usb_write(ENDPTCOMPLETE, usb_read(ENDPTCOMPLETE));
    while (usb_read(ENDPTPRIME) != 0) {
    }
    usb_write(ENDPTFLUSH, ~0u);
    for (unsigned endpoint = 0; endpoint < dc.endpoints; ++endpoint)
        usb_write_bits(ENDPTCTRL(endpoint), usb_dc_both_halves(endptctrl_stall), false);

    // All of this had to be done before the host ends the reset. If it wasn't, the host must start
    // again.
    if (!(usb_read(PORTSC1) & portsc_in_reset))
        return init_chip();
    device_state = usb_state_powered;
    usb_dc_notify_service({USB_SERVICE_BUS_RESET});
}

void suspend(usb_service_type service)
{
    if (device_state != usb_state_suspended)
        dc.state_before_suspend = std::exchange(device_state, usb_state_suspended);
    usb_dc_notify_service({service});
}

void handle_port_change()
{
    std::uint32_t port = usb_read(PORTSC1);
    if (!(port & portsc_in_reset))
        usb_dc_notify_service(
            {.type = USB_SERVICE_SPEED_DETECTION,
             .length = port & portsc_high_speed ? usb_high_speed : usb_full_speed});
    if (port & portsc_suspended) {
        suspend(USB_SERVICE_SUSPEND);
    } else if (device_state == usb_state_suspended) {
        device_state = dc.state_before_suspend;
        usb_dc_notify_service({USB_SERVICE_RESUME});
        return;
    }
    // A port that has just been suspended gets this state too: only the suspend interrupt, which
    // usb_dc_isr() handles last, leaves the device in usb_state_suspended.
    device_state = usb_state_default;
}

void handle_transfers()
{
    USB_LOG(LOG_DEBUG, "USB: xfer complete\n");
    if (usb_read(ENDPTSETUPSTAT) & 1)
        usb_dc_notify_service({.type = USB_SERVICE_EPO, .is_setup = true, .length = 8});
    usb_dc_complete_transfers();
}

void enter_test_mode(std::uint16_t selector)
{
    constexpr std::uint32_t port_test_control = 0xF << 16;
    usb_dc_reset_toggle(0, usb_in);
    if (selector == test_packet_selector)
        usb_dc_send(0, test_packet, sizeof test_packet);
    set_port_bits(port_test_control, selector << 8 & port_test_control);
}

bool is_halted(unsigned endpoint, usb_direction direction)
{
    return usb_read(ENDPTCTRL(endpoint)) & usb_dc_half(endptctrl_stall, direction);
}

void set_halt(unsigned endpoint, usb_direction direction, bool halts)
{
    usb_write_bits(ENDPTCTRL(endpoint), usb_dc_half(endptctrl_stall, direction), halts);
    if (!halts)
        usb_dc_reset_toggle(endpoint, direction);
}

bool is_stored(std::uint8_t component)
{
    return component >= usb_status_device_state && component <= usb_status_device;
}

}  // namespace

std::uint32_t usb_read(usb_register which)
{
    return bus_read32(dc.registers + which);
}

void usb_write(usb_register which, std::uint32_t value)
{
    bus_write32(dc.registers + which, value);
}

void usb_write_bits(usb_register which, std::uint32_t mask, bool are_set)
{
    bus_write_bits(dc.registers + which, mask, are_set ? mask : 0);
}

usb_dc_result usb_dc_open(unsigned device_number, irq_handler_t handler)
{
    if (device_number != 0)
        return usb_dc_bad_device;
    std::uint32_t capabilities = asic_usb_op_base(0, 0);
    dc.registers = capabilities + (bus_read32(capabilities + CAPLENGTH) & 0xFF);
    dc.endpoints = bus_read32(capabilities + DCCPARAMS) & dccparams_endpoints;
    dc.irq_handler = handler;
    irq_attach_handler(usb_dc_irq(), vector_slot, handler, 0);
    init_chip();
    return usb_dc_ok;
}

unsigned usb_dc_irq()
{
    return asic_usb_irq(0, 0);
}

void usb_dc_take_irq_back()
{
    irq_detach_handler(usb_dc_irq());
    irq_attach_handler(usb_dc_irq(), vector_slot, dc.irq_handler, 0);
}

void usb_dc_set_running(bool is_running)
{
    dc.is_running = is_running;
    usb_write_bits(USBCMD, usbcmd_run, is_running);
}

void usb_dc_isr()
{
    while (std::uint32_t status = usb_read(USBSTS) & usb_read(USBINTR)) {
        usb_write(USBSTS, status);
        if (status & usbsts_bus_reset)
            handle_bus_reset();
        if (status & usbsts_port_change)
            handle_port_change();
        if (status & usbsts_error)
            ++dc.error_count;
        if (status & usbsts_transfer)
            handle_transfers();
        if (status & usbsts_nak) {
            std::uint32_t endpoints = usb_read(ENDPTNAK);
            usb_write(ENDPTNAK, endpoints);
            usb_dc_notify_service({.type = USB_SERVICE_NAK, .length = endpoints >> 16});
        }
        if (status & usbsts_suspend)
            return suspend(USB_SERVICE_SLEEP_IRQ);
    }
}

// --- services

usb_dc_result usb_dc_add_service(std::uint8_t type, usb_dc_service service)
{
    if (dc.services.at(type))
        return usb_dc_service_exists;
    dc.services[type] = service;
    return usb_dc_ok;
}

usb_dc_result usb_dc_notify_service(const usb_dc_event &event)
{
    if (!dc.services.at(event.type))
        return usb_dc_no_service;
    dc.services[event.type](event);
    return usb_dc_ok;
}

// --- status

usb_dc_result usb_dc_get_status(std::uint8_t component, std::uint16_t *value)
{
    if (component & usb_status_halt)
        *value = is_halted(component & usb_address_number, usb_direction_of(component));
    else if (is_stored(component))
        *value = dc.status[component];
    else
        return usb_dc_bad_component;
    return usb_dc_ok;
}

usb_dc_result usb_dc_set_status(std::uint8_t component, std::uint16_t value)
{
    if (component & usb_status_halt) {
        set_halt(component & usb_address_number, usb_direction_of(component), value != 0);
        return usb_dc_ok;
    }
    if (is_stored(component))
        dc.status[component] = value;
    switch (component) {
    case usb_status_address:
        usb_write(DEVICEADDR, std::uint32_t{value} << address_shift | address_after_status_stage);
        device_state = usb_state_addressed;
        return usb_dc_ok;
    case usb_status_test_mode:
        enter_test_mode(value);
        return usb_dc_ok;
    case usb_status_force_full_speed:
        set_port_bits(portsc_force_full_speed, portsc_force_full_speed);
        return usb_dc_ok;
    case usb_status_phy_low_power:
        set_port_bits(portsc_phy_low_power, portsc_phy_low_power);
        return usb_dc_ok;
    case usb_status_allow_high_speed:
        set_port_bits(portsc_force_full_speed, 0);
        return usb_dc_ok;
    default:
        return is_stored(component) ? usb_dc_ok : usb_dc_bad_component;
    }
}

// --- endpoints

usb_dc_result usb_dc_init_ep(unsigned endpoint, std::uint16_t max_packet, usb_direction direction,
                             usb_endpoint_type type, bool no_zero_length)
{
    if (is_busy(endpoint, direction))
        return usb_dc_init_busy;
    std::uint32_t options = type == usb_control ? dqh_interrupt_on_setup
                            : no_zero_length    ? dqh_no_zero_length
                                                : 0;
    bus_write32(usb_dc_queue_head(endpoint, direction) + dqh_capabilities,
                max_packet << 16 | options);
    usb_write_bits(
        ENDPTCTRL(endpoint),
        usb_dc_half(endptctrl_enable | endptctrl_toggle_reset | type << endptctrl_type_shift,
                    direction),
        true);
    return usb_dc_ok;
}

usb_dc_result usb_dc_deinit_ep(unsigned endpoint, usb_direction direction)
{
    if (is_busy(endpoint, direction))
        return usb_dc_deinit_busy;
    bus_write32(usb_dc_queue_head(endpoint, direction) + dqh_capabilities, 0);
    usb_write_bits(ENDPTCTRL(endpoint), usb_dc_half(0xFFFF, direction), false);
    return usb_dc_ok;
}

bool usb_dc_ep_is_enabled(unsigned endpoint, usb_direction direction)
{
    return endpoint == 0 ||
           usb_read(ENDPTCTRL(endpoint)) & usb_dc_half(endptctrl_enable, direction);
}

void usb_dc_set_zlt(unsigned endpoint, bool no_zero_length)
{
    bus_write_bits(usb_dc_queue_head(endpoint, usb_in) + dqh_capabilities, dqh_no_zero_length,
                   no_zero_length ? ~0u : 0);
}

void usb_dc_stall_ep(unsigned endpoint, usb_direction direction)
{
    usb_write_bits(ENDPTCTRL(endpoint),
                   endpoint == 0 ? usb_dc_both_halves(endptctrl_stall)
                                 : usb_dc_half(endptctrl_stall, direction),
                   true);
}

void usb_dc_reset_toggle(unsigned endpoint, usb_direction direction)
{
    usb_write_bits(ENDPTCTRL(endpoint), usb_dc_half(endptctrl_toggle_reset, direction), true);
}

void usb_dc_read_setup(unsigned endpoint, std::span<std::uint8_t, 8> packet)
{
    // First, so that a packet that overtakes this one is announced again.
    usb_write(ENDPTSETUPSTAT, 1u << endpoint);
    do {
        usb_write_bits(USBCMD, usbcmd_setup_tripwire, true);
        for (unsigned i = 0; i < packet.size(); ++i)
            packet[i] = bus_read8(usb_dc_queue_head(endpoint, usb_out) + dqh_setup + i);
    } while (!(usb_read(USBCMD) & usbcmd_setup_tripwire));
    usb_write_bits(USBCMD, usbcmd_setup_tripwire, false);
}
