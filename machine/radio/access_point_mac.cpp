// access_point_mac.cpp: beacons, the group key and data. access_point_admission.cpp has how
// stations come and go.
#include "machine/radio/access_point_mac.h"

#include <algorithm>
#include <utility>

#include "common/base/bytes/byte_reader.h"
#include "machine/core/entropy.h"
#include "machine/radio/abilities.h"

namespace machine {
namespace {

constexpr std::size_t most_waiting = 256;  // for each dozing station

bool is_eapol(frame_view ethernet)
{
    return ethernet_type(ethernet) == type_eapol;
}

}  // namespace

access_point_mac::access_point_mac(air &around, const mac_address &address,
                                   access_point_events events, int signal)
    : air_{around}, address_{address}, events_{std::move(events)}
{
    air_.join(*this, signal);
}

access_point_mac::~access_point_mac()
{
    air_.leave(*this);
}

void access_point_mac::start(access_point_settings settings)
{
    stop();
    settings_ = std::move(settings);
    const network_security &security = settings_.security;
    network_key_.clear();
    if (security.has_handshake()) {
        network_key_ = network_key(security.passphrase, settings_.name);
        make_group_key();
        use_group_key();
    } else if (security.type == network_security::kind::wep) {
        for (unsigned id = 0; id < security.wep_keys.size(); ++id) {
            const bytes &key = security.wep_keys[id];
            auto suite = key.size() > wep40_key_size ? cipher_suite::wep104 : cipher_suite::wep40;
            if (!key.empty())
                group_keys_.set_group(id, link_cipher{suite, key, id});
        }
        group_keys_.use_group(security.wep_key_id);
    }
    security_element offered{
        .is_wpa2 = false, .group = security.group, .pairwise = security.pairwise};
    wpa_element_ = security.has_wpa() ? write_security_element(offered) : bytes{};
    offered.is_wpa2 = true;
    wpa2_element_ = security.has_wpa2() ? write_security_element(offered) : bytes{};
    beacon_.after(0ns);
}

void access_point_mac::stop()
{
    while (!stations_.empty())
        throw_out(stations_.begin()->first);
    beacon_.cancel();
    rekey_.cancel();
    group_keys_.forget();
    waiting_group_frames_.clear();
}

access_point_mac::station *access_point_mac::find(const mac_address &address)
{
    auto found = stations_.find(address);
    return found == stations_.end() ? nullptr : found->second.get();
}

std::vector<guest_status> access_point_mac::stations() const
{
    std::vector<guest_status> all;
    for (const auto &[address, each] : stations_)
        all.push_back({address, each->signal, each->is_dozing, each->may_send});
    return all;
}

void access_point_mac::hear(const air_frame &heard)
{
    std::optional<mpdu_header> header = read_header(heard.mpdu);
    if (!header || (header->receiver != address_ && header->receiver != broadcast_mac))
        return;
    station *guest = find(header->transmitter);
    if (guest) {
        guest->signal = heard.signal;
        guest->last_heard = now();
        guest->is_asked = false;
    }
    if (is_management(heard.mpdu))
        return take_management(heard, *header);
    if (header->receiver != address_)
        return;
    if (!guest) {
        bytes reason;
        append_le16(reason, reason_not_associated);
        return transmit_management(frame_kind::deauthentication, header->transmitter, reason);
    }
    if (header->kind == frame_kind::ps_poll)
        return send_waiting(*guest);
    note_power_save(*guest, header->flags & flag_power_save);
    take_data(heard.mpdu, *guest);
}

// --- beacons

bytes access_point_mac::announcement(frame_kind kind, const mac_address &to, bool is_named) const
{
    bool is_protected = settings_.security.type != network_security::kind::open;
    bytes mpdu =
        write_header({.kind = kind, .receiver = to, .transmitter = address_, .third = address_});
    append_le64(mpdu, static_cast<std::uint64_t>(now() / 1us));
    append_le16(mpdu, settings_.beacon_interval);
    append_le16(mpdu, capability_network | capability_short_slot |
                          (is_protected ? capability_privacy : 0));
    append_element(mpdu, element_name, is_named ? view_of(settings_.name) : frame_view{});
    append_rates(mpdu);
    append_element(mpdu, element_channel, bytes{static_cast<std::uint8_t>(settings_.channel)});
    if (kind == frame_kind::beacon)
        append_tim(mpdu);
    append_element(mpdu, element_erp, bytes{0});
    append(mpdu, wpa2_element_);
    if (settings_.has_11n)
        append_11n(mpdu);
    append(mpdu, wpa_element_);
    append(mpdu,
           kind == frame_kind::beacon ? settings_.beacon_elements : settings_.response_elements);
    return mpdu;
}

void access_point_mac::append_11n(bytes &to) const
{
    bytes operation(22);  // what stays 0 says 20 MHz, and that nothing must be protected
    operation[0] = static_cast<std::uint8_t>(settings_.channel);
    append_element(to, element_ht_capabilities, ht_capabilities);
    append_element(to, element_ht_operation, operation);
    append_vendor_element(to, vendor_wmm, wmm_parameters);
}

// DTIM count | DTIM period | 1: group frames follow | a bit for each station with waiting frames
void access_point_mac::append_tim(bytes &to) const
{
    bytes tim{static_cast<std::uint8_t>(dtim_count_),
              static_cast<std::uint8_t>(settings_.dtim_period),
              static_cast<std::uint8_t>(dtim_count_ == 0 && !waiting_group_frames_.empty())};
    bytes bitmap(1);
    for (const auto &[address, each] : stations_) {
        if (each->waiting.empty())
            continue;
        bitmap.resize(std::max<std::size_t>(bitmap.size(), each->id / 8 + 1));
        bitmap[each->id / 8] |= 1 << each->id % 8;
    }
    append(tim, bitmap);
    append_element(to, element_tim, tim);
}

void access_point_mac::send_beacon()
{
    removed_.clear();
    transmit(announcement(frame_kind::beacon, broadcast_mac, !settings_.is_hidden),
             management_rate);
    if (dtim_count_ == 0) {
        send_waiting_group_frames();
        dtim_count_ = std::max(settings_.dtim_period, 1u);
    }
    --dtim_count_;
    ask_silent_stations();
    beacon_.again(std::max(settings_.beacon_interval, 1u) * time_unit);
}

void access_point_mac::send_waiting_group_frames()
{
    std::vector<frame> waiting = std::exchange(waiting_group_frames_, {});
    for (std::size_t i = 0; i < waiting.size(); ++i) {
        bool more_follow = i + 1 < waiting.size();
        transmit_data(nullptr, waiting[i], more_follow);
    }
}

void access_point_mac::ask_silent_stations()
{
    std::vector<mac_address> silent;
    for (const auto &[address, each] : stations_) {
        if (!each->is_asked && now() - each->last_heard >= settings_.station_timeout)
            silent.push_back(address);
    }
    for (const mac_address &each : silent)
        ask(each);
}

void access_point_mac::ask(const mac_address &silent)
{
    find(silent)->is_asked = true;
    bytes question = write_header({.kind = frame_kind::null,
                                   .flags = flag_from_network,
                                   .receiver = silent,
                                   .transmitter = address_,
                                   .third = address_});
    transmit(std::move(question), management_rate, [this, silent](bool acknowledged) {
        station *asked = find(silent);
        if (!asked || !asked->is_asked)
            return;
        if (!acknowledged)
            return throw_out(silent, reason_inactive);
        asked->last_heard = now();
        asked->is_asked = false;
    });
}

// --- the group key

void access_point_mac::make_group_key()
{
    group_.suite = settings_.security.group;
    group_.key_id = group_.key_id == 1 ? 2 : 1;
    group_.key.resize(key_size_of(group_.suite));
    std::ranges::generate(group_.key, [] { return static_cast<std::uint8_t>(random_word()); });
}

void access_point_mac::renew_group_key()
{
    make_group_key();
    for (auto &[address, each] : stations_) {
        if (each->handshake)
            each->handshake->renew(group_);
    }
    use_group_key();
}

// Encrypts with the newest group key once all stations have it.
void access_point_mac::use_group_key()
{
    bool is_awaited = std::ranges::any_of(stations_, [](const auto &each) {
        return each.second->may_send && each.second->handshake &&
               !each.second->handshake->is_done();
    });
    if (is_awaited || used_key_ == group_.key_id)
        return;
    used_key_ = group_.key_id;
    group_keys_.set_group(used_key_, link_cipher{group_.suite, group_.key, used_key_});
    group_keys_.use_group(used_key_);
    if (settings_.rekey_time > 0ns)
        rekey_.after(settings_.rekey_time);
}

// --- data

void access_point_mac::take_data(bytes mpdu, station &from)
{
    bool is_wep = settings_.security.type == network_security::kind::wep;
    if (!(is_wep ? group_keys_ : from.keys).open(mpdu))
        return;
    for (const frame &carried : read_data(mpdu)) {
        if (!is_eapol(carried) && from.may_send)
            pass_on(from, carried);
        else if (is_eapol(carried) && read_eapol_key(carried) && from.handshake)
            from.handshake->take(carried);
        else if (is_eapol(carried))
            events_.frame(carried);
    }
}

void access_point_mac::pass_on(const station &from, frame_view ethernet)
{
    mac_address to = ethernet_destination(ethernet);
    if (is_group(to) || (find(to) && to != from.address))
        send(ethernet);
    if (is_group(to) || !find(to))
        events_.frame(ethernet);
}

void access_point_mac::send(frame_view ethernet)
{
    mac_address to = ethernet_destination(ethernet);
    bool is_for_all = is_group(to);
    if (!is_running() || stations_.empty())
        return;
    if (!is_for_all) {
        station *guest = find(to);
        if (guest && (guest->may_send || is_eapol(ethernet)))
            send_to(*guest, ethernet);
    } else if (std::ranges::none_of(stations_, [](auto &each) { return each.second->is_dozing; })) {
        transmit_data(nullptr, ethernet);
    } else if (waiting_group_frames_.size() < most_waiting) {
        waiting_group_frames_.push_back(copy_of(ethernet));
    }
}

void access_point_mac::send_to(station &guest, frame_view ethernet)
{
    if (!guest.is_dozing)
        transmit_data(&guest, ethernet);
    else if (guest.waiting.size() < most_waiting)
        guest.waiting.push_back(copy_of(ethernet));
}

void access_point_mac::note_power_save(station &guest, bool dozing)
{
    guest.is_dozing = dozing;
    while (!dozing && !guest.waiting.empty())
        send_waiting(guest);
}

void access_point_mac::send_waiting(station &guest)
{
    if (guest.waiting.empty())
        return;
    frame oldest = std::move(guest.waiting.front());
    guest.waiting.pop_front();
    transmit_data(&guest, oldest, !guest.waiting.empty());
}

// `to` is null for a frame to a group.
void access_point_mac::transmit_data(station *to, frame_view ethernet, bool more_follow)
{
    bytes mpdu = write_data(ethernet, address_, data_way::from_network, to && to->has_qos);
    if (mpdu.empty())
        return;
    if (more_follow)
        mpdu[1] |= flag_more_data;
    // Once a station has its own key, EAPOL is encrypted like data. Before, it passes in the clear.
    constexpr bool as_eapol = false;
    if (to && to->keys.has_pairwise())
        to->keys.protect(mpdu, as_eapol);
    else if (!to || !settings_.security.has_handshake())
        group_keys_.protect(mpdu, is_eapol(ethernet));
    transmit(std::move(mpdu), settings_.has_11n ? data_rate : data_rate_without_11n);
}

void access_point_mac::transmit_management(frame_kind kind, const mac_address &to, frame_view body)
{
    bytes mpdu =
        write_header({.kind = kind, .receiver = to, .transmitter = address_, .third = address_});
    append(mpdu, body);
    transmit(std::move(mpdu), management_rate);
}

void access_point_mac::transmit(bytes mpdu, unsigned rate, air::sent_action sent)
{
    set_sequence(mpdu, sequence_++);
    air_.send(*this, {std::move(mpdu), settings_.channel, rate}, std::move(sent));
}

}  // namespace machine
