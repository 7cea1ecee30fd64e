#include "machine/radio/adhoc_mac.h"

#include <utility>

#include "machine/radio/abilities.h"

namespace machine {
namespace {

constexpr std::uint16_t capability_adhoc = 0x0002;
constexpr std::uint8_t element_adhoc = 6;
constexpr unsigned beacons_until_alone = 20;

}  // namespace

adhoc_mac::adhoc_mac(air &around, const mac_address &address, adhoc_events events)
    : air_{around}, address_{address}, events_{std::move(events)}
{
    air_.join(*this);
}

adhoc_mac::~adhoc_mac()
{
    air_.leave(*this);
}

void adhoc_mac::start(adhoc_settings settings)
{
    stop();
    settings_ = std::move(settings);
    beacon_.after(1ms);
}

void adhoc_mac::stop()
{
    beacon_.cancel();
    alone_.cancel();
}

void adhoc_mac::send_beacon()
{
    beacon_.again(settings_.beacon_interval * time_unit);
    announce(frame_kind::beacon, broadcast_mac);
}

void adhoc_mac::announce(frame_kind kind, const mac_address &to)
{
    bytes mpdu = write_header(
        {.kind = kind, .receiver = to, .transmitter = address_, .third = settings_.bssid});
    append_le64(mpdu, static_cast<std::uint64_t>(now() / 1us));
    append_le16(mpdu, settings_.beacon_interval);
    append_le16(mpdu, capability_adhoc | (settings_.is_protected ? capability_privacy : 0));
    append_element(mpdu, element_name, view_of(settings_.name));
    append_rates(mpdu);
    append_element(mpdu, element_channel, bytes{static_cast<std::uint8_t>(settings_.channel)});
    append_element(mpdu, element_adhoc, bytes{0, 0});  // the ATIM window: none
    set_sequence(mpdu, sequence_++);
    air_.send(*this, {std::move(mpdu), settings_.channel, management_rate});
}

void adhoc_mac::send(frame_view ethernet, air::sent_action sent)
{
    constexpr bool with_qos = false, is_eapol = false;
    bytes mpdu = write_data(ethernet, settings_.bssid, data_way::ad_hoc, with_qos);
    if (!is_running() || mpdu.empty()) {
        if (sent)
            sent(false);
        return;
    }
    set_sequence(mpdu, sequence_++);
    keys_.protect(mpdu, is_eapol);
    air_.send(*this, {std::move(mpdu), settings_.channel, data_rate_without_11n}, std::move(sent));
}

void adhoc_mac::hear(const air_frame &heard)
{
    std::optional<mpdu_header> header = read_header(heard.mpdu);
    if (!header)
        return;
    if (header->kind == frame_kind::probe_request) {
        std::string wanted = name_in(elements_of(heard.mpdu));
        if (wanted.empty() || wanted == settings_.name)
            announce(frame_kind::probe_response, header->transmitter);
        return;
    }
    if (header->third != settings_.bssid)
        return;
    note_company();
    bytes mpdu = heard.mpdu;
    if (!is_data(mpdu) || (header->receiver != address_ && !is_group(header->receiver)) ||
        !keys_.open(mpdu))
        return;
    for (const frame &each : read_data(mpdu))
        events_.frame(each);
}

void adhoc_mac::note_company()
{
    if (!alone_.pending())
        events_.company(true);
    alone_.after(beacons_until_alone * settings_.beacon_interval * time_unit);
}

}  // namespace machine
