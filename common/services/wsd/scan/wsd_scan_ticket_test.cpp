/*
 * Checks how a scan ticket is read from XML, made acceptable and written again. A ticket comes
 * from read() or straight from wsd_scan_read_ticket(), then wsd_scan_validate_scan_ticket()
 * changes it in place, and write() or wsd_scan_set_doc_final_parameters() turns the result into
 * markup to compare. The second of these needs the ticket as it was before validation too, so
 * tests of it copy the request first. The last test sends damaged documents down the same path.
 */
#include "common/services/wsd/scan/wsd_scan_image.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "testing/mutations.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using element = wsd_scan_element;

// Binds the prefix "s" to the scan namespace, so the fragments passed in must use it. EXPECT_TRUE
// doesn't leave the function: a fragment that isn't well-formed is reported, and the test goes on
// with the ticket that a null element gives.
wsd_scan_ticket read(const std::string &parameters)
{
    xml_tree tree = parseXmlBuffer("<s:ScanTicket xmlns:s='" + std::string{wsd_scan_namespace} +
                                   "'><s:DocumentParameters>" + parameters +
                                   "</s:DocumentParameters></s:ScanTicket>");
    EXPECT_TRUE(tree) << parameters;
    return wsd_scan_read_ticket(tree.get());
}

// The root element declares the prefix "wscn" that the ticket's elements carry. Without it the
// text couldn't be parsed again, as completes_damaged_ones does.
std::string write(const wsd_scan_ticket &ticket)
{
    xml_writer out;
    out.element("wscn:ScanTicket", {{"xmlns:wscn", wsd_scan_namespace}},
                [&] { wsd_scan_write_ticket(out, ticket); });
    return out.text();
}

}  // namespace

TEST(WsdScanTicket, completes_an_empty_one)
{
    // Null stands for a request without a ticket, so all that is written below has to come from
    // defaults.
    wsd_scan_ticket ticket = wsd_scan_read_ticket(nullptr);
    const char *detail = nullptr;
    // `detail` is set although the ticket is accepted, so a name in it is no sign of failure; only
    // the result is.
    ASSERT_TRUE(wsd_scan_validate_scan_ticket(ticket, &detail));
    EXPECT_STREQ(detail, "JobDescription");
    // The whole text is compared, which fixes the order of the elements as well as the defaults.
    // Lengths are in thousandths of an inch: 8500 by 11700 is 8.5 by 11.7 inches.
    EXPECT_EQ(
        write(ticket),
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>"
        "<wscn:ScanTicket xmlns:wscn=\"http://schemas.microsoft.com/windows/2006/08/wdp/scan\">"
        "<wscn:JobDescription><wscn:JobName>Scan Job</wscn:JobName>"
        "<wscn:JobOriginatingUserName>Scan User</wscn:JobOriginatingUserName>"
        "</wscn:JobDescription>"
        "<wscn:DocumentParameters><wscn:Format>dib</wscn:Format>"
        "<wscn:CompressionQualityFactor>0</wscn:CompressionQualityFactor>"
        "<wscn:ImagesToTransfer>1</wscn:ImagesToTransfer>"
        "<wscn:InputSource>Platen</wscn:InputSource><wscn:ContentType>Photo</wscn:ContentType>"
        "<wscn:InputSize><wscn:InputMediaSize><wscn:Width>8500</wscn:Width>"
        "<wscn:Height>11700</wscn:Height></wscn:InputMediaSize></wscn:InputSize>"
        "<wscn:Exposure><wscn:ExposureSettings><wscn:Contrast>0</wscn:Contrast>"
        "<wscn:Brightness>0</wscn:Brightness><wscn:Sharpness>0</wscn:Sharpness>"
        "</wscn:ExposureSettings></wscn:Exposure>"
        "<wscn:Scaling><wscn:ScalingWidth>100</wscn:ScalingWidth>"
        "<wscn:ScalingHeight>100</wscn:ScalingHeight></wscn:Scaling>"
        "<wscn:Rotation wscn:MustHonor=\"true\">0</wscn:Rotation>"
        "<wscn:MediaSides><wscn:MediaFront><wscn:ScanRegion>"
        "<wscn:ScanRegionXOffset>0</wscn:ScanRegionXOffset>"
        "<wscn:ScanRegionYOffset>0</wscn:ScanRegionYOffset>"
        "<wscn:ScanRegionWidth>8500</wscn:ScanRegionWidth>"
        "<wscn:ScanRegionHeight>11700</wscn:ScanRegionHeight></wscn:ScanRegion>"
        "<wscn:ColorProcessing>RGB24</wscn:ColorProcessing>"
        "<wscn:Resolution><wscn:Width>300</wscn:Width><wscn:Height>300</wscn:Height>"
        "</wscn:Resolution></wscn:MediaFront></wscn:MediaSides></wscn:DocumentParameters>"
        "</wscn:ScanTicket>");
}

