#include <gmock/gmock.h>

#include "common/base/random/random.h"
#include "common/base/startup/shutdown.h"
#include "common/network/settings/service_settings.h"
#include "common/network/sockets/datagram_fixture.h"
#include "common/services/discovery/mdns/mdns_answers.h"
#include "common/settings/oid/oid_names.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;

const dns_name ipp{"_ipp._tcp.local"};

class Mdns : public datagram_test {
protected:
    machine::endpoint everybody() { return group("224.0.0.251", 5353); }

    // Asks as an ordinary resolver does, which isn't on port 5353.
    std::vector<dns_record> resolve(const dns_name &name, dns_type type)
    {
        auto responses = ask(lan.printer(5353), dns_message{.id = 5, .questions = {{name, type}}});
        return responses.empty() ? std::vector<dns_record>{} : responses[0].answers;
    }

    std::string instance() { return resolve(ipp, dns_ptr).at(0).data; }

    // What was multicast over IPv4 since the last call.
    std::vector<dns_record> multicast_records()
    {
        auto sent = sent_from(5353);
        std::erase_if(
            sent, [](const machine::datagram &each) { return machine::is_ipv6(each.to.address); });
        std::vector<dns_record> records;
        for (const dns_message &message : dns_messages(sent))
            records.insert(records.end(), message.answers.begin(), message.answers.end());
        return records;
    }

    void wait_for_probe()
    {
        lan.datagrams.clear();
        ASSERT_TRUE(wait_until([&] {
            return std::ranges::any_of(dns_messages(sent_from(5353)),
                                       [](const auto &sent) { return !sent.authorities.empty(); });
        }));
    }

    static bool has_goodbye(const std::vector<dns_record> &records, const dns_name &name)
    {
        return std::ranges::any_of(
            records, [&](const dns_record &each) { return each.name == name && each.ttl == 0; });
    }

    // With the highest priority, weight and port, so that it wins against the printer's in a tie.
    static dns_record foreign_service(const char *name)
    {
        return {{name, ipp},
                dns_srv,
                dns_class_internet | mdns_cache_flush,
                120,
                std::string(6, '\xFF') + dns_name{"other.local"}.wire()};
    }
    void announce(const dns_record &record)
    {
        post(everybody(), dns_write_message({.flags = dns_flag_response, .answers = {record}}),
             5353);
    }
};

TEST_F(Mdns, one_browse_gives_all_that_a_client_needs)
{
    for (const char *to : {"224.0.0.251", "ff02::fb"}) {
        auto responses =
            ask(group(to, 5353),
                dns_message{.questions = {{{"_universal", {"_sub", ipp}}, dns_ptr}}}, 5353);
        ASSERT_EQ(responses.size(), 1);
        EXPECT_EQ(responses[0].answers.at(0).data, dns_name(net_bonjour_name(), ipp).wire());
        std::map<int, std::string> data;
        for (const dns_record &record : responses[0].additionals)
            data[record.type] = record.data;
        EXPECT_EQ(data[dns_srv].substr(4, 2), "\x02\x77") << "port 631";
        EXPECT_THAT(data[dns_txt],
                    AllOf(HasSubstr("\x0Crp=ipp/print"), HasSubstr("image/urf"),
                          HasSubstr("URF=V1"), HasSubstr("\7Punch=F"), HasSubstr("\x06Scan=T")));
        EXPECT_EQ(data[dns_a], own_ipv4);
        EXPECT_EQ(data[dns_aaaa].size(), 16);
    }
    // Those that mdns_config.cpp lists, without "_privet", which is off.
    EXPECT_EQ(resolve(dns_name{"_services._dns-sd._udp.local"}, dns_ptr).size(), 8);
    EXPECT_EQ(resolve(dns_name{current_host_identity().name + ".local"}, dns_txt).at(0).type,
              dns_nsec);
    EXPECT_THAT(resolve({net_bonjour_name(), dns_name{"_printer._tcp.local"}}, dns_txt).at(0).data,
                HasSubstr("\7rp=auto"));
}

TEST_F(Mdns, gives_each_service_its_own_records_however_many_are_asked_for)
{
    dns_message query;
    for (const char *name :
         {"_ipp", "_ipps", "_printer", "_pdl-datastream", "_http", "_uscan", "_scanner"})
        query.questions.push_back({dns_name{std::string{name} + "._tcp.local"}, dns_ptr});
    unsigned services = 0;
    for (const dns_message &response : ask(everybody(), query, 5353)) {
        for (const dns_record &service : response.answers) {
            ++services;
            for (std::uint16_t type : {dns_srv, dns_txt})
                EXPECT_TRUE(std::ranges::any_of(response.additionals,
                                                [&](const auto &record) {
                                                    return record.type == type &&
                                                           record.name.wire() == service.data;
                                                }))
                    << "without its record " << type << ": " << service.name.wire();
        }
    }
    EXPECT_EQ(services, query.questions.size());
}

