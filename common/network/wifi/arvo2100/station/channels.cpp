// channels.cpp: the channels that the printer's country allows, and how the station moves to
// another one with its network.
#include <algorithm>

#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/arvo2100/system/driver_events.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"

namespace {

struct range {
    // The last channel is first + count - 1: {3, 7} means 3 to 9.
    std::uint8_t first, count;
};

constexpr struct {
    plat_country country;
    range channels;
} known_countries[] = {
    {country_like_japan, {1, 14}},  {country_japan, {1, 14}},  {country_canada, {1, 11}},
    {country_like_canada, {1, 11}}, {country_taiwan, {1, 11}}, {country_united_states, {1, 11}},
    {country_israel, {3, 7}},
};
constexpr range elsewhere{1, 13};

// The general range applies until arvowifi_ieee80211_channel_country() has read the setting. Each
// search calls that first, so a changed country counts from the next search on.
range allowed = elsewhere;

int arvowifi_set_channel_type(arvowifi_vif &vif)
{
    return wsm_set_channel_type(vif.bss.channel, vif.bss.ht ? CHANNEL_HT20 : CHANNEL_WITHOUT_HT,
                                vif.id);
}

// The network is on its new channel.
void arvowifi_sw_chntimeout(void *context, std::uintptr_t)
{
    auto &vif = *static_cast<arvowifi_vif *>(context);
    // Comes before the check, so that the silence ends even if the association was lost meanwhile.
    vif.must_be_silent = false;
    if (!vif.assoc_ok)
        return;
    // Compares the printer's own network with vif.bss.channel, which is already the new channel,
    // and stops that network if it is elsewhere.
    arvo_make_way(vif);
    if (arvowifi_set_channel_type(vif) != 0)
        WIFI_LOG(LOG_ERR, "arvowifi_set_channel_type error\n");
    arvowifi_follow_channel(vif);
}

}  // namespace

void arvowifi_ieee80211_channel_country()
{
    std::uint32_t code = 0;
    oid_get_uint32(OID_PLATFORM_COUNTRY_CODE, 0, &code);
    WIFI_LOG(LOG_INFO, "%s reg code = %d\n", __func__, code);
    auto known = std::ranges::find_if(known_countries, [=](auto &c) { return c.country == code; });
    allowed = known == std::end(known_countries) ? elsewhere : known->channels;
}

std::uint8_t arvo_first_channel()
{
    return allowed.first;
}

std::uint8_t arvo_channel_count()
{
    return allowed.count;
}

bool arvo_may_use_channel(unsigned channel)
{
    // The end is exclusive: with {3, 7}, channel 9 passes and 10 doesn't.
    return channel >= allowed.first && channel < unsigned{allowed.first} + allowed.count;
}

void arvowifi_process_chanswitch(arvowifi_vif &vif, const wifi_elements &elements)
{
    // Silence until then (1) | in the extended element: operating class (1) | channel (1)
    //     | beacons until then (1)
    bool is_extended = wifi_has(elements.extended_channel_switch);
    if (!is_extended && !wifi_has(elements.channel_switch))
        return;
    byte_reader in{is_extended ? elements.extended_channel_switch : elements.channel_switch};
    bool wants_silence = in.u8() != 0;
    if (is_extended)
        in.skip(1);
    std::uint8_t channel = in.u8(), count = in.u8();
    // Beacons repeat the announcement. After the first one vif.bss.channel is already the new
    // channel, so the repeats end here and don't restart the timer.
    if (channel == vif.bss.channel || !arvo_may_use_channel(channel))
        return;
    vif.bss.channel = channel;
    vif.must_be_silent = wants_silence;
    // With a count of 5 and a beacon interval of 100, the move comes after 500 ms. A count of 0 or
    // 1 means at once.
    unsigned pause_ms = count > 1 ? unsigned{count} * vif.bss.beacon_interval : 0;
    // If the access point names yet another channel before the move, only the later timer remains.
    // It uses the channel that vif.bss holds when it fires.
    arvowifi_eloop_cancel_timeout(arvowifi_sw_chntimeout, &vif);
    arvowifi_eloop_register_timeout(0, pause_ms, arvowifi_sw_chntimeout, &vif);
}
