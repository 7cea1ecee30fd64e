/*
 * Offers the platform's identity and settings as OIDs. Templates wrap the plain getters and
 * setters in functions with the signature of OID callbacks, and each row of the table joins an OID
 * to its getter and, if it can be set, to its setter and test. The test comes before the setter,
 * which narrows the number without looking at it.
 */
#include "oem/brivan/common/platform/platform_oids.h"

#include <cstdio>

#include "common/devices/usb/usb_device.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "common/system/uuid/uuid.h"
#include "oem/brivan/common/platform/countries.h"

namespace {

// The getter is a template argument, so each one yields a function of its own that needs no
// context.
template <int (*get_text)(const char **)>
int get_string(oid_t, std::uint32_t, oid_reply &reply)
{
    const char *text;
    get_text(&text);
    return reply.put(std::string_view{text});
}

template <typename Number, int (*get_value)(Number *)>
int get_number(oid_t, std::uint32_t, oid_reply &reply)
{
    Number number;
    get_value(&number);
    // The braces make a type that could lose its value here, such as a signed one, fail to
    // compile.
    return reply.put(std::uint32_t{number});
}

// The OID's test has checked that the number fits.
template <typename Number, int (*set_value)(Number)>
int set_number(oid_t, std::uint32_t, const oid_value &value)
{
    return set_value(static_cast<Number>(value.number));
}

int test_country_code(oid_t, std::uint32_t, const oid_value &value)
{
    // The range comes first, because the cast keeps only the low byte: 0x141 would be looked up as
    // 0x41.
    return value.number <= 0xFF && country_find(static_cast<std::uint8_t>(value.number))
               ? 0
               : OID_ERROR;
}

int test_seconds(oid_t, std::uint32_t, const oid_value &value)
{
    // The setters take 16 bits, so 65536 would arrive as 0, which is refused too.
    return value.number >= 1 && value.number <= 0xFFFF ? 0 : OID_ERROR;
}

// The text of the device id, behind its length.
int get_1284_text(const char **text)
{
    // The id's buffer limits the length to 255, so its high byte is zero and a text read from
    // there would be empty.
    plat_get_1284_device_id(text);
    *text += 2;
    return 0;
}

int get_uuid(oid_t, std::uint32_t, oid_reply &reply)
{
    char text[uuid_text_size];
    uuid_to_string(text, sizeof text);
    return reply.put(std::string_view{text});
}

int set_usb_speed(oid_t, std::uint32_t, const oid_value &value)
{
    return usb_device_set_speed(static_cast<std::uint8_t>(value.number));
}

int test_usb_speed(oid_t, std::uint32_t, const oid_value &value)
{
    return value.number <= USB_SPEED_FULL1 ? 0 : OID_ERROR;
}

// Gives the number as text with four hex digits, so 0xB41A becomes "B41A".
int get_usb_vid(oid_t, std::uint32_t, oid_reply &reply)
{
    std::uint16_t id;
    plat_get_usb_vid(&id);
    char text[8];
    std::snprintf(text, sizeof text, "%04X", id);
    return reply.put(std::string_view{text});
}

constexpr oid_callback_entry_t platform_oids[] = {
    {OID_PLATFORM_PRINT_NAME_STRING, get_string<plat_get_model_name>},
    {OID_PLATFORM_PRODUCT_SERIAL_NUM, get_string<plat_get_serial_number>},
    {OID_PLATFORM_FW_VERSION, get_string<plat_get_firmware_version>},
    {OID_PLATFORM_COUNTRY_CODE, get_number<std::uint8_t, plat_get_country_code>,
     set_number<std::uint8_t, plat_set_country_code>, test_country_code},
    {OID_PLATFORM_UUID, get_uuid},
    {OID_PLATFORM_1284_STRING, get_string<get_1284_text>},
    {OID_PLATFORM_IO_TIMEOUT, get_number<std::uint16_t, plat_get_io_timeout>,
     set_number<std::uint16_t, plat_set_io_timeout>, test_seconds},
    {OID_PLATFORM_SLEEP_DELAY, get_number<std::uint16_t, plat_get_sleep_delay>,
     set_number<std::uint16_t, plat_set_sleep_delay>, test_seconds},
    {OID_PLATFORM_USB_MFG_STRING, get_string<plat_get_manufacturer>},
    {OID_PLATFORM_USB_SPEED, get_number<std::uint8_t, usb_device_get_speed>, set_usb_speed,
     test_usb_speed},
    {OID_USB_DEVICE_VID, get_usb_vid},
};

}  // namespace

void platform_oids_init()
{
    oid_register(platform_oids);
}
