// arvo2100_fixture.h: the whole printer with an ARVO2100, and no cable.
#pragma once

#include <random>

#include "common/network/wifi/arvo2100/messages/indications.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/system/driver.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/wifi_intf.h"
#include "machine/radio/arvo2100/arvo2100.h"
#include "testing/command.h"
#include "testing/wifi_fixture.h"

struct observed_arvo2100 : machine::arvo2100 {
    using arvo2100::arvo2100;

    // What the module's firmware sends when it has run into an error: the length, WSM_EXCEPTION and
    // four bytes that the driver skips. A real one adds its registers.
    void report_exception() { give(bulk_in, {8, 0, 0, 8, 1, 0, 0, 0}); }
    void suspend(bool suspended) override
    {
        if (suspended)
            ++suspensions;
        arvo2100::suspend(suspended);
    }

    bool take(unsigned endpoint, std::span<const std::uint8_t> transfer) override
    {
        constexpr std::size_t id_place = 10, setting_place = 12;  // see ../transport/transport.h
        machine::bytes message(transfer.begin(), transfer.end());
        byte_reader in{transfer};
        in.skip(id_place);
        if (refuses_text && (in.le16() & wsm_message_mask) == WSM_WRITE_MIB &&
            in.le16() == MIB_COMMAND)
            message[setting_place] = MIB_TEMPLATE_FRAME & 0xFF;
        return arvo2100::take(endpoint, message);
    }

    unsigned suspensions = 0;
    // The module refuses lines of text (MIB_COMMAND): take() hands them on as templates of frames,
    // for which they are too short.
    bool refuses_text = false;
};

class arvo2100_test : public wifi_test {
protected:
    void SetUp() override
    {
        board.ethernet().unplug();
        board.usb_host().plug(module);
        wifi_test::SetUp();
        ASSERT_TRUE(wait_until(WlanIsRadioOn));
    }

    static bool has_own_network() { return arvo_access_point().join_status == ARVO_AP_STARTED; }

    testing::AssertionResult joins_home()
    {
        run_command("wifi sta ssid home");
        run_command("wifi sta wpa_passphrase home-network");
        return wait_for_address();
    }

    // With WPA2 and the passphrase "printer-network".
    testing::AssertionResult opens_own_network()
    {
        run_command("wifi uap wpa_passphrase printer-network");
        run_command("wifi uap security wpa2");
        testing::AssertionResult result =
            wait_until([] { return has_own_network() && arvo_access_point().config.privacy; }, 30s);
        board.run_for(15s);  // the network starts anew with these settings
        return result;
    }

    // Gives the driver messages of all kinds, most of which carry one of the frames, damaged. The
    // environment variable ARVO_DAMAGED_MESSAGES is how many.
    void hand_over_damaged(const std::vector<machine::bytes> &heard)
    {
        constexpr std::uint16_t messages[] = {
            WSM_TX_CONFIRM, WSM_MULTI_TX_CONFIRM, WSM_MULTI_TX_RATE_CONFIRM,
            WSM_EVENT,      WSM_SCAN_COMPLETE,    WSM_SUSPEND_RESUME,
            WSM_LMAC_LOG,   WSM_STARTUP,          wsm_confirm_bit | WSM_WRITE_MIB,
        };
        constexpr std::size_t cipher_place = 12, frame_place = 20;  // see ../data/receive.cpp
        std::minstd_rand random{1};
        auto one_in_eight = [&] { return random() % 8 == 0; };
        const char *wanted = std::getenv("ARVO_DAMAGED_MESSAGES");
        for (long left = wanted ? std::atol(wanted) : 20'000; left > 0; --left) {
            machine::bytes message(frame_place);
            const machine::bytes &frame = heard[random() % heard.size()];
            message.insert(message.end(), frame.begin(), frame.end());
            for (unsigned changes = random() % 8; changes > 0; --changes)
                message[frame_place + random() % frame.size()] =
                    static_cast<std::uint8_t>(random());
            message[cipher_place] = one_in_eight() ? random() & 7 : 0;
            if (one_in_eight())
                message.resize(4 + random() % (message.size() - 4));
            std::uint16_t id = one_in_eight() ? messages[random() % std::size(messages)]
                                              : std::uint16_t{WSM_RECEIVE};
            id = static_cast<std::uint16_t>(id | (random() % 3) << wsm_if_id_shift);
            message[2] = static_cast<std::uint8_t>(id);
            message[3] = static_cast<std::uint8_t>(id >> 8);
            wsm_handle_rx(message);
            if (left % 64 == 0)
                board.run_for(10ms);
        }
    }

    static constexpr machine::mac_address module_address{2, 0, 0, 0, 2, 1};
    observed_arvo2100 module{board.air(), module_address};
};
