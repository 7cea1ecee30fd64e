#include "common/network/wifi/keys/refusals.h"

#include <algorithm>

#include "common/network/wifi/settings/wifi_settings.h"
#include "kits/kernel/kernel.h"

namespace {

// After so many answers without a message 3, the passphrase counts as refused. Most access points
// repeat message 1 a few times before they give up, and a single answer may be lost on the air.
constexpr unsigned least_refused_answers = 3;
// An access point that is too far away for a handshake can't refuse. After so many failures the
// others decide whether the passphrase is to blame.
constexpr unsigned most_failures = 3;
// A router that restarts is back within this time.
constexpr std::uint32_t absence_ticks = 180 * TX_TICKS_PER_SECOND;
constexpr std::size_t most_known = 16;
constexpr unsigned failures_for_guests = 60;  // what one counts for if guests would be lost

// The channel of the printer's own network would change.
bool moves_guests(std::uint8_t channel)
{
    return wifi_intf_get_var(WIFI_INTF_UAP, WIFI_IS_ENABLED) &&
           wifi_intf_get_var(WIFI_INTF_UAP, WIFI_CHANNEL) != channel;
}

}  // namespace

bool wifi_refusals::access_point::refuses() const
{
    return answers >= least_refused_answers;
}

bool wifi_refusals::access_point::is_there() const
{
    return tx_time_get() - heard_at < absence_ticks;
}

wifi_refusals::access_point &wifi_refusals::entry(const wifi_address &bssid)
{
    auto known = std::ranges::find(known_, bssid, &access_point::bssid);
    if (known != known_.end())
        return *known;
    if (known_.size() == most_known)
        known_.erase(std::ranges::min_element(known_, {}, &access_point::heard_at));
    return known_.emplace_back(access_point{bssid, tx_time_get()});
}

void wifi_refusals::heard(const wifi_address &bssid)
{
    entry(bssid).heard_at = tx_time_get();
}

void wifi_refusals::failed(const wifi_address &bssid, unsigned answers)
{
    auto &known = entry(bssid);
    ++known.failures;
    known.answers += answers;
    last_ = bssid;
}

// Also forgets the failures of the others, unless they refuse the passphrase: they may have been
// bad luck.
void wifi_refusals::accepted(const wifi_address &bssid)
{
    for (access_point &known : known_) {
        if (known.bssid == bssid || !known.refuses())
            known.failures = known.answers = 0;
    }
}

void wifi_refusals::lost(const wifi_address &bssid)
{
    heard(bssid);
    last_ = bssid;
}

unsigned wifi_refusals::weighted_failures(const wifi_address &bssid, std::uint8_t channel) const
{
    auto known = std::ranges::find(known_, bssid, &access_point::bssid);
    if (known == known_.end())
        return 0;
    return known->failures * (all_refuse() && moves_guests(channel) ? failures_for_guests : 1);
}

bool wifi_refusals::has_untried() const
{
    return std::ranges::any_of(known_, [this](const access_point &other) {
        return other.bssid != last_ && other.failures == 0 && other.is_there();
    });
}

bool wifi_refusals::all_refuse() const
{
    bool has_refused = false;
    for (const access_point &each : known_) {
        if (!each.is_there())
            continue;
        if (!each.refuses() && each.failures < most_failures)
            return false;
        has_refused |= each.refuses();
    }
    return has_refused;
}
