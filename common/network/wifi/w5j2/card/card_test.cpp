// The driver and the module alone, without the Wi-Fi layer's services.
#include "common/network/wifi/w5j2/card/requests.h"

#include <cstdlib>
#include <random>

#include "common/devices/usb_host/usb_host_fixture.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "machine/radio/networks.h"
#include "machine/radio/w5j2/w5j2.h"

namespace {

constexpr std::uint32_t memory_request = 0xE0003;

class W5j2Card : public usb_host_test {
protected:
    void SetUp() override
    {
        usb_host_test::SetUp();
        w5j2_card_register();
        board.usb_host().plug(module);
        switch_module_on();
    }

    [[nodiscard]] bool is_ready()
    {
        return board.wait_until([] { return dlan_adapter.hw_status == DLAN_READY; }, 40s);
    }

    // Writes a word of the module's memory, and reads it back.
    [[nodiscard]] static bool keeps_a_word(std::uint32_t word)
    {
        constexpr std::uint32_t address = 0x1000;
        dlan_request_rec write{memory_request, DLAN_SET}, read{memory_request, DLAN_GET};
        write.set(4, address);
        write.set(8, word);
        read.set(4, address);
        return wosl_request_ioctl(dlan_station_interface(), write) == DLAN_DONE &&
               wosl_request_ioctl(dlan_station_interface(), read) == DLAN_DONE &&
               read.get(8) == word;
    }

    machine::w5j2 module{board.air(), {2, 0, 0, 0, 2, 1}};
};

TEST_F(W5j2Card, starts_the_firmware_and_both_interfaces)
{
    ASSERT_TRUE(is_ready());
    EXPECT_EQ(dlan_station_interface().mac_addr, (wifi_address{2, 0, 0, 0, 2, 1}));
    EXPECT_NE(dlan_adapter.fw_release, 0u);
    EXPECT_TRUE(keeps_a_word(0x12345678));
}

TEST_F(W5j2Card, sends_a_refused_block_again)
{
    module.refused_blocks = 2;
    EXPECT_TRUE(is_ready());
}

TEST_F(W5j2Card, gives_up_a_module_that_refuses_a_block_or_never_starts)
{
    module.refused_blocks = 3;
    board.run_for(10s);
    EXPECT_EQ(dlan_adapter.hw_status, DLAN_NOT_READY);

    board.usb_host().unplug();
    board.run_for(1s);
    module.refused_blocks = 0;
    module.starts_silently = true;
    board.usb_host().plug_again();
    board.run_for(10s);
    EXPECT_EQ(dlan_adapter.hw_status, DLAN_NOT_READY);
}

TEST_F(W5j2Card, fails_a_command_whose_transfer_fails_at_once)
{
    ASSERT_TRUE(is_ready());
    board.usb_host().fail_next({1, false}, machine::usb_status::stalled);
    std::uint32_t begin = tx_time_get();
    EXPECT_FALSE(keeps_a_word(1));
    EXPECT_LT(tx_time_get() - begin, 10u);
    EXPECT_TRUE(keeps_a_word(2));
}

TEST_F(W5j2Card, goes_on_after_a_command_that_was_never_answered)
{
    ASSERT_TRUE(is_ready());
    module.core()->is_silent = true;
    EXPECT_FALSE(keeps_a_word(1));
    module.core()->is_silent = false;
    board.run_for(31s);
    for (std::uint32_t word = 2; word < 10; ++word)
        EXPECT_TRUE(keeps_a_word(word));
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
    EXPECT_GE(mem_get_free_size() + 20'000, free_memory);
}

// A module whose answers the test makes.
struct unanswering_w5j2 : machine::w5j2 {
    using w5j2::w5j2;

    bool take(unsigned endpoint, std::span<const std::uint8_t> transfer) override
    {
        if (!is_swallowing)
            return w5j2::take(endpoint, transfer);
        if (endpoint == 1)
            asked.assign(transfer.begin(), transfer.end());
        return true;
    }

    bool is_swallowing = false;
    machine::bytes asked;
};

class DamagedAnswers : public usb_host_test {
protected:
    void SetUp() override
    {
        usb_host_test::SetUp();
        w5j2_card_register();
        board.usb_host().plug(module);
        switch_module_on();
        ASSERT_TRUE(board.wait_until([] { return dlan_adapter.hw_status == DLAN_READY; }, 40s));
        board.run_for(1s);
        module.is_swallowing = true;
    }

    machine::bytes random_bytes(std::size_t most)
    {
        machine::bytes bytes(random() % most);
        bool is_sparse = random() % 2;
        for (std::uint8_t &byte : bytes)
            byte = static_cast<std::uint8_t>(is_sparse && random() % 4 ? 0 : random() >> 8);
        return bytes;
    }

    static void hand_over(const machine::bytes &transfer, unsigned port)
    {
        dlan_buffer buffer = wlan_alloc_buffer(transfer.size(), 0, DLAN_COMMAND);
        std::ranges::copy(transfer, buffer->data().begin());
        dlan_usb_read_done(std::move(buffer), port);
        dlan_run_main_loop();
    }

    void send_event()
    {
        machine::bytes event{0xCE,
                             0xFA,
                             0xEF,
                             0xBE,
                             static_cast<std::uint8_t>(random() % 100),
                             0,
                             0,
                             static_cast<std::uint8_t>(random() % 2)};
        machine::append(event, random_bytes(400));
        hand_over(event, DLAN_COMMAND_PORT);
    }

    // The header is right, but for the result, and sometimes the body begins as the command's.
    void answer()
    {
        machine::bytes answer = std::exchange(module.asked, {});
        std::size_t kept =
            random() % 2 ? std::min<std::size_t>(answer.size(), 12 + random() % 40) : 12;
        answer.resize(kept);
        answer[5] |= 0x80;
        answer[10] = random() % 8 == 0;
        machine::append(answer, random_bytes(random() % 8 ? 200 : 2000));
        hand_over(answer, DLAN_COMMAND_PORT);
    }

    void ask()
    {
        constexpr std::uint32_t questions[] = {
            0x10001, 0x20006, 0x30001,  0x40001,  0x50001,  0x50002, 0x50004, 0x50007,
            0x70001, 0x80001, 0x90001,  0x90003,  0x90004,  0x90006, 0x90007, 0xE0001,
            0xE0002, 0xE0003, 0x200006, 0x200008, 0x20000A, 0x2000C};
        std::uint32_t question = questions[random() % std::size(questions)];
        auto request =
            std::make_unique<dlan_request_rec>(question, question == 0x10001 ? DLAN_SET : DLAN_GET);
        request->set(4, random() % 6);
        wosl_post_request(random() % 4 ? dlan_station_interface() : dlan_uap_interface(),
                          std::move(request));
    }

    std::minstd_rand random{1};
    unanswering_w5j2 module{board.air(), {2, 0, 0, 0, 2, 1}};
};

// W5J2_DAMAGED_ANSWERS is how many.
TEST_F(DamagedAnswers, do_no_harm)
{
    const char *wanted = std::getenv("W5J2_DAMAGED_ANSWERS");
    for (long left = wanted ? std::atol(wanted) : 20'000; left > 0; --left) {
        if (!module.asked.empty())
            answer();
        else if (random() % 2)
            send_event();
        else
            ask();
        if (left % 8 == 0)
            board.run_for(1ms);
    }
    dlan_stop_adapter();
}

}  // namespace
