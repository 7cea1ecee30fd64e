/*
 * Sets up the converter chip and turns calibration results into its codes. Register writes pass
 * through afe_write_reg() to the coprocessor's program and return when it has done them, so that
 * program must be running first, or the write waits without end. Gains in percent and offsets in
 * sample steps are converted by afe_pga_code() and offset_code(), and write_colours() puts the
 * three codes into neighbouring registers. No setting is remembered here: afe_init() brings back
 * the table's gains, offsets and mode, and calibration and grey mode must be set again after it.
 */
#include "common/scan/front_end/afe.h"

#include <algorithm>

#include "common/devices/cpu/cpu_support.h"
#include "common/scan/front_end/front_end_log.h"
#include "common/scan/front_end/ht82v42sccplite.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "kits/kernel/mechanics.h"

namespace {

enum afe_register : std::uint32_t {
    HT82V42_REG_SETUP1 = 1,
    HT82V42_REG_SETUP2 = 2,
    HT82V42_REG_SETUP3 = 3,
    reg_reset = 4,
    reg_mode = 6,
    HT82V42_REG_SETUP5 = 8,
    reg_9 = 9,
    reg_offsets = 32,  // red, green, blue and a fourth
    // The fourth gain is register 43, or 0x2B, the last that ht82v42_sccplite_write() accepts.
    reg_gains = 40,    // the same
};
constexpr std::uint32_t grey_mode = 21;
// The chip's codes for an offset of 1280 and a gain of 3.
constexpr std::uint32_t initial_offset = 144, initial_gain = 216;

// Nobody knows what the bits of the set-up registers and of the mode do.
constexpr struct {
    std::uint32_t number, value;
} setup[] = {
    {HT82V42_REG_SETUP1, 125},         {HT82V42_REG_SETUP2, 11},
    {HT82V42_REG_SETUP3, 31},          {reg_mode, 5},
    {HT82V42_REG_SETUP5, 0},           {reg_9, 0},
    {reg_offsets, initial_offset},     {reg_offsets + 1, initial_offset},
    {reg_offsets + 2, initial_offset}, {reg_offsets + 3, initial_offset},
    {reg_gains, initial_gain},         {reg_gains + 1, initial_gain},
    {reg_gains + 2, initial_gain},     {reg_gains + 3, initial_gain},
};

constexpr afe_info_t afe_info = {.bits = 16, .flag = 0};
// Code 128 is no offset, and each code is 80 sample steps: the initial 144 is (144 - 128) * 80 =
// 1280.
constexpr afe_offset_conf_t offset_conf = {
    .offset_divisor = 80, .offset_zero_code = 128, .offset_max_code = 255};

void write_colours(unsigned device, std::uint32_t red_register, std::uint32_t red,
                   std::uint32_t green, std::uint32_t blue)
{
    // The masks keep each code within the byte that the write asserts. The fourth register keeps
    // its value from the set-up.
    afe_write_reg(device, red_register, red & 0xFF);
    afe_write_reg(device, red_register + 1, green & 0xFF);
    afe_write_reg(device, red_register + 2, blue & 0xFF);
}

// The amplifier's gain is 186 / (278 - code). In double precision alone, gains of 155, 310 and 620%
// would get the next code.
std::uint32_t afe_pga_code(std::uint32_t percent)
{
    // For 300 percent this is 278 - 186 / 3 = 216, the initial gain. For 157 percent it is 159.5,
    // which is cut to 159.
    double code = 278 - 186 / static_cast<double>(static_cast<float>(percent) / 100);
    // Below 67 percent the code would be negative, and converting that to unsigned is undefined,
    // so it is raised to 0 first.
    return static_cast<std::uint32_t>(std::max(code, 0.0)) & 0xFF;
}

std::uint32_t offset_code(std::int32_t value)
{
    // The division cuts towards zero, so 5500 gives 68 + 128 = 196. -20000 gives -122 and 10240
    // gives 256, which are clamped to 0 and 255.
    std::int32_t code = value / offset_conf.offset_divisor + offset_conf.offset_zero_code;
    return static_cast<std::uint32_t>(
        std::clamp<std::int32_t>(code, 0, offset_conf.offset_max_code));
}

}  // namespace

void afe_onetime_init()
{
    ht82v42_sccplite_onetime_init();
    afe_init();
    mechanics_sleep(1);
    scan_cmdq_sensor_warmup();
}

void afe_init()
{
    afe_write_reg(0, HT82V42_REG_SETUP1, 0);
    cpu_spin_delay_usec(10);
    afe_write_reg(0, HT82V42_REG_SETUP1, 1);
    afe_write_reg(0, reg_reset, 0);
    cpu_spin_delay_usec(1000);
    // The table's first row also replaces the 1 that the lines above left in that register.
    for (const auto &row : setup)
        afe_write_reg(0, row.number, row.value);
}

// The device number is ignored, so any value reaches the same chip.
void afe_write_reg(unsigned, std::uint32_t regnum, std::uint32_t data)
{
    ht82v42_sccplite_write(regnum, data);
}

void afe_write_pga(unsigned device, std::uint32_t red, std::uint32_t green, std::uint32_t blue)
{
    LOG_LINE(front_end_log_id, LOG_DEBUG, "\nafe_write_pga!! R:G:B:%d :%d :%d\n", red & 0xFF,
             green & 0xFF, blue & 0xFF);
    write_colours(device, reg_gains, red, green, blue);
}

void afe_write_dac(unsigned device, std::uint32_t red, std::uint32_t green, std::uint32_t blue)
{
    LOG_LINE(front_end_log_id, LOG_DEBUG, "\nafe_write_dac!! R:G:B:%d :%d :%d\n", red & 0xFF,
             green & 0xFF, blue & 0xFF);
    write_colours(device, reg_offsets, red, green, blue);
}

void afe_set_gray_mode()
{
    // Replaces the 5 from the set-up table, which afe_init() puts back.
    afe_write_reg(0, reg_mode, grey_mode);
}

void scansen_set_afe_gains(unsigned device, std::uint32_t red, std::uint32_t green,
                           std::uint32_t blue)
{
    afe_write_pga(device, afe_pga_code(red), afe_pga_code(green), afe_pga_code(blue));
}

void scansen_set_afe_offsets(unsigned device, std::int32_t red, std::int32_t green,
                             std::int32_t blue)
{
    afe_write_dac(device, offset_code(red), offset_code(green), offset_code(blue));
}

const afe_offset_conf_t &afe_get_offset_conf()
{
    return offset_conf;
}

void afe_get_info(afe_info_t *info)
{
    *info = afe_info;
}

void afe_dump()
{
    LOG_LINE(front_end_log_id, LOG_INFO, "AFE_ht82v42@%s: enter\n", __func__);
}
