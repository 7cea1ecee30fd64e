// usb_functions.cpp: what the port offers: a printer, a scanner, the web server, and IPP as the
// second setting of each of the three.
#include "common/base/bytes/byte_reader.h"
#include "common/base/debug/assert.h"
#include "common/devices/usb/usb_device_private.h"
#include "common/devices/usb/usb_endpoints.h"
#include "common/devices/usb/usb_interfaces.h"
#include "common/devices/usb/usb_log.h"
#include "common/devices/usb/usb_writes.h"
#include "common/settings/nvram/stored_record.h"

namespace {

struct speed_record {
    std::uint8_t speed = USB_SPEED_HIGH1;
};

struct ipp_record {
    std::uint32_t ipp_usb_enable = 1;
};

struct {
    stored_record<speed_record> speed;
    stored_record<ipp_record> ipp;
    bool forces_full_speed = false;  // as the setting was at the start
    usb_handle usb_scan_handle = nullptr;
} functions;

// --- requests

// The id begins with its length, in two bytes.
usb_bytes device_id()
{
    const char *id;
    plat_get_1284_device_id(&id);
    std::uint16_t length = byte_reader{as_byte_span({id, 2})}.be16();
    return {id, id + length};
}

usb_reply answer_printer_request(const usb_setup &setup, usb_request_type type)
{
    constexpr std::uint8_t selected_without_error = 0x18;
    // The interface with setting 0, which is no printer.
    constexpr std::uint16_t http_interface_index = usb_id_http << 8;

    // Both vendor requests ask whether data for the host is waiting.
    if (type == usb_request_type::vendor_request && setup.is_to_host() &&
        (setup.bRequest == 1 || (setup.bRequest == 0 && setup.wValue == 0)))
        return usb_bytes{usb_dev_intf_has_in_data(usb_id_printer)};
    bool wants_data = setup.bRequest != usb_soft_reset;
    if (type != usb_request_type::class_request || setup.is_to_host() != wants_data)
        return std::nullopt;
    if (setup.bRequest == usb_get_device_id && setup.wIndex != http_interface_index)
        return device_id();
    if (setup.bRequest == usb_get_port_status)
        return usb_bytes{selected_without_error};
    if (setup.bRequest != usb_soft_reset)
        return std::nullopt;
    usb_dev_reset_intf(*usb_dev_find_intf(usb_id_printer));
    return usb_bytes{};
}

// The device information descriptor of IPP over USB: its length and type, four fixed bytes, what
// the device does in 16 bits, and two zeros.
usb_reply answer_ipp_request(const usb_setup &, usb_request_type type)
{
    if (type != usb_request_type::class_descriptor)
        return std::nullopt;
    constexpr std::uint8_t prints = 1 << 0, scans = 1 << 1, serves_http = 1 << 4;
    return usb_bytes{10, usb_class_descriptor, 1, 1, 0, 4, prints | scans | serves_http, 0, 0, 0};
}

// --- interfaces. Class 7 is the printer's, where protocol 2 is bidirectional, and 4 IPP over USB.
// 0xFF is a vendor's own.

constexpr usb_intf_config_t printer_interface{.bInterfaceClass = 7,
                                              .bInterfaceSubClass = 1,
                                              .bInterfaceProtocol = 2,
                                              .name = "Printer",
                                              .handler = answer_printer_request};
constexpr usb_intf_config_t scan_interface{.has_interrupt_in = true,
                                           .bInterfaceClass = 0xFF,
                                           .bInterfaceSubClass = 0xFF,
                                           .bInterfaceProtocol = 0xFF,
                                           .name = "Scan",
                                           .no_zero_length = true};
constexpr usb_intf_config_t http_interface{
    .bInterfaceClass = 0xFF, .bInterfaceSubClass = 1, .bInterfaceProtocol = 1, .name = "EWS"};
constexpr usb_intf_config_t ipp_interface{.bInterfaceClass = 7,
                                          .bInterfaceSubClass = 1,
                                          .bInterfaceProtocol = 4,
                                          .name = "Printer",
                                          .handler = answer_ipp_request};

constexpr struct {
    usb_interface_id base, alternate;
} ipp_alternates[] = {
    {usb_id_printer, usb_id_ipp_a}, {usb_id_scan, usb_id_ipp_b}, {usb_id_http, usb_id_ipp_d}};

// Opens an interface if `result` says that it was added. Returns null after a failure.
usb_handle open_added(int result, usb_interface_id id, const char *module, const char *caller)
{
    usb_handle handle = nullptr;
    if (result != 0)
        USB_LOG(LOG_ERR, "%s: \nUSB usbDevInterfaceAdd failed for %s\n", module, caller);
    else if (usbDevOpen(&handle, id) != 0)
        USB_LOG(LOG_ERR, "%s: \nUSB usbDevOpen failed for %s\n", module, caller);
    if (!handle)
        USB_LOG(LOG_ERR, "USB_DEV: \nusb_device_init %s failure\n", caller);
    return handle;
}

void usb_prtdevice_init()
{
    plat_build_1284_device_id();
    if (usb_handle handle = open_added(usbDevInterfaceAdd(usb_id_printer, printer_interface),
                                       usb_id_printer, "USB_print", __func__))
        usb_dev_create_pipe(handle, e_Print);
}

void usb_scandevice_init()
{
    functions.usb_scan_handle = open_added(usbDevInterfaceAdd(usb_id_scan, scan_interface),
                                           usb_id_scan, "USB_scan", __func__);
    if (functions.usb_scan_handle)
        usb_dev_create_pipe(functions.usb_scan_handle, e_Scan);
}

void usb_httpdevice_init()
{
    open_added(usbDevInterfaceAdd(usb_id_http, http_interface), usb_id_http, "USB_http", __func__);
}

void usb_ippdevice_init()
{
    functions.ipp.open("IPP ", 3);
    USB_LOG(LOG_DEBUG, "USB_IPP: usb_ippdevice_init %d == ipp_usb_enable \n",
            functions.ipp->ipp_usb_enable);
    if (!functions.ipp->ipp_usb_enable)
        return;
    for (auto [base, alternate] : ipp_alternates) {
        if (!open_added(usb_dev_alternate_add(alternate, ipp_interface, base), alternate, "USB_IPP",
                        __func__))
            return;
    }
}

usb_config_record product_identity()
{
    usb_config_record record;
    const char *manufacturer, *product, *serial_number;
    plat_get_usb_vid(&record.vendor_id);
    plat_get_usb_pid(&record.product_id);
    plat_get_usb_langid(&record.language_id);
    plat_get_manufacturer(&manufacturer);
    plat_get_model_name(&product);
    plat_get_serial_number(&serial_number);
    record.manufacturer = manufacturer;
    record.product = product;
    record.serial_number = serial_number;
    return record;
}

}  // namespace

