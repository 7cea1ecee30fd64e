// fhs.cpp: the horizontal scaler.
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

namespace {

// Programs the horizontal scaler with an input width, an output width and a bypass bit.
// fhs_set_widths() and fhs_set_bypass() change the settings kept here and then write all of them
// through fhs_set_config().
enum fhs_register : std::uint32_t {
    fhs_input_width = 0x00,
    fhs_output_width = 0x04,
    fhs_config = 0x08,
    fhs_status = 0x0C,
    fhs_int_pending = 0x10,
    fhs_int_enable = 0x1C,
};

constexpr unsigned bypass_bit = 31;  // of fhs_config
constexpr std::uint16_t least_input_width = 2;

// What fhs_set_bypass() and fhs_set_widths() change and apply.
fhs_cfg_t settings;

}  // namespace

// Leaves the kept settings alone: a later fhs_set_bypass() writes their widths over those given
// here.
int fhs_set_config(const fhs_cfg_t *cfg)
{
    bus_write32(fhs_base + fhs_input_width, cfg->input_width);
    bus_write32(fhs_base + fhs_output_width, cfg->output_width);
    register_set(fhs_base + fhs_config, {{24, 1, cfg->bit24}, {bypass_bit, 1, cfg->bypass}});
    return 0;
}

int fhs_set_bypass(bool bypass)
{
    settings.bypass = bypass;
    return fhs_set_config(&settings);
}

// The scaler is only set to widen or to keep the width: 100 to 150 and 100 to 100 pass, 150 to 100
// returns -1. A refusal changes neither settings nor registers. Success also ends the bypass.
int fhs_set_widths(std::uint16_t input_width, std::uint16_t output_width)
{
    if (output_width < input_width || input_width < least_input_width)
        return -1;
    settings.input_width = input_width;
    settings.output_width = output_width;
    return fhs_set_bypass(false);
}

void fhs_dump_regs()
{
    register_dump(fhs_base, {{fhs_status, "FHS status       0x%lx\n"},
                             {fhs_input_width, "FHS input width  0x%lx\n"},
                             {fhs_output_width, "FHS output width 0x%lx\n"},
                             {fhs_int_enable, "FHS int enabled  0x%lx\n"},
                             {fhs_int_pending, "FHS int pending  0x%lx\n"}});
}
