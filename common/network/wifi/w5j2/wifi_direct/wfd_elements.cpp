// wfd_elements.cpp: the attributes. Those of Wi-Fi Direct are id (1) | length (2), little-endian |
// value, and those of WPS type (2) | length (2) | value, big-endian.
#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_config.h"
#include "common/network/wps/attributes.h"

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

void add_wps(byte_writer &out, wps_attribute type, byte_span value)
{
    out.be16(type);
    out.be16(static_cast<std::uint16_t>(value.size()));
    out.bytes(value);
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
        out.u8(255);                                      // again and again
        for (std::uint32_t time_us : {51200, 102400, 0})  // duration, interval, start
            out.le32(time_us);
    });
    add_p2p(out, LISTEN_CHANNEL, [&] { write_channel(out, config.listen_channel); });
    add_p2p(out, OPERATING_CHANNEL, [&] { write_channel(out, config.operating_channel); });
    add_p2p(out, DEVICE_INFO, [&] {
        address();
        out.be16(WPS_METHOD_BUTTON);
        out.bytes(wps_printer_type);
        out.u8(1);  // number of further types
        out.bytes(wps_access_point_type);
        add_wps(out, WPS_DEV_NAME, as_byte_span(config.device_name));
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
    std::vector<std::uint8_t> list(1024);
    byte_writer out{list};
    auto byte = [&](wps_attribute type, std::uint8_t value) { add_wps(out, type, {&value, 1}); };
    auto word = [&](wps_attribute type, std::uint16_t value) {
        out.be16(type);
        out.be16(2);
        out.be16(value);
    };
    byte(WPS_VERSION, wps_version);
    byte(WPS_STATE, wps_not_configured);
    byte(WPS_REQUEST_TYPE, 0);
    byte(WPS_RESPONSE_TYPE, 0);
    word(WPS_CONFIG_METHODS, WPS_METHOD_BUTTON);
    add_wps(out, WPS_UUID_E, config.uuid);
    add_wps(out, WPS_PRIMARY_DEV_TYPE, wps_printer_type);
    byte(WPS_RF_BANDS, wps_band_2_4_ghz);
    word(WPS_ASSOC_STATE, 0);
    word(WPS_CONFIG_ERROR, 0);
    word(WPS_DEV_PASSWORD_ID, WPS_PASSWORD_PIN);
    add_wps(out, WPS_DEV_NAME, as_byte_span(pad(config.model_name)));
    add_wps(out, WPS_MANUFACTURER, as_byte_span(config.manufacturer));
    add_wps(out, WPS_MODEL_NAME, as_byte_span(pad(config.model_name)));
    add_wps(out, WPS_MODEL_NUMBER, as_byte_span(config.model_number));
    add_wps(out, WPS_SERIAL_NUMBER, as_byte_span(config.serial_number));
    list.resize(out.size());
    return list;
}

}  // namespace

wfd_attributes wifidirect_build_config_ies(const wfd_config &config)
{
    return {p2p_list(config), wps_list(config)};
}
