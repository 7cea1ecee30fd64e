// What the owners of blocks are told at one start after another. add(owner, label, version, size)
// registers a block.
#include "common/settings/nvram/backup_log.h"
#include "common/settings/nvram/nvram_fixture.h"

class Nvram : public power_test {};

TEST_F(Nvram, tells_owners_what_is_stored)
{
    run([](test_board &) {
        ASSERT_EQ(start_settings_store(), 0);
        owner kept{.content = "defaults"}, old{.content = "abc"}, grown{.content = "def"};
        add(kept, "KEEP", 3, 8);
        EXPECT_EQ(kept.init_type, NVRAM_NEW);
        EXPECT_EQ(kept.location, std::string(8, '\0'));
        EXPECT_EQ(nvram_set_var(kept.handle, "changed!"), 0);
        add(old, "OLD ", 7, 3);
        add(grown, "GROW", 1, 3);
        nvram_shutdown();
    });
    run([](test_board &) {
        start_settings_store();
        owner kept{.answer = NVRAM_WRITE_IF_CHANGED}, old{.answer = NVRAM_WRITE_IF_CHANGED},
            grown{.answer = NVRAM_WRITE_IF_CHANGED}, refused{.answer = -5};
        EXPECT_EQ(add(kept, "KEEP", 3, 8), 0);
        EXPECT_EQ(kept.init_type, NVRAM_OK);
        EXPECT_EQ(kept.location, "changed!");

        EXPECT_EQ(add(old, "OLD ", 8, 2), 0);
        EXPECT_EQ(old.init_type, NVRAM_VERSION_CHANGED);
        EXPECT_EQ(old.version, 7);
        EXPECT_EQ(old.location, "abc") << "the old block must be there whole";

        EXPECT_EQ(add(grown, "GROW", 1, 5), 0);
        EXPECT_EQ(grown.init_type, NVRAM_BAD) << "the version tells the size";

        EXPECT_EQ(add(refused, "REFU", 1, 5), -1);
        EXPECT_EQ(refused.handle, nullptr);
        owner twice;
        EXPECT_HALT(add(twice, "KEEP", 3, 8),
                    "FindInitFuncEntry(Label, &NVRAMInitFuncList) == NULL");
    });
}

TEST_F(Nvram, resets_all_blocks_but_the_platform)
{
    run([](test_board &) {
        start_settings_store();
        owner platform{.content = "12"}, other{.content = "34"};
        add(platform, "PLAT", 1, 2);
        add(other, "OTHR", 1, 2);
        nvram_set_var(other.handle, "56");
        nvram_reset_all_except_platform(NVRAM_RESET_5);
        EXPECT_EQ(platform.init_type, NVRAM_NEW);
        EXPECT_EQ(other.init_type, NVRAM_RESET_5);
        EXPECT_EQ(other.location, "56") << "an owner may want to keep a part";
        nvram_shutdown();
    });
    run([](test_board &) {
        start_settings_store();
        owner other{.answer = NVRAM_WRITE_IF_CHANGED};
        add(other, "OTHR", 1, 2);
        EXPECT_EQ(other.location, "34");
    });
}

// One block gets its defaults back by a reset, the other at the next start.
TEST_F(Nvram, keeps_the_defaults_of_an_owner_that_says_nothing_of_them)
{
    owner reset{.answer = NVRAM_WRITE_IF_CHANGED, .content = "default"}, restored = reset;
    run([&](test_board &) {
        start_settings_store();
        add(reset, "REST", 1, 7);
        add(restored, "OLD ", 1, 7);
        nvram_set_var(reset.handle, "changed");
        nvram_set_var(restored.handle, "changed");
        nvram_reset_all(NVRAM_RESET_4);
        nvram_set_var(restored.handle, "changed");
        nvram_shutdown();
    });
    run([&](test_board &) {
        start_settings_store();
        add(restored, "OLD ", 1, 7);
        EXPECT_EQ(restored.location, "changed");
        nvram_shutdown();
    });
    run([](test_board &) {
        start_settings_store();
        for (const char *label : {"REST", "OLD "}) {
            owner found{.answer = NVRAM_WRITE_IF_CHANGED};
            add(found, label, 1, 7);
            EXPECT_EQ(found.location, "default") << label;
        }
    });
}

TEST_F(Nvram, goes_on_with_defaults_when_the_flash_has_no_room_for_settings)
{
    run([](test_board &board) {
        board.flash().set_identification(machine::flash_of_1_mib);
        EXPECT_EQ(start_settings_store(), -1);
        owner block{.content = "x"};
        EXPECT_EQ(add(block, "TEST", 1, 1), -1);
        EXPECT_EQ(block.init_type, NVRAM_NEW) << "the owner has no defaults";
        EXPECT_EQ(block.handle, nullptr);
        nvram_shutdown();
    });
}

TEST_F(Nvram, logs_what_was_done_to_the_machine)
{
    run([](test_board &) {
        start_settings_store();
        EXPECT_EQ(nvram_backup_log_printf(""), -1);
        EXPECT_EQ(nvram_backup_log_printf("%s", std::string(103, 'x').c_str()), 103) << "not kept";
        EXPECT_EQ(nvram_backup_log_printf("line %d", 0), 6);
        nvram_shutdown();
    });
    run([](test_board &) {
        start_settings_store();
        for (int line = 1; line < 1100; ++line)  // both areas, and the first one once more
            nvram_backup_log_printf("line %d", line);
        nvram_shutdown();
    });
    run([](test_board &) {
        start_settings_store();
        int line = 512;  // the areas have 512 lines each, and the first was erased for more
        backup_log_read([&](const char *text) {
            EXPECT_EQ(text, "line " + std::to_string(line));
            ++line;
        });
        EXPECT_EQ(line, 1100);
    });
}
