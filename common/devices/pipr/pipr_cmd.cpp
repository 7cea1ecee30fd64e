// pipr_cmd.cpp: the debug command "pipr", and the register dump.
#include <string_view>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/pipr_idma.h"
#include "common/devices/pipr/raster_odma.h"
#include "common/devices/pipr/stages.h"
#include "kits/board/bus.h"

namespace {

// The variant is the picture of test 6. There is no picture 4, so the test ends at once when none
// is given.
constexpr std::uint32_t default_test_variant = 4;
constexpr char wrong_channel[] = "Must specify a channel value, 0 or 1!\n";

// What "idmaopen" has opened: one channel at a time.
pipr_idma_handle_t *opened_channel = nullptr;

void pipr_dump_config()
{
    static constexpr const char *mip_inputs[] = {
        "PIPR: MIP input from Error Diffusion Halftone\n",
        "PIPR: MIP input from Threshold Halftone\n",
        "PIPR: MIP input from Text Pad Block\n",
        "PIPE: MIP bypassed for serpentine pipe configuration\n",
    };
    std::uint32_t config = bus_read32(pipr_base);
    cmd_printf("PIPR config 0x%lx\n", config);
    cmd_printf(mip_inputs[pipr_mip_input_field.read_from(config)]);
    cmd_printf(pipr_diffusion_field.read_from(config) ? "PIPR: Error Diffusion Halftone \n"
                                                      : "PIPR: Threshold Halftone \n");
    cmd_printf("\n");
}

void print_help(const char *, const char *)
{
    cmd_printf("PIP Raster command options:\n");
    cmd_printf("    idmaopen <n> - open idma channel n (0 or 1)\n");
    cmd_printf("    idmaclose <n> - close idma channel n (0 or 1)\n");
    cmd_printf("    piprtest <n> - run PIPR test n\n");
    cmd_printf("    dumpregs  - dump hw registers, options: all | th | ued | mip | edger \n");
}

void run_test(const char *test_word, const char *variant_word)
{
    std::uint32_t test, variant = default_test_variant;
    if (str_to_u32(test_word, &test) != 0 ||
        (variant_word && str_to_u32(variant_word, &variant) != 0)) {
        cmd_printf("Must specify a test number!\n");
        return;
    }
    cmd_printf("pipr run test %ld\n", test);
    pipr_run_test(test, variant);
}

void dump_registers(const char *which, const char *)
{
    static constexpr std::pair<const char *, void (*)()> dumps[] = {
        {"all", pipr_dump_regs},
        {"mip", mip_dump_regs},
        {"th", [] { th_halftone_dump_regs(true); }},
        {"ued", ued_dump_regs},
        {"edger", edger_dump_regs},
    };
    if (!which) {
        cmd_printf("Must specify: all | th | ued | mip\n");
        return;
    }
    for (auto [name, dump] : dumps) {
        if (std::string_view{which}.starts_with(name))
            dump();
    }
}

void open_channel(const char *word, const char *)
{
    std::uint32_t chan;
    if (str_to_u32(word, &chan) != 0 || chan >= NUM_PIPR_IDMA_CHANNELS) {
        cmd_printf(wrong_channel);
        return;
    }
    cmd_printf("idma open channel %ld\n", chan);
    pipr_idma_close(std::exchange(opened_channel, nullptr));
    pipr_idma_open(&opened_channel, chan);
}

// Closes the command's channel, whatever the number is.
void close_channel(const char *word, const char *)
{
    std::uint32_t chan;
    if (str_to_u32(word, &chan) != 0) {
        cmd_printf(wrong_channel);
        return;
    }
    cmd_printf("idma close channel %ld\n", chan);
    pipr_idma_close(std::exchange(opened_channel, nullptr));
}

int pipr_dbcallback(int argc, char **argv)
{
    // Each gets the two words that follow it, or null for those that are missing.
    static constexpr std::pair<const char *, void (*)(const char *, const char *)> options[] = {
        {"help", print_help},       {"piprtest", run_test},       {"dumpregs", dump_registers},
        {"idmaopen", open_channel}, {"idmaclose", close_channel},
    };
    std::string_view option = argc > 1 ? argv[1] : "help";
    for (auto [name, carry_out] : options) {
        if (option.starts_with(name))
            carry_out(argc > 2 ? argv[2] : nullptr, argc > 3 ? argv[3] : nullptr);
    }
    return CMD_OK;
}

}  // namespace

void pipr_dump_regs()
{
    static constexpr char stars[] =
        "***************************************************************************\n";
    cmd_printf(stars);
    cmd_printf("**                           P I P R  R E G I S T E R S                  **\n");
    cmd_printf(stars);
    for (auto dump :
         {pipr_dump_config, pipr_idma_dump_regs, raster_odma_dump_regs, text_pad_dump_regs,
          contone_pad_dump_regs, accum_dump_regs, fhs_dump_regs, edger_dump_regs, ued_dump_regs})
        dump();
    cmd_printf("YIPI config 0x%lx\n\n", bus_read32(yipi_base));
    one_d_lut_dump();
    mip_dump_regs();
    yipi_dump_regs();
    th_halftone_dump_regs(false);
    cmd_printf("\n");
}

void pipr_cmd_init()
{
    int result = cmd_register("pipr", nullptr, nullptr, nullptr, pipr_dbcallback);
    DBG_ASSERT(CMD_OK == result);
}
