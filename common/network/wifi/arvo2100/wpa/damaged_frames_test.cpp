// Damaged EAPOL frames, half of them with a good MIC, as a peer with the passphrase could make
// them.
#include "common/base/memory/memory.h"
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/wpa/apsecd.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/arvo2100/wpa/wpa_client.h"
#include "testing/mutations.h"

namespace {

// The information fields of the handshakes' messages, and of a request.
constexpr std::uint16_t infos[] = {
    EAPOL_ACK | EAPOL_PAIRWISE,
    EAPOL_ACK | EAPOL_PAIRWISE | EAPOL_MIC | EAPOL_INSTALL | EAPOL_SECURE | EAPOL_ENCRYPTED,
    EAPOL_ACK | EAPOL_MIC | EAPOL_SECURE | EAPOL_ENCRYPTED,
    EAPOL_PAIRWISE | EAPOL_MIC,
    EAPOL_PAIRWISE | EAPOL_MIC | EAPOL_REQUEST,
    EAPOL_MIC | EAPOL_SECURE,
};

class DamagedFrames : public arvo2100_test {
protected:
    std::string make_frame(const eapol_ptk &ptk, std::string_view data)
    {
        std::string damaged = change(std::string{data});
        eapol_key_frame frame{
            .info = static_cast<std::uint16_t>(
                infos[change.below(std::size(infos))] |
                (change.below(8) == 0 ? EAPOL_VERSION_RC4 : EAPOL_VERSION_AES)),
            .key_length = 16,
            .replay_counter = ++counter,
            .data = {damaged.begin(), damaged.end()},
        };
        if (frame.has(EAPOL_ENCRYPTED))
            eapol_encrypt_data(frame, ptk);
        std::string eapol{as_text(eapol_write_key(frame, ptk))};
        return change.below(2) == 0 ? eapol : change(eapol);
    }

    void flood(arvowifi_vif &vif, const wifi_address &from, const eapol_ptk &ptk,
               std::string_view data)
    {
        constexpr std::uint32_t leeway = 50'000;  // bytes that other work may hold at the end
        std::uint32_t free_at_half_time = 0;
        const unsigned rounds = mutation_rounds(2000);
        for (unsigned round = 0; round < rounds; ++round) {
            std::string ethernet{as_text(vif.mac_addr)};
            ethernet += as_text(from);
            ethernet += "\x88\x8E";  // EAPOL
            ethernet += make_frame(ptk, data);
            arvowifi_wpa_event_run(vif, ARVO_EVENT_EAP_RX,
                                   [&] { wpa_rx_eapol(vif, as_byte_span(ethernet)); });
            if (round == rounds / 2)
                free_at_half_time = mem_get_free_size();
        }
        board.run_for(2s);
        EXPECT_GE(mem_get_free_size() + leeway, free_at_half_time);
    }

    mutator change;
    std::uint64_t counter = 1000;  // beyond those of the real handshakes
};

TEST_F(DamagedFrames, do_no_harm_to_the_station)
{
    ASSERT_TRUE(joins_home());
    arvowifi_vif &vif = arvo_station();
    std::vector<std::uint8_t> data = vif.supplicant->handshake.ap_rsn_ie;
    eapol_write_gtk(data, 1, std::vector<std::uint8_t>(16, 7));
    flood(vif, vif.bss.bssid, *vif.supplicant->handshake.keys.ptk, as_text(data));
    // The router restarts, and the printer comes back.
    home.access_point().start(home.settings());
    EXPECT_TRUE(wait_until([&] { return !home.access_point().stations().empty(); }, 60s));
}

TEST_F(DamagedFrames, do_no_harm_to_the_access_point)
{
    ASSERT_TRUE(opens_own_network());
    arvowifi_vif &vif = arvo_access_point();
    std::string name{as_text(vif.config.name())};
    wifi_phone phone{board.air(), 3};
    ASSERT_TRUE(join(phone, name, "printer-network"));
    const apsecd_sta *station = apsecd_find_sta(vif, phone.address);
    ASSERT_TRUE(station && station->ptk);
    std::string element{as_text(station->wpa_ie)};
    flood(vif, phone.address, eapol_ptk{*station->ptk}, element);
    EXPECT_TRUE(join(phone, name, "printer-network"));
}

}  // namespace
