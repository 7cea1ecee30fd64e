// channel_choice.cpp: the least crowded channel for the printer's own network.
#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point_parts.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr int channels = 13;
constexpr std::uint8_t usual_channel = 2;
constexpr std::uint8_t quiet = 109;  // the highest load of a quiet channel, in the module's unit

// How much a network disturbs a channel on which it has this signal: 0 to 3.
unsigned weight_of(int dbm)
{
    return (dbm > -75) + (dbm > -65) + (dbm > -50);
}

// How much each channel is disturbed, by its number. A network does so up to three channels away.
std::array<unsigned, channels + 1> score_channels()
{
    constexpr int loss[] = {0, 2, 4, 8};  // in dB, by the distance in channels
    std::array<unsigned, channels + 1> scores{};
    for (const arvo_scan_result &network : arvo_scan_results()) {
        bool is_known = network.channel >= 1 && network.channel <= channels;
        for (int channel = 1; is_known && channel <= channels; ++channel) {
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
    unsigned best = first;
    auto rank = [&](unsigned channel) {
        std::uint8_t load = loads[channel - 1];
        return load <= quiet ? std::pair{false, scores[channel]} : std::pair{true, unsigned{load}};
    };
    for (unsigned channel = first; channel < end; ++channel) {
        if (rank(channel) < rank(best))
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
