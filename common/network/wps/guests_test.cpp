// Guests register at the printer's own network.
#include "common/network/wifi/keys/eapol_key.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wps/eap_wsc.h"
#include "common/network/wps/module_fixture.h"
#include "common/network/wps/station_network.h"
#include "machine/radio/abilities.h"

namespace {

using machine::frame_view;
using bytes = std::vector<std::uint8_t>;

constexpr std::size_t eap_start = 18;  // behind the headers of Ethernet (14) and EAPOL (4)

// Which password a network's registrar wants, as a value of WPS_DEV_PASSWORD_ID; nothing unless it
// waits for any guest. Linux comes with a PIN only where the list of guests is there, and refuses
// the element if anything follows that list.
std::optional<std::uint32_t> password_id_in(frame_view elements)
{
    // The Wi-Fi Alliance's attribute, with version 2.0 and a list of one guest: any address.
    constexpr std::uint8_t any_guest[] = {0x10, 0x49, 0, 14,   0,    0x37, 0x2A, 0,    1,
                                          0x20, 1,    6, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    wps_parse_attr attributes;
    auto element = machine::find_vendor_element(elements, machine::vendor_wps);
    if (!element || wps_parse_msg(element->subspan(wps_vendor_size), attributes) != 0 ||
        attributes.number(WPS_SELECTED_REGISTRAR) != 1 ||
        !std::ranges::equal(element->last(sizeof any_guest), any_guest))
        return std::nullopt;
    return attributes.number(WPS_DEV_PASSWORD_ID);
}

// Joins with a WPS element and registers, as far as `change` lets it.
class wps_phone {
public:
    wps_phone(machine::air &around, std::uint8_t number)
        : address{2, 0, 0, 0, 7, number}, station{around, address, {.frame = [this](frame_view f) {
                                                      received.emplace_back(f.begin(), f.end());
                                                  }}}
    {
    }

    static constexpr wps_device_data device{.device_name = "phone", .type = {}};

    const machine::mac_address address;
    const wps_uuid uuid = wps_uuid_from_mac(address);
    machine::station_mac station;
    std::deque<bytes> received;
    std::unique_ptr<eap_wsc_data> wsc;
    bool is_over = false;
    std::optional<std::uint32_t> announced;
    std::string_view identity = eap_enrollee_identity;
    // Changes an answer before it leaves; false keeps it back.
    std::function<bool(bytes &eap)> change = [](bytes &) { return true; };

    // Looks for a registrar.
    machine::scan_order search(const std::string &network, std::uint16_t password_id) const
    {
        return {.names = {network},
                .elements = wps_build_probe_request_ie(device, uuid, password_id)};
    }

    void register_at(const std::string &network, const std::string &pin, std::uint16_t password_id)
    {
        wsc = std::make_unique<eap_wsc_data>(
            eap_wsc_data{.session = {.device = &device,
                                     .uuid = uuid,
                                     .password = pin,
                                     .password_id = password_id,
                                     .exchange = {.enrollee_mac = address}}});
        is_over = false;
        received.clear();
        station.leave();
        station.scan(search(network, password_id),
                     [=, this](std::vector<machine::heard_network> found) {
                         for (const machine::heard_network &each : found)
                             if (machine::name_in(machine::elements_of(each.mpdu)) == network)
                                 return join(each, network);
                     });
    }

    void join(const machine::heard_network &found, const std::string &network)
    {
        announced = password_id_in(machine::elements_of(found.mpdu));
        machine::join_order order{.bssid = machine::read_header(found.mpdu)->third,
                                  .channel = found.channel};
        machine::append_element(order.elements, machine::element_name, as_byte_span(network));
        machine::append_rates(order.elements);
        wps_message element;
        element.put_u8(WPS_VERSION, wps_version);
        element.put_u8(WPS_REQUEST_TYPE, wps_enrollee_request);
        bytes wps = wps_ie_wrap(element.bytes());
        order.elements.insert(order.elements.end(), wps.begin(), wps.end());
        station.join(order, [this](const machine::join_result &result) {
            if (result.status == 0)
                send(EAPOL_START, {});
        });
    }

    void send(eapol_type type, byte_span body)
    {
        bytes frame(station.bssid().begin(), station.bssid().end());
        machine::append(frame, address);
        machine::append(frame, bytes{machine::type_eapol >> 8, machine::type_eapol & 0xFF});
        machine::append(frame, eapol_write(type, body));
        station.send(frame);
    }

    // Answers what has come. Returns whether the registrar has ended the dialogue.
    bool work()
    {
        while (!received.empty()) {
            bytes frame = std::move(received.front());
            received.pop_front();
            if (frame.size() < eap_start + eap_type_at)
                continue;
            byte_span eap = byte_span{frame}.subspan(eap_start);
            if (eap[eap_code_at] == EAP_FAILURE)
                is_over = true;
            bool is_identity = eap.size() > eap_type_at && eap[eap_type_at] == EAP_IDENTITY;
            bytes answer = is_identity
                               ? eap_identity_packet(EAP_RESPONSE, eap[eap_identifier_at], identity)
                               : eap_wsc_answer(*wsc, eap);
            if (!answer.empty() && change(answer))
                send(EAPOL_EAP, answer);
        }
        return is_over;
    }
};

class WpsGuests : public wps_module_test {
protected:
    void SetUp() override
    {
        wps_module_test::SetUp();
        run_command("wifi uap wpa_passphrase printer-network");
        run_command("wifi uap security wpa2");
        board.run_for(30s);  // each setting starts the network anew
    }

    void start(const std::string &arguments = "")
    {
        run_command(("wifi uap wps start" + arguments).c_str());
        board.run_for(3s);
        ASSERT_TRUE(wifi_intf_is_wps_running());
    }

    static std::string network_name()
    {
        return wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX) +
               wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID);
    }

