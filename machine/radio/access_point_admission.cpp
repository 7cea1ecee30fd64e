// access_point_admission.cpp: which stations an access point lets in, and how they leave.
#include <algorithm>
#include <utility>

#include "common/base/bytes/byte_reader.h"
#include "machine/radio/abilities.h"
#include "machine/radio/access_point_mac.h"

namespace machine {
namespace {

constexpr std::size_t challenge_size = 128;

}  // namespace

void access_point_mac::take_management(const air_frame &heard, const mpdu_header &header)
{
    switch (header.kind) {
    case frame_kind::probe_request:
        events_.request(heard);
        return answer_probe(heard, header);
    case frame_kind::authentication:
        return answer_authentication(heard.mpdu, header);
    case frame_kind::association_request:
    case frame_kind::reassociation_request:
        events_.request(heard);
        return answer_association(heard, header);
    case frame_kind::deauthentication:
    case frame_kind::disassociation:
        if (auto gone = stations_.find(header.transmitter); gone != stations_.end()) {
            frame_view body = frame_view{heard.mpdu}.subspan(header_size(heard.mpdu));
            std::uint16_t reason = byte_reader{body}.le16();
            remove(gone, reason);
        }
        return;
    case frame_kind::action:
        return decline_block_acknowledgement(heard.mpdu, header);
    default:
        return;
    }
}

// Whoever asks for a session keeps its data back until it has an answer.
void access_point_mac::decline_block_acknowledgement(frame_view mpdu, const mpdu_header &header)
{
    byte_reader in{mpdu.subspan(header_size(mpdu))};
    bool is_request = in.u8() == category_block_acknowledgement && in.u8() == action_request;
    std::uint8_t token = in.u8();
    frame_view parameters = in.bytes(4);  // repeated in the answer
    if (!is_request || in.failed() || !find(header.transmitter))
        return;
    bytes body{category_block_acknowledgement, action_response, token};
    append_le16(body, status_declined);
    append(body, parameters);
    transmit_management(frame_kind::action, header.transmitter, body);
}

void access_point_mac::answer_probe(const air_frame &heard, const mpdu_header &header)
{
    std::string wanted = name_in(elements_of(heard.mpdu));
    if (wanted == settings_.name || (wanted.empty() && !settings_.is_hidden))
        transmit(announcement(frame_kind::probe_response, header.transmitter, true),
                 management_rate);
}

// A station asks in step 1. With a shared key the answer is a challenge, which comes back
// enciphered in step 3. It is the same for all stations, so that nothing must be kept for
// strangers.
void access_point_mac::answer_authentication(frame_view mpdu, const mpdu_header &header)
{
    constexpr std::uint16_t open_system = 0, shared_key = 1;
    bytes opened = copy_of(mpdu);
    bool is_wep = settings_.security.type == network_security::kind::wep;
    bool is_opened = header.flags & flag_protected && is_wep && group_keys_.open(opened);
    byte_reader in{frame_view{opened}.subspan(header_size(opened))};
    std::uint16_t algorithm = in.le16(), step = in.le16();
    const bytes challenge(challenge_size, address_.back());
    auto returned = find_element(elements_of(opened), element_challenge).value_or(frame_view{});
    bool is_proven = is_opened && std::ranges::equal(returned, challenge);
    std::uint16_t answer = status_good;
    if (algorithm != open_system && !(algorithm == shared_key && is_wep))
        answer = status_unknown_algorithm;
    else if (!is_welcome(header.transmitter))
        answer = status_refused;
    else if (step == 3 && !is_proven)
        answer = status_wrong_challenge;

    bytes body;
    append_le16(body, algorithm);
    append_le16(body, step + 1);
    append_le16(body, answer);
    if (algorithm == shared_key && step == 1 && answer == status_good)
        append_element(body, element_challenge, challenge);
    transmit_management(frame_kind::authentication, header.transmitter, body);
}

bool access_point_mac::is_welcome(const mac_address &address) const
{
    using filter = access_point_settings::filter;
    bool is_listed = settings_.filtered.contains(address);
    return settings_.addresses == filter::none ||
           is_listed == (settings_.addresses == filter::only_these);
}

void access_point_mac::answer_association(const air_frame &heard, const mpdu_header &header)
{
    const mac_address &who = header.transmitter;
    frame_view elements = elements_of(heard.mpdu);
    if (auto before = stations_.find(who); before != stations_.end())
        remove(before, reason_unspecified);
    std::optional<security_element> chosen = read_security_element(elements);
    std::uint16_t answer = judge(who, elements, chosen);
    std::uint16_t id = answer == status_good ? free_id() : 0;

    bytes body;
    append_le16(body, capability_network | capability_short_slot);
    append_le16(body, answer);
    append_le16(body, id | association_id_marks);
    append_rates(body);
    bool has_qos = settings_.has_11n && find_vendor_element(elements, vendor_wmm);
    if (has_qos)
        append_11n(body);  // newer Linux kernels no longer take it from the beacon
    bool is_first = header.kind == frame_kind::association_request;
    transmit_management(is_first ? frame_kind::association_response
                                 : frame_kind::reassociation_response,
                        who, body);
    if (answer != status_good)
        return;

    station &guest = *(stations_[who] = std::make_unique<station>());
    guest.address = who;
    guest.id = id;
    guest.signal = heard.signal;
    guest.has_qos = has_qos;
    guest.last_heard = now();
    if (!settings_.security.has_handshake())
        let_in(guest);
    else if (chosen)
        begin_handshake(guest, *chosen, copy_security_element(elements, chosen->is_wpa2));
}

// Returns the status to answer with. A station that comes for WPS names no security.
std::uint16_t access_point_mac::judge(const mac_address &who, frame_view elements,
                                      const std::optional<security_element> &chosen) const
{
    const network_security &security = settings_.security;
    if (!is_welcome(who) || name_in(elements) != settings_.name)
        return status_refused;
    if (stations_.size() >= settings_.most_stations)
        return status_full;
    if (!security.has_handshake())
        return status_good;
    if (!chosen)
        return find_vendor_element(elements, vendor_wps) ? status_good : status_bad_element;
    if (!(chosen->is_wpa2 ? security.has_wpa2() : security.has_wpa()))
        return status_bad_element;
    if (chosen->group != security.group)
        return status_bad_group_cipher;
    if (chosen->pairwise.size() != 1 ||
        std::ranges::count(security.pairwise, chosen->pairwise[0]) == 0)
        return status_bad_pairwise_cipher;
    return chosen->has_passphrase ? status_good : status_bad_key_management;
}

std::uint16_t access_point_mac::free_id() const
{
    std::uint16_t id = 1;
    while (std::ranges::any_of(stations_, [=](auto &each) { return each.second->id == id; }))
        ++id;
    return id;
}

void access_point_mac::begin_handshake(station &guest, const security_element &chosen,
                                       bytes element)
{
    handshake_terms terms{.access_point = address_,
                          .station = guest.address,
                          .is_wpa2 = chosen.is_wpa2,
                          .pairwise = chosen.pairwise[0],
                          .group = chosen.group,
                          .access_point_element = chosen.is_wpa2 ? wpa2_element_ : wpa_element_,
                          .station_element = std::move(element)};
    guest.handshake.emplace(
        std::move(terms), network_key_, group_, settings_.handshake,
        authenticator::actions{
            .send = [this, &guest](frame_view ethernet) { transmit_data(&guest, ethernet); },
            .install = [&guest](link_cipher key) { guest.keys.set_pairwise(std::move(key)); },
            .done = [this, &guest] { let_in(guest); },
            .failed = [this, &guest](std::uint16_t reason) { throw_out(guest.address, reason); }});
    guest.handshake->start();
}

void access_point_mac::renew_pairwise_key(const mac_address &address)
{
    if (station *guest = find(address); guest && guest->handshake)
        guest->handshake->start();
}

void access_point_mac::let_in(station &guest)
{
    if (!std::exchange(guest.may_send, true))
        events_.joined(guest.address);
    use_group_key();
}

void access_point_mac::throw_out(const mac_address &address, std::uint16_t reason)
{
    auto gone = stations_.find(address);
    if (gone == stations_.end())
        return;
    bytes body;
    append_le16(body, reason);
    transmit_management(frame_kind::deauthentication, address, body);
    remove(gone, reason);
}

void access_point_mac::remove(station_place gone, std::uint16_t reason)
{
    removed_.push_back(std::move(gone->second));
    stations_.erase(gone);
    station &guest = *removed_.back();
    if (guest.handshake)
        guest.handshake->stop();
    use_group_key();
    events_.left(guest.address, reason);
}

}  // namespace machine