void usb_device_configure()
{
    functions.speed.open("USB ", 2);
    functions.forces_full_speed = functions.speed->speed != USB_SPEED_HIGH1;
    usb_dev_set_config(product_identity());
    usb_prtdevice_init();
    usb_scandevice_init();
    if (usb_device_offers_http()) {
        usb_httpdevice_init();
        usb_ippdevice_init();
    }
}

bool usb_device_forces_full_speed()
{
    return functions.forces_full_speed;
}

int usb_device_get_speed(std::uint8_t *speed)
{
    *speed = functions.speed->speed;
    return 0;
}

int usb_device_set_speed(std::uint8_t speed)
{
    return speed > USB_SPEED_FULL1
               ? -1
               : functions.speed.change([=](speed_record &record) { record.speed = speed; });
}

int usb_ippdevice_set_enable(const std::uint32_t *enable)
{
    if (*enable > 1 || !usb_device_offers_http())
        return -1;
    return functions.ipp.change([=](ipp_record &record) { record.ipp_usb_enable = *enable; });
}

usb_handle usb_http_get_handle(unsigned id)
{
    return id == usb_id_http ? usb_dev_find_intf(id) : nullptr;
}

usb_handle usb_ipp_get_handle(unsigned id)
{
    usb_handle handle = usb_dev_find_intf(id);
    return handle && handle->bAlternateSetting != 0 ? handle : nullptr;
}

int usb_scan_write_status(void *buffer, std::uint32_t size, std::uint32_t timeout)
{
    DBG_ASSERT_TEXT("usb_scan_handle", functions.usb_scan_handle);
    return usb_dev_intf_write_status(functions.usb_scan_handle, buffer, size, timeout);
}