    // The passphrase that the phone has learnt; empty when it wasn't admitted.
    std::string registers(const std::string &pin)
    {
        return registers(phone, pin, WPS_PASSWORD_PIN);
    }

    std::string registers_by_button(wps_phone &guest)
    {
        return registers(guest, std::string{wps_button_password}, WPS_PASSWORD_BUTTON);
    }

    std::string registers(wps_phone &guest, const std::string &pin, std::uint16_t password_id)
    {
        guest.register_at(network_name(), pin, password_id);
        bool has_ended = wait_until([&] { return guest.work(); }, 5s);
        return has_ended && guest.wsc->session.state == WPS_E_FINISHED
                   ? guest.wsc->session.network.key
                   : "";
    }

    // The message's type in an answer, or 0.
    static unsigned type_of(byte_span eap)
    {
        wps_parse_attr attributes;
        byte_span payload = eap_hdr_validate(eap);
        return payload.size() > 2 && wps_parse_msg(payload.subspan(2), attributes) == 0
                   ? attributes.number(WPS_MSG_TYPE)
                   : 0;
    }

    wps_phone phone{board.air(), 1};
};
INSTANTIATE_WITH_EACH_MODULE(WpsGuests);

TEST_P(WpsGuests, admits_guests_after_a_press_of_the_button)
{
    EXPECT_EQ(registers_by_button(phone), "");
    EXPECT_EQ(phone.announced, std::nullopt);
    start();
    EXPECT_EQ(registers_by_button(phone), "printer-network");
    EXPECT_EQ(phone.announced, WPS_PASSWORD_BUTTON);
    EXPECT_TRUE(wait_until([] { return !wifi_intf_is_wps_running(); }, 5s));
    EXPECT_EQ(wps_get_state(), WPS_STATE_SUCCESS);
    EXPECT_EQ(registers("00000000"), "");
}

