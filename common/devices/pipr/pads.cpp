// pads.cpp: the contone pad and the text pad, which have the same registers.
#include <bit>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

enum pad_register : std::uint32_t {
    pad_config = 0x00,
    pad_left = 0x04,
    pad_left_value = 0x08,
    pad_right = 0x0C,
    pad_right_value = 0x10,
};

constexpr register_place bpp_code{0, 2};  // in pad_config

// Fields of pad_left and pad_right. What the flag means isn't known.
constexpr register_place margin_count{0, 16};
constexpr unsigned margin_flag_bit = 16;

void write_pad(std::uint32_t base, const contone_pad_cfg_t &cfg, bool bit4)
{
    register_write(
        base + pad_config,
        {bpp_code(pipr_bpp_code(cfg.bpp)), {4, 1, bit4}, {5, 1, cfg.bit5}, {8, 1, cfg.bit8}});
    register_write(base + pad_left,
                   {margin_count(cfg.left.count), {margin_flag_bit, 1, cfg.left.flag}});
    bus_write32(base + pad_left_value, cfg.left.value);
    register_write(base + pad_right,
                   {margin_count(cfg.right.count), {margin_flag_bit, 1, cfg.right.flag}});
    bus_write32(base + pad_right_value, cfg.right.value);
}

}  // namespace

std::uint32_t pipr_bpp_code(std::uint32_t bpp)
{
    DBG_ASSERT_VALUE(std::has_single_bit(bpp) && bpp <= 8, bpp);
    return static_cast<std::uint32_t>(std::countr_zero(bpp));
}

int contone_pad_set_config(const contone_pad_cfg_t *cfg)
{
    write_pad(contone_pad_base, *cfg, false);
    return 0;
}

void contone_pad_dump_regs()
{
    register_dump(contone_pad_base, {{pad_config, "CONTONE PAD config    0x%lx\n"},
                                     {pad_left, "CONTONE PAD left pad  0x%lx\n"},
                                     {pad_left_value, "CONTONE PAD left val  0x%lx\n"},
                                     {pad_right, "CONTONE PAD right pad 0x%lx\n"},
                                     {pad_right_value, "CONTONE PAD right val 0x%lx\n\n"}});
}

int text_pad_set_config(const text_pad_cfg_t *cfg)
{
    write_pad(text_pad_base, *cfg, cfg->bit4);
    return 0;
}

int text_pad_set_bpp(std::uint8_t bpp)
{
    register_set(text_pad_base + pad_config, {bpp_code(pipr_bpp_code(bpp))});
    return 0;
}

void text_pad_dump_regs()
{
    std::uint32_t config = bus_read32(text_pad_base + pad_config);
    cmd_printf("TEXT PAD config    0x%lx\n", config);
    cmd_printf("  BPP %d\n", 1 << (config & bpp_code(0).mask()));
    register_dump(text_pad_base, {{pad_left, "TEXT PAD left pad  0x%lx\n"},
                                  {pad_left_value, "TEXT PAD left val  0x%lx\n"},
                                  {pad_right, "TEXT PAD right pad 0x%lx\n"},
                                  {pad_right_value, "TEXT PAD right val 0x%lx\n"}});
}

void text_pad_init()
{
    constexpr text_pad_cfg_t built_in{{.bpp = 8}};
    text_pad_set_config(&built_in);
}
