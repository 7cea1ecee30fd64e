#include "common/devices/pwm/pwm.h"

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"

struct pwm_t {
    unsigned block;
    std::uint8_t delay_mode;
    std::uint8_t timebase;
    std::uint16_t delay_cnt;
    std::uint16_t first_semicycle;
    std::uint16_t second_semicycle;
    bool inverted;
    bool full_cycle;
    unsigned width;  // of a full cycle, in bits
};

namespace {

// A register with a bit for each block, without which it doesn't run. The blocks' windows follow.
constexpr std::uint32_t global_enable = 0xF9804000;
constexpr std::uint32_t block_size = 0x100;

// Offsets in each block's window.
enum pwm_register : std::uint32_t {
    control = 0x00,
    delay_count = 0x04,
    first_length = 0x08,
    second_length = 0x0C,
    status = 0x20,
};

constexpr std::uint32_t control_enable = 1u << 0;
constexpr std::uint32_t control_unused = 1u << 1;
constexpr std::uint32_t control_polarity = 1u << 2;
constexpr std::uint32_t control_delay_mode = 1u << 3;
constexpr unsigned control_timebase_shift = 4;
constexpr std::uint32_t control_timebase = 0xFu << control_timebase_shift;
constexpr std::uint32_t control_all =
    control_enable | control_unused | control_polarity | control_delay_mode | control_timebase;

constexpr std::uint32_t status_count = 0xFFFF;
constexpr std::uint32_t status_second = 1u << 29;

constexpr unsigned number_of_blocks = 32;
// How many bits the length of a semicycle has. An assertion prints this name.
constexpr unsigned DPWM_REGS0_COUNT0_RESERVED1_SHIFT = 16;
constexpr int last_timebase = 6;

std::uint32_t address(const pwm_t &pwm, pwm_register offset)
{
    return global_enable + block_size * (pwm.block + 1) + offset;
}

// The register is shared with the blocks of other owners.
void set_global_enable(const pwm_t &pwm, bool on)
{
    irq_guard masked;
    bus_write_bits(global_enable, 1u << pwm.block, on ? 1u << pwm.block : 0);
}

void stop(const pwm_t &pwm)
{
    set_global_enable(pwm, false);
    bus_write_bits(address(pwm, control), control_enable, 0);
}

void start(const pwm_t &pwm)
{
    bus_write_bits(address(pwm, control), control_enable, control_enable);
    set_global_enable(pwm, true);
}

void write_semicycles(const pwm_t &pwm, std::uint32_t first, std::uint32_t second)
{
    bus_write32(address(pwm, first_length), first);
    bus_write32(address(pwm, second_length), second);
}

void remember_semicycles(pwm_t &pwm, std::uint32_t first, std::uint32_t second)
{
    pwm.first_semicycle = static_cast<std::uint16_t>(first);
    pwm.second_semicycle = static_cast<std::uint16_t>(second);
}

void check_semicycles(const pwm_t *pwm, std::uint32_t first_semicycle,
                      std::uint32_t second_semicycle)
{
    DBG_ASSERT(pwm->full_cycle == false);
    DBG_ASSERT(first_semicycle + second_semicycle < 0x0000ffff);
}

// Whether the semicycle that runs now has passed its new length already. It would go on until the
// counter wraps.
bool has_passed(const pwm_t &pwm, std::uint32_t first, std::uint32_t second)
{
    std::uint32_t now = bus_read32(address(pwm, status));
    return (now & status_count) >= (now & status_second ? second : first);
}

struct pwm_cycle {
    std::uint8_t delay_mode;
    std::uint32_t delay_cnt;
    std::uint32_t first;
    std::uint32_t second;
    bool inverted;
    std::uint32_t timebase;
};

void start_cycle(const pwm_t &pwm, const pwm_cycle &cycle)
{
    bus_write32(address(pwm, delay_count), cycle.delay_cnt);
    write_semicycles(pwm, cycle.first, cycle.second);
    bus_write_bits(address(pwm, control), control_all,
                   control_enable | (cycle.inverted ? control_polarity : 0) |
                       (cycle.delay_mode ? control_delay_mode : 0) |
                       cycle.timebase << control_timebase_shift);
    set_global_enable(pwm, true);
}

}  // namespace

