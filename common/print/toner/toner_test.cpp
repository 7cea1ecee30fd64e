// toner_test.cpp: the cartridge's account, on the whole printer.
#include "common/print/toner/toner.h"

#include "common/print/toner/consumables.h"
#include "common/settings/oid/oid_names.h"
#include "machine/engine/print_engine.h"
#include "testing/command.h"
#include "testing/oid_values.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

namespace {

constexpr std::uint32_t dots_of_standard_page = 4961 * 7016 / 20;  // A4 at 600 dpi, 5% black

}  // namespace

class Toner : public printer_test {
protected:
    void use_pages(unsigned count)
    {
        for (; count > 0; --count)
            toner_add_sheet(media_a4, dots_of_standard_page);
        board.run_for(50ms);
    }
};

TEST_F(Toner, counts_sheets_and_dots_on_the_chip)
{
    const struct {
        media_size_t size;
        unsigned bits_per_dot;
    } kinds[] = {
        {media_a4, 1}, {media_letter, 2}, {media_a5, 1}, {media_executive, 2}, {media_legal, 1}};
    std::vector<test_page> pages;
    for (const auto &[size, bits_per_dot] : kinds) {
        // Random dots cover half, in either depth: each page has 10% of an A4 page.
        pages.push_back({.size = size,
                         .bits_per_dot = bits_per_dot,
                         .width = 2000,
                         .rows = 3481,
                         .band_rows = 1000});
    }
    test_job job{pages};
    ASSERT_TRUE(wait_until_idle());
    toner_cartridge_changed();  // has the chip read again
    board.run_for(50ms);

    EXPECT_EQ(number_of(OID_CONSUMABLE_TOTAL_ACT_PRINTED), 5);
    EXPECT_EQ(number_of(OID_CONSUMABLE_A4_COUNTER), 2);  // with Letter
    EXPECT_EQ(number_of(OID_CONSUMABLE_A5_COUNTER), 1);
    EXPECT_EQ(number_of(OID_CONSUMABLE_B5_COUNTER), 1);  // with Executive
    EXPECT_EQ(number_of(OID_CONSUMABLE_PERCENT_AVERAGE), 10);
    EXPECT_NEAR(number_of(OID_CONSUMABLE_TOTAL_PAGES_PRINTED), 10, 1);  // pages of 5%
    EXPECT_EQ(text_of(OID_CONSUMABLE_MODEL_NAME), "BT-3000");
    char model[16];
    EXPECT_NE(oid_get_string(OID_CONSUMABLE_MODEL_NAME, 1, model, sizeof model), 0)
        << "there is no second cartridge";
}

TEST_F(Toner, runs_low_and_out_and_then_prints_only_reports)
{
    static int status_changes, level_changes;
    consumable_register_status_listener([](unsigned) { ++status_changes; });
    consumable_register_level_listener([](unsigned) { ++level_changes; });
    order("cartridge new");
    board.run_for(50ms);

    use_pages(2690);  // of the 3000 that the cartridge yields
    EXPECT_EQ(number_of(OID_CONSUMABLE_PERCENT_REMAINING), 11);
    EXPECT_EQ(consumable_get_status(toner_cartridge), CONSUMABLE_STATUS_OK);
    use_pages(10);
    ASSERT_TRUE(wait_for_status(status_toner_low));
    use_pages(300);
    ASSERT_TRUE(wait_for_status(status_cartridge_life_end));
    EXPECT_EQ(status_changes, 2);  // low, and out
    // To 10% and to 0: the pages between come while the chip still takes the first one's counters.
    EXPECT_EQ(level_changes, 2);

    test_job report{{{}, {}}, {.type = e_REPORTPAGE}};
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 2);
    EXPECT_TRUE(wait_for_status(status_cartridge_life_end));
}

TEST_F(Toner, is_replaced_unnoticed_while_the_operator_is_on_auto)
{
    consumable_register_status_listener([](unsigned) { ADD_FAILURE(); });
    use_pages(2690);
    use_pages(10);  // now it is low
    EXPECT_EQ(consumable_get_percent_remaining(toner_cartridge), 100);
    use_pages(1);
    EXPECT_EQ(number_of(OID_CONSUMABLE_TOTAL_ACT_PRINTED), 1);
}

TEST_F(Toner, never_writes_the_old_counters_to_a_new_cartridge)
{
    for (auto delay = 0us; delay < 4ms; delay += 100us) {
        // The chip is read after some milliseconds, or later while the flash is written.
        order("cartridge low");
        ASSERT_TRUE(
            wait_until([] { return consumable_get_percent_remaining(toner_cartridge) == 10; }));
        toner_add_sheet(media_a4, dots_of_standard_page);
        board.run_for(delay);
        order("cartridge new");
        ASSERT_TRUE(
            wait_until([] { return consumable_get_percent_remaining(toner_cartridge) == 100; }));
        board.run_for(20ms);
        ASSERT_EQ(consumable_get_percent_remaining(toner_cartridge), 100) << delay.count() << " us";
    }
}

TEST_F(Toner, takes_a_cartridge_only_with_the_stored_key)
{
    // A new cartridge is signed with the key that is stored then.
    board.engine().set_cartridge_signer(toner_sign_cartridge);
    run_command("toner key second");
    ASSERT_TRUE(wait_for_status(status_cartridge_mismatch));
    EXPECT_EQ(consumable_get_percent_remaining(toner_cartridge), 0);
    order("cartridge new");
    ASSERT_TRUE(wait_for_status(status_ready));
    run_command("toner key third");
    ASSERT_TRUE(wait_for_status(status_cartridge_mismatch));
}
