// The driver and the module alone, without the Wi-Fi layer's services.
#include "common/network/wifi/w5j2/card/requests.h"

#include <random>

#include "common/devices/usb_host/usb_host_fixture.h"
#include "common/network/wifi/w5j2/card/wosl_card.h"
#include "machine/radio/networks.h"
#include "machine/radio/w5j2/w5j2.h"

namespace {

class W5j2Card : public usb_host_test {
protected:
    void SetUp() override
    {
        usb_host_test::SetUp();
        w5j2_card_register();
        board.usb_host().plug(module);
        switch_module_on();
    }

    [[nodiscard]] testing::AssertionResult is_ready()
    {
        return board.wait_until([] { return dlan_adapter.hw_status == DLAN_READY; }, 40s);
    }

    // Writes a word of the module's memory, and reads it back.
    [[nodiscard]] static bool keeps_a_word(std::uint32_t word)
    {
        constexpr std::uint32_t address = 0x1000;
        constexpr std::size_t address_at = 4, word_at = 8;
        dlan_request_rec write{WLAN_REQ_MEMORY, DLAN_SET}, read{WLAN_REQ_MEMORY, DLAN_GET};
        write.set(address_at, address);
        write.set(word_at, word);
        read.set(address_at, address);
        return wosl_request_ioctl(dlan_station_interface(), write) == DLAN_DONE &&
               wosl_request_ioctl(dlan_station_interface(), read) == DLAN_DONE &&
               read.get(word_at) == word;
    }

    static constexpr machine::mac_address module_address{2, 0, 0, 0, 2, 1};
    machine::w5j2 module{board.air(), module_address};
};

TEST_F(W5j2Card, starts_the_firmware_and_both_interfaces)
{
    ASSERT_TRUE(is_ready());
    EXPECT_EQ(dlan_station_interface().mac_addr, module_address);
    EXPECT_NE(dlan_adapter.fw_release, 0u);
    EXPECT_TRUE(keeps_a_word(0x12345678));
}

TEST_F(W5j2Card, sends_a_refused_block_again)
{
    module.blocks_to_refuse = 2;  // the third attempt is the last
    EXPECT_TRUE(is_ready());
}

TEST_F(W5j2Card, gives_up_a_module_that_refuses_a_block_or_never_starts)
{
    module.blocks_to_refuse = 3;
    board.run_for(10s);
    EXPECT_EQ(dlan_adapter.hw_status, DLAN_NOT_READY);

    board.usb_host().unplug();
    board.run_for(1s);
    module.blocks_to_refuse = 0;
    module.starts_silently = true;
    board.usb_host().plug_again();
    board.run_for(10s);
    EXPECT_EQ(dlan_adapter.hw_status, DLAN_NOT_READY);
}

TEST_F(W5j2Card, fails_a_command_whose_transfer_fails_at_once)
{
    ASSERT_TRUE(is_ready());
    constexpr std::uint32_t at_once = TX_TICKS_PER_SECOND / 10;
    board.usb_host().fail_next({.number = machine::w5j2_command_port, .is_in = false},
                               machine::usb_status::stalled);
    std::uint32_t begin = tx_time_get();
    EXPECT_FALSE(keeps_a_word(1));
    EXPECT_LT(tx_time_get() - begin, at_once);
    EXPECT_TRUE(keeps_a_word(2));
}

TEST_F(W5j2Card, goes_on_after_a_command_that_was_never_answered)
{
    ASSERT_TRUE(is_ready());
    module.core()->is_silent = true;
    EXPECT_FALSE(keeps_a_word(1));
    module.core()->is_silent = false;
    board.run_for(31s);  // the request has waited for 30 s, and its command waits for 60 s
    for (std::uint32_t word = 2; word < 10; ++word)
        EXPECT_TRUE(keeps_a_word(word));
}

TEST_F(W5j2Card, fails_a_warm_reset_that_the_module_does_not_answer)
{
    ASSERT_TRUE(is_ready());
    module.core()->is_silent = true;
    {
        // The request is freed after 30 s, while the driver still waits for its command.
        auto reset = std::make_unique<dlan_request_rec>(WLAN_REQ_WARM_RESET, DLAN_SET);
        EXPECT_NE(wosl_request_ioctl(dlan_station_interface(), *reset), DLAN_DONE);
    }
    module.core()->is_silent = false;
    board.run_for(61s);  // a command waits for 60 s
    EXPECT_EQ(dlan_adapter.hw_status, DLAN_NOT_READY);
}

TEST_F(W5j2Card, ends_and_starts_the_functions_of_the_module)
{
    ASSERT_TRUE(is_ready());
    for (dlan_function_order order : {DLAN_END_FUNCTIONS, DLAN_START_FUNCTIONS})
        EXPECT_EQ(wosl_set_value(dlan_station_interface(), WLAN_REQ_FUNC_INIT, order), DLAN_DONE);
    EXPECT_TRUE(keeps_a_word(1));
    EXPECT_EQ(dlan_adapter.hw_status, DLAN_READY);
}

// The main loop runs once more after a transfer has shown that the module is gone.
TEST_F(W5j2Card, comes_back_when_it_was_pulled_out_as_it_asked_to_sleep)
{
    ASSERT_TRUE(is_ready());
    dlan_adapter.power_state = DLAN_ASKED_TO_SLEEP;
    wosl_card_lost();
    dlan_run_main_loop();
    board.usb_host().unplug();
    board.run_for(1s);
    board.usb_host().plug_again();
    EXPECT_TRUE(is_ready());
}

TEST_F(W5j2Card, lists_the_networks_in_the_air)
{
    machine::neighbour_networks neighbours{board.air()};
    ASSERT_TRUE(is_ready());
    ASSERT_EQ(wosl_req_scan(dlan_station_interface()), 0);
    ASSERT_EQ(wosl_wait_for_scan(), 0);
    dlan_network cafe{.ssid = {4, {'c', 'a', 'f', 'e'}}};
    EXPECT_EQ(wosl_req_find_bss(dlan_station_interface(), cafe), 0);
    EXPECT_NE(cafe.bssid, wifi_address{});
}

TEST_F(W5j2Card, survives_being_pulled_out)
{
    std::minstd_rand random{1};
    std::uint32_t free_memory = 0;
    for (int round = 0; round < 100; ++round) {
        board.usb_host().unplug();
        board.run_for(std::chrono::milliseconds{random() % 500});
        board.usb_host().plug_again();
        board.run_for(std::chrono::milliseconds{random() % 2000});
        if (round == 10)
            free_memory = mem_get_free_size();
    }
    ASSERT_TRUE(is_ready());
    EXPECT_TRUE(keeps_a_word(1));
    constexpr std::uint32_t usual_variation = 20'000;
    EXPECT_GE(mem_get_free_size() + usual_variation, free_memory);
}

}  // namespace
