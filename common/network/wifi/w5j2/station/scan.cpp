// scan.cpp: scans, two channels with each command. The module answers with networks:
//
//     length of the descriptors (2) | number (1) | length (2), descriptor | ...
//     lists of their time stamps and bands, as TLVs
#include <algorithm>
#include <cstring>

#include "common/network/wifi/interface/uap_print_jobs.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint16_t tlv_wps = 0x00DD, tlv_probes = 0x0102, tlv_wanted_name = 0x0112,
                        tlv_band_and_channel = 0x012A;
constexpr std::size_t channels_per_command = 2;
constexpr unsigned longest_command_ms = 9000;

struct scan_channel_item {
    bool is_5ghz;
    std::uint8_t channel, flags;
    std::uint16_t ms;
};
// In a scan_channel_item. Specific is a scan for one network; the first item of a scan is marked.
enum scan_flag : std::uint8_t { SCAN_PASSIVE = 1, SCAN_SPECIFIC = 2, SCAN_FIRST = 32 };

struct scan_plan {
    std::vector<std::uint8_t> header;  // mode (1), BSSID (6), and the TLVs before the channels
    std::vector<scan_channel_item> channels;
    bool is_specific = false;  // one network is wanted
    std::string ssid;          // its name, if that is known
};

// --- what to look for

struct wanted_networks {
    std::uint8_t mode;  // a wlan_bss_mode
    std::uint32_t probes;
    wifi_address bssid{};
    std::vector<std::pair<std::string, std::uint8_t>> ssids;  // each with its max_length

    bool is_specific() const
    {
        return bssid != wifi_address{} ||
               std::ranges::any_of(ssids, [](auto &ssid) { return !ssid.first.empty(); });
    }
};

wanted_networks read_wanted(const user_scan_config *user)
{
    const wlan_scan_settings &usual = station_state.scan;
    wanted_networks wanted{static_cast<std::uint8_t>(usual.mode), usual.probes};
    if (!user)
        return wanted;
    if (user->bss_mode)
        wanted.mode = user->bss_mode;
    if (user->probes)
        wanted.probes = user->probes;
    wanted.bssid = user->bssid;
    for (const auto &ssid : user->ssids) {
        if (ssid.text[0] == 0 && ssid.max_length == 0)
            break;
        wanted.ssids.emplace_back(std::string{ssid.text, strnlen(ssid.text, wifi_max_ssid)},
                                  ssid.max_length);
    }
    return wanted;
}

void write_header(byte_writer &out, const dlan_priv_rec &priv, const wanted_networks &wanted)
{
    out.u8(wanted.mode);
    out.bytes(wanted.bssid);
    for (const auto &[ssid, max_length] : wanted.ssids) {
        out.le16(tlv_wanted_name);
        out.le16(static_cast<std::uint16_t>(ssid.size() + 1));
        out.u8(max_length);
        out.text(ssid);
    }
    if (wanted.probes) {
        out.le16(tlv_probes);
        out.le16(2);
        out.le16(static_cast<std::uint16_t>(wanted.probes));
    }
    bool is_infrastructure = priv.net_mode == WLAN_INFRASTRUCTURE;
    std::uint8_t bands =
        is_infrastructure ? dlan_adapter.sta_band_set : dlan_adapter.adhoc_band_set;
    wlan_append_tlv(out, WLAN_TLV_RATES, wlan_rates_supported(is_infrastructure, bands));
    if (dlan_adapter.sta_band_set & WLAN_BANDS_HT)
        wlan_ht_capabilities_tlv(out, {}, !(dlan_adapter.sta_band_set & WLAN_BANDS_2GHZ));
    if (priv.wps_elem_saved.size() > 2)
        wlan_append_tlv(out, tlv_wps, byte_span{priv.wps_elem_saved}.subspan(2));
}

// --- where to look for it

std::uint16_t usual_ms(bool is_passive, bool is_specific)
{
    const wlan_scan_settings &usual = station_state.scan;
    return static_cast<std::uint16_t>(is_passive    ? usual.passive_ms
                                      : is_specific ? usual.specific_ms
                                                    : usual.active_ms);
}

