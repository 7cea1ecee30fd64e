// guests_test.cpp: a phone in the printer's own Wi-Fi network looks for it. There is no other
// network.
#include "common/base/bytes/byte_reader.h"
#include "common/network/dns/dns_message.h"
#include "common/network/sockets/host_identity.h"
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/services/discovery/probe_fixture.h"
#include "common/services/discovery/slp/request_fixture.h"

namespace {

// Gives the bytes of a DNS query with one question, as they go into a datagram.
std::string query(const dns_name &name, dns_type type)
{
    return std::string{as_text(dns_write_message({.id = 1, .questions = {{name, type}}}))};
}

// Puts a phone into the printer's own network before the test begins.
class PrintersOwnNetwork : public arvo2100_test {
protected:
    void SetUp() override
    {
        arvo2100_test::SetUp();
        board.run_for(10s);  // a late setting starts the network anew
        // The network's full name is the prefix and the SSID together, so the phone has to join
        // with both.
        const std::string name = wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX) +
                                 wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID);
        phone.emplace(board.air(), std::uint8_t{3});
        // A fixed address in the same network as the printer's own, 192.168.223.1.
        phone->stack.configure("192.168.223.3");
        ASSERT_TRUE(join(*phone, name, wifi_intf_get_text(WIFI_INTF_UAP, WIFI_WPA_PASSPHRASE)));
    }

    // Optional because it can't be built before SetUp() has the board running and the settings in
    // place.
    std::optional<wifi_phone> phone;
};

TEST_F(PrintersOwnNetwork, lets_guests_find_the_printer)
{
    const std::string host = current_host_identity().name;
    // The four bytes of an address as a DNS record holds them: 192, 168, 223, 1. Looking for them
    // anywhere in the reply also works for the mDNS question, which asks for a pointer and not an
    // address.
    const std::string address = dns_address_data(tm_ipv4(192, 168, 223, 1));
    const struct {
        tm_sockaddr group;
        std::string question, answer;
    } searches[] = {
        // mDNS, LLMNR, WS-Discovery, and twice SLP
        {{.ipv4 = tm_ipv4(224, 0, 0, 251), .port = 5353},
         query(dns_name{"_ipp._tcp.local"}, dns_ptr),
         address},
        {{.ipv4 = tm_ipv4(224, 0, 0, 252), .port = 5355}, query({host, {}}, dns_a), address},
        {{.ipv4 = tm_ipv4(239, 255, 255, 250), .port = 3702},
         wsd_probe,
         "http://192.168.223.1:4499/"},
        {{.ipv4 = tm_ipv4(239, 255, 255, 253), .port = 427},
         slp_request(2, slp_services, {"", "service:printer", "default", "", ""}),
         "service:printer:lpr://192.168.223.1"},
        {{.ipv4 = tm_ipv4(239, 255, 255, 253), .port = 427},
         slp_request(2, slp_attributes,
                     {"", "service:printer:lpr://192.168.223.1", "default", "", ""}),
         "(x-ip-addr=192.168.223.1)"},
    };
    for (const auto &[group, question, answer] : searches) {
        // A new socket for each search, so that a late reply to one can't pass for the answer to
        // the next.
        test_socket client = test_socket::udp(0, phone->name.c_str());
        ASSERT_TRUE(client.send_to(group, question));
        EXPECT_THAT(client.read_some(), testing::HasSubstr(answer)) << group.port;
    }
}

}  // namespace
