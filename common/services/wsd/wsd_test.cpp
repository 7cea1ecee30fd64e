#include "common/services/wsd/wsd.h"

#include "common/network/sockets/datagram_fixture.h"
#include "common/services/wsd/wsd_events.h"
#include "common/services/wsd/wsd_fixture.h"
#include "common/settings/oid/oid_names.h"

using namespace testing;

namespace {

constexpr char discovery[] = "http://schemas.xmlsoap.org/ws/2005/04/discovery";
constexpr std::uint16_t discovery_port = 3702;
constexpr char discovery_to[] = "<a:To>urn:schemas-xmlsoap-org:ws:2005:04:discovery</a:To>";

// A "Probe" or a "Resolve".
std::string find_message(const std::string &operation, const std::string &content,
                         const std::string &to = discovery_to)
{
    return wsd_message(discovery, std::string{discovery} + '/' + operation,
                       "<s:" + operation + ">" + content + "</s:" + operation + ">", to);
}

class Wsd : public datagram_test {
protected:
    // The answer; empty for none. The device may say Hello meanwhile.
    std::string ask_lan(const std::string &message, const char *group_address = "239.255.255.250")
    {
        std::string answer;
        for (const machine::datagram &sent :
             ask(group(group_address, discovery_port), as_byte_span(message))) {
            if (as_text(sent.data).find("RelatesTo>") != std::string_view::npos)
                answer = as_text(sent.data);
        }
        return answer;
    }

    std::string last_sent()
    {
        std::vector<machine::datagram> sent = sent_from(discovery_port);
        return sent.empty() ? "" : std::string{as_text(sent.back().data)};
    }

