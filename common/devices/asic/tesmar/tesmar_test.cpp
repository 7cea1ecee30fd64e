#include "common/devices/config/efuse_config.h"
#include "common/devices/config/gpio_config.h"
#include "common/devices/config/mip_config.h"
#include "common/devices/config/timer_config.h"
#include "common/devices/config/usb_config.h"
#include "common/pages/media/media.h"
#include "kits/board/bus.h"
#include "testing/board_fixture.h"

class Chip : public board_test {};

TEST_F(Chip, numbers_its_timers_through_the_blocks)
{
    // Each block has four timers, and its interrupts begin at 20, 74 and 78.
    EXPECT_EQ(timer_config_irq(5), 74 + 1);
    EXPECT_EQ(timer_config_irq(11), 78 + 3);
    constexpr std::uint32_t second_block = 0xF9800500;
    EXPECT_EQ(timer_config_block_base(7), second_block);
    EXPECT_HALT(timer_config_irq(MAX_NUM_TIMER), "TimerID < MAX_NUM_TIMER");
}

TEST_F(Chip, halts_without_a_place_for_a_record_and_at_an_unknown_fuse_bank)
{
    EXPECT_HALT(gpio_config(nullptr), "NULL != config");
    const efuse_bank_t *bank;
    EXPECT_HALT(efuse_config(efuse_bank_count(), &bank), "bank_num < NUMBER_OF_BANKS");
}

TEST_F(Chip, starts_the_usb_pll_once_and_stops_the_phys_with_the_last_user)
{
    const usb_phy_config_t *config;
    usb_phy_config(&config);
    constexpr std::uint32_t pll_control = 0x08, pll_on = 1u << 9;
    constexpr std::uint32_t phy_control = 0x0C, phy_on = 1u << 15;
    std::uint32_t pll = config->phy_pll_reg_settings->base_address + pll_control;
    auto phys_on = [&] {
        std::uint32_t both = bus_read32(config->phy_reg_settings[0].base_address + phy_control) &
                             bus_read32(config->phy_reg_settings[1].base_address + phy_control);
        return (both & phy_on) != 0;
    };
    std::uint32_t in_use = 0;
    usb_phy_power_on_ws("device", config, &in_use);
    EXPECT_EQ(bus_read32(pll), pll_on);
    bus_write32(pll, 0);
    usb_phy_power_on_ws("wifi", config, &in_use);
    EXPECT_EQ(bus_read32(pll), 0);
    usb_phy_power_on_ws("fax", config, &in_use);  // no such PHY
    EXPECT_EQ(in_use, 0b11);

    usb_phy_power_down_ws("device", config, &in_use);
    EXPECT_TRUE(phys_on());
    usb_phy_power_down_ws("wifi", config, &in_use);
    EXPECT_FALSE(phys_on());
}

TEST_F(Chip, chooses_the_scaling_tables_by_the_paper)
{
    constexpr unsigned unknown = 7;
    const mip_tecm_t transparency_config{}, card_config{};
    const mip_tecm_entry_t entries[] = {{"oht", mip_transparency, &transparency_config},
                                        {"cardstock", mip_card, &card_config}};
    EXPECT_EQ(mip_select_config(entries, mip_media_class(media_type_labels)), &transparency_config);
    EXPECT_EQ(mip_select_config(entries, mip_media_class(media_type_cardstock)), &card_config);
    EXPECT_EQ(mip_select_config(entries, mip_media_class(unknown)), nullptr);
}