// With 0 for `ms`, the usual time.
scan_channel_item make_item(bool is_5ghz, std::uint8_t channel, bool is_passive, bool is_specific,
                            std::uint32_t ms)
{
    auto flags = static_cast<std::uint8_t>((is_passive ? SCAN_PASSIVE : 0) |
                                           (is_specific ? SCAN_SPECIFIC : 0));
    auto time = static_cast<std::uint16_t>(ms);
    return {is_5ghz, channel, flags, time ? time : usual_ms(is_passive, is_specific)};
}

// Returns false for a channel on 5 GHz when the module hasn't that band.
bool add_user_channels(const dlan_priv_rec &priv, const user_scan_config &user, scan_plan &plan)
{
    for (const auto &channel : user.channels) {
        if (channel.number == 0)
            break;
        bool is_5ghz = channel.radio & 1;
        if (is_5ghz && !(dlan_adapter.chip_band_set & WLAN_BAND_A))
            return false;
        std::uint32_t type = channel.scan_type ? channel.scan_type : station_state.scan.type;
        bool is_passive = type == WLAN_SCAN_PASSIVE ||
                          (is_5ghz && wlan_spectrum_radar_flag(priv, channel.number));
        plan.channels.push_back(
            make_item(is_5ghz, channel.number, is_passive, plan.is_specific, channel.time_ms));
    }
    return true;
}

// The region's channels; while 802.11d is on and the station is in no network, those of all
// regions; and while a guest prints, only that of the printer's own network.
void wlan_scan_default_channels(const dlan_priv_rec &priv, const user_scan_config *user,
                                scan_plan &plan)
{
    std::uint8_t radio = user ? user->channels[0].radio : 0;
    bool is_one_band = radio & 0x80, wants_5ghz = radio & 0x7F;  // see user_scan_config
    unsigned only_channel = wifi_uap_scan_channel_lock();
    bool follows_networks = priv.dot11d_state && !priv.link_up;
    wlan_channel_tables tables = follows_networks
                                     ? wlan_region_universal_tables(dlan_adapter.sta_band_set)
                                     : station_state.channels;
    for (const wlan_band_channels &table : tables) {
        bool is_5ghz = table.band == WLAN_BAND_A;
        if (is_one_band && is_5ghz != wants_5ghz)
            continue;
        for (const wlan_channel &channel : table.channels) {
            if (only_channel != 0 && channel.channel != only_channel)
                continue;
            bool is_passive = station_state.scan.type == WLAN_SCAN_PASSIVE;
            if (priv.dot11d_state && !is_passive)
                is_passive =
                    !wlan_domain_allows_probes(priv, channel, is_5ghz ? WLAN_BAND_A : WLAN_BAND_G);
            else if (is_5ghz && channel.radar)
                is_passive = true;
            plan.channels.push_back(make_item(is_5ghz, channel.channel, is_passive,
                                              plan.is_specific,
                                              user ? user->channels[0].time_ms : 0));
        }
    }
}

std::optional<scan_plan> wlan_scan_setup(const dlan_priv_rec &priv, const user_scan_config *user)
{
    constexpr std::size_t longest_header = 700;
    scan_plan plan;
    wanted_networks wanted = read_wanted(user);
    plan.is_specific = wanted.is_specific();
    if (!wanted.ssids.empty())
        plan.ssid = wanted.ssids.front().first;
    plan.header.resize(longest_header);
    byte_writer out{plan.header};
    write_header(out, priv, wanted);
    plan.header.resize(out.size());
    if (out.failed() || (user && !add_user_channels(priv, *user, plan)))
        return std::nullopt;
    if (plan.channels.empty())
        wlan_scan_default_channels(priv, user, plan);
    return plan;
}

// --- commands: the plan's header, and a TLV with channels

// Most networks are on these, so each gets a command of its own.
bool stands_alone(const scan_plan &plan, std::uint8_t channel)
{
    return !plan.is_specific && (channel == 1 || channel == 6 || channel == 11);
}

std::size_t count_for_command(const scan_plan &plan, std::size_t first)
{
    std::size_t count = std::min(plan.channels.size() - first, channels_per_command);
    if (stands_alone(plan, plan.channels[first].channel))
        return 1;
    return count == 2 && stands_alone(plan, plan.channels[first + 1].channel) ? 1 : count;
}

