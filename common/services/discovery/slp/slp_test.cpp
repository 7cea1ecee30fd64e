#include <gmock/gmock.h>

#include "common/network/sockets/datagram_fixture.h"
#include "common/services/discovery/slp/request_fixture.h"
#include "common/services/discovery/slp/slp_predicate.h"
#include "common/settings/oid/oid_names.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr const char *raw_url = "service:printer:raw-tcp://192.168.7.20:9100";
constexpr const char *lpr_url = "service:printer:lpr://192.168.7.20";

constexpr std::uint16_t slp_port = 427;
constexpr const char *v1_group = "224.0.1.22", *v2_group = "239.255.255.253",
                     *ipv6_group = "ff02::116";
constexpr const char *unicast = nullptr;  // in place of a group: to the printer's own address

class Slp : public datagram_test {
protected:
    std::string reply_to(const std::string &request, const char *to = v2_group)
    {
        auto replies =
            ask(to == unicast ? lan.printer(slp_port) : group(to, slp_port), as_byte_span(request));
        return replies.empty() ? "" : std::string{as_text(replies[0].data)};
    }
    static std::string services(const char *type, const char *scope = "DEFAULT",
                                const char *responders = "")
    {
        return slp_request(2, slp_services, {responders, type, scope, "", ""});
    }
    static std::string attributes(const char *url, const char *tags = "")
    {
        return slp_request(2, slp_attributes, {"", url, "default", tags, ""});
    }
};

TEST_F(Slp, names_the_services_that_match_and_run)
{
    EXPECT_THAT(reply_to(services("service:printer")),
                AllOf(HasSubstr(raw_url), HasSubstr(lpr_url)));
    EXPECT_THAT(reply_to(services("service:printer:LPR")),
                AllOf(Not(HasSubstr(raw_url)), HasSubstr(lpr_url)));
    EXPECT_THAT(reply_to(services("service:printer"), ipv6_group), HasSubstr("lpr://[fe80:"));
    EXPECT_THAT(reply_to(slp_request(1, slp_services, {"", "lpr///"}), v1_group),
                HasSubstr(lpr_url));
    oid_set_uint32(OID_NETWORK_LPD_ENABLED, 0, 0);
    EXPECT_THAT(reply_to(services("service:printer")), Not(HasSubstr(lpr_url)));
}

TEST_F(Slp, keeps_silent_on_a_multicast_that_is_not_for_it_but_answers_a_unicast)
{
    const std::string cut_off_in_its_url = attributes(raw_url).substr(0, 30);
    for (const std::string &request :
         {services("service:printer:ipp"), services("service:printer", "attic"),
          attributes("service:printer:raw-tcp://192.168.7.20:9101"), cut_off_in_its_url}) {
        EXPECT_EQ(reply_to(request), "");
        EXPECT_NE(reply_to(request, unicast), "");
    }
    EXPECT_EQ(reply_to(services("service:printer", "", "10.0.0.1,192.168.7.20")), "");
}

TEST_F(Slp, gives_the_attributes_with_an_escaped_device_id)
{
    auto all = AllOf(HasSubstr("(printer-name=Brivan-"), HasSubstr("\\2C"),
                     HasSubstr("(x-ip-addr=192.168.7.20)"));
    EXPECT_THAT(reply_to(attributes(raw_url)), all);
    EXPECT_THAT(reply_to(slp_request(1, slp_attributes, {"", "SERVICE:PRINTER:LPR", "", ""})), all);
    EXPECT_THAT(reply_to(attributes("service:printer", "none,x-mac*")),
                AllOf(HasSubstr("(x-mac-addr=02B71A"), Not(HasSubstr("printer-name"))));
}

TEST_F(Slp, finds_the_printer_by_its_attributes)
{
    auto where = [](const char *predicate) {
        return slp_request(2, slp_services, {"", "service:printer", "", predicate, ""});
    };
    EXPECT_THAT(reply_to(where("(printer-name=brivan*)")), HasSubstr(raw_url));
    EXPECT_EQ(reply_to(where("(printer-name=other)")), "");
    const std::string parse_error{"en\0\2", 4};  // the language, and the error code behind it
    EXPECT_THAT(reply_to(where("(printer-name"), unicast), HasSubstr(parse_error));
}

TEST(SlpPredicate, holds_fails_or_is_malformed)
{
    const std::pair<std::string, std::optional<bool>> cases[] = {
        {"(NAME=attic)", true},
        {"(name=att)", false},
        {"(name=*)", true},
        {"(colour=*)", false},
        {"(name=a*t*c)", true},
        {"(name=att*tic)", false},
        {"(name=a\\2a)", false},
        {"(id=*pjl\\2curf)", true},
        {"(name<=b)", true},
        {"(name>=b)", false},
        {"(&(name=attic)(!(id=x)))", true},
        {"(&(name=attic)(id=x))", false},
        {"(|(name=x)(id=*))", true},
        {"name=attic", std::nullopt},
        {"(name)", std::nullopt},
        {"(&)", std::nullopt},
        {"(&(name=attic)", std::nullopt},
        {"(name=attic))", std::nullopt},
        {"(!(a=b)(c=d))", std::nullopt},
    };
    for (const auto &[predicate, expected] : cases)
        EXPECT_EQ(slp_predicate_holds(predicate, "(name=Attic),(id=CMD:PJL\\2CURF)"), expected)
            << predicate;
}

}  // namespace