TEST(WsdScanTicket, replaces_what_is_not_supported_unless_the_client_insists)
{
    // The element has its attribute "MustHonor" between `before` and `after`. `value` is what it
    // becomes: for keywords, their index.
    constexpr struct {
        // The split lies just before the ">" of a start tag, so that an attribute fits in:
        // "<s:Format", " s:MustHonor='true'" and ">dib</s:Format>" make one element. In nested
        // cases the attribute lands on the innermost tag of `before`, such as ScanRegionHeight,
        // and not on MediaSides.
        const char *before, *after;
        element which;
        // An unsupported value gives way to the default: 21 images and "x" images both become 1.
        // Keywords are matched with their case, so "adf" isn't "ADF" and becomes the platen.
        int value;
        // What validation returns when the element has MustHonor. Without the attribute it has to
        // succeed in every case.
        bool is_supported;
    } cases[] = {
        {"<s:Format", ">dib</s:Format>", element::format, 0, true},
        {"<s:Format", ">jfif</s:Format>", element::format, 0, false},
        {"<s:InputSource", ">ADF</s:InputSource>", element::input_source, wsd_adf, true},
        {"<s:InputSource", ">adf</s:InputSource>", element::input_source, wsd_platen, false},
        {"<s:ImagesToTransfer", ">21</s:ImagesToTransfer>", element::images_to_transfer, 1, false},
        {"<s:ImagesToTransfer", ">x</s:ImagesToTransfer>", element::images_to_transfer, 1, false},
        {"<s:InputSize", "><s:DocumentSizeAutoDetect>true</s:DocumentSizeAutoDetect></s:InputSize>",
         element::detects_size, 0, false},
        {"<s:InputSize", "><s:DocumentSizeAutoDetect>0</s:DocumentSizeAutoDetect></s:InputSize>",
         element::detects_size, 1, true},
        {"<s:InputSize",
         "><s:InputMediaSize><s:Height>12000</s:Height></s:InputMediaSize></s:InputSize>",
         element::input_height, 11700, false},
        {"<s:Exposure",
         "><s:ExposureSettings><s:Brightness>-1000</s:Brightness></s:ExposureSettings>"
         "</s:Exposure>",
         element::brightness, -1000, true},
        {"<s:Scaling", "><s:ScalingWidth>6</s:ScalingWidth></s:Scaling>", element::scaling_width,
         100, false},
        {"<s:MediaSides><s:MediaFront><s:ScanRegion><s:ScanRegionHeight",
         ">9000</s:ScanRegionHeight></s:ScanRegion></s:MediaFront></s:MediaSides>",
         element::region_height, 9000, true},
        {"<s:MediaSides><s:MediaFront><s:ScanRegion><s:ScanRegionXOffset",
         ">9000</s:ScanRegionXOffset></s:ScanRegion></s:MediaFront></s:MediaSides>",
         element::region_x, 0, false},
        {"<s:MediaSides><s:MediaFront><s:Resolution",
         "><s:Width>600</s:Width><s:Height>300</s:Height></s:Resolution></s:MediaFront>"
         "</s:MediaSides>",
         element::x_resolution, 300, false},
    };
    // Each case runs twice. For 21 images, the first run accepts the ticket and changes the number
    // to 1; the second, with MustHonor, must be refused. The value is compared in the first run
    // only.
    for (const auto &[before, after, which, value, is_supported] : cases) {
        wsd_scan_ticket ticket = read(std::string{before} + after);
        EXPECT_TRUE(wsd_scan_validate_scan_ticket(ticket)) << before << after;
        EXPECT_EQ(ticket[which], value) << before << after;
        ticket = read(std::string{before} + " s:MustHonor='true'" + after);
        EXPECT_EQ(wsd_scan_validate_scan_ticket(ticket), is_supported) << before << after;
    }
}

