// wps_elements.cpp: the elements of Wi-Fi Protected Setup in the frames of the printer's own
// network. The module adds them from two of its slots.
#include <algorithm>

#include "common/network/wifi/w5j2/commands/records.h"
#include "common/network/wifi/w5j2/wps/wps_parts.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint16_t in_no_frames = 0;  // a slot whose element is in no frames is free

// --- the elements

// Tells guests that the printer waits for one, and whether by a button or a PIN.
void put_selected_registrar(const wps_method &method, wps_message &message)
{
    message.put_u8(WPS_SELECTED_REGISTRAR, 1);
    message.put_u16(WPS_DEV_PASSWORD_ID, method.password_id);
    message.put_u16(WPS_SELECTED_CONFIG_METHODS,
                    method.is_button() ? WPS_METHOD_VIRTUAL_BUTTON : 0);
}

std::vector<std::uint8_t> wps_build_beacon_ie(const wps_method &method)
{
    const wps_device_data &device = wps_party_defaults();
    wps_message message;
    message.put_u8(WPS_VERSION, wps_version);
    message.put_u8(WPS_STATE, wps_configured);
    put_selected_registrar(method, message);
    message.put(WPS_UUID_E, wps_device_uuid());
    message.put(WPS_PRIMARY_DEV_TYPE, device.type);
    message.put_text(WPS_DEV_NAME, device.device_name);
    return wps_ie_wrap_registrar(message);
}

std::vector<std::uint8_t> wps_build_probe_response_ie(const wps_method &method)
{
    const wps_device_data &device = wps_party_defaults();
    wps_message message;
    message.put_u8(WPS_VERSION, wps_version);
    message.put_u8(WPS_STATE, wps_configured);
    put_selected_registrar(method, message);
    message.put_u8(WPS_RESPONSE_TYPE, wps_access_point_response);
    message.put(WPS_UUID_E, wps_device_uuid());
    wps_build_device_attrs(device, message);
    message.put_u16(WPS_CONFIG_METHODS, device.config_methods);
    return wps_ie_wrap_registrar(message);
}

// --- the module's slots

constexpr std::uint16_t no_slot = 0xFFFF;
std::uint16_t ie_index = no_slot;  // for beacons; the next one is for probe responses

// A custom_ie_list.
class slot_list {
public:
    void add(std::uint16_t slot, std::uint16_t kinds, byte_span element = {})
    {
        dlan_append_custom_ie(out_, slot, kinds, element);
    }

    // Sends the list, and takes the module's answer in its place. An empty list asks for all slots.
    // Returns 0 or -1.
    int exchange()
    {
        dlan_begin_custom_ies(header_, out_.size() - header_size);
        if (!out_.failed() &&
            w5j2_command(uap_interface, custom_ie_command, 0, buffer_.data(), 0) >= 0)
            return 0;
        WIFI_LOG(LOG_WARNING, "Failed to set/get/clear the IE buffer\n");
        return -1;
    }

    byte_reader entries() const
    {
        byte_reader in{buffer_};
        in.skip(2);
        return in.nested(std::min<std::size_t>(in.le16(), buffer_.size() - header_size));
    }

private:
    static constexpr std::size_t header_size = 4;

    std::vector<std::uint8_t> buffer_ = std::vector<std::uint8_t>(sizeof(custom_ie_list));
    byte_writer out_{buffer_}, header_ = out_.reserve(header_size);
};

// Two free slots behind each other, or none.
std::uint16_t find_free_pair()
{
    slot_list all;
    if (all.exchange() != 0)
        return no_slot;
    bool is_previous_free = false;
    for (byte_reader in = all.entries(); in.left() >= DLAN_CUSTOM_IE_HDR_SIZE;) {
        std::uint16_t slot = in.le16(), kinds = in.le16();
        in.skip(in.le16());
        if (kinds == in_no_frames && is_previous_free)
            return static_cast<std::uint16_t>(slot - 1);
        is_previous_free = kinds == in_no_frames;
    }
    WIFI_LOG(LOG_WARNING, "No free IE buffer available\n");
    return no_slot;
}

}  // namespace

int wps_registrar_set_ie(const wps_method &method)
{
    ie_index = find_free_pair();
    if (ie_index == no_slot)
        return -1;
    slot_list announcement;
    announcement.add(ie_index, dlan_frame_bit(WIFI_BEACON), wps_build_beacon_ie(method));
    announcement.add(ie_index + 1, dlan_frame_bit(WIFI_PROBE_RESPONSE),
                     wps_build_probe_response_ie(method));
    return announcement.exchange();
}

void wps_registrar_clear_ie()
{
    slot_list nothing;
    nothing.add(ie_index, in_no_frames);
    nothing.add(ie_index + 1, in_no_frames);
    nothing.exchange();
    ie_index = no_slot;
}
