// usb_power.cpp: the power driver "usbd".
//
// At the reduced level all endpoints answer with NAK, and the first NAK wakes the port. At the
// lowest level the receives stay primed, and the first packet does.
#include "common/devices/usb/usb_device_private.h"
#include "common/devices/usb/usb_interfaces.h"
#include "common/devices/usb/usb_phy.h"
#include "common/devices/usb/usb_registers.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr std::uint32_t awake_ms = 500;  // time for the host to repeat its request

struct {
    int driver;
    std::uint8_t level = pwr_mgr_on_e;
    std::uint8_t target = pwr_mgr_on_e;
} usbd;

void on_wake_interrupt(std::uint32_t)
{
    usb_dev_nak_wake();
    pwr_mgr_request_state(pwr_mgr_io_wake(awake_ms));
}

// Leaves out the interrupt endpoints, which a host polls all the time.
void enable_nak_interrupts()
{
    std::uint32_t endpoints = ~0u;
    for (const usb_intf_details_t &interface : usb_dev_interfaces()) {
        if (interface.IntNum != 0)
            endpoints &= ~(1u << (16 + interface.IntNum));  // the IN direction
    }
    usb_write(ENDPTNAKEN, endpoints);
    usb_write_bits(USBINTR, usbsts_nak, true);
}

void go_to_sleep()
{
    usb_dev_request_nak_mode();
    if (usbd_pwr_level_not_lowest())
        enable_nak_interrupts();
    unsigned irq = usb_dc_irq();
    irq_detach_handler(irq);
    irq_attach_handler(irq, irq_unvectored, on_wake_interrupt, 0);
    irq_enable(irq);
}

void come_back()
{
    if (usbd.level == pwr_mgr_off_e) {
        usb_phy_power_up("device");
        usb_dev_request_turn_on();
        return;
    }
    if (usb_read(USBSTS) & usb_read(USBINTR))  // the host has asked for something
        pwr_mgr_request_state(pwr_mgr_io_wake(awake_ms));
    usb_dev_request_nak_exit();
}

int change_level(std::uint8_t level, std::uint8_t)
{
    if (level != usbd.level) {
        usbd.target = level;
        if (usbd.level != pwr_mgr_on_e)
            come_back();
        usbd.level = pwr_mgr_on_e;
        if (level == pwr_mgr_off_e) {
            usb_dev_request_turn_off();
            usb_phy_power_down("device");
        } else if (level != pwr_mgr_on_e) {
            go_to_sleep();
        }
        usbd.level = level;
    }
    pwr_mgr_followed(usbd.driver, level);
    return pwr_mgr_accepted;
}

}  // namespace

void usb_dev_pwr_init()
{
    usbd.driver = pwr_mgr_register_driver("usbd", change_level, pwr_group_usb);
    pwr_mgr_set_driver_mode("usbd", pwr_mgr_lowest_power_e);
}

bool usbd_pwr_level_not_lowest()
{
    return usbd.level != pwr_mgr_lowest_power_e && usbd.target != pwr_mgr_lowest_power_e;
}
