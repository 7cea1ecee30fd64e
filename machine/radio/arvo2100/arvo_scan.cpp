// Scans: on each channel the module sends the driver's probe request, and hands over each beacon
// and probe response that it hears. The radio test is a scan that repeats.
#include <algorithm>
#include <utility>

#include "machine/radio/arvo2100/arvo_core.h"

namespace machine {
namespace {

constexpr std::size_t most_channels = 48;

// As a share of 255.
std::uint8_t share(nanoseconds part, nanoseconds whole)
{
    return static_cast<std::uint8_t>(whole > 0ns ? std::min<std::int64_t>(part * 255 / whole, 255)
                                                 : 0);
}

}  // namespace

//     band | type | flags | rate index | interval (4) | probes | channels | names | delay
//     for each channel: number (2) | 0 (2) | least time (4) | most time (4), in ms | 0 (4)
//     for each name: length (4) | name (32)
//
// Only the first name is asked for.
void arvo_core::scan(request &in)
{
    byte_reader &content = in.content;
    content.skip(3);
    scan_state ordered{.interface = in.interface, .rate = content.u8()};
    content.skip(4);
    ordered.probes = content.u8();
    std::size_t channels = content.u8(), names = content.u8();
    content.skip(1);
    for (std::size_t i = 0; i < std::min(channels, most_channels); ++i) {
        unsigned number = content.le16();
        content.skip(2);
        milliseconds least{content.le32()}, most{content.le32()};
        content.skip(4);
        if (number >= 1 && number <= air::channel_count)
            ordered.channels.push_back({number, least, std::max(least, most)});
    }
    if (names > 0) {
        std::size_t length = content.le32();
        ordered.name = content.text(32).substr(0, length);
    }
    if (content.failed() || ordered.channels.empty() || ordered.rate >= std::size(arvo_rates) ||
        scan_ || joining_)
        return confirm(in, refused);
    confirm(in, accepted);
    scan_ = std::move(ordered);
    begin_scan();
}

// The access point of a joined station must know that it is away.
void arvo_core::begin_scan()
{
    for (unsigned i = 0; i < interfaces; ++i) {
        const interface_state &own = interfaces_[i];
        if (own.role_now != role::station)
            continue;
        scan_->is_away = true;
        transmit_own(i,
                     {.kind = frame_kind::null,
                      .flags = flag_to_network | flag_power_save,
                      .receiver = own.bssid,
                      .transmitter = own.address,
                      .third = own.bssid},
                     [this](bool) { begin_channel(); });
        return;
    }
    begin_channel();
}

void arvo_core::begin_channel()
{
    channel_over_.after(scan_->channels[scan_->place].least);
    scan_->is_longer = scan_->has_heard = false;
    scan_->probes_left = scan_->probes;
    send_probe();
}

void arvo_core::send_probe()
{
    const interface_state &own = interfaces_[scan_->interface];
    auto probe = own.templates.find(TEMPLATE_PROBE_REQUEST);
    if (scan_->probes_left == 0 || probe == own.templates.end())
        return;
    --scan_->probes_left;
    bytes mpdu = probe->second;
    auto number = static_cast<std::uint8_t>(channel());
    arvo_replace_element(mpdu, element_name, view_of(scan_->name));
    arvo_replace_element(mpdu, element_channel, {&number, 1});
    set_sequence(mpdu, sequence_++);
    air_.send(*this, {std::move(mpdu), number, arvo_rates[scan_->rate]}, [this, number](bool) {
        if (scan_ && channel() == number)
            send_probe();
    });
}

void arvo_core::note_in_scan(const air_frame &heard)
{
    std::size_t place = heard.channel - 1;
    scan_->busy[place] += duration_of(heard);
    auto kind = static_cast<frame_kind>(heard.mpdu[0]);
    if (kind != frame_kind::beacon && kind != frame_kind::probe_response)
        return;
    scan_->has_heard = true;
    hand_over(scan_interface, arvo_link_of_stranger, heard);
}

// On a channel where something was heard, or where nobody is asked, it listens longer.
void arvo_core::next_channel()
{
    const scan_channel &on = scan_->channels[scan_->place];
    nanoseconds more = on.most - on.least;
    nanoseconds &listened = scan_->listened[on.number - 1];
    listened += scan_->is_longer ? more : on.least;
    if (!scan_->is_longer && more > 0ns && (scan_->has_heard || scan_->probes == 0)) {
        scan_->is_longer = true;
        return channel_over_.after(more);
    }
    if (++scan_->place < scan_->channels.size())
        return begin_channel();
    scan_->place = 0;
    if (scans_for_ever_)
        return begin_channel();
    end_scan();
}

//     0 (6) | for each channel from 1 on: how busy it was, of 255
void arvo_core::end_scan()
{
    scan_state ended = *std::exchange(scan_, std::nullopt);
    bytes content(6);
    for (std::size_t i = 0; i < air::channel_count; ++i)
        content.push_back(share(ended.busy[i], ended.listened[i]));
    for (unsigned i = 0; i < interfaces; ++i) {
        const interface_state &own = interfaces_[i];
        if (ended.is_away && own.role_now == role::station)
            transmit_own(i, {.kind = frame_kind::null,
                             .flags = flag_to_network,
                             .receiver = own.bssid,
                             .transmitter = own.address,
                             .third = own.bssid});
    }
    send_message(WSM_SCAN_COMPLETE, ended.interface, content);
    for (outgoing &each : std::exchange(held_, {}))
        transmit(std::move(each));
}

}  // namespace machine