TEST_F(Mdns, repeats_neither_what_the_asker_knows_nor_what_it_has_just_said)
{
    dns_message query{.questions = {{ipp, dns_ptr}}};
    dns_record answer = ask(everybody(), query, 5353).at(0).answers.at(0);
    EXPECT_TRUE(ask(everybody(), query, 5353).empty());

    board.run_for(1s);
    query.answers = {answer};
    EXPECT_TRUE(ask(everybody(), query, 5353).empty());
    query.answers[0].ttl /= 3;
    EXPECT_EQ(ask(everybody(), query, 5353).size(), 1);
}

TEST_F(Mdns, gives_a_resolver_its_id_and_short_lived_records_without_the_flush_bit)
{
    dns_name host{current_host_identity().name + ".LOCAL"};
    dns_message response =
        ask(everybody(), dns_message{.id = 77, .questions = {{host, dns_a}}}).at(0);
    EXPECT_EQ(response.id, 77);
    EXPECT_EQ(response.questions.size(), 1);
    EXPECT_EQ(response.answers.at(0).ttl, 10);
    EXPECT_EQ(response.answers.at(0).dns_class, dns_class_internet);
}

TEST_F(Mdns, takes_another_name_when_its_own_is_defended)
{
    net_set_bonjour_name("Attic");
    wait_for_probe();
    announce(foreign_service("Attic"));
    board.run_for(3s);
    EXPECT_EQ(instance(), dns_name("Attic (2)", ipp).wire());

    EXPECT_EQ(oid_text(OID_NETWORK_BONJOUR_SERVICE_NAME_WITH_PREFIX), "Attic (2)");
    EXPECT_EQ(oid_text(OID_NETWORK_BONJOUR_SERVICE_NAME), "Attic");

    // A later claim is checked by probing, and nobody defends it.
    announce(foreign_service("Attic (2)"));
    wait_for_probe();
    board.run_for(3s);
    EXPECT_EQ(instance(), dns_name("Attic (2)", ipp).wire());
}

TEST_F(Mdns, leaves_its_host_name_to_another_host)
{
    const std::string name = current_host_identity().name;
    EXPECT_TRUE(host_has_link_name(name + ".local"));
    const dns_record rival{.name = dns_name{name + ".local"},
                           .type = dns_a,
                           .dns_class = dns_class_internet | mdns_cache_flush,
                           .ttl = 120,
                           .data = dns_address_data(tm_ipv4(192, 168, 7, 66))};
    announce(rival);
    wait_for_probe();
    announce(rival);
    board.run_for(3s);
    EXPECT_FALSE(host_has_link_name(name + ".local"));
    EXPECT_TRUE(host_has_link_name(name + "-2.local"));
}

TEST_F(Mdns, waits_when_it_loses_against_a_probe_at_the_same_time)
{
    net_set_bonjour_name("Attic");
    wait_for_probe();
    dns_record rival = foreign_service("Attic");
    post(everybody(),
         dns_write_message({.questions = {{rival.name, dns_any}}, .authorities = {rival}}), 5353);
    board.run_for(20ms);
    lan.datagrams.clear();
    board.run_for(900ms);
    EXPECT_TRUE(sent_from(5353).empty());
    wait_for_probe();
}

TEST_F(Mdns, says_goodbye_for_a_service_that_stops_and_for_all_when_switched_off)
{
    lan.datagrams.clear();
    oid_set_uint32(OID_NETWORK_LPD_ENABLED, 0, 0);
    board.run_for(3s);
    std::vector<dns_record> sent = multicast_records();
    EXPECT_TRUE(has_goodbye(sent, dns_name{"_printer._tcp.local"}));
    EXPECT_FALSE(has_goodbye(sent, ipp));

    oid_set_uint32(OID_NETWORK_BONJOUR_ENABLED, 0, 0);
    board.run_for(1s);
    EXPECT_TRUE(has_goodbye(multicast_records(), ipp));
    EXPECT_TRUE(resolve(ipp, dns_ptr).empty());
}

TEST_F(Mdns, says_goodbye_before_the_printer_is_switched_off)
{
    lan.datagrams.clear();
    SysShutdown();
    EXPECT_TRUE(has_goodbye(multicast_records(), ipp));
}

// Printers that one power strip switches on mustn't probe and answer at the same instants.
TEST_F(Mdns, draws_its_delays_from_a_seeded_generator)
{
    const std::uint32_t drawn = utils_rand();
    utils_srand(utils_default_seed);
    for (int i = 0; i < 1000; ++i)
        ASSERT_NE(utils_rand(), drawn);
}

TEST_F(Mdns, announces_a_new_location)
{
    lan.datagrams.clear();
    ASSERT_EQ(oid_set_string(OID_VENDOR_DEVICE_LOCATION, 0, "Under the roof"), 0);
    board.run_for(3s);
    EXPECT_THAT(multicast_records(), testing::Contains(testing::Field(
                                         &dns_record::data, HasSubstr("note=Under the roof"))));
}

TEST(MdnsText, a_long_string_is_cut_between_characters)
{
    std::string text = "note=x", rdata;
    while (text.size() < 300)
        text += "\u00E9";
    mdns_txt_append(rdata, text);
    EXPECT_EQ(rdata, '\xFE' + text.substr(0, 254));
}

}  // namespace
