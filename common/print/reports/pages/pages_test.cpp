#include "common/print/reports/pages/pages.h"

#include "common/network/interface/net_iface.h"
#include "common/print/reports/pages/list_layout.h"
#include "common/print/reports/pages/qr_code.h"
#include "common/print/reports/report_fixture.h"
#include "common/print/reports/writer/frame.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"

using testing::ElementsAre;

namespace {

std::map<oid_t, std::uint32_t> numbers;
std::map<oid_t, std::string> strings;

int get_value(oid_t oid, std::uint32_t, oid_reply &reply)
{
    return strings.contains(oid) ? reply.put(strings[oid]) : reply.put(numbers[oid]);
}

std::string value_of(const page_texts &page, std::string_view label)
{
    auto found = std::ranges::find(page, label, &text_run::text);
    return found == page.end() ? "" : page.row(found->y, ipage_value_x);
}

// The values of `count` rows of settings, the first of which stands at y.
std::vector<std::string> values_of(const page_texts &page, int y, int count)
{
    std::vector<std::string> values;
    for (; count > 0; --count, y += ipage_row_pitch)
        values.push_back(page.row(y, ipage_value_x));
    return values;
}

}  // namespace

// The test owns the OIDs that it sets. The others can't be read.
class ReportPages : public report_test {
protected:
    void SetUp() override
    {
        report_test::SetUp();
        oid_controller_init();
    }

    void set(oid_t oid, std::uint32_t number)
    {
        own(oid);
        numbers[oid] = number;
    }
    void set(oid_t oid, std::string text)
    {
        own(oid);
        strings[oid] = text;
    }

private:
    void own(oid_t oid)
    {
        auto [entry, is_new] = entries_.try_emplace(oid, oid_callback_entry_t{oid, get_value});
        if (is_new)
            oid_register({&entry->second, 1});
    }

    std::map<oid_t, oid_callback_entry_t> entries_;
};

TEST_F(ReportPages, share_out_no_more_than_the_cartridge_has_printed)
{
    constexpr int first_share_y = settings_row_y(ipage_second_section_y, 5);
    auto shares = [&](std::uint32_t a4, std::uint32_t a5, std::uint32_t b5) {
        set(OID_CONSUMABLE_A4_COUNTER, a4);
        set(OID_CONSUMABLE_A5_COUNTER, a5);
        set(OID_CONSUMABLE_B5_COUNTER, b5);
        return values_of(build(content_printer_info_page).at(0), first_share_y, 4);
    };
    EXPECT_THAT(shares(1, 2, 3), ElementsAre("-", "-", "-", "-")) << "without a total";
    set(OID_CONSUMABLE_TOTAL_ACT_PRINTED, 100);
    EXPECT_THAT(shares(150, 10, 0), ElementsAre("100", "0", "0", "0"));
    EXPECT_THAT(shares(60, 50, 30), ElementsAre("60", "0", "30", "10"));
}

TEST_F(ReportPages, count_scans_to_a_host_from_zero_up_and_by_the_models_scanners)
{
    set(OID_SCAN_COPY_TOTAL_FBSCAN_PAGE_COUNT, 7);
    set(OID_SCAN_SCAN_TOTAL_FBSCAN_PAGE_COUNT, 5);
    set(OID_SCAN_COPY_TOTAL_ADFSCAN_PAGE_COUNT, 2);
    set(OID_SCAN_SCAN_TOTAL_ADFSCAN_PAGE_COUNT, 11);
    // For flatbed and feeder: the copied pages, and all scanned pages less those.
    EXPECT_THAT(values_of(build(content_copyer_info_page).at(0),
                          settings_row_y(ipage_second_section_y, 0), 4),
                ElementsAre("7", "0", "2", "9"));
    EXPECT_EQ(build(content_copyer_info_page, ipage_chinese)
                  .at(0)
                  .row(settings_row_y(ipage_second_section_y, 2)),
              "ADF扫描复印页数|:|2");
    become(series_ks4000 | machine_has_fb);  // without a feeder
    EXPECT_EQ(build(content_copyer_info_page).at(0).last_y(),
              settings_row_y(ipage_second_section_y, 1));
}

TEST_F(ReportPages, name_the_network_in_use)
{
    auto connection = [&](ipage_language language = ipage_english) {
        return values_of(build(content_net_config_page, language).at(0),
                         settings_row_y(ipage_first_section_y, 0), 2);
    };
    set(OID_NETWORK_STATUS, NET_IFACE_STATUS_STARTED);
    EXPECT_THAT(connection(), ElementsAre("Disconnected", " "));
    set(OID_NETWORK_STATUS, NET_IFACE_STATUS_LINK_UP);
    EXPECT_THAT(connection(ipage_traditional_chinese), ElementsAre("Connected", "Ethernet"));
    set(OID_WIFI_INTF_BSSID, "02:00:00:00:00:01");
    EXPECT_THAT(connection(ipage_chinese), ElementsAre("已连接", "WiFi"));
}

