#include "common/system/strings/string_mgr.h"

#include "common/base/observer/observer.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

namespace {

std::string text(string_mgr_localization localization = string_mgr_loc_full)
{
    return string_mgr_get_string(string_before_noon, localization);
}

}  // namespace

class StringMgr : public power_test {};

TEST_F(StringMgr, speaks_the_chosen_language)
{
    static int told = -1;
    run([](test_board &) {
        start_settings_store();
        EXPECT_EQ(text(), "NO STRING!") << "before the start";
        string_mgr_init();
        string_mgr_attach_observer(
            observer_create(STRING_MGR_EVENT_ID, [](Observer_t *, Subject_t *subject) {
                told = string_mgr_get_new_language(subject);
            }));
        EXPECT_EQ(text(), " AM");
        EXPECT_EQ(string_mgr_set_language(STRING_MGR_LANGUAGES), -1);
        EXPECT_EQ(told, -1);
        EXPECT_EQ(string_mgr_set_default_language(STRING_MGR_SIMPLIFIED_CHINESE), 0);
        EXPECT_EQ(told, STRING_MGR_SIMPLIFIED_CHINESE);
        nvram_shutdown();
    });
    run([](test_board &) {
        start_settings_store();
        string_mgr_init();
        EXPECT_EQ(text(), " 上午");
        EXPECT_EQ(text(string_mgr_loc_none), " AM");
        EXPECT_EQ(string_mgr_get_default_language(), STRING_MGR_SIMPLIFIED_CHINESE);
        constexpr string_id_t unknown_table = 0x7F000000;
        EXPECT_HALT(string_mgr_get_string(unknown_table, string_mgr_loc_full), "string_tables");
    });
}
