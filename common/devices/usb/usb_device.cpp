// usb_device.cpp: the device thread, which does all of the controller's interrupt work.
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/observer/observer.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/usb/usb_device_private.h"
#include "common/devices/usb/usb_endpoints.h"
#include "common/devices/usb/usb_interfaces.h"
#include "common/devices/usb/usb_log.h"
#include "common/devices/usb/usb_registers.h"
#include "common/devices/usb/usb_writes.h"
#include "common/system/power/erp_mgr.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t write_watchdog_ticks = 30000;  // five minutes
constexpr std::uint32_t restart_ticks = 102;           // long enough for any host to notice
constexpr std::uint16_t self_powered = 1;              // bit 0 of usb_status_device

// The power driver requests NAK mode and its exit, or that the port turns off and on, and the
// device thread answers with the acknowledgement.
enum device_event : std::uint32_t {
    EVENT_USB_IRQ = 0x0001,
    EVENT_WRITE_TIMER = 0x0002,
    EVENT_NAK_REQ = 0x0010,
    EVENT_NAK_ACK = 0x0020,
    EVENT_NAK_EXIT = 0x0040,
    EVENT_NAK_EXIT_ACK = 0x0080,
    EVENT_NAK_ACTIVE = 0x0100,  // as long as NAK mode lasts
    EVENT_TURNON_REQ = 0x0200,
    EVENT_TURNON_ACK = 0x0400,
    EVENT_TURNOFF_REQ = 0x0800,
    EVENT_TURNOFF_ACK = 0x1000,
    EVENT_TURNED_OFF = 0x2000,  // for a debugger: as long as the port is turned off
};

struct usb_dev_subject_t : Subject_t {
    usb_dev_event event{};
    std::uint32_t value = 0;
};

struct {
    tx_mutex lock{.name = "intf storage", .inherit = true};
    tx_event_flags events;
    tx_thread thread;
    tx_timer write_timer;
    bool is_open = false;
    bool is_plugged = false;
    bool restart_is_requested = false;
    // Tells usb_dev_start() to leave NAK mode. usb_dev_request_nak_exit() reads EVENT_NAK_ACTIVE,
    // which stays set until the device thread has done so.
    bool is_in_nak_mode = false;
} port;

usb_dev_subject_t &subject()
{
    static usb_dev_subject_t events;
    subject_init_once(&events, USB_DEV_SUBJECT_EVENT_ID);
    return events;
}

void post(std::uint32_t events)
{
    tx_status status = tx_event_flags_set(port.events, events, TX_OR);
    DBG_ASSERT(status == TX_SUCCESS);
}

std::uint32_t wait_for(std::uint32_t events)
{
    std::uint32_t got;
    tx_status status = tx_event_flags_get(port.events, events, TX_OR_CLEAR, &got, TX_WAIT_FOREVER);
    DBG_ASSERT(status == TX_SUCCESS);
    return got & events;
}

void withdraw(std::uint32_t events)
{
    tx_event_flags_set(port.events, ~events, TX_AND);
}

void on_interrupt(std::uint32_t)
{
    irq_disable(usb_dc_irq());
    post(EVENT_USB_IRQ);
}

// --- in the device thread

void usb2CheckUnplugged()
{
    if (usb_dev_cable_connected() == port.is_plugged)
        return;
    port.is_plugged = !port.is_plugged;
    USB_LOG(LOG_INFO,
            port.is_plugged ? "USB_usbdevice: %s - usb plugged\n"
                            : "USB_usbdevice: %s - usb unplugged\n",
            __func__);
    usb_dev_notify(port.is_plugged ? usb_event_plugged : usb_event_unplugged, port.is_plugged);
}

void usb2ResetBus()
{
    pwr_mgr_request_state(pwr_mgr_full_wake);
    usb_dev_stop();
    tx_thread_sleep(restart_ticks);
    USB_LOG(LOG_NOTICE, "%s - Start USB bus.\n", __func__);
    usb_dev_start();
    port.restart_is_requested = false;
}

