// rate_control.cpp: how well each rate works for each peer, from the module's reports:
//
//     interface (4) | link (4) | failures by rate (23 times 2) | attempts by rate (23 times 2)
//
// The module chooses its rates itself, so the result is for the log only.
#include <algorithm>

#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"

namespace {

constexpr unsigned rates = 23, first_ht_rate = 14;
// In 250 kbit/s.
constexpr std::uint16_t weights[rates] = {4,   8,   22, 44, 0,  0,   24,  36,  48,  72,  96, 144,
                                          192, 216, 26, 52, 78, 104, 156, 208, 234, 260, 0};

struct rate_record {
    std::uint32_t success[rates] = {};  // in percent, smoothed
    std::uint32_t attempts[rates] = {};
    std::uint8_t current = 0;
};
rate_record peers[arvo_max_links + 1];

unsigned best_rate(const rate_record &record, bool is_ht)
{
    unsigned best = record.current, best_throughput = 0;
    for (unsigned i = is_ht ? first_ht_rate : 0; i < (is_ht ? rates : first_ht_rate); ++i) {
        unsigned throughput = record.success[i] * weights[i];
        if (throughput > best_throughput) {
            best = i;
            best_throughput = throughput;
        }
    }
    return best;
}

}  // namespace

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
    rate_record &record = peers[link_id];
    for (unsigned i = 0; i < rates; ++i) {
        std::uint32_t attempts = in.le16();
        if (in.failed() || attempts == 0)
            continue;
        std::uint32_t success =
            (attempts - std::min<std::uint32_t>(failures[i], attempts)) * 100 / attempts;
        record.success[i] = record.success[i] ? (success + record.success[i]) / 2 : success;
        record.attempts[i] += attempts;
    }
    record.current = static_cast<std::uint8_t>(best_rate(record, arvo_link_of(link_id).has_ht));
    return 0;
}
