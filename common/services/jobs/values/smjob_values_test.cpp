/*
 * Checks the job values in two ways: the getters directly, without a printer, and the OIDs on a
 * simulated printer, whose paper, toner and network the tests change. What the printer takes time
 * to notice is awaited with wait_until instead of being read once.
 */
#include "common/services/jobs/values/smjob_values.h"

#include <vector>

#include "common/pages/media/media.h"
#include "common/pages/settings/printvar.h"
#include "common/services/channels/document_fixture.h"
#include "common/services/jobs/values/smjob_printer_state.h"
#include "common/settings/oid/oid_names.h"
#include "machine/network/test_lan.h"
#include "testing/oid_values.h"
#include "testing/printer_fixture.h"

using namespace testing;

namespace {

// The number of texts so far is the next index. The loop stops at any failure, so the check behind
// it makes sure that the list really ended and didn't break off with an error.
std::vector<std::string> texts_of(oid_t oid)
{
    std::vector<std::string> texts;
    char text[128];
    int result;
    while ((result = oid_get_string(oid, texts.size(), text, sizeof text)) == 0)
        texts.push_back(text);
    EXPECT_EQ(result, OID_NO_MORE);
    return texts;
}

class JobValues : public printer_test {};

TEST(JobValueGetters, tell_the_end_of_a_list_from_an_attribute_that_does_not_apply)
{
    constexpr smjob_type_t unknown_type{9};
    const char *value = "unchanged";
    EXPECT_EQ(smjob_get_default_color_mode(SMJOB_TYPE_SCAN, &value), SMJOB_FAIL);
    EXPECT_EQ(smjob_get_supported_format(unknown_type, 0, &value), SMJOB_FAIL);
    constexpr std::uint32_t scan_formats = 2;  // PDF and JPEG
    // Two formats have the indexes 0 and 1, so 2 is the first one behind the end.
    EXPECT_EQ(smjob_get_supported_format(SMJOB_TYPE_SCAN, scan_formats, &value), SMJOB_INDEX_END);
    EXPECT_STREQ(value, "unchanged");
}

TEST_F(JobValues, name_all_paper_that_has_a_pwg_name)
{
    std::vector<std::string> sizes = texts_of(OID_SM_MEDIA_SUPPORTED);
    ASSERT_EQ(sizes.size(), std::size(media_sizes));
    EXPECT_THAT(sizes, Contains("na_foolscap_8.5x13in"));
    EXPECT_EQ(sizes.back(), "om_16k_195x270mm");
    // The last size is 270 mm high, which is 27000 hundredths of a millimetre.
    EXPECT_EQ(number_of(OID_SM_MEDIA_Y_DIMENSION, sizes.size() - 1), 27000u);
    EXPECT_THAT(texts_of(OID_SM_MEDIA_TYPE_SUPPORTED),
                ElementsAre("stationery", "transparency", "stationery-lightweight",
                            "stationery-heavyweight", "labels", "envelope", "cardstock"));
}

TEST_F(JobValues, share_the_default_paper_with_the_print_settings)
{
    EXPECT_EQ(oid_set_string(OID_SM_MEDIA_DEFAULT, 0, "na_foolscap_8.5x13in"), 0);
    // The refused size must leave the earlier one in place, which the checks below confirm.
    EXPECT_NE(oid_set_string(OID_SM_MEDIA_DEFAULT, 0, "iso_a3_297x420mm"), 0);
    std::uint32_t size;
    printvar_get_default_media_size(&size);
    EXPECT_EQ(size, media_folio);
    EXPECT_THAT(texts_of(OID_SM_MEDIA_DEFAULT), ElementsAre("na_foolscap_8.5x13in"));
}

TEST_F(JobValues, name_the_site_by_ipv6_while_there_is_no_ipv4_address)
{
    machine::test_lan lan{board.ethernet()};
    // Without DHCP the printer gets no IPv4 address, so the URL has to fall back to the link-local
    // IPv6 address.
    lan.dhcp.serves_dhcp = false;
    EXPECT_TRUE(
        wait_until([] { return text_of(OID_SM_PRINTER_URL).starts_with("http://[fe80:"); }));
}

TEST_F(JobValues, follow_the_printers_state)
{
    auto expect = [&](smjob_printer_state_t state, std::vector<std::string> reasons) {
        // State and reasons must both match in the same round, since each is read separately while
        // the printer moves on.
        EXPECT_TRUE(wait_until([&] {
            return number_of(OID_SM_PRINTER_STATE) == state &&
                   texts_of(OID_SM_PRINTER_STATE_REASONS) == reasons;
        })) << PrintToString(texts_of(OID_SM_PRINTER_STATE_REASONS));
    };
    expect(SMJOB_PRINTER_IDLE, {"none"});
    // An empty tray is only a warning while nothing needs paper. The document sent below turns it
    // into an error that stops the printer, and the warning gives way to it.
    order("load a4 0");
    expect(SMJOB_PRINTER_IDLE, {"media-empty-warning"});
    EXPECT_THAT(texts_of(OID_SM_INPUT_TRAY_STATUS), ElementsAre("11"));
    send(urf_document());
    expect(SMJOB_PRINTER_STOPPED, {"media-empty-error"});
    order("load auto");
    expect(SMJOB_PRINTER_PROCESSING, {"none"});
    ASSERT_TRUE(wait_until_idle());
    order("cartridge low");
    expect(SMJOB_PRINTER_IDLE, {"toner-low-warning"});
}

}  // namespace