void serve_interrupt()
{
    bool restarts;
    {
        mutex_guard guard{port.lock};
        usb_dc_isr();
        usb2CheckUnplugged();
        restarts = port.restart_is_requested;
    }
    if (restarts)
        usb2ResetBus();
    irq_enable(usb_dc_irq());
}

void usb_dev_nak_enter()
{
    mutex_guard guard{port.lock};
    irq_disable(usb_dc_irq());
    port.is_in_nak_mode = true;
    // At the lowest level the receives stay primed: the first packet wakes the port.
    if (usbd_pwr_level_not_lowest()) {
        usb_write(ENDPTNAK, ~0u);
        usb_dc_park_transfers();
    }
}

void usb_dev_nak_leave()
{
    usb_write_bits(USBINTR, usbsts_nak, false);
    usb_write(ENDPTNAKEN, 0);
    usb_dc_resubmit_parked();
    port.is_in_nak_mode = false;
}

void usb_dev_run()
{
    if (port.is_in_nak_mode)
        usb_dev_nak_leave();
    else
        usb_dc_set_running(true);
}

void usb2Device_NAK_mode()
{
    USB_LOG(LOG_DEBUG, "USB_usbdevice: %s: EVENT_NAK_REQ\n", __func__);
    usb_dev_nak_enter();
    withdraw(EVENT_NAK_EXIT | EVENT_NAK_EXIT_ACK);
    post(EVENT_NAK_ACK | EVENT_NAK_ACTIVE);
    wait_for(EVENT_NAK_EXIT);

    USB_LOG(LOG_DEBUG, "USB_usbdevice: %s: EVENT_NAK_EXIT\n", __func__);
    irq_disable(usb_dc_irq());
    usb_dc_take_irq_back();
    usb_dev_start();
    withdraw(EVENT_NAK_ACTIVE);
    post(EVENT_NAK_EXIT_ACK);
}

void usb2Device_turn_off_mode()
{
    USB_LOG(LOG_DEBUG, "USB_usbdevice: %s: EVENT_TURNOFF_REQ\n", __func__);
    usb_dev_stop();
    post(EVENT_TURNOFF_ACK | EVENT_TURNED_OFF);
    wait_for(EVENT_TURNON_REQ);

    USB_LOG(LOG_DEBUG, "USB_usbdevice: %s: EVENT_TURNON_REQ\n", __func__);
    usb_dev_start();
    withdraw(EVENT_TURNED_OFF);
    post(EVENT_TURNON_ACK);
}

void run_device_thread(std::uintptr_t)
{
    SysWaitForInit();
    tx_timer_create(
        port.write_timer, "writeTimer", [](std::uintptr_t) { post(EVENT_WRITE_TIMER); }, 0,
        write_watchdog_ticks, write_watchdog_ticks, true);
    usb_dev_start();
    for (;;) {
        std::uint32_t events =
            wait_for(EVENT_USB_IRQ | EVENT_WRITE_TIMER | EVENT_NAK_REQ | EVENT_TURNOFF_REQ);
        if (events & EVENT_USB_IRQ)
            serve_interrupt();
        if (events & EVENT_WRITE_TIMER)
            usb_dev_write_watchdog();
        if (events & EVENT_NAK_REQ)
            usb2Device_NAK_mode();
        if (events & EVENT_TURNOFF_REQ)
            usb2Device_turn_off_mode();
    }
}

// --- the start

bool failed(unsigned error, const char *what)
{
    if (error != 0)
        USB_LOG(LOG_ERR, "USB_usbdevice: \nUSB Device %s. Error: 0x%X\n", what, error);
    return error != 0;
}

