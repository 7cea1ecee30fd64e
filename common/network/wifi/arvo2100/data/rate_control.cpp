// rate_control.cpp: how well each rate works for each link, from the module's reports:
//
//     interface (4) | link (4) | failures by rate (23 times 2) | attempts by rate (23 times 2)
//
// The module chooses its rates itself. This tells the user how fast the connection is.
#include <algorithm>

#include "common/network/wifi/arvo2100/data/links.h"

namespace {

constexpr unsigned rates = 23, first_ht_rate = 14;
constexpr unsigned usual_rate = 10, usual_ht_rate = 16;  // numbers of rates, until the first report
constexpr std::uint32_t speed_unit = 250'000;            // bit/s
// By the rate's number. Those with 0 never count as the best.
constexpr std::uint16_t speeds[rates] = {4,   8,   22, 44, 0,  0,   24,  36,  48,  72,  96, 144,
                                         192, 216, 26, 52, 78, 104, 156, 208, 234, 260, 0};

// How many attempts succeed on each link, by rate: in percent, smoothed.
std::array<std::array<std::uint32_t, rates>, arvo_max_links + 1> successes;

}  // namespace

void arvo_forget_rates(unsigned link_id)
{
    successes[link_id] = {};
}

int arvo_rate_report(byte_span content)
{
    byte_reader in{content};
    std::uint32_t if_id = in.le32(), link_id = in.le32();
    std::uint16_t failures[rates];
    for (std::uint16_t &count : failures)
        count = in.le16();
    if (if_id != WIFI_INTF_UAP)
        link_id = 0;
    if (link_id > arvo_max_links)
        return 0;
    for (unsigned i = 0; i < rates; ++i) {
        std::uint32_t attempts = in.le16();
        if (in.failed() || attempts == 0)
            continue;
        std::uint32_t percent =
            (attempts - std::min<std::uint32_t>(failures[i], attempts)) * 100 / attempts;
        std::uint32_t &success = successes[link_id][i];
        success = success ? (percent + success) / 2 : percent;
    }
    return 0;
}

std::uint32_t arvo_link_rate(unsigned link_id)
{
    const arvo_link &link = arvo_link_of(link_id);
    unsigned best = link.has_ht ? usual_ht_rate : usual_rate;
    unsigned best_throughput = 0;
    for (unsigned i = link.has_ht ? first_ht_rate : 0; i < (link.has_ht ? rates : first_ht_rate);
         ++i) {
        unsigned throughput = successes[link_id][i] * speeds[i];
        if (throughput > best_throughput) {
            best = i;
            best_throughput = throughput;
        }
    }
    return speeds[best] * speed_unit;
}
