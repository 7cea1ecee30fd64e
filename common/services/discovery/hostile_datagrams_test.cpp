#include "common/base/memory/memory.h"
#include "common/network/sockets/datagram_fixture.h"
#include "common/services/discovery/slp/request_fixture.h"
#include "common/settings/oid/oid_names.h"
#include "ports/netsnmp/snmp_codec.h"
#include "testing/mutations.h"

namespace {

// As NetBIOS encodes them.
constexpr char netbios_attic[] = "EBFEFEEJEDCACACACACACACACACACAAA";
constexpr char netbios_anybody[] = "CKAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA";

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

std::string query(const char *name, std::uint16_t type, std::uint16_t flags = 0,
                  std::vector<dns_record> records = {})
{
    return text_of(
        dns_write_message({1, flags, {{dns_name{name}, type}}, records, records, records}));
}

std::string snmp_request(snmp_version version, snmp_operation type)
{
    return text_of(snmp_encode({version,
                                "public",
                                type,
                                1,
                                1,
                                5,
                                {{{1, 3, 6, 1, 2, 1, 1, 5, 0}}, {{1, 3, 6, 1, 2, 1, 43, 5}}}},
                               1000));
}

const dns_record pointer{dns_name{"_ipp._tcp.local"}, dns_ptr, 1, 100,
                         dns_name{"x._ipp._tcp.local"}.wire()};
const dns_record address{dns_name{"attic.local"}, dns_a, 1, 100, "abcd"};

constexpr char wsd_probe[] =
    "<e:Envelope xmlns:e='http://www.w3.org/2003/05/soap-envelope' "
    "xmlns:a='http://schemas.xmlsoap.org/ws/2004/08/addressing'><e:Header>"
    "<a:To>urn:schemas-xmlsoap-org:ws:2005:04:discovery</a:To><a:MessageID>urn:uuid:1</a:MessageID>"
    "</e:Header><e:Body><d:Probe xmlns:d='http://schemas.xmlsoap.org/ws/2005/04/discovery'>"
    "<d:Types xmlns:p='http://schemas.xmlsoap.org/ws/2006/02/devprof'>p:Device</d:Types></d:Probe>"
    "</e:Body></e:Envelope>";

const service_case services[] = {
    {"mdns",
     "224.0.0.251",
     5353,
     {query("_http._tcp.local", dns_ptr), query("attic.local", dns_any, 0, {address, pointer}),
      query("x", 1, 0x8400, {pointer})}},
    {"llmnr", "224.0.0.252", 5355, {query("attic", dns_any)}},
    {"nbns",
     nullptr,
     137,
     {query(netbios_attic, 0x20), query(netbios_anybody, 0x21),
      query(netbios_attic, 0x20, 0x2910, {address})}},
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
        board.run_for(15s);
    }

    machine::endpoint service()
    {
        return GetParam().group ? group(GetParam().group, GetParam().port)
                                : lan.printer(GetParam().port);
    }
};

TEST_P(HostileDatagrams, its_own_response_gets_no_answer)
{
    auto responses = ask(service(), as_byte_span(GetParam().requests[0]));
    ASSERT_EQ(responses.size(), 1);
    EXPECT_TRUE(ask(service(), responses[0].data).empty());
}

TEST_P(HostileDatagrams, damaged_ones_leave_it_working_and_no_bigger)
{
    const std::vector<std::string> &requests = GetParam().requests;
    std::uint32_t free_before = mem_get_free_size();
    mutator damage;
    for (unsigned round = mutation_rounds(2000); round > 0; --round) {
        post(service(), as_byte_span(damage(requests[round % requests.size()])),
             round % 2 ? client_port : GetParam().port);
        if (round % 8 == 0) {
            board.run_for(2ms);
            lan.datagrams.clear();
        }
    }
    board.run_for(10s);
    EXPECT_EQ(ask(service(), as_byte_span(requests[0])).size(), 1);
    EXPECT_GE(mem_get_free_size(), free_before);
}

INSTANTIATE_TEST_SUITE_P(Services, HostileDatagrams, testing::ValuesIn(services),
                         [](const auto &info) { return info.param.name; });

}  // namespace
