// datagram_fixture.h: the LAN's server asks the printer's UDP services.
#pragma once

#include "common/network/dns/dns_message.h"
#include "common/network/sockets/host_identity.h"
#include "testing/network_fixture.h"

class datagram_test : public network_test {
protected:
    static constexpr std::uint16_t client_port = 40000;

    // Runs the printer until the services have claimed their names, and have said Hello.
    void SetUp() override
    {
        network_test::SetUp();
        board.run_for(10s);
    }

    // That port of a multicast group.
    machine::endpoint group(const char *address, std::uint16_t port)
    {
        return {machine::multicast_mac(machine::ip(address)), machine::ip(address), port};
    }

    // Sends a datagram from the LAN's server.
    void post(const machine::endpoint &to, byte_span data, std::uint16_t from_port = client_port)
    {
        machine::endpoint from = machine::is_ipv6(to.address) ? lan.server6 : lan.server;
        from.port = from_port;
        lan.send(machine::datagram{from, to, {data.begin(), data.end()}});
    }

    // What the printer has sent from that port since the last call.
    std::vector<machine::datagram> sent_from(std::uint16_t port)
    {
        std::vector<machine::datagram> sent = std::exchange(lan.datagrams, {});
        std::erase_if(sent, [&](const machine::datagram &each) { return each.from.port != port; });
        return sent;
    }

    // Sends a question, and returns what that port of the printer sends within 200 ms.
    std::vector<machine::datagram> ask(const machine::endpoint &to, byte_span data,
                                       std::uint16_t from_port = client_port)
    {
        lan.datagrams.clear();
        post(to, data, from_port);
        board.run_for(200ms);
        return sent_from(to.port);
    }

    static std::vector<dns_message> dns_messages(const std::vector<machine::datagram> &datagrams)
    {
        std::vector<dns_message> messages;
        for (const machine::datagram &each : datagrams)
            messages.push_back(dns_read_message(each.data).value());
        return messages;
    }

    std::vector<dns_message> ask(const machine::endpoint &to, const dns_message &query,
                                 std::uint16_t from_port = client_port)
    {
        return dns_messages(ask(to, dns_write_message(query), from_port));
    }

    // The printer's address as a DNS record has it.
    const std::string own_ipv4 = dns_address_data(tm_ipv4(192, 168, 7, 20));
};
