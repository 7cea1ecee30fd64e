// wfd_elements.cpp: the attributes. Those of Wi-Fi Direct are id (1) | length (2), little-endian |
// value, and those of WPS type (2) | length (2) | value, big-endian.
#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_config.h"
#include "common/network/wps/wps_session.h"

namespace {

enum p2p_attribute : std::uint8_t {
    CAPABILITY = 2,
    DEVICE_ID = 3,
    OWNER_INTENT = 4,
    CONFIGURATION_TIMEOUT = 5,
    LISTEN_CHANNEL = 6,
    GROUP_BSSID = 7,
    EXTENDED_LISTEN_TIMING = 8,
    INTENDED_ADDRESS = 9,
    MANAGEABILITY = 10,
    CHANNEL_LIST = 11,
    NOTICE_OF_ABSENCE = 12,
    DEVICE_INFO = 13,
    GROUP_ID = 15,
    INTERFACE = 16,
    OPERATING_CHANNEL = 17,
    INVITATION_FLAGS = 18,
};

constexpr std::uint8_t operating_class = 81;  // channels 1 to 13

template <typename Write>
void add_p2p(byte_writer &out, p2p_attribute id, Write write_value)
{
    out.u8(id);
    byte_writer length = out.reserve(2);
    std::size_t start = out.size();
    write_value();
    length.le16(static_cast<std::uint16_t>(out.size() - start));
}

void write_country(byte_writer &out)
{
    out.text("US");
    out.u8(4);  // for any operating class
}

void write_channel(byte_writer &out, std::uint8_t channel)
{
    write_country(out);
    out.u8(operating_class);
    out.u8(channel);
}

std::vector<std::uint8_t> p2p_list(const wfd_config &config)
{
    constexpr std::uint8_t power_save_and_window = 0x80 | 10;          // see WFD_OPP_PS
    constexpr std::uint8_t owner_timeout = 250, client_timeout = 100;  // in 10 ms
    std::vector<std::uint8_t> list(1024);
    byte_writer out{list};
    auto address = [&] { out.bytes(config.address); };

    add_p2p(out, CAPABILITY, [&] {
        out.u8(config.device_capability);
        out.u8(config.group_capability);
    });
    add_p2p(out, OWNER_INTENT, [&] { out.u8(config.owner_intent); });
    add_p2p(out, MANAGEABILITY, [&] { out.u8(0); });
    if (config.invitation_flags != 0)
        add_p2p(out, INVITATION_FLAGS, [&] { out.u8(config.invitation_flags); });
    add_p2p(out, CHANNEL_LIST, [&] {
        write_country(out);
        out.u8(operating_class);
        out.u8(static_cast<std::uint8_t>(config.channels.size()));
        out.bytes(config.channels);
    });
    add_p2p(out, NOTICE_OF_ABSENCE, [&] {
        out.u8(0);  // index
        out.u8(power_save_and_window);
        out.u8(255);       // again and again
        out.le32(51200);   // duration in µs
        out.le32(102400);  // interval in µs
        out.le32(0);       // start
    });
    add_p2p(out, LISTEN_CHANNEL, [&] { write_channel(out, config.listen_channel); });
    add_p2p(out, OPERATING_CHANNEL, [&] { write_channel(out, config.operating_channel); });
    add_p2p(out, DEVICE_INFO, [&] {
        address();
        out.be16(WPS_METHOD_BUTTON);
        out.bytes(wps_printer_type);
        out.u8(1);  // number of further types
        out.bytes(wps_access_point_type);
        wps_message name;
        name.put(WPS_DEV_NAME, as_byte_span(config.device_name));
        out.bytes(name.bytes());
    });
    add_p2p(out, GROUP_ID, [&] {
        address();
        out.text(config.group_ssid);
    });
    add_p2p(out, GROUP_BSSID, address);
    add_p2p(out, DEVICE_ID, address);
    add_p2p(out, INTERFACE, [&] {
        address();
        out.u8(2);  // number of interfaces
        address();
        address();
    });
    add_p2p(out, CONFIGURATION_TIMEOUT, [&] {
        out.u8(owner_timeout);
        out.u8(client_timeout);
    });
    add_p2p(out, EXTENDED_LISTEN_TIMING, [&] {
        out.le16(1000);  // period in ms
        out.le16(1500);  // interval in ms
    });
    add_p2p(out, INTENDED_ADDRESS, address);
    list.resize(out.size());
    return list;
}

// Names of 23 characters get a blank. Nobody knows why.
std::string pad(std::string name)
{
    constexpr std::size_t odd_length = 23;
    return name.size() == odd_length ? name + ' ' : name;
}

std::vector<std::uint8_t> wps_list(const wfd_config &config)
{
    const std::string model_name = pad(config.model_name);
    wps_message list;
    list.put_u8(WPS_VERSION, wps_version);
    list.put_u8(WPS_STATE, wps_not_configured);
    list.put_u8(WPS_REQUEST_TYPE, wps_enrollee_query);
    list.put_u8(WPS_RESPONSE_TYPE, wps_enrollee_response);
    list.put_u16(WPS_CONFIG_METHODS, WPS_METHOD_BUTTON);
    list.put(WPS_UUID_E, config.uuid);
    list.put(WPS_PRIMARY_DEV_TYPE, wps_printer_type);
    list.put_u8(WPS_RF_BANDS, wps_band_2_4_ghz);
    list.put_u16(WPS_ASSOC_STATE, wps_not_associated);
    list.put_u16(WPS_CONFIG_ERROR, WPS_ERROR_NONE);
    list.put_u16(WPS_DEV_PASSWORD_ID, WPS_PASSWORD_PIN);
    list.put(WPS_DEV_NAME, as_byte_span(model_name));
    list.put(WPS_MANUFACTURER, as_byte_span(config.manufacturer));
    list.put(WPS_MODEL_NAME, as_byte_span(model_name));
    list.put(WPS_MODEL_NUMBER, as_byte_span(config.model_number));
    list.put(WPS_SERIAL_NUMBER, as_byte_span(config.serial_number));
    return {list.bytes().begin(), list.bytes().end()};
}

}  // namespace

wfd_attributes wifidirect_build_config_ies(const wfd_config &config)
{
    return {p2p_list(config), wps_list(config)};
}
