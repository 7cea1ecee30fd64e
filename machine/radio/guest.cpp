/*
 * Takes a guest from a name and a passphrase to a working link. join() starts a scan, choose()
 * picks the strongest network that fits, and the station's answer comes to take_join_result(),
 * after which the supplicant may still have to finish its handshake. Failures and success alike go
 * through end(), which sets is_connected_ and tells the outcome. That flag is the gate for data in
 * both directions between the cable and the air.
 */
#include "machine/radio/guest.h"

#include <algorithm>
#include <utility>

#include "machine/radio/abilities.h"

namespace machine {
namespace {

constexpr unsigned most_scans = 3;
constexpr nanoseconds longest_handshake = 5s;

bool is_wep_key(const std::string &passphrase)
{
    return passphrase.size() == wep40_key_size || passphrase.size() == wep104_key_size;
}

bool is_protected(frame_view beacon)
{
    constexpr std::size_t capabilities_place = 10;
    // In beacons and probe responses, 8 bytes of timestamp and 2 of interval stand before the
    // capabilities: with a header of 24 bytes, this reads byte 34.
    return beacon[header_size(beacon) + capabilities_place] & capability_privacy;
}

}  // namespace

wifi_guest::wifi_guest(air &around, const mac_address &address, cable &stack, int signal)
    : stack_{stack}, station_{around,
                              address,
                              {.frame = [this](frame_view ethernet) { take(ethernet); },
                               .lost = [this](std::uint16_t) { end(outcome::no_keys); }},
                              signal}
{
    // What the stack sends before the guest has joined is dropped, not kept for later.
    stack_.connect([this](frame_view sent) {
        if (is_connected_)
            station_.send(sent);
    });
}

void wifi_guest::join(std::string name, std::string passphrase, std::function<void(outcome)> done)
{
    leave();
    name_ = std::move(name);
    passphrase_ = std::move(passphrase);
    done_ = std::move(done);
    scans_left_ = most_scans;
    search();
}

void wifi_guest::search()
{
    // Counted before the scan, so choose() sees 2, 1 and 0 left, and gives up after the third.
    --scans_left_;
    station_.scan({.names = {name_}},
                  [this](const std::vector<heard_network> &found) { choose(found); });
}

void wifi_guest::leave()
{
    // Ends what could still lead to end(), so that no outcome is told for an attempt that was
    // given up.
    station_.stop_scan();
    station_.leave();
    handshake_late_.cancel();
    is_connected_ = false;
}

void wifi_guest::choose(const std::vector<heard_network> &found)
{
    const heard_network *best = nullptr;
    for (const heard_network &each : found) {
        if (fits(each) && (!best || each.signal > best->signal))
            best = &each;
    }
    if (!best)
        return scans_left_ > 0 ? search() : end(outcome::not_found);
    station_.join(prepare_to_join(*best),
                  [this](const join_result &result) { take_join_result(result); });
}

// Only a network whose security fits the passphrase, so that an open one of the same name isn't
// joined instead.
bool wifi_guest::fits(const heard_network &network) const
{
    frame_view elements = elements_of(network.mpdu);
    bool needs_key = is_protected(network.mpdu);
    // The comparison refuses both mismatches: a protected network without a passphrase, and an
    // open one with a passphrase.
    if (name_in(elements) != name_ || needs_key == passphrase_.empty())
        return false;
    std::optional<security_element> offered = read_security_element(elements);
    return !needs_key || (offered ? offered->has_passphrase : is_wep_key(passphrase_));
}

join_order wifi_guest::prepare_to_join(const heard_network &network)
{
    frame_view elements = elements_of(network.mpdu);
    std::optional<security_element> offered = read_security_element(elements);
    join_order order{.bssid = read_header(network.mpdu)->third, .channel = network.channel};
    append_element(order.elements, element_name, view_of(name_));
    append_rates(order.elements);
    if (find_vendor_element(elements, vendor_wmm)) {
        append_element(order.elements, element_ht_capabilities, ht_capabilities);
        append_vendor_element(order.elements, vendor_wmm, wmm_information);
    }
    // One from an earlier attempt would make take_join_result() wait for a handshake that an open
    // or WEP network doesn't have.
    supplicant_.reset();
    constexpr unsigned first_key = 0;
    bool is_wep = !offered && !passphrase_.empty();
    if (is_wep)
        station_.keys().set_group(first_key, link_cipher{passphrase_.size() == wep40_key_size
                                                             ? cipher_suite::wep40
                                                             : cipher_suite::wep104,
                                                         view_of(passphrase_), first_key});
    else if (offered)
        prepare_handshake(elements, std::move(*offered), order);
    return order;
}

void wifi_guest::prepare_handshake(frame_view beacon_elements, security_element offered,
                                   join_order &order)
{
    bool has_ccmp = std::ranges::count(offered.pairwise, cipher_suite::ccmp) != 0;
    // Of several pairwise ciphers the guest must name one, and prefers CCMP. The group cipher
    // stays as the network offers it.
    offered.pairwise = {has_ccmp ? cipher_suite::ccmp : cipher_suite::tkip};
    bytes own_element = write_security_element(offered);
    append(order.elements, own_element);
    // Set up before the station joins, so that it is there for the first message. It gets the same
    // element as the association request, since the handshake repeats it for comparison. The
    // request's copy is made before the move.
    supplicant_.emplace(
        handshake_terms{.access_point = order.bssid,
                        .station = station_.address(),
                        .is_wpa2 = offered.is_wpa2,
                        .pairwise = offered.pairwise[0],
                        .group = offered.group,
                        .access_point_element =
                            copy_security_element(beacon_elements, offered.is_wpa2),
                        .station_element = std::move(own_element)},
        network_key(passphrase_, name_), station_.keys(),
        [this](frame_view answer) { station_.send(answer); }, [this] { end(outcome::joined); });
}

void wifi_guest::take_join_result(const join_result &result)
{
    if (result.status != status_good)
        end(outcome::refused);
    else if (supplicant_)
        handshake_late_.after(longest_handshake);
    else
        end(outcome::joined);
}

void wifi_guest::take(frame_view ethernet)
{
    // EAPOL passes before the guest is connected, and also afterwards, when the group key changes.
    if (supplicant_ && ethernet_type(ethernet) == type_eapol)
        supplicant_->take(ethernet);
    else if (is_connected_)
        stack_.deliver(ethernet);
}

void wifi_guest::end(outcome result)
{
    is_connected_ = result == outcome::joined;
    handshake_late_.cancel();
    if (!is_connected_)
        station_.leave();
    // Emptied before the call, so that the callback can call join() with a new one. When the link
    // is lost later, nothing is left to call.
    if (done_)
        std::exchange(done_, nullptr)(result);
}

}  // namespace machine
