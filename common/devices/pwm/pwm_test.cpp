#include "common/devices/pwm/pwm.h"

#include "common/base/debug/console_fixture.h"
#include "common/base/memory/memory.h"
#include "common/devices/config/pwm_config.h"
#include "common/system/power/pwr_drivers.h"
#include "kits/board/bus.h"
#include "machine/core/core.h"
#include "testing/settings_store.h"

using testing::HasSubstr;

namespace {

constexpr std::uint32_t global_enable = 0xF9804000;

// A block that no output of the board uses.
constexpr unsigned free_block = 8;

constexpr std::uint32_t window_of(unsigned block)
{
    return global_enable + 0x100 * (block + 1);
}

// Bits of a window's first register, the control register. The time base is in bits 4 to 7.
constexpr std::uint32_t control_enable = 0x1, control_inverted = 0x4, control_delay_mode = 0x8;

// What a block's registers hold.
struct block_state {
    bool enabled = false;           // in its own register
    bool globally_enabled = false;  // and in the one for all blocks
    bool inverted = false;
    std::uint32_t delay = 0, first = 0, second = 0;

    bool operator==(const block_state &) const = default;
};

block_state state(unsigned block = free_block)
{
    std::uint32_t window = window_of(block);
    std::uint32_t control = bus_read32(window);
    return {.enabled = (control & control_enable) != 0,
            .globally_enabled = (bus_read32(global_enable) >> block & 1) != 0,
            .inverted = (control & control_inverted) != 0,
            .delay = bus_read32(window + 4),
            .first = bus_read32(window + 8),
            .second = bus_read32(window + 12)};
}

block_state running(block_state settings)
{
    settings.enabled = settings.globally_enabled = true;
    return settings;
}

struct pwm_settings {
    std::uint8_t delay_mode = 0;
    std::uint16_t delay = 0, first, second;
    bool active_high = true;
    std::uint8_t timebase;
};

pwm_t *create(const pwm_settings &settings)
{
    return pwm_create(free_block, settings.delay_mode, settings.delay, settings.first,
                      settings.second, settings.active_high, settings.timebase);
}

}  // namespace

class Pwm : public board_test {};

TEST_F(Pwm, starts_with_the_first_duty_or_lengths)
{
    pwm_t *pwm = create({.delay_mode = 1, .delay = 7, .first = 100, .second = 300, .timebase = 2});
    EXPECT_EQ(state(), block_state{});
    pwm_set_duty(pwm, 1);
    EXPECT_EQ(state(), running({.delay = 7, .first = 100, .second = 300}));
    pwm_set_duty(pwm, 0x10000);  // its low half counts
    block_state off = running({.delay = 7, .first = 100, .second = 300});
    off.enabled = false;
    EXPECT_EQ(state(), off);
    pwm_set_semicycles(pwm, 0x8000, 0x7FFE);
    EXPECT_EQ(state(), running({.delay = 7, .first = 0x8000, .second = 0x7FFE}));
    EXPECT_EQ(pwm_get_first_semicycle(pwm), 0x8000);
    EXPECT_HALT(pwm_set_semicycles(pwm, 0x8000, 0x7FFF),
                "first_semicycle + second_semicycle < 0x0000ffff");
    mem_free(pwm);
}

TEST_F(Pwm, divides_a_full_cycle_by_the_duty)
{
    constexpr unsigned width = 8;  // which makes cycles of 256 counts
    pwm_t *pwm = pwm_create_full_cycle(free_block, width, 0);
    pwm_set_duty(pwm, 64);
    EXPECT_EQ(state(), running({.inverted = true, .first = 192, .second = 64}));
    pwm_set_duty(pwm, 256);
    EXPECT_EQ(state(), running({.inverted = true, .first = 256, .second = 0}));
    EXPECT_HALT(pwm_set_semicycles(pwm, 1, 1), "pwm->full_cycle == false");
    mem_free(pwm);
}

TEST_F(Pwm, takes_new_lengths_while_it_runs)
{
    constexpr std::uint8_t counts_of_50_us = 4;
    pwm_t *pwm = create({.first = 1000, .second = 1000, .timebase = counts_of_50_us});
    pwm_set_duty(pwm, 1);
    for (std::uint32_t length : {2000, 900, 100, 50, 3000}) {
        board.run_for(35ms);
        pwm_update_semicycles(pwm, length, length);
        EXPECT_EQ(state(), running({.first = length, .second = length}));
    }
    EXPECT_EQ(machine::misuse_count(), 0) << "a length was changed after its end";
    mem_free(pwm);
}

TEST_F(Pwm, takes_a_whole_programme)
{
    pwm_t *pwm = create({.first = 10, .second = 10, .active_high = false, .timebase = 3});
    pwm_program(pwm, 1, 5, 20, 30, -1);  // with the handle's own time base
    EXPECT_EQ(state(), running({.inverted = true, .delay = 5, .first = 20, .second = 30}));
    EXPECT_EQ(bus_read32(window_of(free_block)),
              control_enable | control_inverted | control_delay_mode | 3 << 4);
    pwm_program(pwm, 0, 5, 20, 30, 6);
    EXPECT_EQ(bus_read32(window_of(free_block)), control_enable | control_inverted | 6 << 4);
    EXPECT_HALT(pwm_program(pwm, 0, 5, 20, 30, 7), "timebase == -1");
    mem_free(pwm);
}

class BoardPwm : public console_test {
protected:
    // The outputs' blocks, and the length of their cycles.
    static constexpr unsigned charge_block = 3, developer_block = 5;
    static constexpr std::uint32_t cycle = 15168;

    void SetUp() override
    {
        console_test::SetUp();
        pwr_mgr_init_objects();
        start_settings_store();
        pwm_init();
    }
};

TEST_F(BoardPwm, is_set_by_a_command)
{
    run("pwm");
    EXPECT_THAT(shown(), HasSubstr(" pwm [2] "));
    run("pwm 0 4000");
    EXPECT_EQ(state(charge_block),
              running({.inverted = true, .first = 4000, .second = cycle - 4000}));
    for (const char *line :
         {"pwm 0 15169", "pwm 0 -1", "pwm 3 100", "pwm 0 50x0", "pwm charge 100"}) {
        run(line);
        EXPECT_THAT(shown(), HasSubstr("debug:pwm number_0->n speed_0->")) << line;
    }
    EXPECT_EQ(state(charge_block).first, 4000u);
}

TEST_F(BoardPwm, is_made_anew_when_power_comes_back)
{
    std::uint32_t before = mem_get_free_size();
    pwr_drivers_lower(pwr_group_high_voltage);
    pwr_drivers_raise(pwr_group_high_voltage, pwr_mgr_power_up_e);
    EXPECT_EQ(mem_get_free_size(), before);
    EXPECT_NE(board_pwm_lookup(board_pwm_transfer), nullptr);
}

TEST_F(BoardPwm, is_off_after_a_halt)
{
    pwm_set_duty(board_pwm_lookup(board_pwm_developer), 1);
    auto halt = [] {
        machine::set_halt_action([] { _exit(state(developer_block).globally_enabled ? 1 : 0); });
        pwm_get_first_semicycle(nullptr);
    };
    EXPECT_EXIT(halt(), testing::ExitedWithCode(0), "");
}