std::vector<std::uint8_t> scan_body(const scan_plan &plan, std::span<const scan_channel_item> items)
{
    std::vector<std::uint8_t> body{plan.header};
    std::size_t header_size = body.size();
    body.resize(header_size + wlan_tlv_header_size + wlan_channel_band_size * items.size());
    byte_writer out{std::span{body}.subspan(header_size)};
    out.le16(WLAN_TLV_CHANNEL_BAND);
    out.le16(static_cast<std::uint16_t>(wlan_channel_band_size * items.size()));
    for (const scan_channel_item &item : items) {
        out.u8(item.is_5ghz);
        out.u8(item.channel);
        out.u8(item.flags);
        out.le16(item.ms);  // at least
        out.le16(item.ms);  // at most
    }
    return body;
}

bool wlan_scan_queue_commands(dlan_priv_rec &priv, dlan_request_rec *request, scan_plan &plan)
{
    if (plan.channels.empty())
        return false;
    plan.channels.front().flags |= SCAN_FIRST;
    std::size_t first = 0;
    while (first < plan.channels.size()) {
        std::span items = std::span{plan.channels}.subspan(first, count_for_command(plan, first));
        unsigned ms = 0;
        for (const scan_channel_item &item : items)
            ms += item.ms;
        if (ms > longest_command_ms)
            return false;
        std::vector<std::uint8_t> body = scan_body(plan, items);
        if (wlan_issue_command(priv,
                               {.code = WLAN_CMD_SCAN, .action = dlan_action_set, .data = body},
                               request) == DLAN_FAILED)
            return false;
        first += items.size();
    }
    return true;
}

// The order's data is the body.
bool build_scan(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.bytes(order.data);
    return true;
}

// --- answers

struct bss_extras {
    byte_reader timestamps{{}}, bands{{}};
};

// Ends at the first TLV of another type, unlike wlan_visit_tlvs(). Whether the module ever sends
// one isn't known.
bss_extras read_extras(byte_reader tlvs)
{
    bss_extras extras;
    while (tlvs.left() >= wlan_tlv_header_size) {
        std::uint16_t type = tlvs.le16();
        byte_reader value = tlvs.nested(tlvs.le16());
        if (type == WLAN_TLV_TSF)
            extras.timestamps = value;
        else if (type == tlv_band_and_channel)
            extras.bands = value;
        else
            break;
    }
    return extras;
}

void add_network(byte_span descriptor, bss_extras &extras)
{
    constexpr std::uint8_t on_5ghz = 1;
    std::uint64_t tsf = extras.timestamps.le64();
    std::uint8_t band = extras.bands.le16() & 3;
    std::optional<bss_entry> network = wlan_parse_bss_descriptor(descriptor);
    if (!network)
        return;
    network->tsf = tsf;
    network->band = band == on_5ghz ? WLAN_BAND_A : WLAN_BAND_G;
    std::optional<wlan_channel> channel =
        wlan_region_lookup_channel(network->band, network->channel);
    network->frequency = channel ? channel->frequency : 0;
    station_state.networks.store(std::move(*network));
}

// The network that the station is in may have changed its settings.
void wlan_update_current_bss(dlan_priv_rec &priv)
{
    if (priv.link_up)
        if (const bss_entry *found =
                station_state.networks.find(priv.joined_bss.bssid, priv.joined_bss.ssid))
            priv.joined_bss = *found;
    wlan_domain_learn_from_scan(priv);
}

bool answer_scan(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    std::uint16_t size = body.le16();
    std::uint8_t count = body.u8();
    byte_reader descriptors = body.nested(size);
    if (body.failed() || count > wlan_bss_table::capacity) {
        wlan_flush_scan_pending();
        wlan_raise_os_event(priv, DLAN_EVENT_SCAN_REPORT);
        if (request)
            request->result = DLAN_SETUP_FAILED;
        return false;
    }
    bss_extras extras = read_extras(body);
    for (; count > 0 && descriptors.left() > 0; --count)
        add_network(descriptors.bytes(descriptors.le16()), extras);
    station_state.last_scan_seconds = tx_time_get() / TX_TICKS_PER_SECOND;
    if (wlan_send_next_scan())
        return true;
    dlan_adapter.scan_running = false;
    wlan_update_current_bss(priv);
    wlan_raise_os_event(priv, DLAN_EVENT_SCAN_REPORT);
    return true;
}

constexpr dlan_command_row rows[] = {{WLAN_CMD_SCAN, build_scan, answer_scan}};

// --- requests