TEST_F(ReportPages, keep_the_longest_values_on_the_paper)
{
    const std::string name(63, 'm');
    set(OID_NETWORK_HOST_NAME, name);
    EXPECT_EQ(value_of(build(content_net_config_page).at(0), "Host Name"), name);
    plat_set_sleep_delay(UINT16_MAX);
    EXPECT_THAT(values_of(build(content_system_setting_page).at(0),
                          settings_row_y(ipage_first_section_y, 0), 2),
                ElementsAre(std::to_string(UINT16_MAX / 60) + "|minute", "Close"));
}

TEST_F(ReportPages, spell_names_in_latin_letters_as_the_user_did)
{
    set(OID_NETWORK_BONJOUR_SERVICE_NAME, "Büro – 打印机");
    EXPECT_EQ(value_of(build(content_net_config_page).at(0), "Bonjour Name"), "Büro * ***");
}

TEST_F(ReportPages, show_email_alerts_as_enabled_when_any_is)
{
    auto status = [] {
        return value_of(build(content_net_serve_page).at(0), "Email Alert Status");
    };
    EXPECT_EQ(status(), "Disabled");
    set(OID_NETWORK_SMTP_EMAIL_PAPERJAM, 1);
    EXPECT_EQ(status(), "Enabled");
}

TEST_F(ReportPages, have_a_demo_page_for_every_model)
{
    for (const machine_model &model : machine_models) {
        become(model.configuration);
        EXPECT_EQ(build(ipage_demo_page).size(), 1u) << model.name;
    }
    become(series_k4200 | machine_has_fb);
    EXPECT_EQ(build(ipage_demo_page).at(0).front().text, "K4200 Series");
}

TEST_F(ReportPages, continue_a_list_on_the_next_page)
{
    constexpr int second_line_y = ipage_first_entry_y + ipage_second_line_offset;
    constexpr int second_entry_y = second_line_y + ipage_row_pitch;
    std::vector<page_texts> pages = build([](ipage_writer &writer, int, ipage_language language) {
        constexpr ipage_column columns[] = {{377, "No."}, {900, "Name"}};
        ipage_list list{writer,
                        language,
                        {.title = "[ List ]",
                         .columns = columns,
                         .head_size = ipage_9_point,
                         .entry_size = ipage_8_point,
                         .last_entry_y = second_entry_y}};
        list.add({"1", "one"}, {"", "and more"});
        list.add({"2", "two"});
        list.add({"3", "three"});
        list.finish();
    });
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(pages[0].row(second_line_y), "and more");
    EXPECT_EQ(pages[0].row(second_entry_y), "2|two");
    EXPECT_EQ(pages[1].row(ipage_title_y), "[ List ]|[ Page |2|]");
    EXPECT_EQ(pages[1].row(ipage_column_heads_y), "No.|Name");
    EXPECT_EQ(pages[1].row(ipage_first_entry_y), "3|three");
}

TEST_F(ReportPages, refuse_a_text_that_no_qr_bitmap_holds)
{
    static qr_bitmap bitmap;
    EXPECT_EQ(qr_string_to_bitmap("short", bitmap), 0);
    EXPECT_EQ(bitmap.width, 49u) << "version 8";
    EXPECT_EQ(qr_string_to_bitmap(std::string(1250, 'x').c_str(), bitmap), -1) << "version 40";
    EXPECT_EQ(qr_string_to_bitmap(std::string(5000, 'x').c_str(), bitmap), -1) << "no version";
}

class ReportsWithoutFiles : public report_test {
protected:
    ReportsWithoutFiles() { has_files = false; }
};

TEST_F(ReportsWithoutFiles, end_after_the_name_of_the_series)
{
    page_texts page = build(content_printer_info_page).at(0);
    ASSERT_EQ(page.size(), 1u);
    EXPECT_EQ(page[0].text, "KS4150   Series");  // with the blanks of product.report_series
    EXPECT_TRUE(build(ipage_demo_page).empty());
}

TEST_F(ReportsWithoutFiles, are_refused_when_they_need_the_prebuilt_job_head)
{
    std::vector<std::uint8_t> buffer(4096);
    ipage_writer writer{.buffer = buffer.data(), .capacity = 4096};
    content_printer_info_page(writer, 0, ipage_chinese);
    EXPECT_TRUE(writer.failed);
}
