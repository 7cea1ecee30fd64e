// Whatever happens to the messages of a registration, the guest gets the right network or none.
#include <gtest/gtest.h>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wps/eap_wsc.h"
#include "testing/mutations.h"

namespace {

constexpr wps_device_data device{.device_name = "one of the two", .type = {}};
constexpr std::string_view name = "home", passphrase = "home-network";

constexpr unsigned message_count = 9;  // M1 to M8, and WSC_Done

// Both ends of a registration in one process, with the same password, so that it succeeds unless a
// message is changed on the way. The registrar starts by waiting for M1, and the guest speaks
// first.
struct dialogue {
    wps_session guest{.device = &device, .password = "12345670"};
    wps_session registrar{.device = &device,
                          .password = "12345670",
                          .exchange = {.is_registrar = true},
                          .state = WPS_R_WAIT_M1,
                          .network = {.ssid = std::string{name},
                                      .key = std::string{passphrase},
                                      .auth_type = WPS_AUTH_WPA2,
                                      .encr_type = WPS_ENCR_AES}};

    // M2 carries the registrar's public key, so the pair of keys must exist before run().
    dialogue() { dh5_init(registrar.exchange); }

    // `change` gets the number of each message, from 0, and its bytes.
    template <typename Change>
    void run(Change change)
    {
        constexpr unsigned longest = message_count + 3;  // damaged ones lead to refusals
        for (unsigned i = 0; i < longest; ++i) {
            // Even numbers are the guest's: 0 is M1, 1 is M2, 7 is M8 with the network, and 8 is
            // WSC_Done.
            bool is_from_guest = i % 2 == 0;
            wps_outgoing sent = is_from_guest ? wps_enrollee_next_message(guest)
                                              : wps_registrar_next_message(registrar);
            if (sent.message.empty())
                return;
            // The receiver gets the changed copy, while the sender's session knows nothing of the
            // change.
            std::string message = change(i, std::string{as_text(sent.message.bytes())});
            wps_result result =
                is_from_guest
                    ? wps_registrar_handle_message(registrar, sent.op_code, as_byte_span(message))
                    : wps_enrollee_handle_message(guest, sent.op_code, as_byte_span(message));
            // Stops at success as well as at failure: WSC_Done gives WPS_RESULT_DONE.
            if (result != WPS_RESULT_CONTINUE)
                return;
        }
    }
};

TEST(WpsMessages, lead_to_the_network)
{
    dialogue whole;
    whole.run([](unsigned, std::string message) { return message; });
    EXPECT_EQ(whole.registrar.state, WPS_R_DONE);
    EXPECT_EQ(whole.guest.network.ssid, name);
    EXPECT_EQ(whole.guest.network.key, passphrase);
}

// Hands over one answer in two packets.
eap_wsc_turn serve_in_parts(eap_wsc_registrar &registrar, const eap_packet &answer)
{
    // Code, identifier, two bytes of length, type, three bytes of vendor, four of vendor type, op
    // code and flags.
    constexpr std::size_t header_size = 14;  // up to the flags
    std::size_t size = answer.size() - header_size, half = size / 2;
    // Makes a packet from the header of the answer and some content, then corrects what differs:
    // the identifier, the length and the flags. The identifier is read at each call, because the
    // second part answers a later request than the first.
    auto part = [&](std::uint8_t flags, const eap_packet &content) {
        eap_packet packet(answer.begin(), answer.begin() + header_size);
        packet.insert(packet.end(), content.begin(), content.end());
        byte_writer out{packet};
        out.u8(EAP_RESPONSE);
        out.u8(registrar.identifier);
        out.be16(static_cast<std::uint16_t>(packet.size()));
        packet[header_size - 1] = flags;
        return packet;
    };
    auto middle = answer.begin() + static_cast<std::ptrdiff_t>(header_size + half);
    // The first part starts with the size of the whole message, high byte first and without these
    // two bytes. A size of 300 gives 1 and 44, then 150 bytes of content; the second part has the
    // other 150.
    eap_packet first{static_cast<std::uint8_t>(size >> 8), static_cast<std::uint8_t>(size)};
    first.insert(first.end(), answer.begin() + header_size, middle);
    eap_wsc_turn nod =
        eap_wsc_serve(registrar, part(EAP_WSC_MORE_FRAGMENTS | EAP_WSC_HAS_LENGTH, first));
    // The registrar must ask for the rest before it handles anything.
    EXPECT_EQ(nod.request, eap_wsc_packet(EAP_REQUEST, registrar.identifier, WSC_OP_FRAG_ACK));
    return eap_wsc_serve(registrar, part(0, {middle, answer.end()}));
}

TEST(WpsMessages, may_come_in_parts)
{
    dialogue whole;
    eap_wsc_data guest{.session = whole.guest};
    eap_wsc_registrar registrar{.session = whole.registrar};
    eap_wsc_turn turn{.request = eap_wsc_begin(registrar)};
    eap_packet answer = eap_wsc_answer(guest, turn.request);
    // Ends when the guest has nothing more to answer, so turn then holds the registrar's last
    // word.
    while (!answer.empty()) {
        turn = serve_in_parts(registrar, answer);
        answer = eap_wsc_answer(guest, turn.request);
    }
    EXPECT_EQ(turn.outcome, eap_wsc_outcome::registered);
    EXPECT_EQ(guest.session.network.key, passphrase);
}

// Damages one message in each round. A guest without a network is a fair result; a guest with a
// wrong one is not.
TEST(WpsMessages, never_lead_to_another_network_when_damaged)
{
    mutator damage;
    unsigned successes = 0;
    for (unsigned round = 0; round < mutation_rounds(300); ++round) {
        dialogue damaged;
        std::size_t victim = damage.below(message_count);
        bool is_changed = false;
        damaged.run([&](unsigned i, std::string message) {
            if (i != victim)
                return message;
            std::string changed = damage(message);
            // The mutator may give back the same bytes, and such a round may succeed whichever
            // message was chosen.
            is_changed = changed != message;
            return changed;
        });
        if (damaged.guest.network.ssid.empty())
            continue;
        ++successes;
        ASSERT_EQ(damaged.guest.network.ssid, name) << round;
        ASSERT_EQ(damaged.guest.network.key, passphrase) << round;
        // Only the last message comes after the network is known.
        ASSERT_TRUE(victim == message_count - 1 || !is_changed) << round;
    }
    // Rounds without a network are skipped above, so without this the test would also pass if no
    // registration ever succeeded.
    EXPECT_GT(successes, 0u);
}

}  // namespace
