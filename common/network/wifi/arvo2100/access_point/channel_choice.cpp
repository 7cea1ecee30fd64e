// channel_choice.cpp: the least crowded channel for the printer's own network.
#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point_parts.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr int channels = 13;
constexpr std::uint8_t usual_channel = 2;
constexpr std::uint8_t highest_quiet_load = 109;  // in the module's unit

// How much a network disturbs a channel on which it has this signal: 0 to 3.
unsigned weight_of(int dbm)
{
    if (dbm > -50)
        return 3;
    if (dbm > -65)
        return 2;
    return dbm > -75 ? 1 : 0;
}

// How much each channel is disturbed, by its number. A network does so up to three channels away.
std::array<unsigned, channels + 1> score_channels()
{
    constexpr int loss[] = {0, 2, 4, 8};  // in dB, by the distance in channels
    std::array<unsigned, channels + 1> scores{};
    for (const arvo_scan_result &network : arvo_scan_results()) {
        if (network.channel < 1 || network.channel > channels)
            continue;
        for (int channel = 1; channel <= channels; ++channel) {
            int distance = std::abs(channel - network.channel);
            if (distance < static_cast<int>(std::size(loss)))
                scores[static_cast<unsigned>(channel)] +=
                    weight_of(network.signal - loss[distance]);
        }
    }
    return scores;
}

// Returns the quiet channel that is disturbed least. If none is quiet, the quietest. `end` is the
// one behind the last that may be chosen.
unsigned choose(unsigned first, unsigned end)
{
    auto scores = score_channels();
    std::vector<std::uint8_t> loads = arvo_channel_loads();  // from channel 1 on
    loads.resize(channels);
    auto is_better = [&](unsigned one, unsigned other) {
        std::uint8_t load = loads[one - 1], other_load = loads[other - 1];
        if (load <= highest_quiet_load && other_load <= highest_quiet_load)
            return scores[one] < scores[other];
        return load < other_load;
    };
    unsigned best = first;
    for (unsigned channel = first; channel < end; ++channel) {
        if (is_better(channel, best))
            best = channel;
    }
    return best;
}

}  // namespace

std::uint8_t arvo_autoChann_Select(arvowifi_vif &vif)
{
    unsigned first = arvo_first_channel();
    unsigned end = std::min<unsigned>(first + arvo_channel_count(), channels + 1);
    unsigned chosen = std::max<unsigned>(usual_channel, first);
    if (arvo_scan_channels(vif) == 0) {
        arvo_wait_for_scan();
        if (!arvo_scan_results().empty())
            chosen = choose(first, end);
    }
    WIFI_LOG(LOG_INFO, "%s SetChan =%d\n", __func__, chosen);
    return static_cast<std::uint8_t>(chosen);
}