int usb_dev_controller_open()
{
    mutex_guard guard{port.lock};
    if (failed(tx_event_flags_create(port.events, "USBDevice"),
               "tx_event_flags_create USBDevice failed") ||
        failed(usb_dc_open(0, on_interrupt), "Initialization failed") ||
        failed(usb_dc_add_service(USB_SERVICE_EPO, usb_dev_ep0_service),
               "Service Registration failed for USB_SERVICE_EPO") ||
        failed(usb_dc_add_service(USB_SERVICE_BUS_RESET, usb_dev_bus_reset_service),
               "Service Registration failed for USB_SERVICE_BUS_RESET") ||
        failed(usb_dc_add_service(USB_SERVICE_SPEED_DETECTION, usb_dev_speed_service),
               "Service Registration failed for USB_SERVICE_SPEED_DETECTION"))
        return -1;
    for (std::uint8_t endpoint = 1; endpoint < usb_dc_endpoints; ++endpoint)
        usb_dc_add_service(endpoint, usb_dev_bulk_service);
    usb_dev_apply_speed_choice();
    usb_dc_set_status(usb_status_device, self_powered);
    port.is_open = true;
    tx_status status = threads_start(port.thread, "USB2PrtDeviceThread", run_device_thread,
                                     {.stack_size = 2048, .priority = 1});
    return failed(status, "tx_thread_create USB2PrtDeviceThread failed") ? -1 : 0;
}

}  // namespace

int usb_device_init()
{
    logger_register_submodule(LOG_USB_DEVICE, 0, "usb");
    usb_device_configure();
    if (usb_dev_controller_open() != 0) {
        USB_LOG(LOG_ERR, "USB_DEV: \nusb_device_init usb_dev_init failure\n");
        return -1;
    }
    usb_register_acl_commands();
    usb_dev_pwr_init();
    erp_mgr_add_port(usb_dev_cable_connected);
    return 0;
}

tx_mutex &usb_lock()
{
    return port.lock;
}

int usb_dev_start()
{
    mutex_guard guard{port.lock};
    if (!port.is_open)
        return -1;
    usb_dev_run();
    irq_enable(usb_dc_irq());
    return 0;
}

int usb_dev_stop()
{
    mutex_guard guard{port.lock};
    if (!port.is_open)
        return -1;
    usb_dc_set_running(false);
    usb_dev_cancel_all();
    irq_disable(usb_dc_irq());
    usb2CheckUnplugged();
    return 0;
}

bool usb_dev_cable_connected()
{
    return port.is_open && usb_read(PORTSC1) & portsc_connected;
}

void usb_dev_request_bus_restart()
{
    port.restart_is_requested = true;
    post(EVENT_USB_IRQ);
}

// --- power

void usb_dev_request_nak_mode()
{
    post(EVENT_NAK_REQ);
    wait_for(EVENT_NAK_ACK);
}

void usb_dev_request_nak_exit()
{
    irq_disable(usb_dc_irq());  // or the wake handler could end the mode meanwhile
    std::uint32_t events;
    if (tx_event_flags_get(port.events, EVENT_NAK_ACTIVE, TX_OR, &events, TX_NO_WAIT) !=
        TX_SUCCESS) {
        USB_LOG(LOG_DEBUG, "USB_usbdevice: %s: no EVENT_NAK_ACTIVE\n", __func__);
        irq_enable(usb_dc_irq());
        return;
    }
    post(EVENT_NAK_EXIT);
    wait_for(EVENT_NAK_EXIT_ACK);
}

void usb_dev_nak_wake()
{
    irq_disable(usb_dc_irq());
    post(EVENT_NAK_EXIT);
}

void usb_dev_request_turn_off()
{
    post(EVENT_TURNOFF_REQ);
    wait_for(EVENT_TURNOFF_ACK);
}

void usb_dev_request_turn_on()
{
    post(EVENT_TURNON_REQ);
    wait_for(EVENT_TURNON_ACK);
}

// --- observers

void usb_dev_notify(usb_dev_event event, std::uint32_t value)
{
    subject().event = event;
    subject().value = value;
    subject_notify(&subject());
}

void usb_dev_attach_observer(Observer_t *observer)
{
    subject_attach(&subject(), observer);
}

void usb_dev_detach_observer(Observer_t *observer)
{
    subject_detach(&subject(), observer);
}

usb_dev_event usb_dev_get_event(const Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, usb_dev_subject_t, subject_observer_oid_key, USB_DEV_SUBJECT_EVENT_ID);
    return static_cast<const usb_dev_subject_t *>(s)->event;
}

std::uint32_t usb_dev_get_value(const Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, usb_dev_subject_t, subject_observer_oid_key, USB_DEV_SUBJECT_EVENT_ID);
    return static_cast<const usb_dev_subject_t *>(s)->value;
}
