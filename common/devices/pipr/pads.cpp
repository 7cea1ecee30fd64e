// pads.cpp: the contone pad and the text pad, which have the same registers.
#include <bit>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

constexpr register_place bpp_code{0, 2};  // in the configuration register, which lies at the base

void write_pad(std::uint32_t base, const contone_pad_cfg_t &cfg, bool bit4)
{
    register_write(
        base, {bpp_code(pipr_bpp_code(cfg.bpp)), {4, 1, bit4}, {5, 1, cfg.bit5}, {8, 1, cfg.bit8}});
    pad_set_margins(base, cfg.left, cfg.right);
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
    register_dump(contone_pad_base, {{0, "CONTONE PAD config    0x%lx\n"},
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
    register_set(text_pad_base, {bpp_code(pipr_bpp_code(bpp))});
    return 0;
}

void text_pad_dump_regs()
{
    std::uint32_t config = bus_read32(text_pad_base);
    cmd_printf("TEXT PAD config    0x%lx\n", config);
    cmd_printf("  BPP %d\n", 1 << bpp_code.read_from(config));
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
