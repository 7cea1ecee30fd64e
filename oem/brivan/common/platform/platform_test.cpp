#include "common/system/platform/platform.h"

#include <cstring>

#include "common/base/debug/console.h"
#include "common/base/debug/logger.h"
#include "common/base/observer/observer.h"
#include "common/base/version/version.h"
#include "common/pages/media/media.h"
#include "common/panel/system_interface/restore_request.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "oem/brivan/common/platform/machine_config.h"
#include "oem/brivan/common/platform/platform_oids.h"
#include "testing/oid_values.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

namespace {

constexpr std::uint8_t no_country = 3;

// The defaults, in seconds.
constexpr unsigned default_io_timeout = 15, default_sleep_delay = 60;

std::string text(int (*get)(const char **))
{
    const char *result;
    get(&result);
    return result;
}

template <typename Number>
unsigned number(int (*get)(Number *))
{
    Number result;
    get(&result);
    return result;
}

int set_item(plat_config_item_t item, std::string_view value)
{
    return plat_set_config_item(item, value.data(), value.size());
}

int set_word(std::uint32_t word)
{
    return plat_set_config_item(PLAT_CONFIG_WORD, &word, sizeof word);
}

void erase(machine::stored_bytes &memory)
{
    memory.change(0, std::vector(memory.get().size(), machine::erased_byte));
}

}  // namespace

class Platform : public power_test {
protected:
    // Each run is a start of the machine.
    void run_platform(const board_action &action)
    {
        run([&](test_board &board) {
            start_platform();
            action(board);
            nvram_shutdown();
        });
    }
};

TEST_F(Platform, publishes_the_device_id)
{
    run_platform([](test_board &) {
        plat_build_1284_device_id();
        const char *id;
        plat_get_1284_device_id(&id);
        std::string_view expected = "MFG:Brivan;MDL:KS4150nw Series;CMD:PJL,ZJ,URF;"
                                    "CID:BRIVAN_ZJ_MONO;CLS:PRINTER;DES:Brivan KS4150nw Series;";
        EXPECT_EQ(id + 2, expected);
        EXPECT_EQ(id[0], 0);
        EXPECT_EQ(static_cast<std::uint8_t>(id[1]), expected.size() + 2);
    });
}

TEST_F(Platform, knows_its_models_apart)
{
    run_platform([](test_board &) {
        char word[plat_model_word_size];
        for (const machine_model &model : machine_models) {
            ASSERT_EQ(set_word(model.configuration), 0);
            EXPECT_EQ(text(plat_get_model_name), model.name);
            EXPECT_EQ(plat_get_model_word(word), 0);
            EXPECT_EQ(std::string{word} + " Series", model.name);
            EXPECT_EQ(number(plat_get_usb_pid), model.usb_product_id);
            // A machine without a feeder is of exactly one of these kinds.
            EXPECT_EQ(plat_is_fb_usb_only() + plat_is_fb_wifi_only() + plat_is_fb_net_wifi(),
                      !plat_adf_supported());
        }
    });
}

TEST_F(Platform, refuses_values_that_no_machine_has)
{
    run_platform([](test_board &) {
        EXPECT_EQ(set_word(0x12345678), -1);
        EXPECT_EQ(set_item(PLAT_CONFIG_MAC_ADDRESS, "12345"), -1);
        EXPECT_EQ(set_item(PLAT_CONFIG_SERIAL_NUMBER, "<b>0123456789"), -1);
        EXPECT_EQ(set_item(PLAT_CONFIG_ITEMS, "1"), -1);
        EXPECT_EQ(text(plat_get_model_name), "KS4150nw Series");
        EXPECT_EQ(text(plat_get_serial_number).size(), 13u);
        EXPECT_EQ(text(plat_get_formatter_serial_number).size(), 17u);
    });
}

TEST_F(Platform, keeps_its_identity_through_a_reset_and_the_loss_of_either_memory)
{
    run_platform([](test_board &board) {
        EXPECT_EQ(set_item(PLAT_CONFIG_SERIAL_NUMBER, "ABCDEFGHIJKLM"), 0);
        nvram_reset_all(NVRAM_RESET_4);
        nvram_shutdown();
        erase(board.eeprom_cells());
    });
    // The power fails while the lost copy is made anew.
    run_with_failures(
        [](test_board &) {
            start_platform();
            nvram_shutdown();
        },
        [](test_board &) {
            start_platform();
            EXPECT_EQ(text(plat_get_serial_number), "ABCDEFGHIJKLM");
        });
    run_platform([](test_board &board) { erase(board.flash_cells()); });
    run_platform([](test_board &) { EXPECT_EQ(text(plat_get_serial_number), "ABCDEFGHIJKLM"); });
}

