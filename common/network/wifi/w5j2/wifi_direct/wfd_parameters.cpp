#include "common/network/wifi/w5j2/wifi_direct/wfd_parameters.h"

#include <algorithm>
#include <array>

#include "common/network/wifi/w5j2/wifi_direct/wfd_parts.h"
#include "common/network/wifi/wifi_log.h"

std::optional<std::vector<std::uint8_t>> wfd_exchange_parameter(wfd_action action,
                                                                std::uint16_t type, byte_span value,
                                                                const char *name, std::size_t spare)
{
    std::vector<std::uint8_t> body(6 + value.size() + spare);
    byte_writer out{body};
    out.le16(action);
    out.le16(type);
    out.le16(static_cast<std::uint16_t>(value.size()));
    out.bytes(value);
    auto answer = wifidirect_send_hostcmd(WFD_CMD_PARAMS_CONFIG, body);
    if (!answer) {
        WIFI_LOG(LOG_ERR, "ERR:Command sending failed!\n");
        return std::nullopt;
    }
    byte_reader in{answer->body};
    in.skip(4);
    byte_span received = in.bytes(in.le16());
    if (answer->code != WFD_CMD_PARAMS_CONFIG || in.failed()) {
        WIFI_LOG(LOG_ERR, "ERR:Corrupted response!\n");
        return std::nullopt;
    }
    if (answer->result != 0) {
        WIFI_LOG(LOG_ERR, "ERR:Couldn't %s %s!\n", action == WFD_SET ? "set" : "get", name);
        return std::nullopt;
    }
    return std::vector(received.begin(), received.end());
}

// --- parameters that are a few numbers

namespace {

// By wfd_parameter.
constexpr struct parameter_row {
    std::uint16_t type;      // of the TLV
    std::uint8_t widths[3];  // of the numbers in the TLV, in bytes; 0 for those that it lacks
    // For the log.
    const char *name;
    const char *is_set;    // is followed by " successful!"
    const char *shown[3];  // a line for each number
} parameters[WFD_PARAMETERS] = {
    {0x017C,
     {2, 2},
     "min and max discovery period",
     "Discovery period set",
     {"Min discovery period = %u\n", "Max discovery period = %u\n"}},
    {0x0181, {1}, "Intent value", "Intent value set", {"Intent Value = %u\n"}},
    {0x0186, {1}, "Listen Channel", "Listen Channel set", {"Listen Channel = %u\n"}},
    {0x0187, {1}, "Operating Channel", "Operating Channel set", {"Operating Channel = %u\n"}},
    {0x0184,
     {1},
     "Opportunistic power save and CTWindow",
     "Opportunistic power save setting",
     {"Opportunistic Power Save and CTWindow = %02X\n"}},
    {0x0182,
     {1, 1},
     "Capability",
     "Capability set",
     {"Device Capability = %u\n", "Group Capability = %u\n"}},
    {0x018D,
     {1, 4, 4},
     "Presence request parameters",
     "Presence request parameters set",
     {"Presence request type = %u\n", "Duration of NoA descriptor = %u\n",
      "Interval of NoA descriptor = %u\n"}},
    {0x018E,
     {2, 2},
     "Extended listen time",
     "Extended listen timing parameters set",
     {"Availability Period = %u\n", "Availability Interval = %u\n"}},
    {0x018F,
     {2, 2, 2},
     "provisioning parameters",
     "Provisioning protocol parameters setting",
     {"Action = %u\n", "Config Methods = %02X\n", "Device Password ID = %02X\n"}},
    {0x0190, {2}, "WPS parameters", "WPS parameter setting", {"WPS password parameter => %u\n"}},
};

}  // namespace

int wifidirect_set(wfd_parameter parameter, std::initializer_list<std::uint32_t> numbers)
{
    std::uint32_t first = numbers.size() != 0 ? *numbers.begin() : 0;
    if (parameter == WFD_WPS_METHOD && first != WFD_WPS_PIN && first != WFD_WPS_PUSH_BUTTON) {
        WIFI_LOG(LOG_ERR, "ERR:Invalid input, should be pin (1) or pbc (2)!\n");
        return -1;
    }
    const parameter_row &row = parameters[parameter];
    std::array<std::uint8_t, 9> value{};
    byte_writer out{value};
    for (std::size_t i = 0; i < std::size(row.widths); ++i) {
        std::uint32_t number = i < numbers.size() ? numbers.begin()[i] : 0;
        for (unsigned byte = 0; byte < row.widths[i]; ++byte)
            out.u8(static_cast<std::uint8_t>(number >> 8 * byte));
    }
    if (!wfd_exchange_parameter(WFD_SET, row.type, out.written(), row.name))
        return -1;
    WIFI_LOG(LOG_INFO, "%s successful!\n", row.is_set);
    return 0;
}

