// rate_control.cpp: how well each rate works for each link, from the module's reports:
//
//     interface (4) | link (4) | failures by rate (23 times 2) | attempts by rate (23 times 2)
//
// The module chooses its rates itself. This tells the user how fast the connection is.
#include <algorithm>

#include "common/network/wifi/arvo2100/data/links.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"

namespace {

constexpr unsigned rates = std::size(wsm_rates);
constexpr unsigned usual_rate = 10, usual_ht_rate = 16;  // in wsm_rates; until the first report
constexpr std::uint32_t rate_unit = 100'000;             // bit/s

// How many attempts succeed on each link, by rate: in percent, smoothed.
std::array<std::array<std::uint32_t, rates>, arvo_max_links + 1> successes;

}  // namespace

void arvo_forget_rates(unsigned link_id)
{
    successes[link_id] = {};
}

void arvo_rate_report(byte_span content)
{
    byte_reader in{content};
    std::uint32_t if_id = in.le32(), link_id = in.le32();
    std::uint16_t failures[rates];
    for (std::uint16_t &count : failures)
        count = in.le16();
    if (if_id != WIFI_INTF_UAP)
        link_id = 0;
    if (link_id > arvo_max_links)
        return;
    for (unsigned i = 0; i < rates; ++i) {
        std::uint32_t attempts = in.le16();
        if (in.failed() || attempts == 0)
            continue;
        std::uint32_t percent =
            (attempts - std::min<std::uint32_t>(failures[i], attempts)) * 100 / attempts;
        std::uint32_t &success = successes[link_id][i];
        success = success != 0 ? (percent + success) / 2 : percent;
    }
}

std::uint32_t arvo_link_rate(unsigned link_id)
{
    const arvo_link &link = arvo_link_of(link_id);
    unsigned first = link.has_ht ? wsm_first_ht_rate : 0;
    unsigned end = link.has_ht ? rates : wsm_first_ht_rate;
    unsigned best = link.has_ht ? usual_ht_rate : usual_rate;
    unsigned best_throughput = 0;
    for (unsigned i = first; i < end; ++i) {
        unsigned throughput = successes[link_id][i] * wsm_rates[i];
        if (throughput > best_throughput) {
            best = i;
            best_throughput = throughput;
        }
    }
    return wsm_rates[best] * rate_unit;
}