TEST_F(Platform, counts_its_starts_and_remembers_its_first_firmware)
{
    run_platform([](test_board &) {
        EXPECT_EQ(number(plat_get_boot_count), 1u);
        plat_shutdown();
    });
    run([](test_board &board) {
        dbg_init();
        dbg_uart_output_enable();
        logger_set_module_level(LOG_SYSTEM, LOG_ALL | LOG_INFO);
        start_platform();
        board.run_for(1s);
        EXPECT_THAT(board.take_console(),
                    testing::HasSubstr("Install version " + std::string{fw_version_string} +
                                       "\r\nPowerup count = 2"));
    });
}

TEST_F(Platform, keeps_country_and_sleep_delay_and_tells_of_their_changes)
{
    static std::vector<plat_event_t> events;
    run_platform([](test_board &) {
        plat_var_attach_observer(
            observer_create(PLATFORM_EVENT_ID, [](Observer_t *, Subject_t *subject) {
                events.push_back(plat_var_get_event(subject));
            }));
        EXPECT_EQ(number(plat_get_country_code), country_china);
        EXPECT_EQ(plat_set_country_code(no_country), -1);
        EXPECT_EQ(plat_set_country_code(country_united_states), 0);
        EXPECT_EQ(plat_set_sleep_delay(300), 0);
        EXPECT_THAT(events, testing::ElementsAre(PLAT_EVENT_COUNTRY_CODE, PLAT_EVENT_POWER_SAVING));
    });
    run_platform([](test_board &) {
        EXPECT_EQ(number(plat_get_country_code), country_united_states);
        EXPECT_EQ(number(plat_get_oem_country_code), country_united_states);
        EXPECT_EQ(number(plat_get_country_media_size), media_letter);
        EXPECT_EQ(number(plat_get_sleep_delay), 300u);
    });
}

TEST_F(Platform, restores_all_defaults_though_the_power_fails_meanwhile)
{
    run_platform([](test_board &) {
        plat_set_country_code(country_united_states);
        plat_set_oem_setting(&oem_settings_record::toner_save, 1);
        plat_set_io_timeout(5);
        plat_set_restore_pending(1);
        EXPECT_EQ(plat_oem_settings().toner_save, 1);
    });
    auto expect_defaults = [](test_board &) {
        start_platform();
        EXPECT_EQ(number(plat_get_country_code), country_china);
        EXPECT_EQ(number(plat_get_io_timeout), default_io_timeout);
        EXPECT_EQ(plat_oem_settings().toner_save, 0);
        EXPECT_GT(number(plat_get_boot_count), 1u);
    };
    run_with_failures(
        [&](test_board &board) {
            expect_defaults(board);
            plat_finish_restore();
            nvram_shutdown();
        },
        expect_defaults);
    run_platform([](test_board &) { plat_set_oem_setting(&oem_settings_record::toner_save, 1); });
    run_platform([](test_board &) { EXPECT_EQ(plat_oem_settings().toner_save, 1); });
}

TEST_F(Platform, resets_its_settings_when_the_panel_asks_for_it_at_the_start)
{
    run_platform([](test_board &) {
        plat_set_country_code(country_united_states);
        plat_set_sleep_delay(300);
    });
    run([](test_board &) {
        ui_restore_request_set();
        start_platform();
        EXPECT_EQ(number(plat_get_country_code), country_china);
        EXPECT_EQ(number(plat_get_sleep_delay), default_sleep_delay);
        EXPECT_FALSE(ui_restore_request_get());
    });
}

TEST_F(Platform, works_with_defaults_when_nothing_can_be_stored)
{
    run([](test_board &board) {
        board.flash().set_identification(machine::flash_of_1_mib);  // too small
        start_platform();
        EXPECT_EQ(text(plat_get_model_name), "KS4150nw Series");
        EXPECT_EQ(plat_set_io_timeout(20), -1);
        EXPECT_EQ(number(plat_get_io_timeout), 20u) << "until the machine is switched off";
        plat_finish_restore();
        plat_shutdown();
    });
}

TEST_F(Platform, is_read_and_set_by_number)
{
    run_platform([](test_board &) {
        oid_controller_init();
        platform_oids_init();
        plat_build_1284_device_id();
        EXPECT_EQ(text_of(OID_PLATFORM_PRINT_NAME_STRING), "KS4150nw Series");
        EXPECT_THAT(text_of(OID_PLATFORM_1284_STRING), testing::StartsWith("MFG:Brivan;"));
        EXPECT_EQ(text_of(OID_PLATFORM_UUID).size(), 36u);

        EXPECT_EQ(oid_set_uint32(OID_PLATFORM_IO_TIMEOUT, 0, 5), 0);
        for (std::uint32_t seconds : {0u, 0x10001u})
            EXPECT_NE(oid_set_uint32(OID_PLATFORM_IO_TIMEOUT, 0, seconds), 0);
        EXPECT_EQ(number(plat_get_io_timeout), 5u);
        EXPECT_EQ(oid_set_uint32(OID_PLATFORM_COUNTRY_CODE, 0, country_germany), 0);
        EXPECT_NE(oid_set_uint32(OID_PLATFORM_COUNTRY_CODE, 0, 0x100 + country_united_states), 0);
        EXPECT_EQ(number(plat_get_country_code), country_germany);
    });
}