pwm_t *pwm_create(unsigned block, std::uint8_t delay_mode, std::uint16_t delay_cnt,
                  std::uint16_t first_semicycle, std::uint16_t second_semicycle, bool active_high,
                  std::uint8_t timebase)
{
    auto *pwm = new (mem_system) pwm_t{.block = block,
                                       .delay_mode = delay_mode,
                                       .timebase = timebase,
                                       .delay_cnt = delay_cnt,
                                       .first_semicycle = first_semicycle,
                                       .second_semicycle = second_semicycle,
                                       .inverted = !active_high,
                                       .full_cycle = false,
                                       .width = 0};
    if (pwm)
        bus_write_bits(address(*pwm, control), control_polarity,
                       pwm->inverted ? control_polarity : 0);
    return pwm;
}

pwm_t *pwm_create_full_cycle(unsigned pwm_block_num, unsigned width, std::uint8_t timebase)
{
    DBG_ASSERT_TEXT("pwm_block_num < 32", pwm_block_num < number_of_blocks);
    DBG_ASSERT(DPWM_REGS0_COUNT0_RESERVED1_SHIFT >= width);
    return new (mem_system) pwm_t{.block = pwm_block_num,
                                  .delay_mode = 0,
                                  .timebase = timebase,
                                  .delay_cnt = 0,
                                  .first_semicycle = 0,
                                  .second_semicycle = 0,
                                  .inverted = true,
                                  .full_cycle = true,
                                  .width = width};
}

// In the next two the handle is called DPWM, since their assertions print that name.
std::uint16_t pwm_get_first_semicycle(const pwm_t *DPWM)
{
    DBG_ASSERT(DPWM);
    return DPWM->first_semicycle;
}

std::uint16_t pwm_get_second_semicycle(const pwm_t *DPWM)
{
    DBG_ASSERT(DPWM);
    return DPWM->second_semicycle;
}

void pwm_set_semicycles(pwm_t *pwm, std::uint32_t first_semicycle, std::uint32_t second_semicycle)
{
    if (!pwm)
        return;
    stop(*pwm);
    check_semicycles(pwm, first_semicycle, second_semicycle);
    write_semicycles(*pwm, first_semicycle, second_semicycle);
    remember_semicycles(*pwm, first_semicycle, second_semicycle);
    start(*pwm);
}

void pwm_update_semicycles(pwm_t *pwm, std::uint32_t first_semicycle,
                           std::uint32_t second_semicycle)
{
    if (!pwm)
        return;
    check_semicycles(pwm, first_semicycle, second_semicycle);
    remember_semicycles(*pwm, first_semicycle, second_semicycle);
    irq_guard masked;  // the count must not run on between the look and the change
    bool pause = has_passed(*pwm, first_semicycle, second_semicycle);
    if (pause)
        stop(*pwm);
    write_semicycles(*pwm, first_semicycle, second_semicycle);
    if (pause)
        start(*pwm);
}

void pwm_set_duty(pwm_t *pwm, std::uint32_t value)
{
    if (!pwm)
        return;
    stop(*pwm);
    if (pwm->full_cycle) {
        std::uint32_t counts = 1u << pwm->width;
        std::uint32_t duty = value % counts;
        start_cycle(*pwm, {.delay_mode = 0,
                           .delay_cnt = 0,
                           .first = counts - duty,
                           .second = duty,
                           .inverted = true,
                           .timebase = pwm->timebase});
    } else if (static_cast<std::uint16_t>(value) != 0) {
        start_cycle(*pwm, {pwm->delay_mode, pwm->delay_cnt, pwm->first_semicycle,
                           pwm->second_semicycle, pwm->inverted, pwm->timebase});
    } else {
        set_global_enable(*pwm, true);  // the block itself stays off
    }
}

// Here the handle is called fan, since an assertion prints that name. It may be any block's.
void pwm_program(pwm_t *fan, std::uint8_t delay_mode, std::uint32_t delay_cnt,
                 std::uint32_t first_semicycle, std::uint32_t second_semicycle, int timebase)
{
    if (!fan)
        return;
    stop(*fan);
    DBG_ASSERT(fan->full_cycle == false);
    DBG_ASSERT(delay_cnt + first_semicycle + second_semicycle < 0x0000ffff);
    DBG_ASSERT_TEXT("timebase == -1 || (timebase >= 0 && timebase <= 6)",
                    timebase >= -1 && timebase <= last_timebase);
    start_cycle(*fan, {delay_mode, delay_cnt, first_semicycle, second_semicycle, fan->inverted,
                       timebase == -1 ? fan->timebase : static_cast<std::uint32_t>(timebase)});
}

void pwm_stop_all()
{
    bus_write32(global_enable, 0);
}
