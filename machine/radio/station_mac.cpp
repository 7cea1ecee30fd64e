#include "machine/radio/station_mac.h"

#include <algorithm>
#include <utility>

#include "common/base/bytes/byte_reader.h"
#include "machine/radio/abilities.h"

namespace machine {
namespace {

constexpr unsigned most_tries = 4;
constexpr nanoseconds longest_answer = 200ms;

bool is_beacon(frame_view mpdu)
{
    return mpdu[0] == static_cast<std::uint8_t>(frame_kind::beacon);
}

// Whether a beacon's TIM says that frames wait for this station. It ends with a bitmap, and the
// byte before says how many of the first bytes are left out, always an even number.
bool has_frames_for(frame_view elements, std::uint16_t association_id)
{
    constexpr std::size_t control = 2, bitmap = 3;
    std::optional<frame_view> tim = find_element(elements, element_tim);
    if (!tim || tim->size() <= bitmap)
        return false;
    std::size_t left_out = (*tim)[control] & 0xFE, byte = association_id / 8u;
    std::size_t place = bitmap + byte - left_out;
    return byte >= left_out && place < tim->size() && (*tim)[place] >> association_id % 8 & 1;
}

}  // namespace

station_mac::station_mac(air &around, const mac_address &address, station_events events, int signal)
    : air_{around}, address_{address}, events_{std::move(events)}
{
    air_.join(*this, signal);
}

station_mac::~station_mac()
{
    air_.leave(*this);
}

unsigned station_mac::channel() const
{
    if (scan_ && scan_place_ > 0)
        return scan_->channels[scan_place_ - 1];
    return state_ == state::idle ? deaf : order_.channel;
}

void station_mac::hear(const air_frame &heard)
{
    std::optional<mpdu_header> header = read_header(heard.mpdu);
    if (!header)
        return;
    if (scan_)
        return note_network(heard);
    if (state_ == state::idle || header->transmitter != order_.bssid ||
        (header->receiver != address_ && !is_group(header->receiver)))
        return;
    signal_ = heard.signal;
    received_ = *header;
    switch (header->kind) {
    case frame_kind::authentication:
        return take_authentication(heard.mpdu);
    case frame_kind::association_response:
        return take_association(heard.mpdu);
    case frame_kind::beacon:
        return take_beacon(heard.mpdu);
    case frame_kind::action:
        if (state_ == state::joined)
            events_.action(frame_view{heard.mpdu}.subspan(header_size(heard.mpdu)));
        return;
    case frame_kind::deauthentication:
    case frame_kind::disassociation:
        return lose(byte_reader{frame_view{heard.mpdu}.subspan(header_size(heard.mpdu))}.le16());
    default:
        if (is_data(heard.mpdu))
            take_data(heard.mpdu);
    }
}

// --- scanning

void station_mac::scan(scan_order order, std::function<void(std::vector<heard_network>)> found)
{
    if (state_ == state::joined)
        transmit_null(true);
    scan_ = std::move(order);
    scan_done_ = std::move(found);
    scan_place_ = 0;
    found_.clear();
    dwell_over_.after(0ns);
}

void station_mac::stop_scan()
{
    if (!scan_)
        return;
    dwell_over_.cancel();
    scan_.reset();
    if (state_ == state::joined) {
        transmit_null(is_dozing_);
        beacons_lost_.after(patience);
    }
}

void station_mac::next_channel()
{
    if (scan_place_ == scan_->channels.size()) {
        stop_scan();
        return std::exchange(scan_done_, nullptr)(std::exchange(found_, {}));
    }
    ++scan_place_;
    dwell_over_.after(scan_->dwell);
    for (const std::string &name : scan_->names) {
        bytes body;
        append_element(body, element_name, view_of(name));
        append_rates(body);
        append(body, scan_->elements);
        transmit_management(frame_kind::probe_request, broadcast_mac, broadcast_mac, body);
    }
}

// A probe response is kept, since it may name a network whose beacons don't.
void station_mac::note_network(const air_frame &heard)
{
    bool is_response = heard.mpdu[0] == static_cast<std::uint8_t>(frame_kind::probe_response);
    if (!is_response && !is_beacon(heard.mpdu))
        return;
    heard_network noted{heard.mpdu, heard.channel, heard.signal, now()};
    mac_address bssid = read_header(heard.mpdu)->third;
    auto known = std::ranges::find(
        found_, bssid, [](const heard_network &each) { return read_header(each.mpdu)->third; });
    if (known == found_.end())
        found_.push_back(std::move(noted));
    else if (is_response || is_beacon(known->mpdu))
        *known = std::move(noted);
}

// --- joining

void station_mac::join(join_order order, std::function<void(join_result)> done)
{
    stop_scan();
    if (state_ != state::idle)
        leave();
    order_ = std::move(order);
    join_done_ = std::move(done);
    state_ = state::authenticating;
    tries_ = 0;
    send_request();
}

void station_mac::send_request()
{
    if (tries_ == most_tries)
        return end_joining({});
    ++tries_;
    answer_late_.after(longest_answer);
    bytes body;
    if (state_ == state::authenticating) {
        append_le16(body, static_cast<std::uint16_t>(order_.algorithm));
        append_le16(body, 1);  // step
        append_le16(body, status_good);
        transmit_management(frame_kind::authentication, body);
    } else {
        append_le16(body, order_.capabilities);
        append_le16(body, order_.listen_interval);
        append(body, order_.elements);
        transmit_management(frame_kind::association_request, body);
    }
}

void station_mac::take_authentication(frame_view mpdu)
{
    if (state_ != state::authenticating)
        return;
    byte_reader in{mpdu.subspan(header_size(mpdu))};
    std::uint16_t algorithm = in.le16(), step = in.le16(), status = in.le16();
    bool is_shared = order_.algorithm == authentication::shared_key;
    if (in.failed() || algorithm != static_cast<std::uint16_t>(order_.algorithm))
        return;
    if (status != status_good)
        return end_joining({status, copy_of(mpdu)});
    if (is_shared && step == 2)
        return answer_challenge(mpdu);
    if (step != (is_shared ? 4 : 2))  // the last one
        return;
    state_ = state::associating;
    tries_ = 0;
    send_request();
}

void station_mac::answer_challenge(frame_view mpdu)
{
    std::optional<frame_view> challenge = find_element(elements_of(mpdu), element_challenge);
    if (!challenge)
        return;
    bytes answer = write_header({.kind = frame_kind::authentication,
                                 .receiver = order_.bssid,
                                 .transmitter = address_,
                                 .third = order_.bssid});
    append_le16(answer, static_cast<std::uint16_t>(order_.algorithm));
    append_le16(answer, 3);  // step
    append_le16(answer, status_good);
    append_element(answer, element_challenge, *challenge);
    keys_.protect(answer, false);
    transmit(std::move(answer), management_rate);
}

void station_mac::take_association(frame_view mpdu)
{
    if (state_ != state::associating)
        return;
    byte_reader in{mpdu.subspan(header_size(mpdu))};
    in.skip(2);  // capabilities
    std::uint16_t status = in.le16();
    association_id_ = in.le16() & ~association_id_marks;
    if (in.failed())
        return;
    if (status == status_good) {
        has_qos_ = find_vendor_element(elements_of(mpdu), vendor_wmm).has_value();
        state_ = state::joined;
        beacons_lost_.after(patience);
    }
    end_joining({status, copy_of(mpdu)});
}

void station_mac::end_joining(join_result result)
{
    answer_late_.cancel();
    if (result.status != status_good)
        forget_network();
    if (join_done_)
        std::exchange(join_done_, nullptr)(std::move(result));
}

void station_mac::leave(std::uint16_t reason)
{
    if (state_ == state::idle)
        return;
    bytes body;
    append_le16(body, reason);
    transmit_management(frame_kind::deauthentication, body);
    join_done_ = nullptr;
    forget_network();
}

void station_mac::lose(std::uint16_t reason)
{
    if (state_ != state::joined)
        return end_joining({});
    forget_network();
    events_.lost(reason);
}

void station_mac::forget_network()
{
    answer_late_.cancel();
    beacons_lost_.cancel();
    state_ = state::idle;
    keys_.forget();
}

// --- data and power save

void station_mac::take_beacon(frame_view mpdu)
{
    if (state_ != state::joined)
        return;
    beacons_lost_.after(patience);
    if (is_dozing_ && has_frames_for(elements_of(mpdu), association_id_))
        poll_for_frame();
}

void station_mac::take_data(const bytes &received)
{
    bytes mpdu = received;
    if (state_ != state::joined || !keys_.open(mpdu))
        return;
    if (is_dozing_ && mpdu[1] & flag_more_data && !is_group(read_header(mpdu)->receiver))
        poll_for_frame();
    for (const frame &carried : read_data(mpdu)) {
        if (ethernet_source(carried) != address_)  // its own broadcasts come back
            events_.frame(carried);
    }
}

void station_mac::send(frame_view ethernet, air::sent_action sent)
{
    bytes mpdu = write_data(ethernet, order_.bssid, data_way::to_network, has_qos_);
    if (state_ != state::joined || mpdu.empty()) {
        if (sent)
            sent(false);
        return;
    }
    mpdu[1] |= is_dozing_ ? flag_power_save : 0;
    keys_.protect(mpdu, ethernet_type(ethernet) == type_eapol);
    transmit(std::move(mpdu), data_rate, std::move(sent));
}

void station_mac::doze(bool dozing)
{
    is_dozing_ = dozing;
    if (state_ == state::joined)
        transmit_null(dozing);
}

void station_mac::poll_for_frame()
{
    bytes poll = write_header(
        {.kind = frame_kind::ps_poll, .receiver = order_.bssid, .transmitter = address_});
    // A poll has the association's id in place of its duration.
    std::uint16_t marked = association_id_ | association_id_marks;
    poll[2] = static_cast<std::uint8_t>(marked);
    poll[3] = static_cast<std::uint8_t>(marked >> 8);
    transmit(std::move(poll), management_rate);
}

void station_mac::transmit_null(bool power_save)
{
    std::uint8_t flags = flag_to_network | (power_save ? flag_power_save : 0);
    transmit(write_header({.kind = frame_kind::null,
                           .flags = flags,
                           .receiver = order_.bssid,
                           .transmitter = address_,
                           .third = order_.bssid}),
             management_rate);
}

void station_mac::transmit_management(frame_kind kind, frame_view body)
{
    transmit_management(kind, order_.bssid, order_.bssid, body);
}

void station_mac::transmit_management(frame_kind kind, const mac_address &to,
                                      const mac_address &bssid, frame_view body)
{
    bytes mpdu =
        write_header({.kind = kind, .receiver = to, .transmitter = address_, .third = bssid});
    append(mpdu, body);
    transmit(std::move(mpdu), management_rate);
}

void station_mac::transmit(bytes mpdu, unsigned rate, air::sent_action sent)
{
    set_sequence(mpdu, sequence_++ & 0x0FFF);
    bool is_probe = mpdu[0] == static_cast<std::uint8_t>(frame_kind::probe_request);
    air_.send(*this, {std::move(mpdu), is_probe ? channel() : order_.channel, rate},
              std::move(sent));
}

}  // namespace machine