// The scanner has one resolution for both directions.
TEST(WsdScanTicket, leads_to_a_whole_page_at_uneven_resolutions)
{
    wsd_scan_ticket ticket =
        read("<s:MediaSides><s:MediaFront><s:ScanRegion><s:ScanRegionWidth>4000</s:ScanRegionWidth>"
             "<s:ScanRegionHeight>2000</s:ScanRegionHeight></s:ScanRegion><s:Resolution>"
             "<s:Width>150</s:Width><s:Height>75</s:Height></s:Resolution></s:MediaFront>"
             "</s:MediaSides>");
    ASSERT_TRUE(wsd_scan_validate_scan_ticket(ticket));
    // 4000 thousandths of an inch at 150 dpi are 600 pixels. The height of 2000 would be 150 lines
    // at the requested 75 dpi, but the 150 dpi of the width hold for both directions, which makes
    // 300 lines and keeps the region whole.
    EXPECT_EQ(get_image_params(ticket).pixels_per_line, 600u);
    EXPECT_EQ(get_image_params(ticket).lines, 300u);
}

TEST(WsdScanTicket, tells_what_differs_from_the_request)
{
    wsd_scan_ticket requested =
        read("<s:Format>dib</s:Format><s:InputSource>Film</s:InputSource>"
             "<s:Exposure><s:AutoExposure>true</s:AutoExposure></s:Exposure>");
    // Validation overwrites what the client asked for, so the request has to be kept apart to be
    // compared afterwards.
    wsd_scan_ticket valid = requested;
    ASSERT_TRUE(wsd_scan_validate_scan_ticket(valid));
    // A request that names AutoExposure gets that element back, with the supported value, in place
    // of the ExposureSettings that an empty ticket is given.
    EXPECT_THAT(write(valid), HasSubstr("<wscn:AutoExposure>false</wscn:AutoExposure>"));
    EXPECT_THAT(write(valid), Not(HasSubstr("ExposureSettings")));

    xml_writer out;
    wsd_scan_set_doc_final_parameters(out, requested, valid);
    // Three outcomes are told apart: "dib" was asked for and kept, so it has no attribute; "Film"
    // was replaced, hence Override; ContentType wasn't in the request, hence UsedDefault.
    EXPECT_THAT(out.text(), HasSubstr("<wscn:Format>dib</wscn:Format>"));
    EXPECT_THAT(out.text(),
                HasSubstr("<wscn:InputSource wscn:Override=\"true\">Platen</wscn:InputSource>"));
    EXPECT_THAT(out.text(),
                HasSubstr("<wscn:ContentType wscn:UsedDefault=\"true\">Photo</wscn:ContentType>"));
    EXPECT_THAT(out.text(),
                HasSubstr("<wscn:Contrast wscn:UsedDefault=\"true\">0</wscn:Contrast>"));
    // Unlike the ticket written above, the final parameters give the exposure settings themselves
    // and leave AutoExposure out.
    EXPECT_THAT(out.text(), Not(HasSubstr("AutoExposure")));
}

TEST(WsdScanTicket, completes_damaged_ones)
{
    // Starts from a complete ticket, so that the damage can strike any of its elements.
    std::string good = write(wsd_scan_get_default_ticket());
    mutator damage;
    for (unsigned round = mutation_rounds(2000); round > 0; --round) {
        std::string document = damage(good);
        // May be null, as damage often leaves no well-formed document. The steps below have to
        // cope with that as well.
        xml_tree tree = parseXmlBuffer(document);
        wsd_scan_ticket requested = wsd_scan_read_ticket(tree.get()), valid = requested;
        // The result is ignored on purpose: a damaged element with MustHonor may well be refused.
        // Even then the values left in the ticket must be supported ones.
        wsd_scan_validate_scan_ticket(valid);
        for (std::size_t i = 0; i < valid.values.size(); ++i) {
            // Values that aren't given are passed over. A failure prints the damaged document, so
            // that it can be tried again by hand.
            ASSERT_TRUE(!valid.values[i].is_given ||
                        wsd_scan_get_choice(static_cast<element>(i)).allows(valid.values[i].value))
                << document;
        }
        xml_writer out;
        wsd_scan_set_doc_final_parameters(out, requested, valid);
        ASSERT_TRUE(parseXmlBuffer(write(valid))) << document;
    }
}
