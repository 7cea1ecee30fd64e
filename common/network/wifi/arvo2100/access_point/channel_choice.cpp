// channel_choice.cpp: the least crowded channel for the printer's own network.
#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point_parts.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr int channels = 13;
constexpr std::uint8_t default_channel = 2, quiet = 109;
constexpr std::uint32_t poll_ticks = 10;

unsigned weight_of(int signal)
{
    return (signal > -75) + (signal > -65) + (signal > -50);
}

// A network disturbs its neighbours up to three channels away.
std::array<unsigned, channels + 1> score_channels()
{
    constexpr int loss[] = {0, 2, 4, 8};
    std::array<unsigned, channels + 1> scores{};
    for (const arvo_scan_result &network : arvo_scan_results()) {
        for (int channel = 1; channel <= channels; ++channel) {
            int distance = std::abs(channel - network.channel);
            if (distance < static_cast<int>(std::size(loss)))
                scores[static_cast<unsigned>(channel)] +=
                    weight_of(network.signal - loss[distance]);
        }
    }
    return scores;
}

}  // namespace

std::uint8_t arvo_autoChann_Select(arvowifi_vif &vif)
{
    if (arvo_scan_channels(vif) != 0)
        return default_channel;
    while (arvowifi_scan_is_running())
        tx_thread_sleep(poll_ticks);
    if (arvo_scan_results().empty())
        return default_channel;
    std::vector<std::uint8_t> loads = arvo_channel_loads();
    loads.resize(channels);
    auto scores = score_channels();
    bool any_quiet = std::ranges::any_of(loads, [](std::uint8_t load) { return load <= quiet; });
    unsigned best = 0, best_score = ~0u;
    unsigned end = std::min<unsigned>(arvo_first_channel() + arvo_channel_count(), channels + 1);
    for (unsigned channel = arvo_first_channel(); channel < end; ++channel) {
        std::uint8_t load = loads[channel - 1];
        unsigned score = any_quiet ? scores[channel] : load;
        if ((any_quiet && load > quiet) || score >= best_score)
            continue;
        best = channel;
        best_score = score;
    }
    WIFI_LOG(LOG_INFO, "%s SetChan =%d\n", __func__, best);
    return best ? static_cast<std::uint8_t>(best) : default_channel;
}
