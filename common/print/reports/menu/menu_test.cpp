#include "common/print/reports/menu/menu_layout.h"
#include "common/print/reports/menu/menu_report.h"
#include "common/print/reports/report_fixture.h"
#include "common/print/reports/writer/frame.h"

namespace {

constexpr menu_model wired = menu_network | menu_ethernet, wireless = menu_network | menu_wifi;
// Where menu_layout.cpp draws the first row, and how far below it the next.
constexpr int english_top = 1175, chinese_top = 1143, row_pitch = 91;

}  // namespace

class MenuReport : public report_test {
protected:
    page_texts draw(int number, menu_model model)
    {
        return build([&](ipage_writer &writer, int, int) {
                   EXPECT_TRUE(menu_write_page(writer, menu_get_page(number), model, ""));
                   ipage_page_count = 1;  // menu_write_page() leaves that to its caller
               })
            .at(0);
    }
};

TEST_F(MenuReport, gives_each_model_its_rows)
{
    constexpr struct {
        int page;
        menu_model model;
        int rows;  // of the items in menu_tree.cpp that the model has
    } cases[] = {
        {1, 0, 53},
        {1, menu_feeder, 51},
        {3, wired | wireless, 52},
        {3, wired, 44},
        {3, wireless, 48},
        {3, 0, 1 + 6},  // the first is empty
        {3, menu_feeder, 32},
        {3, menu_feeder | menu_in_chinese, 6},
        {4, 0, 41},
        {4, menu_feeder, 47},
        {5, wired, 44},
        {5, wired | menu_sold_in_china, 46},
        {5, 0, 46},
        {5, menu_feeder | wired, 46},
        {5, menu_feeder, 50},
        {6, wired, 26},
        {6, menu_feeder | wired, 28},
    };
    for (const auto &page : cases) {
        int top = page.model & menu_in_chinese ? chinese_top : english_top;
        EXPECT_EQ(draw(page.page, page.model).last_y(), top + (page.rows - 1) * row_pitch)
            << "page " << page.page << " of model " << page.model;
    }
}

TEST_F(MenuReport, numbers_items_by_region_and_network)
{
    EXPECT_EQ(draw(3, wired).row(english_top), "5.Network set|1.Wired config.|1.IPV4|1.Auto");
    EXPECT_EQ(draw(3, wireless | menu_europe).row(english_top),
              "6.Network set|2.Wireless conf.|1.WPS PIN Mode|Linking WPS...|WPS connected");
    page_texts chinese = draw(3, wireless | menu_in_chinese);
    EXPECT_EQ(chinese.row(chinese_top),
              "5.网络设置|1.无线网络设置|1.WPS PIN码|正在连接WPS...|WPS连接成功");
    EXPECT_EQ(chinese.row(chinese_top + row_pitch), "模式|WPS PIN:xxxxxx|WPS连接失败");
}

TEST_F(MenuReport, has_all_its_pages_on_every_model_in_both_languages)
{
    ASSERT_EQ(plat_set_country_code(country_china), 0);
    for (const machine_model &model : machine_models) {
        SCOPED_TRACE(model.name);
        become(model.configuration);
        const bool has_network = model.configuration & (machine_has_net | machine_has_wifi);
        for (ipage_language language : {ipage_english, ipage_chinese}) {
            std::vector<page_texts> pages = build(content_menu_struct_page, language);
            ASSERT_EQ(pages.size(), has_network ? 6u : 5u);
            EXPECT_EQ(pages[1].row(ipage_title_y), language == ipage_chinese
                                                       ? "[ |菜单结构页]|[ Page 2 ]"
                                                       : "[ System Menu Structure ]|[ Page 2 ]");
            // The scan scopes Legal and Folio tell a feeder's page 2 from a flatbed's.
            EXPECT_EQ(std::ranges::count(pages[1], "7.Folio", &text_run::text),
                      plat_adf_supported() ? 1 : 0);
        }
    }
}
