// hostile_datagrams_test.cpp: the services that answer datagrams survive damaged ones, and don't
// answer responses.
#include "common/base/memory/memory.h"
#include "common/network/sockets/datagram_fixture.h"
#include "common/services/discovery/nbns/nbns_message.h"
#include "common/services/discovery/probe_fixture.h"
#include "common/services/discovery/slp/request_fixture.h"
#include "common/settings/oid/oid_names.h"
#include "ports/netsnmp/snmp_codec.h"
#include "testing/mutations.h"

namespace {

// The names "ATTIC" and "*", as NetBIOS encodes them.
constexpr char netbios_attic[] = "EBFEFEEJEDCACACACACACACACACACAAA";
constexpr char netbios_anybody[] = "CKAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA";
// Together with an address record, these make a request in which another host claims the printer's
// name.
constexpr std::uint16_t netbios_claim =
    nbns_op_registration | dns_flag_recursion_desired | nbns_flag_broadcast;

// One service and the requests that are sent to it, whole or damaged. The first has to be one that
// is answered, since both tests use its answer as the sign that the service works.
struct service_case {
    const char *name;
    const char *group;  // null: the printer's own address
    std::uint16_t port;
    std::vector<std::string> requests;  // the first gets an answer
};

std::string text_of(const std::vector<std::uint8_t> &bytes)
{
    return {bytes.begin(), bytes.end()};
}

// The same records go into all three sections, so that damage can hit the parsing of each.
std::string query(const char *name, std::uint16_t type, std::uint16_t flags = 0,
                  std::vector<dns_record> records = {})
{
    return text_of(dns_write_message({.id = 1,
                                      .flags = flags,
                                      .questions = {{dns_name{name}, type}},
                                      .answers = records,
                                      .authorities = records,
                                      .additionals = records}));
}

// With get_bulk, one non-repeater and five repetitions mean that the first binding is looked up
// once and the second up to five times.
std::string snmp_request(snmp_version version, snmp_operation operation)
{
    constexpr std::size_t longest = 1000;
    // The error fields are the non-repeaters and the repetitions of get_bulk.
    return text_of(
        snmp_encode({.version = version,
                     .community = "public",
                     .operation = operation,
                     .request_id = 1,
                     .error_status = 1,
                     .error_index = 5,
                     .bindings = {{{1, 3, 6, 1, 2, 1, 1, 5, 0}}, {{1, 3, 6, 1, 2, 1, 43, 5}}}},
                    longest));
}

// This and `address` have to stay above `services`, whose initialisers copy them at program start:
// objects in a file are initialised in the order of their definitions.
const dns_record pointer{dns_name{"_ipp._tcp.local"}, dns_ptr, dns_class_internet, 100,
                         dns_name{"x._ipp._tcp.local"}.wire()};
const dns_record address{dns_name{"attic.local"}, dns_a, dns_class_internet, 100, "abcd"};

const service_case services[] = {
    {"mdns",
     "224.0.0.251",
     5353,
     {query("_http._tcp.local", dns_ptr), query("attic.local", dns_any, 0, {address, pointer}),
      query("x", dns_a, dns_flag_response | dns_flag_authoritative, {pointer})}},
    {"llmnr", "224.0.0.252", 5355, {query("attic", dns_any)}},
    {"nbns",
     nullptr,
     137,
     {query(netbios_attic, nbns_type_address), query(netbios_anybody, nbns_type_node_status),
      query(netbios_attic, nbns_type_address, netbios_claim, {address})}},
    {"slp",
     nullptr,
     427,
     {slp_request(
          2, slp_services,
          {"1.2.3.4", "service:printer", "default", "(|(a<=\\2c)(!(printer-name=*a*)))", ""}),
      slp_request(2, slp_attributes, {"", "service:printer", "", "printer-name,x", ""}),
      slp_request(1, slp_services, {"", "lpr///"}),
      slp_request(1, slp_attributes, {"", "service:", "", ""})}},
    {"wsd", "239.255.255.250", 3702, {wsd_probe}},
    {"snmp",
     nullptr,
     161,
     {snmp_request(snmp_version::v2c, snmp_operation::get_bulk),
      snmp_request(snmp_version::v1, snmp_operation::get_next),
      snmp_request(snmp_version::v2c, snmp_operation::set)}},
};

class HostileDatagrams : public datagram_test, public testing::WithParamInterface<service_case> {
protected:
    void SetUp() override
    {
        datagram_test::SetUp();
        oid_set_string(OID_NETWORK_HOST_NAME, 0, "attic");
        // Time for the services to take up the new name. LLMNR alone asks for it three times, a
        // second apart, before it counts as its own.
        board.run_for(15s);
    }

    machine::endpoint service()
    {
        return GetParam().group ? group(GetParam().group, GetParam().port)
                                : lan.printer(GetParam().port);
    }
};

// Sends a service's response back to it as if it were a request. A service that answered could
// keep two hosts answering each other without end.
TEST_P(HostileDatagrams, its_own_response_gets_no_answer)
{
    auto responses = ask(service(), as_byte_span(GetParam().requests[0]));
    // Stops here on failure, as the next line needs responses[0].
    ASSERT_EQ(responses.size(), 1);
    EXPECT_TRUE(ask(service(), responses[0].data).empty());
}

TEST_P(HostileDatagrams, damaged_ones_leave_it_working_and_no_bigger)
{
    const std::vector<std::string> &requests = GetParam().requests;
    std::uint32_t free_before = mem_get_free_size();
    mutator damage;
    for (unsigned round = mutation_rounds(2000); round > 0; --round) {
        // The remainder takes the requests in turn. Odd rounds come from the client's port, even
        // ones from the service's own port, as another host's service would send them.
        post(service(), as_byte_span(damage(requests[round % requests.size()])),
             round % 2 ? client_port : GetParam().port);
        // The board gets its 2 ms after every eighth datagram, and the replies gathered so far are
        // dropped unread.
        if (round % 8 == 0) {
            board.run_for(2ms);
            lan.datagrams.clear();
        }
    }
    // Lets work begun by the last datagrams end before memory is compared.
    board.run_for(10s);
    EXPECT_EQ(ask(service(), as_byte_span(requests[0])).size(), 1);
    // A block still held would show as less free memory than at the start.
    EXPECT_GE(mem_get_free_size(), free_before);
}

INSTANTIATE_TEST_SUITE_P(Services, HostileDatagrams, testing::ValuesIn(services),
                         [](const auto &info) { return info.param.name; });

}  // namespace