    // An attribute of "AppSequence", such as "InstanceId".
    static std::string sequence_number(const std::string &message, const char *name)
    {
        xml_tree tree = parseXmlBuffer(message);
        const xml_element_t *found =
            getFirstElementByTagname(tree.get(), {discovery, "AppSequence"});
        return found ? *found->attribute({{}, name}) : "";
    }
};

TEST_F(Wsd, is_found_by_its_types_and_by_its_uuid)
{
    constexpr struct {
        const char *types;
        bool is_found;
    } cases[] = {
        {"", true},
        {"<s:Types xmlns:d='http://schemas.xmlsoap.org/ws/2006/02/devprof'>d:Device</s:Types>",
         true},
        {"<s:Types xmlns:p='http://schemas.microsoft.com/windows/2006/08/wdp/print'>\n"
         " p:PrintDeviceType </s:Types>",
         true},
        {"<s:Types xmlns:d='http://schemas.xmlsoap.org/ws/2006/02/devprof'>d:Device d:Lamp"
         "</s:Types>",
         false},
        {"<s:Types>Device</s:Types>", false},
        {"<s:Scopes>http://office</s:Scopes>", false},
    };
    for (const auto &[types, is_found] : cases)
        EXPECT_EQ(!ask_lan(find_message("Probe", types)).empty(), is_found) << types;

    std::string match = ask_lan(find_message("Probe", ""));
    EXPECT_THAT(match, HasSubstr("<wsd:XAddrs>http://192.168.7.20:4499/"));
    EXPECT_THAT(match, HasSubstr("<wsa:RelatesTo>urn:uuid:1</wsa:RelatesTo>"));
    EXPECT_THAT(ask_lan(find_message("Probe", ""), "ff02::c"),
                HasSubstr("<wsd:XAddrs>http://[fe80::"));

    std::string urn = wsd_text(parseXmlBuffer(match).get(), "Address");
    auto resolve = [](const std::string &address) {
        return find_message("Resolve", "<a:EndpointReference><a:Address>" + address +
                                           "</a:Address></a:EndpointReference>");
    };
    EXPECT_THAT(ask_lan(resolve(urn)), HasSubstr("ResolveMatch"));
    EXPECT_EQ(ask_lan(resolve("urn:uuid:0")), "");
}

TEST_F(Wsd, takes_only_what_is_meant_for_it)
{
    constexpr struct {
        const char *to;
        bool is_own;
    } cases[] = {
        {"soap.udp://192.168.7.20:3702", true},  {"SOAP.UDP://192.168.7.20", true},
        {"soap.udp://192.168.7.21:3702", false}, {"soap.udp://[fe80::1]:3702", false},
        {"http://192.168.7.20", false},
    };
    for (const auto &[to, is_own] : cases) {
        std::string probe = find_message("Probe", "", "<a:To>" + std::string{to} + "</a:To>");
        EXPECT_EQ(!ask_lan(probe).empty(), is_own) << to;
    }
}

TEST_F(Wsd, takes_its_leave_and_comes_back_as_a_new_instance)
{
    std::string before = ask_lan(find_message("Probe", ""));
    lan.datagrams.clear();
    EXPECT_EQ(oid_set_uint32(OID_NETWORK_WSD_ENABLED, 0, 0), 0);
    board.run_for(2s);
    EXPECT_THAT(last_sent(), HasSubstr("<wsd:Bye"));
    EXPECT_EQ(ask_lan(find_message("Probe", "")), "");
    EXPECT_FALSE(connect(web_services_port).is_open());

    EXPECT_EQ(oid_set_uint32(OID_NETWORK_WSD_ENABLED, 0, 1), 0);
    board.run_for(2s);
    std::string hello = last_sent();
    EXPECT_THAT(hello, HasSubstr("<wsd:Hello"));
    EXPECT_EQ(std::stoi(sequence_number(hello, "InstanceId")),
              std::stoi(sequence_number(before, "InstanceId")) + 1);
    EXPECT_EQ(wsd_text(parseXmlBuffer(hello).get(), "MetadataVersion"),
              wsd_text(parseXmlBuffer(before).get(), "MetadataVersion"));
    EXPECT_TRUE(connect(web_services_port).is_open());
}

// Windows reads all metadata again when their version goes up.
TEST_F(Wsd, has_a_new_version_only_for_a_new_name_or_address)
{
    auto version = [&] {
        board.run_for(20s);
        std::string match = ask_lan(find_message("Probe", ""));
        return std::stoi(wsd_text(parseXmlBuffer(match).get(), "MetadataVersion"));
    };
    int before = version();
    board.ethernet().unplug();
    board.run_for(5s);
    board.ethernet().plug();
    EXPECT_EQ(version(), before);
    oid_set_string(OID_NETWORK_HOST_NAME, 0, "attic");
    EXPECT_EQ(version(), before + 1);
}

TEST_F(Wsd, describes_itself_with_addresses_that_the_client_can_reach)
{
    test_client client{web_services_port};
    client.host = "localhost:5499";  // through port forwards, which add 1000 to each port
    http_answer answer = client.post(
        "/device", wsd_message("urn:x", "http://schemas.xmlsoap.org/ws/2004/09/transfer/Get", ""),
        wsd_plain_type);
    EXPECT_EQ(answer.status, 200);
    EXPECT_THAT(answer.body, HasSubstr("<wsa:Address>http://localhost:5499/printer</wsa:Address>"));
    EXPECT_THAT(answer.body, HasSubstr("<wsdp:PresentationUrl>http://localhost:1080/<"));
    EXPECT_THAT(answer.body, HasSubstr("<pnpx:HardwareId>VEN_"));
}

// A web page of another site can have its reader's browser send these.
TEST_F(Wsd, refuses_requests_of_browsers)
{
    for (const char *type : {"", "Content-Type: text/plain\r\n",
                             "Content-Type: multipart/form-data; boundary=part\r\n"})
        EXPECT_EQ(test_client{web_services_port}.post("/printer", "<x/>", type).status, 415);
    EXPECT_EQ(test_client{web_services_port}.get("/printer").status, 405);
}

TEST_F(Wsd, paces_events)
{
    static wsd_event_thread events;
    static std::vector<std::pair<int, std::uint32_t>> done;  // what, and after how many ticks
    std::uint32_t start = tx_time_get();
    auto add = [=](int what) { return [=] { done.push_back({what, tx_time_get() - start}); }; };
    wsd_set_event_rate(10);  // seconds, which are 1000 ticks
    events.start("Test events");
    events.post_paced({}, add(1));
    board.run_for(1s);
    for (int i : {2, 3, 4})
        events.post_paced({}, add(i));
    events.post(add(5));
    board.run_for(20s);
    EXPECT_THAT(done, ElementsAre(Pair(1, Le(2u)), Pair(5, AllOf(Ge(100u), Le(102u))),
                                  Pair(4, AllOf(Ge(1000u), Le(1002u)))));
}

// Work with a topic and work without one take turns, and the printer's own comes before that of its
// jobs.
TEST_F(Wsd, sends_no_event_last_while_a_subscriber_is_slow)
{
    static wsd_event_thread events;
    static std::vector<int> done;
    auto add = [](int what) {
        return [=] {
            done.push_back(what);
            tx_thread_sleep(100);
        };
    };
    events.start("Test events");
    for (int i : {1, 2, 3})
        events.post(add(i));
    for (unsigned i : {4, 5})  // about two jobs
        events.post_paced({.id = i}, add(static_cast<int>(i)));
    events.post_paced({}, add(6));            // the printer's own
    events.post_latest({.kind = 1}, add(7));  // and another one of it
    board.run_for(10s);
    EXPECT_THAT(done, ElementsAre(1, 6, 2, 7, 3, 4, 5));
}

}  // namespace
