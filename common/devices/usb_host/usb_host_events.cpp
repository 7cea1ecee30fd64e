// usb_host_events.cpp: the subject of the port's events.
#include "common/devices/config/usb_config.h"
#include "common/devices/usb_host/usb_host_app.h"
#include "common/devices/usb_host/usb_host_parts.h"
#include "kits/board/bus.h"
#include "kits/usb_host/registers.h"

namespace {

constexpr unsigned value_bit = 24;  // its meaning isn't known

usb_host_event_data_t host_event;

const usb_host_event_data_t &event_of(const Subject_t *s)
{
    VALIDATE_OBJECT_KEY(s, usb_host_event_data_t, subject_observer_oid_key, USB_HOST_EVENT_ID);
    return *static_cast<const usb_host_event_data_t *>(s);
}

std::uint8_t arrival_value()
{
    return bus_read32(usb_host_config().block_config->base + portsc1) >> value_bit & 1;
}

void notify(usb_host_sub_event_t sub_event, rtu_device *device, std::uint8_t value)
{
    host_event.event = USB_HOST_EVENT_DEVICE;
    host_event.sub_event = sub_event;
    host_event.device = device;
    host_event.value = value;
    subject_notify(&host_event);
}

}  // namespace

void usb_host_events_init()
{
    subject_init_once(&host_event, USB_HOST_EVENT_ID);
}

void usb_host_device_attached(rtu_device *device)
{
    notify(USB_HOST_ATTACHED, device, arrival_value());
}

void usb_host_device_removed(rtu_device *device)
{
    notify(USB_HOST_REMOVED, device, 0);
}

void usb_host_attach_observer(Observer_t *observer)
{
    subject_attach(&host_event, observer);
}

void usb_host_detach_observer(Observer_t *observer)
{
    subject_detach(&host_event, observer);
}

std::uint8_t usb_host_event_get_event(const Subject_t *subject)
{
    return event_of(subject).event;
}

std::uint8_t usb_host_event_get_sub_event(const Subject_t *subject)
{
    return event_of(subject).sub_event;
}

rtu_device *usb_host_event_get_device(const Subject_t *subject)
{
    return event_of(subject).device;
}

std::uint8_t usb_host_event_get_value(const Subject_t *subject)
{
    return event_of(subject).value;
}