int wifidirect_get(wfd_parameter parameter, std::span<std::uint32_t> numbers)
{
    const parameter_row &row = parameters[parameter];
    std::size_t size = 0;
    for (std::uint8_t width : row.widths)
        size += width;
    auto value =
        wfd_exchange_parameter(WFD_GET, row.type, std::vector<std::uint8_t>(size), row.name);
    if (!value || value->size() < size)
        return -1;
    byte_reader in{*value};
    for (std::size_t i = 0; i < std::size(row.widths) && row.widths[i] != 0; ++i) {
        std::uint32_t number = 0;
        for (unsigned byte = 0; byte < row.widths[i]; ++byte)
            number |= std::uint32_t{in.u8()} << 8 * byte;
        WIFI_LOG(LOG_INFO, row.shown[i], number);
        if (i < numbers.size())
            numbers[i] = number;
    }
    return 0;
}

// --- absences of the group's owner: enabled (2), index (1), count or type (1), duration (4),
// interval (4)

namespace {

constexpr std::uint16_t absence_tlv = 0x0183;
constexpr std::size_t absence_size = 12;
constexpr char absence_tlv_name[] = "NoA parameters";  // for the log

}  // namespace

int wifidirect_set_noa(std::uint8_t index, const wfd_absence &absence)
{
    std::array<std::uint8_t, absence_size> value{};
    byte_writer out{value};
    out.le16(absence.enabled);
    out.u8(index);
    if (absence.enabled) {
        out.u8(absence.count_or_type);
        out.le32(absence.duration);
        out.le32(absence.interval);
    }
    if (!wfd_exchange_parameter(WFD_SET, absence_tlv, value, absence_tlv_name))
        return -1;
    WIFI_LOG(LOG_INFO, "NoA setting successful!\n");
    return 0;
}

int wifidirect_get_noa(std::uint8_t index, wfd_absence &absence)
{
    auto value =
        wfd_exchange_parameter(WFD_GET, absence_tlv, std::array<std::uint8_t, absence_size>{},
                               absence_tlv_name, absence_size);
    if (!value)
        return -1;
    WIFI_LOG(LOG_INFO, value->empty() ? "NoA parameters are not configured.\n" : "NoA settings:\n");
    for (byte_reader in{*value}; in.left() >= absence_size;) {
        byte_reader each = in.nested(absence_size);
        bool enabled = each.le16() != 0;
        if (each.u8() != index)
            continue;
        absence.enabled = enabled;
        WIFI_LOG(LOG_INFO, "[%d] NoA is %s!\n", index, enabled ? "enabled" : "disabled");
        if (!enabled)
            continue;
        absence.count_or_type = each.u8();
        absence.duration = each.le32();
        absence.interval = each.le32();
        WIFI_LOG(LOG_INFO, "CountType = %d\nDuration = %ldms\nInterval = %ldms\n",
                 absence.count_or_type, absence.duration, absence.interval);
    }
    return 0;
}

// --- how the module looks for others: three TLVs in one command

int wfd_params_configure()
{
    constexpr std::uint8_t tlvs[] = {WFD_SET, 0,                       // action
                                     0x7D,    0x01, 1, 0, 1,           // only the module knows
                                     0x7C,    0x01, 4, 0, 1, 0, 7, 0,  // discovery period
                                     0x80,    0x01, 2, 0, 4, 0};       // only the module knows
    auto answer = wifidirect_send_hostcmd(WFD_CMD_PARAMS_CONFIG, tlvs);
    if (answer && answer->result == 0)
        return 0;
    WIFI_LOG(LOG_ERR, "ERR:Cannot send params configuration wfd_params_configure!\n");
    return -1;
}

// --- mode: action (2), mode (2)

int wifidirect_set_mode(wfd_mode mode)
{
    std::uint8_t body[4];
    byte_writer out{body};
    out.le16(WFD_SET);
    out.le16(mode);
    auto answer = wifidirect_send_hostcmd(WFD_CMD_MODE_CONFIG, body);
    if (!answer || answer->result != 0) {
        WIFI_LOG(LOG_ERR, "ERR:Error executing wifidirect set mode command\n");
        return -1;
    }
    WIFI_LOG(LOG_INFO, "Set wifidirect status %d successful\n", mode);
    return 0;
}

int wifidirect_get_mode(std::uint16_t &status)
{
    constexpr const char *names[] = {"stopped",
                                     "started",
                                     "wifidirect group owner",
                                     "wifidirect client",
                                     "Find phase started",
                                     "Find phase stopped"};
    auto answer = wifidirect_send_hostcmd(WFD_CMD_MODE_CONFIG, std::array<std::uint8_t, 4>{});
    if (!answer || answer->result != 0 || answer->body.size() < 4) {
        WIFI_LOG(LOG_ERR, "ERR:Error executing wifidirect get mode command\n");
        return -1;
    }
    byte_reader in{answer->body};
    in.skip(2);
    status = in.le16();
    if (status < std::size(names))
        WIFI_LOG(LOG_INFO, "wifidirect status = %s\n", names[status]);
    else
        WIFI_LOG(LOG_INFO, "wifidirect status = %d\n", status);
    return 0;
}
