// Whatever happens to the messages of a registration, the guest gets the right network or none.
#include <gtest/gtest.h>

#include "common/network/wps/eap_wsc.h"
#include "testing/mutations.h"

namespace {

constexpr wps_device_data device{.device_name = "one of the two", .type = {}};
constexpr std::string_view name = "home", passphrase = "home-network";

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

    dialogue() { dh5_init(registrar.exchange); }

    // `change` gets the number of each message and its bytes.
    template <typename Change>
    void run(Change change)
    {
        constexpr unsigned longest = 12;
        for (unsigned i = 0; i < longest; ++i) {
            bool is_from_guest = i % 2 == 0;
            wps_outgoing sent = is_from_guest ? wps_enrollee_next_message(guest)
                                              : wps_registrar_next_message(registrar);
            if (sent.message.empty())
                return;
            std::string message = change(i, std::string{as_text(sent.message.bytes())});
            wps_result result =
                is_from_guest
                    ? wps_registrar_handle_message(registrar, sent.op_code, as_byte_span(message))
                    : wps_enrollee_handle_message(guest, sent.op_code, as_byte_span(message));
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

TEST(WpsMessages, never_lead_to_another_network_when_damaged)
{
    mutator damage;
    unsigned successes = 0;
    for (unsigned round = 0; round < mutation_rounds(300); ++round) {
        dialogue damaged;
        std::size_t victim = damage.below(9);
        bool is_changed = false;
        damaged.run([&](unsigned i, std::string message) {
            if (i != victim)
                return message;
            std::string changed = damage(message);
            is_changed = changed != message;
            return changed;
        });
        if (damaged.guest.network.ssid.empty())
            continue;
        ++successes;
        ASSERT_EQ(damaged.guest.network.ssid, name) << round;
        ASSERT_EQ(damaged.guest.network.key, passphrase) << round;
        // Only the last message comes after the network is known.
        ASSERT_TRUE(victim == 8 || !is_changed) << round;
    }
    EXPECT_GT(successes, 0u);
}

}  // namespace