TEST_P(WpsGuests, admits_guests_with_the_right_pin)
{
    start(" pin 12345670");
    EXPECT_EQ(registers("00000000"), "");
    EXPECT_EQ(registers_by_button(phone), "");
    EXPECT_TRUE(wifi_intf_is_wps_running());
    EXPECT_EQ(registers("12345670"), "printer-network");
    EXPECT_EQ(phone.announced, WPS_PASSWORD_PIN);
}

TEST_P(WpsGuests, learn_the_name_of_an_open_network)
{
    run_command("wifi uap security open");
    board.run_for(10s);
    start();
    EXPECT_EQ(registers_by_button(phone), "");
    EXPECT_EQ(phone.wsc->session.network.ssid, network_name());
    EXPECT_EQ(phone.wsc->session.network.auth_type, WPS_AUTH_OPEN);
    EXPECT_TRUE(ends_with(WPS_STATE_SUCCESS, 5s));
}

// The ARVO2100's session ends with the network that it was for. The W5J2's reads the passphrase
// when the guest comes.
TEST_P(WpsGuests, learn_no_passphrase_that_has_been_changed)
{
    start();
    run_command("wifi uap wpa_passphrase another-network");
    board.run_for(15s);
    bool session_ends = std::string_view{GetParam().name} == "arvo2100";
    EXPECT_EQ(wps_get_state() == WPS_STATE_FAILURE, session_ends);
    EXPECT_EQ(registers_by_button(phone), session_ends ? "" : "another-network");
}

// Only the W5J2's driver tells a WEP key.
TEST_P(WpsGuests, learn_a_wep_key)
{
    if (std::string_view{GetParam().name} != "w5j2")
        GTEST_SKIP();
    run_command("wifi uap wep_key 2 abcde");
    run_command("wifi uap wep_cur_key 2");
    board.run_for(10s);
    start();
    registers_by_button(phone);
    // The phone refuses such a network, but has deciphered it.
    const wps_exchange &exchange = phone.wsc->session.exchange;
    wps_parse_attr message, settings, network;
    bytes storage;
    ASSERT_EQ(wps_parse_msg(exchange.last_message, message), 0);
    ASSERT_EQ(message.number(WPS_MSG_TYPE), WPS_M8);
    ASSERT_EQ(wps_open_encrypted_settings(exchange, message[WPS_ENCR_SETTINGS], storage, settings),
              0);
    ASSERT_EQ(settings.credentials().size(), 1u);
    ASSERT_EQ(wps_parse_msg(settings.credentials()[0], network), 0);
    EXPECT_EQ(network.number(WPS_ENCR_TYPE), WPS_ENCR_WEP);
    EXPECT_EQ(as_text(network[WPS_NETWORK_KEY]), "abcde");
    EXPECT_EQ(network.number(WPS_NETWORK_KEY_INDEX), 3u);  // counts from 1, the commands from 0
}

// The second half of the guest's PIN is wrong. From message 6 a guest could compute the right one.
TEST_P(WpsGuests, ends_the_pin_when_a_guest_could_know_it)
{
    start(" pin 12345670");
    EXPECT_EQ(registers("12340000"), "");
    EXPECT_TRUE(ends_with(WPS_STATE_PIN_KNOWN, 1s));
    EXPECT_EQ(registers("12345670"), "");

    // It is refused for good.
    run_command("wifi uap wps start pin 12345670");
    EXPECT_TRUE(ends_with(WPS_STATE_PIN_KNOWN, 3s));

    // That stays so after more guests than the list of refused PINs has places, which is 16.
    for (int i = 0; i < 17; ++i) {
        start(" pin 76543210");
        EXPECT_EQ(registers("76543210"), "printer-network");
        EXPECT_TRUE(ends_with(WPS_STATE_SUCCESS, 5s));
    }
    run_command("wifi uap wps start pin 12345670");
    EXPECT_TRUE(ends_with(WPS_STATE_PIN_KNOWN, 3s));
}