// In a set, 0 keeps a value.
int settings_request(dlan_request_rec &request)
{
    using namespace dlan_scan_settings;
    wlan_scan_settings &scan = station_state.scan;
    const std::pair<std::size_t, std::uint32_t *> values[] = {
        {type_at, &scan.type},           {mode_at, &scan.mode},
        {probes_at, &scan.probes},       {specific_ms_at, &scan.specific_ms},
        {active_ms_at, &scan.active_ms}, {passive_ms_at, &scan.passive_ms},
    };
    for (auto [at, value] : values) {
        if (request.op == DLAN_GET)
            request.set(at, *value);
        else if (std::uint32_t wanted = request.get(at))
            *value = wanted;
    }
    return DLAN_DONE;
}

}  // namespace

std::span<const dlan_command_row> wlan_scan_commands()
{
    return rows;
}

const wlan_bss_table &wlan_scan_table()
{
    return station_state.networks;
}

std::uint32_t wlan_last_scan_seconds()
{
    return station_state.last_scan_seconds;
}

int wlan_start_scan(dlan_priv_rec &priv, dlan_request_rec *request, const user_scan_config *user)
{
    auto refuse = [&](dlan_result why) { return request ? request->fail(why) : DLAN_FAILED; };
    std::optional<scan_plan> plan = wlan_scan_setup(priv, user);
    if (!plan)
        return refuse(DLAN_BAD_ARGUMENT);
    if (!user || !user->keep_previous)
        station_state.networks.clear();
    station_state.networks.look_for(plan->ssid);
    if (!wlan_scan_queue_commands(priv, request, *plan)) {
        wlan_flush_scan_pending();
        return refuse(DLAN_SETUP_FAILED);
    }
    wlan_send_next_scan();
    return DLAN_PENDING;
}

int wlan_scan_for_ssid(dlan_priv_rec &priv, dlan_request_rec *request, const std::string &ssid)
{
    if (ssid.empty())
        return request ? request->fail(DLAN_SETUP_FAILED) : DLAN_FAILED;
    station_state.networks.forget(ssid);
    user_scan_config user{};
    user.keep_previous = true;
    std::copy_n(ssid.begin(), std::min<std::size_t>(ssid.size(), wifi_max_ssid),
                user.ssids[0].text);
    return wlan_start_scan(priv, request, &user);
}

// Any get but that of WLAN_REQ_SCAN_SETTINGS reads how many networks are known, and
// wlan_last_scan_seconds().
int wlan_scan_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.sub_id() == WLAN_REQ_SCAN_SETTINGS && request.op == DLAN_GET)
        return settings_request(request);
    if (request.op == DLAN_GET) {
        constexpr std::size_t count_at = 4, seconds_at = 12;
        request.set(count_at, static_cast<std::uint32_t>(station_state.networks.entries().size()));
        request.set(seconds_at, station_state.last_scan_seconds);
        return DLAN_DONE;
    }
    // A running scan can only be cancelled. Its report serves those too who want another one.
    if (dlan_adapter.scan_running && request.sub_id() != WLAN_REQ_SCAN_CANCEL)
        return DLAN_DONE;
    // No scan may begin during a handshake. The report comes at once, so that nobody waits for it.
    if (priv.scan_held) {
        wlan_raise_os_event(priv, DLAN_EVENT_SCAN_REPORT);
        return DLAN_DONE;
    }
    switch (request.sub_id()) {
    case WLAN_REQ_SCAN:
        return wlan_start_scan(priv, &request);
    case WLAN_REQ_SCAN_FOR_SSID: {
        auto ssid = request.read<dlan_ssid>(scan_ssid_at);
        return wlan_scan_for_ssid(priv, &request, std::string{as_text(ssid.name())});
    }
    case WLAN_REQ_SCAN_BY_PLAN: {
        auto user = request.read<user_scan_config>(scan_plan_at);
        return wlan_start_scan(priv, &request, &user);
    }
    case WLAN_REQ_SCAN_SETTINGS:
        return settings_request(request);
    case WLAN_REQ_SCAN_CANCEL:
        wlan_flush_scan_pending();
        return DLAN_DONE;
    case WLAN_REQ_SCAN_FORGET:
        station_state.networks.clear();
        return DLAN_DONE;
    default:
        return request.fail(DLAN_UNSUPPORTED);
    }
}
