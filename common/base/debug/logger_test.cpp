#include "common/base/debug/logger.h"

#include "common/base/debug/console_fixture.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

class Logger : public console_test {
protected:
    void SetUp() override
    {
        console_test::SetUp();
        logger_init();
        logger_cmd_init();
    }
};

TEST_F(Logger, starts_with_the_default_levels)
{
    // As logger_config_defaults() sets them: some submodules differ from the rest of their module.
    struct {
        logger_log_id_t id;
        logger_level_t highest;
    } cases[] = {
        {logger_id(LOG_NETWORK, 26), LOG_NOTICE}, {logger_id(LOG_PRINT, 3), LOG_WARNING},
        {logger_id(LOG_GPIO, 3), LOG_ERR},        {logger_id(LOG_GPIO), LOG_WARNING},
        {logger_id(LOG_GENERATORS), LOG_ERR},     {logger_id(LOG_DEVICES, 10), LOG_NOTICE},
        {logger_id(LOG_DEVICES, 12), LOG_ERR},    {logger_id(LOG_DPRINTF), LOG_WARNING},
    };
    for (const auto &[id, highest] : cases)
        for (auto level : {LOG_CRIT, LOG_ERR, LOG_WARNING, LOG_NOTICE, LOG_INFO, LOG_DEBUG_H})
            EXPECT_EQ(logger_enabled(id, level), level <= highest)
                << std::hex << id << " " << level;
}

TEST_F(Logger, takes_names_cut_short)
{
    EXPECT_EQ(run("logger set S LOG_D"), "");
    EXPECT_TRUE(logger_enabled(logger_id(LOG_SYSTEM), LOG_DEBUG));
    EXPECT_FALSE(logger_enabled(logger_id(LOG_SYSTEM), LOG_DEBUG_M));

    logger_register_submodule(LOG_NETWORK, 7, "ipp");
    EXPECT_EQ(run("logger set NET ipp off"), "");
    EXPECT_FALSE(logger_enabled(logger_id(LOG_NETWORK, 7), LOG_CRIT));
    EXPECT_TRUE(logger_enabled(logger_id(LOG_NETWORK, 6), LOG_NOTICE));

    // Whatever begins with "off" means that.
    EXPECT_EQ(run("logger set offline"), "");
    EXPECT_FALSE(logger_enabled(logger_id(LOG_PRINT), LOG_CRIT));
}

TEST_F(Logger, lists_the_names_that_it_knows)
{
    logger_register_submodule(LOG_NETWORK, 0, "iface");
    EXPECT_THAT(run("logger set loud"),
                StartsWith("level loud is invalid : LOG_CRIT LOG_ERR LOG_WARNING "));
    EXPECT_THAT(run("logger set FAXES off"), HasSubstr("FAX JPEG URF \n"));
    EXPECT_THAT(run("logger set NETWORK x LOG_ERR"),
                StartsWith("NETWORK submodule [x] is invalid : iface \n"));
}

TEST_F(Logger, shows_and_resets_levels)
{
    EXPECT_EQ(run("logger show NETWORK"),
              "NETWORK\n   * LOG_CRIT LOG_ERR LOG_WARNING LOG_NOTICE\n");
    logger_register_submodule(LOG_GPIO, 0, "main");
    EXPECT_EQ(run("logger show GPIO"), "GPIO\n   * LOG_CRIT LOG_ERR\n   + LOG_WARNING:  main\n");

    run("logger set FAX off");
    std::string calls = run("logger reset");
    EXPECT_THAT(calls, HasSubstr("logger_set_2( \"FAX\", \"off\" ); \n"));
    EXPECT_THAT(calls, HasSubstr("logger_set_3( \"GPIO\", \"main\", \"LOG_WARNING\" ); \n"));
    EXPECT_TRUE(logger_enabled(logger_id(LOG_FAX), LOG_WARNING));
}

TEST_F(Logger, keeps_the_first_name_of_a_submodule)
{
    EXPECT_EQ(logger_register_submodule(LOG_FAX, 1, "t30"), 0);
    EXPECT_LT(logger_register_submodule(LOG_FAX, 1, "t38"), 0);
    EXPECT_EQ(run("logger set FAX t30 LOG_INFO"), "");
    // There is no such module.
    EXPECT_HALT(logger_register_submodule(31, 0, "x"), "debug_logger_module_idx_names");
}

TEST_F(Logger, stamps_lines_on_request)
{
    EXPECT_EQ(run("logger timestamp tick"), "tick");
    dbg_printf("hello\n");
    EXPECT_THAT(shown(), testing::ContainsRegex("^[0-9]+: hello\n$"));
    EXPECT_EQ(run("logger timestamp off"), "off");
    dbg_printf("hello\n");
    EXPECT_EQ(shown(), "hello\n");
}

}  // namespace
