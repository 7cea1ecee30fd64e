// What the module does for the driver's access point: beacons, answers to probes, and the watch
// over silent stations.
#include <algorithm>

#include "machine/core/bus.h"
#include "machine/radio/arvo2100/arvo_core.h"

namespace machine {
namespace {

constexpr std::uint32_t may_go = 1 << 0, is_for_groups = 1 << 3;  // flags of WSM_SUSPEND_RESUME

// Frame control and duration, two bytes each, come before the receiver's address.
constexpr std::size_t receiver_offset = 4;
// A management header has 24 bytes, and the time is the first field after it in beacons and probe
// responses.
constexpr std::size_t time_offset = 24;

// The beginning of a TIM: DTIM count, DTIM period, control. A bitmap of stations follows.
enum tim_place : unsigned { tim_count, tim_period, tim_control };
// The three bytes above and at least one of bitmap.
constexpr std::size_t shortest_tim = 4;
constexpr std::uint8_t announces_group_frames = 1;  // in tim_control

}  // namespace

// Rebuilds the frame around the new element, whose length may differ from the old one's. A frame
// without such an element stays unchanged.
void arvo_replace_element(bytes &mpdu, std::uint8_t id, frame_view body)
{
    frame_view elements = elements_of(mpdu);
    std::optional<frame_view> old = find_element(elements, id);
    if (!old)
        return;
    std::size_t start = static_cast<std::size_t>(old->data() - mpdu.data());
    // `old` begins after the element's id and length, hence the 2. With an old body of 4 bytes at
    // 50, bytes 0 to 47 are kept, and the rest continues from byte 54.
    bytes changed = copy_of(frame_view{mpdu}.first(start - 2));
    append_element(changed, id, body);
    append(changed, frame_view{mpdu}.subspan(start + old->size()));
    mpdu = std::move(changed);
}

void arvo_set_time(bytes &beacon)
{
    bytes time;
    append_le64(time, static_cast<std::uint64_t>(now() / 1us));
    // The time takes eight bytes, so a frame shorter than 32 is left alone.
    if (beacon.size() >= time_offset + time.size())
        std::ranges::copy(time, beacon.begin() + time_offset);
}

//     mode | band | channel (2) | 0 (4) | beacon interval (4) | DTIM period | preamble | delay
//         | length of the name | name (32) | rates (4) | channel type (4)
void arvo_core::start_access_point(request &in)
{
    interface_state &own = interfaces_[in.interface];
    in.content.skip(2);
    unsigned channel = in.content.le16();
    in.content.skip(4);
    unsigned beacon_interval = in.content.le32();
    unsigned dtim_period = in.content.u8();
    in.content.skip(2);
    std::size_t length = in.content.u8();
    // The whole field is read, so that the reader moves past it, and then cut to the name's
    // length.
    std::string name{in.content.text(32).substr(0, length)};
    if (in.content.failed() || !may_use(in.interface, channel))
        return confirm(in, refused);
    // send_beacon() and answer_probe() look this template up without checking that it exists.
    if (!own.templates.contains(TEMPLATE_BEACON)) {
        report_misuse("arvo2100", "an access point without a beacon");
        return confirm(in, refused);
    }
    own.role_now = role::access_point;
    own.channel = channel;
    own.bssid = own.address;
    // The clamp keeps the beacon timer from being set to 0 when the driver sends no interval. The
    // DTIM period is a divisor in send_beacon() and must be at least 1.
    own.beacon_interval =
        std::clamp(beacon_interval, shortest_beacon_interval, longest_beacon_interval);
    own.dtim_period = std::max(dtim_period, 1u);
    own.dtim_count = 0;
    own.name = name;
    own.links.clear();
    own.tim.clear();
    beacon_due_[in.interface].after(1ms);
    // One timer serves both interfaces, so a running one isn't put off.
    if (!silence_check_.pending())
        silence_check_.after(1s);
    confirm(in, accepted);
}

//     whose element (2) | number of elements (2) | the elements
//
// The only one that a driver changes so is the beacon's TIM.
void arvo_core::update_element(request &in)
{
    in.content.skip(4);
    // Anything else is reported but still accepted, and the TIM in use stays.
    if (std::optional<frame_view> tim = find_element(in.content.rest(), element_tim);
        tim && tim->size() >= shortest_tim)
        interfaces_[in.interface].tim = copy_of(*tim);
    else
        report_misuse("arvo2100", "an element for the beacon that isn't a TIM");
    confirm(in, accepted);
}

//     address of the station (6) | whether it goes | its link id
void arvo_core::map_link(request &in)
{
    // Silence counts from the mapping, so a new station isn't asked at once.
    link mapped{.last_heard = now()};
    std::ranges::copy(in.content.bytes(mapped.address.size()), mapped.address.begin());
    bool is_removed = in.content.u8();
    unsigned id = in.content.u8();
    if (in.content.failed() || id < 1 || id > most_links) {
        report_misuse("arvo2100", "a station with link id %u", id);
        return confirm(in, refused);
    }
    if (is_removed)
        interfaces_[in.interface].links.erase(id);
    else
        interfaces_[in.interface].links[id] = mapped;
    confirm(in, accepted);
}

// Sleeping stations wake for each beacon with a DTIM count of 0. Only then may the driver send what
// it has for groups.
void arvo_core::send_beacon(unsigned interface)
{
    interface_state &own = interfaces_[interface];
    // The timer is set again before anything can return, so a beacon left out doesn't end the
    // series.
    beacon_due_[interface].again(own.beacon_interval * time_unit);
    // Counts down and wraps: with a period of 3, from 0 come 2, 1, 0, 2. It goes on even when the
    // beacon is left out.
    own.dtim_count = (own.dtim_count + own.dtim_period - 1) % own.dtim_period;
    // While the radio is tuned elsewhere, the beacon would go out on the wrong channel.
    if (channel() != own.channel)
        return;
    bytes beacon = own.templates[TEMPLATE_BEACON];
    bytes tim = own.tim;
    if (tim.empty())
        tim.resize(shortest_tim);
    tim[tim_count] = static_cast<std::uint8_t>(own.dtim_count);
    tim[tim_period] = static_cast<std::uint8_t>(own.dtim_period);
    arvo_replace_element(beacon, element_tim, tim);
    arvo_set_time(beacon);
    set_sequence(beacon, sequence_++);
    // Decided now and copied into the callback, which runs once the beacon is out, since group
    // frames have to follow it.
    bool groups_follow = own.dtim_count == 0 && tim[tim_control] & announces_group_frames;
    air_.send(*this, {std::move(beacon), own.channel}, [this, interface, groups_follow](bool) {
        if (!groups_follow)
            return;
        bytes content;
        append_le32(content, may_go | is_for_groups);
        send_message(WSM_SUSPEND_RESUME, interface, content);
    });
}

void arvo_core::answer_probe(interface_state &own, const mpdu_header &header, frame_view mpdu)
{
    auto response = own.templates.find(TEMPLATE_PROBE_RESPONSE);
    std::string wanted = name_in(elements_of(mpdu));
    bool is_hidden = name_in(elements_of(own.templates[TEMPLATE_BEACON])).empty();
    // A probe without a name asks everybody, and a hidden network keeps silent then. It still
    // answers to its own name.
    bool is_asked = wanted.empty() ? !is_hidden : wanted == own.name;
    if (!is_asked || response == own.templates.end())
        return;
    bytes answer = response->second;
    // The receiver's address is written into the template below, which needs a header there.
    if (header_size(answer) == 0)
        return;
    std::ranges::copy(header.transmitter, answer.begin() + receiver_offset);
    arvo_set_time(answer);
    set_sequence(answer, sequence_++);
    air_.send(*this, {std::move(answer), own.channel});
}

// Returns the station's link id, or arvo_link_of_stranger.
unsigned arvo_core::note_station(interface_state &own, const mac_address &address)
{
    for (auto &[id, station] : own.links) {
        if (station.address != address)
            continue;
        // This puts off the question that ask_silent_stations() would send.
        station.last_heard = now();
        return id;
    }
    return arvo_link_of_stranger;
}

// A dozing station may have nothing to say. It still acknowledges.
void arvo_core::ask_silent_stations()
{
    for (unsigned i = 0; i < interfaces; ++i) {
        interface_state &own = interfaces_[i];
        // A limit of 0 switches the watch off, until the driver sets MIB_INACTIVITY.
        if (own.role_now != role::access_point || own.most_silence == 0ns)
            continue;
        for (auto &[id, station] : own.links) {
            if (now() - station.last_heard < own.most_silence)
                continue;
            // Otherwise the station would be asked again at the next check, a second later,
            // instead of after another full limit. One that stays silent is reported anew each
            // time.
            station.last_heard = now();
            transmit_own(i,
                         {.kind = frame_kind::null,
                          .flags = flag_from_network,
                          .receiver = station.address,
                          .transmitter = own.address,
                          .third = own.address},
                         [this, i, id = id](bool acknowledged) {
                             if (!acknowledged)
                                 report_event(i, arvo_station_is_silent, id);
                         });
        }
    }
    // The timer stops with the last access point, and start_access_point() sets it going again.
    if (std::ranges::find(interfaces_, role::access_point, &interface_state::role_now) !=
        interfaces_.end())
        silence_check_.after(1s);
}

}  // namespace machine
