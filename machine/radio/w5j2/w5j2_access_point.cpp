// The W5J2's access point. The driver describes it as a list of TLVs, and reads them back.
#include <algorithm>
#include <utility>

#include "machine/radio/w5j2/tlvs.h"
#include "machine/radio/w5j2/w5j2_core.h"

namespace machine {
namespace {

// Bits of WLAN_TLV_PROTOCOL, and of the ciphers in tlv_pairwise and tlv_group.
constexpr std::uint32_t protocol_open = 1, protocol_wep = 2, protocol_wpa = 8, protocol_wpa2 = 0x20;
constexpr std::uint8_t cipher_tkip = 4, cipher_ccmp = 8;
constexpr std::uint8_t forwards_itself = 1;
constexpr unsigned usual_channel = 6;
// Kinds of frames: those of element_slot, and a bit of tlv_wanted_frames.
constexpr std::uint16_t in_beacons = 1 << 8, in_probe_responses = 1 << 5;
constexpr std::uint32_t wants_probe_requests = 1 << 4;

constexpr std::uint8_t ht_capabilities_body[26] = {0x20, 0x00, 0x03, 0xFF};
constexpr std::uint8_t wmm_body[24] = {
    0x00, 0x50, 0xF2, 2, 1, 1, 0, 0,  // OUI, type, subtype, version, QoS info, reserved
    0x03, 0xA4, 0,    0,              // best effort
    0x27, 0xA4, 0,    0,              // background
    0x42, 0x43, 0x5E, 0,              // video
    0x62, 0x32, 0x2F, 0,              // voice
};

// Several TLVs of these types stand beside each other.
bool is_repeated(std::uint16_t type)
{
    // For any type not named here, a new value takes the place of the old one.
    return type == tlv_antenna || type == tlv_wep_key || type == tlv_pairwise;
}

// The first byte tells repeated ones apart: what the antenna is for, the key's number, the
// protocol.
bool replaces(std::uint16_t type, frame_view older, frame_view newer)
{
    // With key number 1 stored twice, the second replaces the first, while keys 0 and 2 stay. An
    // empty value has no first byte to compare, so it displaces every value of its type, and any
    // later value displaces it.
    return !is_repeated(type) || older.empty() || newer.empty() || older[0] == newer[0];
}

}  // namespace

// The configuration and the element slots belong to the core, not to this object, so they outlive
// a change of address. The new access point has to be started before it uses them.
void w5j2_core::make_access_point(const mac_address &address)
{
    point_ = std::make_unique<access_point_mac>(
        air_, address,
        access_point_events{
            .frame = [this](frame_view ethernet) { hand_over(access_point_interface, ethernet); },
            .request = [this](const air_frame &heard) { note_request(heard); },
            .joined = [this](const mac_address &who) { report_station(who); },
            .left = [this](const mac_address &who, std::uint16_t) { note_leaving(who); }});
}

// --- configuration

//     action (2) | TLVs
//
// A get returns what is configured of the types that it names, or of all when it names none. The
// elements must be named.
void w5j2_core::configure_access_point(command &in)
{
    byte_reader body{in.body};
    bool is_set = body.le16() != 0;
    // The answer begins with the action as it came. The minimum keeps first() within a body
    // shorter than two bytes.
    bytes told = copy_of(frame_view{in.body}.first(std::min<std::size_t>(in.body.size(), 2)));
    // This must be asked before the loop, which uses up the types.
    bool wants_all = body.left() == 0;
    while (body.left() >= 4) {
        std::uint16_t type = body.le16();
        bytes value = copy_of(body.bytes(body.le16()));
        if (body.failed())
            return answer(in, in.body, refused);
        // In a get only the type counts, and a value that comes with it is ignored.
        if (is_set)
            configure(type, value);
        else
            append_configured(told, type);
    }
    if (is_set) {
        // Only the elements reach an access point that is already running. The other stored values
        // wait for the next start, when settings() reads them.
        if (point_->is_running())
            point_->set_elements(elements_for(in_beacons), elements_for(in_probe_responses));
        return answer(in, in.body);
    }
    if (wants_all) {
        // The address and the elements aren't kept in configuration_, so the loop below can't find
        // them. The address is added here.
        append_tlv(told, tlv_address, point_->address());
        for (const auto &[type, values] : configuration_) {
            for (const bytes &each : values)
                append_tlv(told, type, each);
        }
    }
    answer(in, told);
}

// Sorts a value into one of three places: the access point itself, the element slots, or
// configuration_. append_configured() must look in the same places.
void w5j2_core::configure(std::uint16_t type, const bytes &value)
{
    if (type == tlv_address && value.size() == mac_size) {
        mac_address given;
        std::ranges::copy(value, given.begin());
        // Setting the same address again must not replace the access point, since that would end a
        // running network.
        if (given != point_->address())
            make_access_point(given);
    } else if (type == tlv_elements) {
        change_element_slots(value);
    } else {
        std::vector<bytes> &values = configuration_[type];
        // Erasing before appending keeps the newest value last, which configured_number() and
        // settings() rely on. For a type that isn't repeated, exactly one value remains.
        std::erase_if(values, [&](const bytes &old) { return replaces(type, old, value); });
        values.push_back(value);
    }
}

void w5j2_core::append_configured(bytes &to, std::uint16_t type) const
{
    if (type == tlv_address) {
        append_tlv(to, type, point_->address());
    } else if (type == tlv_elements) {
        append_tlv(to, type, list_element_slots());
    } else {
        // A type that was never set adds nothing to the answer, not even an empty TLV.
        for (const bytes &each : configured(type))
            append_tlv(to, type, each);
    }
}

std::vector<bytes> w5j2_core::configured(std::uint16_t type) const
{
    // Looking with find() adds no empty entry for a type that was only asked for.
    auto found = configuration_.find(type);
    return found == configuration_.end() ? std::vector<bytes>{} : found->second;
}

std::uint32_t w5j2_core::configured_number(std::uint16_t type, std::uint32_t otherwise) const
{
    std::vector<bytes> values = configured(type);
    if (values.empty())
        return otherwise;
    bytes number = values.back();
    // Values come in different widths. A short one is filled up with zeros at its upper end, so 2C
    // 01 becomes 2C 01 00 00, which is 300. Of a longer one only the first four bytes count.
    number.resize(4);
    return byte_reader{number}.le32();
}

// --- elements that the driver adds to frames, in numbered slots
//
//     slot (2) | kinds of frames, a bit for each (2) | length (2) | elements | ...

void w5j2_core::change_element_slots(frame_view changes)
{
    // Each change has 6 bytes before its elements, so a shorter remainder ends the loop.
    for (byte_reader in{changes}; in.left() >= 6;) {
        std::uint16_t slot = in.le16(), kinds = in.le16();
        bytes elements = copy_of(in.bytes(in.le16()));
        // A change that is cut short or names a slot from 16 on is passed over without an error.
        // Otherwise the slot is replaced as a whole, and kinds of 0 free it.
        if (!in.failed() && slot < element_slots_.size())
            element_slots_[slot] = {kinds, std::move(elements)};
    }
}

bytes w5j2_core::list_element_slots() const
{
    bytes list;
    // Free slots are listed too, so the list has at least 16 * 6 = 96 bytes.
    for (std::size_t slot = 0; slot < element_slots_.size(); ++slot) {
        append_le16(list, slot);
        append_le16(list, element_slots_[slot].kinds);
        append_le16(list, element_slots_[slot].elements.size());
        append(list, element_slots_[slot].elements);
    }
    return list;
}

// Joins the elements in the order of their slots. A slot with kinds 0x0120 has both bits and so
// goes into beacons and probe responses alike.
bytes w5j2_core::elements_for(std::uint16_t kind) const
{
    bytes all;
    for (const element_slot &slot : element_slots_) {
        if (slot.kinds & kind)
            append(all, slot.elements);
    }
    return all;
}

// Translates the stored TLVs anew at each start. Whatever the driver hasn't set gets a default
// here or keeps that of access_point_settings.
access_point_settings w5j2_core::settings() const
{
    auto last = [this](std::uint16_t type) {
        std::vector<bytes> values = configured(type);
        return values.empty() ? bytes{} : values.back();
    };
    auto text = [&](std::uint16_t type) {
        bytes value = last(type);
        return std::string{value.begin(), value.end()};
    };
    // The channel is the second byte of its TLV: 00 0B reads as 0x0B00, and the shift leaves 11.
    // The name is shown unless the driver has set tlv_shows_name to 0.
    access_point_settings chosen{.name = text(WLAN_TLV_SSID),
                                 .is_hidden = configured_number(tlv_shows_name, 1) == 0,
                                 .channel = configured_number(tlv_band_and_channel, 0) >> 8 & 0xFF,
                                 .beacon_interval = configured_number(tlv_beacon_interval, 100),
                                 .dtim_period = std::max(configured_number(tlv_dtim_period, 1), 1u),
                                 .most_stations = configured_number(tlv_most_stations, 10),
                                 .beacon_elements = elements_for(in_beacons),
                                 .response_elements = elements_for(in_probe_responses)};
    // Without a TLV the channel is 0, so this also supplies the default.
    if (chosen.channel < 1 || chosen.channel > air::channel_count)
        chosen.channel = usual_channel;
    // The unit is 100 ms, so 50 means 5 seconds. With 0 or no value the timeout stays as it was.
    if (std::uint32_t silence = configured_number(tlv_silence, 0))
        chosen.station_timeout = silence * 100ms;
    chosen.rekey_time = std::chrono::seconds{configured_number(tlv_rekey_time, 0)};
    if (std::uint32_t time = configured_number(tlv_handshake_time, 0))
        chosen.handshake.first = chosen.handshake.later = milliseconds{time};
    // The driver counts repetitions after the first try, so 3 of them make 4 tries.
    chosen.handshake.tries = configured_number(tlv_handshake_repetitions, 3) + 1;

    bytes filtered = last(tlv_filter);
    byte_reader filter{filtered};
    // The filter is a mode (1), a byte that is skipped, and addresses (6 each). Modes above 2
    // count as 2.
    chosen.addresses = static_cast<access_point_settings::filter>(std::min<int>(filter.u8(), 2));
    filter.skip(1);
    // The length alone decides how many addresses there are: 14 bytes hold two. An incomplete one
    // at the end is ignored.
    while (filter.left() >= mac_size) {
        mac_address each;
        std::ranges::copy(filter.bytes(mac_size), each.begin());
        chosen.filtered.insert(each);
    }
    chosen.security = security();
    return chosen;
}

// WPA and WPA2 go before WEP when the driver sets bits of both.
network_security w5j2_core::security() const
{
    using kind = network_security::kind;
    network_security chosen;
    std::uint32_t protocol = configured_number(WLAN_TLV_PROTOCOL, protocol_open);
    bool has_wpa = protocol & protocol_wpa, has_wpa2 = protocol & protocol_wpa2;
    if (has_wpa || has_wpa2) {
        // Protocol 0x28 has both bits and gives the mixed type, 0x20 alone WPA2, and 8 alone WPA.
        chosen.type = !has_wpa2 ? kind::wpa : has_wpa ? kind::wpa_and_wpa2 : kind::wpa2;
        std::uint8_t pairwise = 0;
        for (const bytes &each : configured(tlv_pairwise)) {  // protocol (2), ciphers
            // Ciphers count only for a protocol that is switched on. With 08 00 04 and 20 00 08
            // stored and protocol 0x20, only the second matches, which leaves CCMP alone.
            if (each.size() > 2 && each[0] & protocol)
                pairwise |= each[2];
        }
        chosen.pairwise.clear();
        // CCMP also stands in when no cipher was given for the chosen protocols.
        if (pairwise & cipher_ccmp || pairwise == 0)
            chosen.pairwise.push_back(cipher_suite::ccmp);
        if (pairwise & cipher_tkip)
            chosen.pairwise.push_back(cipher_suite::tkip);
        // TKIP wins if both bits are set.
        chosen.group = configured_number(tlv_group, cipher_ccmp) & cipher_tkip ? cipher_suite::tkip
                                                                               : cipher_suite::ccmp;
        for (const bytes &each : configured(WLAN_TLV_PASSPHRASE))
            chosen.passphrase.assign(each.begin(), each.end());
    } else if (protocol & protocol_wep) {
        chosen.type = kind::wep;
        for (const bytes &each : configured(tlv_wep_key)) {  // number, whether to send with it, key
            // There are four WEP keys, 0 to 3. The size is checked first because the number and
            // the flag are both read.
            if (each.size() < 2 || each[0] > 3)
                continue;
            chosen.wep_keys[each[0]] = copy_of(frame_view{each}.subspan(2));
            // If several keys are marked for sending, the one stored last is used.
            if (each[1])
                chosen.wep_key_id = each[0];
        }
    }
    return chosen;
}

// --- start and stop

void w5j2_core::reset_access_point(command &in)
{
    // The access point object stays, and its address with it. Unlike stop_access_point(), this
    // reports no event.
    point_->stop();
    configuration_.clear();
    element_slots_ = {};
    answer(in, in.body);
}

void w5j2_core::start_access_point(command &in)
{
    access_point_settings chosen = settings();
    // A WPA passphrase has at least 8 characters.
    bool lacks_key = chosen.security.has_handshake() && chosen.security.passphrase.size() < 8;
    // The refusal comes before point_ is touched, so an access point that already runs goes on as
    // it was.
    if (chosen.name.empty() || lacks_key)
        return answer(in, in.body, refused);
    point_->start(std::move(chosen));
    // The driver gets the answer to its command first and the events after it.
    answer(in, in.body);

    // Two zero bytes stand before the address, as in the events for stations below.
    bytes body(2);
    append(body, point_->address());
    append_tlv(body, tlv_ht_capabilities, ht_capabilities_body);
    append_tlv(body, element_vendor, wmm_body);
    append_tlv(body, tlv_forwarding, bytes{forwards_itself});
    report(access_point_interface, WLAN_EVENT_UAP_STARTED, body);
    report(access_point_interface, WLAN_EVENT_UAP_ACTIVE);
}

void w5j2_core::stop_access_point(command &in)
{
    // This must be read before stop(), or the event would never be reported.
    bool was_running = point_->is_running();
    point_->stop();
    answer(in, in.body);
    if (was_running)
        report(access_point_interface, WLAN_EVENT_UAP_IDLE);
}

// --- stations

void w5j2_core::list_stations(command &in)
{
    // The answer is a count (2) and a TLV for each station: address (6), whether it dozes (1), and
    // signal (1). The signal is a signed byte, so -60 becomes 0xC4.
    std::vector<guest_status> guests = point_->stations();
    bytes body;
    append_le16(body, guests.size());
    for (const guest_status &each : guests) {
        bytes entry = copy_of(each.address);
        entry.push_back(each.is_dozing);
        entry.push_back(static_cast<std::uint8_t>(each.signal));
        append_tlv(body, tlv_station, entry);
    }
    answer(in, body);
}

void w5j2_core::throw_out(command &in)
{
    // The body is an address (6) and a number (2) that is passed on. The command is acknowledged
    // whether or not such a station is there.
    byte_reader body{in.body};
    mac_address who{};
    std::ranges::copy(body.bytes(mac_size), who.begin());
    point_->throw_out(who, body.le16());
    answer(in, in.body);
}

// The driver wants to see the request of each station that has joined. One that comes for WPS never
// gets further than its association, so it is reported soon after that.
void w5j2_core::note_request(const air_frame &heard)
{
    constexpr auto until_admitted = 5ms;
    std::optional<mpdu_header> header = read_header(heard.mpdu);
    if (!header)
        return;
    // Probe requests are handed over at once, if the driver wants them, and never kept in
    // requests_.
    if (header->kind == frame_kind::probe_request) {
        if (configured_number(tlv_wanted_frames, 0) & wants_probe_requests)
            hand_over_request(heard.mpdu);
        return;
    }
    // What is kept is the frame control field (2) and all that follows the header. The addresses
    // are left out.
    bytes told{heard.mpdu[0], heard.mpdu[1]};
    append(told, frame_view{heard.mpdu}.subspan(header_size(heard.mpdu)));
    requests_[header->transmitter] = std::move(told);
    frame_view elements = elements_of(heard.mpdu);
    // WPS without a security element marks a station that will have no handshake, so the timer
    // reports it instead.
    if (find_vendor_element(elements, vendor_wps) && !read_security_element(elements)) {
        for_wps_ = header->transmitter;
        admitted_.after(until_admitted);
    }
}

// Called both when a station has joined and when the timer for WPS runs out. reported_ keeps the
// second call from reporting it twice.
void w5j2_core::report_station(const mac_address &who)
{
    std::vector<guest_status> guests = point_->stations();
    // By the time the timer runs out the station may be gone or may not have been admitted, so the
    // list of stations is asked again.
    if (std::ranges::count(guests, who, &guest_status::address) == 0 || reported_.contains(who))
        return;
    reported_.insert(who);
    bytes body(2);
    append(body, who);
    append_tlv(body, tlv_request, requests_[who]);
    report(access_point_interface, WLAN_EVENT_STATION_JOINED, body);
}

// A station whose joining wasn't reported also leaves without an event. Erasing it from reported_
// lets its next joining be reported.
void w5j2_core::note_leaving(const mac_address &who)
{
    requests_.erase(who);
    if (reported_.erase(who) == 0)
        return;
    bytes body(2);
    append(body, who);
    report(access_point_interface, WLAN_EVENT_STATION_LEFT, body);
}

}  // namespace machine
