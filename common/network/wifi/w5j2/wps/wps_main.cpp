#include "common/network/wifi/w5j2/wps/w5j2_wps.h"

#include "common/network/wifi/w5j2/wps/wps_parts.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/wps_model.h"
#include "common/system/platform/platform.h"
#include "common/system/uuid/uuid.h"

namespace {

bool was_aborted = false;

}  // namespace

int wps_main(std::uint8_t vif, const char *ssid, const char *pin)
{
    bool is_station = vif == WIFI_INTF_STA;
    if (pin && std::string_view{pin}.size() != wps_pin_digits)
        return -1;
    WIFI_LOG(LOG_INFO, "Initializing interface '%s'\n",
             is_station ? station_interface : uap_interface);
    was_aborted = false;
    wps_method method = pin ? wps_method{pin, WPS_PASSWORD_PIN}
                            : wps_method{std::string{wps_button_password}, WPS_PASSWORD_BUTTON};
    wps_ended(vif, is_station ? wps_enrollee_start(method, ssid) : wps_registrar_start(method));
    return 0;
}

bool wps_user_abort()
{
    if (!was_aborted && (w5j2_is_leaving() || wps_check_msg_queue())) {
        WIFI_LOG(LOG_INFO, "\nUser Abort.\n");
        was_aborted = true;
    }
    return was_aborted;
}

const wps_device_data &wps_party_defaults()
{
    static wps_device_data device;
    device = {.device_name = wps_text_of(wps_get_model_name),
              .manufacturer = wps_text_of(plat_get_manufacturer, wps_longest_manufacturer),
              .model_name = wps_text_of(wps_get_model_name),
              .model_number = wps_text_of(wps_get_model_number),
              .serial_number = wps_text_of(plat_get_serial_number),
              .type = wps_printer_type,
              .os_version = 0x00010001,
              .config_methods = WPS_METHOD_BUTTON,
              .auth_types = WPS_AUTH_OPEN | WPS_AUTH_WPA2,
              .encr_types = WPS_ENCR_NONE | WPS_ENCR_AES,
              .association_state = wps_associated,
              .has_version2 = false,
              .has_transport_uuid = true};
    return device;
}

wps_uuid wps_device_uuid()
{
    wps_uuid uuid{};
    std::uint32_t length = uuid.size();
    uuid_generate(uuid.data(), &length);
    return uuid;
}
