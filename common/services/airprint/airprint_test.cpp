#include "common/services/airprint/airprint.h"

#include "common/settings/oid/oid_names.h"
#include "testing/printer_fixture.h"

using namespace testing;

namespace {

// As "name=value", with "*" for a value that is only read when the record is made.
std::vector<std::string> txt_of(const char *service_type)
{
    const net_mdns_txt_entry_t *entries;
    std::uint32_t count = airprint_mdns_txt_get_entries(service_type, &entries);
    std::vector<std::string> texts;
    for (const net_mdns_txt_entry_t &entry : std::span{entries, count})
        texts.push_back(entry.name + std::string{"="} + (entry.value ? entry.value : "*"));
    return texts;
}

TEST(AirPrintTxt, adds_its_own_entries)
{
    const net_mdns_txt_entry_t first[] = {{"Duplex", "T"}, {"Scan", "T"}}, later{"Scan", "F"};
    EXPECT_THAT(txt_of("_ipp._tcp"), IsEmpty());
    for (const char *service_type : {"_ipp._tcp", "_uscan._tcp"}) {
        EXPECT_EQ(airprint_mdns_txt_add_entries(first, 2, service_type), 0);
        EXPECT_EQ(airprint_mdns_txt_add_entries(&later, 1, service_type), 0);
    }
    EXPECT_THAT(txt_of("_ipp._tcp"), ElementsAre("Duplex=T", "Scan=F", "URF=*", "kind=*"));
    EXPECT_THAT(txt_of("_uscan._tcp"),
                ElementsAre("duplex=F", "Scan=F", "rs=eSCL", "is=*", "cs=color,grayscale,binary",
                            "pdl=application/pdf,image/jpeg"));
    EXPECT_EQ(airprint_mdns_txt_add_entries(first, 2, "_http._tcp"), -1);
}

class AirPrintMarkers : public printer_test {};

TEST_F(AirPrintMarkers, follow_the_cartridge)
{
    std::uint32_t level, low;
    auto read_level = [&] { return oid_get_uint32(OID_AIRPRINT_MARKER_LEVELS, 0, &level); };
    EXPECT_EQ(oid_get_uint32(OID_AIRPRINT_MARKER_LOW_LEVELS, 1, &low), OID_NO_MORE);
    ASSERT_EQ(oid_get_uint32(OID_AIRPRINT_MARKER_LOW_LEVELS, 0, &low), 0);
    EXPECT_TRUE(read_level() == 0 && level > low);
    order("cartridge low");
    EXPECT_TRUE(wait_until([&] { return read_level() == 0 && level <= low; }));
    order("cartridge out");
    EXPECT_TRUE(wait_until([&] { return read_level() == OID_SKIP; }));
}

}  // namespace
