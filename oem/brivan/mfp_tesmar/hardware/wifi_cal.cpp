// wifi_cal.cpp: the transmit power that the Wi-Fi module may use in each region.
//
// A record is the module's own command: a header of 12 bytes, and for each of the 14 channels 28
// bytes with the limits of 13 groups of modulations in dBm, from the slowest to the fastest.
#include <array>
#include <cstddef>

#include "common/devices/config/hand_out.h"
#include "common/devices/config/wifi_config.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"

namespace {

constexpr std::size_t header_size = 12;
constexpr unsigned channels = 14;
constexpr unsigned groups = 13;
constexpr unsigned slow_groups = 1;  // channel 14 may carry no others

using record_t = std::array<std::uint8_t, wifi_cal_size>;

struct region_limits {
    unsigned last_channel;
    std::uint8_t dbm;
    std::uint8_t edge_dbm;  // on the first and the last channel, to spare the neighbouring band
    bool has_channel_14 = false;
};

// Faster modulations are allowed, and need, a little less.
constexpr std::uint8_t limit(const region_limits &region, unsigned channel, unsigned group)
{
    if (channel == 14)
        return region.has_channel_14 && group < slow_groups ? region.dbm : 0;
    if (channel > region.last_channel)
        return 0;
    bool edge = channel == 1 || channel == region.last_channel;
    return static_cast<std::uint8_t>((edge ? region.edge_dbm : region.dbm) - group / 4);
}

constexpr record_t make_record(const region_limits &region)
{
    // Two bytes each: the command, its size, a sequence number, the result, and the action "set".
    record_t record{
        WLAN_CMD_REGION_POWER, 0, wifi_cal_size & 0xFF, wifi_cal_size >> 8, 0, 0, 0, 0, 1};
    std::size_t at = header_size;
    for (unsigned channel = 1; channel <= channels; ++channel) {
        record[at++] = static_cast<std::uint8_t>(channel);
        record[at++] = groups;
        for (unsigned group = 0; group < groups; ++group) {
            record[at++] = static_cast<std::uint8_t>(group);
            record[at++] = limit(region, channel, group);
        }
    }
    return record;
}

constexpr record_t north_america = make_record({.last_channel = 11, .dbm = 18, .edge_dbm = 15});
constexpr record_t europe = make_record({.last_channel = 13, .dbm = 16, .edge_dbm = 16});
constexpr record_t japan =
    make_record({.last_channel = 13, .dbm = 16, .edge_dbm = 16, .has_channel_14 = true});
constexpr record_t anywhere = make_record({.last_channel = 11, .dbm = 15, .edge_dbm = 15});

const record_t &record_of(std::uint8_t region)
{
    switch (region) {
    case wifi_region_us:
        return north_america;
    case wifi_region_europe:
        return europe;
    case wifi_region_japan_only_14:  // Japan's other codes have no limits of their own
        return japan;
    default:
        return anywhere;
    }
}

}  // namespace

int wifi_cal_config(std::uint8_t region, const std::uint8_t **config)
{
    return hand_out(record_of(region).data(), config);
}
