/*
 * Wraps eap_wsc_serve() with two memories of guests: a table in RAM of devices whose button is
 * pushed, and a stored list of PINs that a guest may have computed. Probe requests and
 * introductions fill the table, and a session by button gives up while two devices count as
 * asking. Sessions with a PIN touch only the list. The table is shared between threads, so it is
 * read and changed under an irq_guard.
 */
#include "common/network/wps/guests.h"

#include <algorithm>

#include "common/network/wifi/frames/elements.h"
#include "common/settings/nvram/stored_record.h"
#include "kits/kernel/guards.h"

namespace {

// --- pushed buttons

// A device that looks for its registrar asks every few seconds.
constexpr std::uint32_t asking_ticks = 15 * TX_TICKS_PER_SECOND;

struct pushed_device {
    wifi_address mac{};
    wps_uuid uuid{};  // a device with two radios has one; some devices have none
    std::uint32_t heard_at = 0;
    bool is_asking = false;

    // Two radios of one device match by UUID though their addresses differ. A UUID of zeros means
    // none; if it counted, all devices without one would be the same.
    bool is(const wifi_address &other_mac, const wps_uuid &other_uuid) const
    {
        return mac == other_mac || (uuid == other_uuid && uuid != wps_uuid{});
    }
};
std::array<pushed_device, 8> devices;

void note_button(const wifi_address &mac, const wps_uuid &uuid)
{
    const std::uint32_t now = tx_time_get();
    irq_guard guard;
    // Takes the device's own place if it is asking already, so that it never counts twice by
    // asking again; then a free place; and when all 8 are asking, the one with the lowest time.
    auto place = std::ranges::find_if(
        devices, [&](const pushed_device &d) { return d.is_asking && d.is(mac, uuid); });
    if (place == devices.end())
        place = std::ranges::find(devices, false, &pushed_device::is_asking);
    if (place == devices.end())
        place = std::ranges::min_element(devices, {}, &pushed_device::heard_at);
    *place = {.mac = mac, .uuid = uuid, .heard_at = now, .is_asking = true};
}

void forget_button(const wifi_address &mac, const wps_uuid &uuid)
{
    irq_guard guard;
    // Goes through all places, since one may match by address and another by UUID.
    for (pushed_device &device : devices) {
        if (device.is(mac, uuid))
            device.is_asking = false;
    }
}

// --- PINs

using pin_digits = std::array<char, wps_pin_digits>;

struct known_pins {
    std::array<pin_digits, 16> pins{};  // the newest first
};
stored_record<known_pins> known;

// Cuts a long PIN and leaves zeros behind a short one, so that PINs compare as whole arrays. An
// empty PIN looks like an empty place.
pin_digits digits_of(std::string_view pin)
{
    pin_digits digits{};
    std::ranges::copy(pin.substr(0, digits.size()), digits.begin());
    return digits;
}

void store_pin(std::string_view pin)
{
    known.change([&](known_pins &all) {
        // Brings the last place to the front, where the new PIN overwrites it; in a full list that
        // drops the oldest.
        std::rotate(all.pins.begin(), all.pins.end() - 1, all.pins.end());
        all.pins.front() = digits_of(pin);
    });
}

void remove_pin(std::string_view pin)
{
    known.change([&](known_pins &all) {
        auto end = std::remove(all.pins.begin(), all.pins.end(), digits_of(pin));
        // std::remove() only moves the others forward, in their order. The places behind them must
        // be emptied, or old PINs could remain there.
        std::fill(end, all.pins.end(), pin_digits{});
    });
}

}  // namespace

void wps_guests_init()
{
    known.open("WPSP", 1);
}

eap_wsc_turn wps_serve_guest(eap_wsc_registrar &registrar, byte_span answer)
{
    const wps_session &session = registrar.session;
    // `session` is a reference that eap_wsc_serve() changes, so the old value has to be copied
    // first.
    const bool was_revealed = session.is_pin_revealed;
    eap_wsc_turn turn = eap_wsc_serve(registrar, answer);
    if (session.password != wps_button_password) {
        // The PIN is stored before the turn goes back to the caller, so it stays refused even if
        // the guest never answers again.
        if (session.is_pin_revealed && !was_revealed)
            store_pin(session.password);
        if (!session.is_pin_revealed && was_revealed)
            remove_pin(session.password);
        return turn;
    }
    // Comes before the check for two buttons below, so that this device is counted too.
    if (turn.outcome == eap_wsc_outcome::introduced)
        note_button(session.exchange.enrollee_mac, session.enrollee_uuid);
    // A registered device stops counting at once, which lets the next guest in without waiting 15
    // s. Ignored packets don't end a session.
    if (turn.outcome == eap_wsc_outcome::registered)
        forget_button(session.exchange.enrollee_mac, session.enrollee_uuid);
    else if (turn.outcome != eap_wsc_outcome::ignored && wps_are_guests_ambiguous())
        return {eap_wsc_outcome::gave_up, eap_failure_packet(++registrar.identifier)};
    return turn;
}

void wps_note_probe_request(const wifi_address &device, byte_span elements)
{
    byte_span element = wifi_read_elements(elements).wps;
    wps_parse_attr attributes;
    if (element.size() < wps_vendor_size ||
        wps_parse_msg(element.subspan(wps_vendor_size), attributes) != 0 ||
        !attributes.has(WPS_DEV_PASSWORD_ID) ||
        attributes.number(WPS_DEV_PASSWORD_ID) != WPS_PASSWORD_BUTTON)
        return;
    wps_uuid uuid{};
    // Without this attribute the UUID stays zero, and the device is told by its address alone.
    std::ranges::copy(attributes[WPS_UUID_E], uuid.begin());
    note_button(device, uuid);
}

bool wps_are_guests_ambiguous()
{
    const std::uint32_t now = tx_time_get();
    irq_guard guard;
    // Places aren't freed when their time is up; they just stop counting here. The unsigned
    // difference survives a wrap of the clock: from 0xFFFFFFF0 to 0x10 is 32 ticks.
    return std::ranges::count_if(devices, [&](const pushed_device &device) {
               return device.is_asking && now - device.heard_at < asking_ticks;
           }) > 1;
}

bool wps_is_pin_known(std::string_view pin)
{
    // An empty PIN would match any empty place in the list.
    return !pin.empty() && std::ranges::count(known->pins, digits_of(pin)) != 0;
}
