// interface_fixture.h: a board with the network core and the power manager alone, on the test LAN.
#pragma once

#include <functional>

#include "common/base/debug/logger.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/system/power/power_manager_fixture.h"
#include "kits/tcpip/address.h"
#include "machine/network/test_lan.h"

// The printer doesn't sleep before SysInitSetStage4(). Returns the main interface's index.
inline unsigned start_network_core()
{
    logger_config_defaults();
    start_power_manager();
    plat_machine_config_init();
    net_iface_init();
    return net_iface_main_index();
}

// The link comes up two seconds after SetUp(), so a test can configure the LAN first.
class interface_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        index = start_network_core();
        board.ethernet().observe([this](machine::frame_view frame) {
            auto packet = machine::read_ip(frame);
            if (packet && packet->protocol == machine::protocol_icmp &&
                packet->payload.at(0) == echo_reply)
                ping_answered = true;
        });
        net_iface_register_event_cb(
            index, ~0u,
            [](std::uint32_t event, std::uintptr_t self) {
                reinterpret_cast<interface_test *>(self)->events_.push_back(event);
            },
            reinterpret_cast<std::uintptr_t>(this));
    }

    void TearDown() override
    {
        EXPECT_EQ(machine::misuse_count(), 0u);
        if (HasFailure())
            std::fputs(board.take_console().c_str(), stderr);
    }

    [[nodiscard]] testing::AssertionResult wait_until(const std::function<bool()> &condition,
                                                      std::chrono::milliseconds limit)
    {
        return board.wait_until(condition, limit, 10ms);
    }

    [[nodiscard]] testing::AssertionResult wait_for(net_iface_status_bit bit,
                                                    std::chrono::milliseconds limit = 5s)
    {
        return wait_until([&] { return has(bit); }, limit);
    }

    bool has(net_iface_status_bit bit) const
    {
        std::uint32_t status;
        net_iface_get_status(index, &status);
        return status & bit;
    }

    std::string ipv4(int (*get)(unsigned, std::uint32_t *) = net_iface_get_ipv4_addr) const
    {
        std::uint32_t address;
        get(index, &address);
        return inet_addr_to_text(address);
    }

    std::string text(int (*get)(unsigned, char *, std::size_t)) const
    {
        char buffer[NET_IFACE_DOMAINNAME_SIZE];
        get(index, buffer, sizeof buffer);
        return buffer;
    }

    // The events of the mask that observers have got since the last call. The others are forgotten.
    std::vector<std::uint32_t> take_events(std::uint32_t mask = ~0u)
    {
        std::erase_if(events_, [=](std::uint32_t event) { return !(event & mask); });
        return std::exchange(events_, {});
    }

    // Pings the address that the LAN's DHCP server gives.
    void send_ping()
    {
        ping_answered = false;
        // Type, code, checksum (which write_frame() fills in), identifier and number.
        lan.send(write_frame(machine::ip_packet{lan.server,
                                                lan.printer(),
                                                machine::protocol_icmp,
                                                {echo_request, 0, 0, 0, 0, 1, 0, 1}}));
    }

    testing::AssertionResult answers_ping(std::chrono::milliseconds limit = 300ms)
    {
        send_ping();
        return wait_until([&] { return ping_answered; }, limit);
    }

    bool ping_answered = false;
    machine::test_lan lan{board.ethernet()};
    unsigned index = 0;

private:
    static constexpr std::uint8_t echo_request = 8, echo_reply = 0;

    std::vector<std::uint32_t> events_;
};