// The guest falls silent after message 6, and the time runs out.
TEST_P(WpsGuests, end_the_pin_without_another_word)
{
    start(" pin 12345670");
    phone.change = [](bytes &eap) { return type_of(eap) != WPS_M7; };
    EXPECT_EQ(registers("12340000"), "");
    EXPECT_TRUE(ends_with(WPS_STATE_PIN_KNOWN, 120s));
}

TEST_P(WpsGuests, stay_outside_when_two_buttons_are_pushed)
{
    start();
    wps_phone neighbour{board.air(), 2};
    neighbour.station.scan(neighbour.search(network_name(), WPS_PASSWORD_BUTTON), [](auto) {});
    board.run_for(1s);
    EXPECT_TRUE(wifi_intf_is_wps_running());
    EXPECT_EQ(registers_by_button(phone), "");
    EXPECT_TRUE(ends_with(WPS_STATE_SESSION_OVERLAP, 1s));
    run_command("wifi uap wps start");
    EXPECT_TRUE(ends_with(WPS_STATE_SESSION_OVERLAP, 3s));

    board.run_for(15s);  // then the neighbour's button counts no longer
    start();
    EXPECT_EQ(registers_by_button(phone), "printer-network");
}

// The first one's other radio still looks for a network.
TEST_P(WpsGuests, come_in_one_after_another)
{
    start();
    machine::station_mac second_radio{board.air(), {2, 0, 0, 0, 3, 3}, {}};
    phone.change = [&](bytes &eap) {
        if (type_of(eap) == WPS_M3) {
            second_radio.scan(phone.search(network_name(), WPS_PASSWORD_BUTTON), [](auto) {});
            board.run_for(2s);
        }
        return true;
    };
    EXPECT_EQ(registers_by_button(phone), "printer-network");
    EXPECT_TRUE(ends_with(WPS_STATE_SUCCESS, 5s));
    start();
    wps_phone next{board.air(), 2};
    EXPECT_EQ(registers_by_button(next), "printer-network");
}

// It comes while the first one is about to prove that it knows the PIN.
TEST_P(WpsGuests, are_not_disturbed_by_another)
{
    start(" pin 12345670");
    wps_phone other{board.air(), 2};
    phone.change = [&](bytes &eap) {
        if (type_of(eap) == WPS_M7) {
            other.register_at(network_name(), "00000000", WPS_PASSWORD_PIN);
            EXPECT_FALSE(wait_until([&] { return other.work(); }, 2s));
        }
        return true;
    };
    EXPECT_EQ(registers("12345670"), "printer-network");
    EXPECT_TRUE(ends_with(WPS_STATE_SUCCESS, 5s));
}

TEST_P(WpsGuests, admits_another_guest_when_the_first_has_gone)
{
    start();
    phone.change = [](bytes &eap) { return type_of(eap) != WPS_M3; };
    EXPECT_EQ(registers_by_button(phone), "");
    board.run_for(15s);  // then the first one's button counts no longer
    wps_phone other{board.air(), 2};
    EXPECT_EQ(registers_by_button(other), "printer-network");
}

TEST_P(WpsGuests, ignores_repeated_and_skipped_messages)
{
    start(" pin 12345670");
    // Each answer goes twice.
    phone.change = [&](bytes &eap) {
        phone.send(EAPOL_EAP, eap);
        return true;
    };
    EXPECT_EQ(registers("12345670"), "printer-network");

    start(" pin 12345670");
    // Message 7 in place of message 5.
    phone.change = [&](bytes &eap) {
        if (type_of(eap) != WPS_M5)
            return true;
        phone.wsc->session.state = WPS_E_SEND_M7;
        wps_outgoing m7 = wps_enrollee_next_message(phone.wsc->session);
        eap = eap_wsc_packet(EAP_RESPONSE, eap[eap_identifier_at], WSC_OP_MSG, m7.message.bytes());
        return true;
    };
    EXPECT_EQ(registers("12345670"), "");
}

}  // namespace
