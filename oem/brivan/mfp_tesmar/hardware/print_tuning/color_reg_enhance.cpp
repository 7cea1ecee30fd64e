// color_reg_enhance.cpp: the settings for trapping, and the command "trap" that tunes them.
#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/config/color_reg_enhance_config.h"
#include "oem/brivan/mfp_tesmar/hardware/print_tuning/options.h"

color_reg_enhance_cfg_t color_reg_enhance_trapping = {
    .cre_b31 = 1,  // the block is bypassed
    .ctl_b3 = 1,
    .ctl_b2 = 1,
    .ctl_b1 = 1,
    .ctl_b0 = 1,
    .trap_b31 = 0,  // trapping is off
    .trap_b8_9 = 0,
    .trap_b6 = 1,
    .trap_b5 = 1,
    .trap_b4 = 1,
    .trap_b3 = 1,
    .trap_b2 = 0,
    .trap_b1 = 1,
    .trap_b0 = 0,
    .trap_threshold = {20, 20, 33, 20},
    .trap_intensity_pct = 10,
    .trap_intensity_threshold = 20,
    .trap_black_line_threshold = 200,
    .adjacent_black_pixels = 2,
    .trap_max = 255,
    .intensity = {{0, 7, 14, 20, 27, 34, 41, 48, 54, 61, 68, 75, 82, 88, 95, 102},
                  {0, 7, 14, 20, 27, 34, 41, 48, 54, 61, 68, 75, 82, 88, 95, 102},
                  {0, 4, 7, 11, 15, 18, 22, 26},
                  {0,   8,   16,  25,  33,  41,  49,  58,  66,  74,  82,  90,  99,  107, 115, 123,
                   132, 140, 148, 156, 165, 173, 181, 189, 197, 206, 214, 222, 230, 239, 247, 255}},
    .fade = {{0, 0, 0, 1, 1, 2, 2, 3, 4, 5, 7, 8, 10, 11, 13, 15},
             {0, 0, 0, 1, 1, 2, 2, 3, 4, 5, 7, 8, 10, 11, 13, 15},
             {0, 0, 1, 1, 2, 4, 5, 7},
             {0, 0, 0, 0,  1,  1,  1,  1,  2,  2,  3,  3,  4,  5,  5,  6,
              7, 8, 9, 10, 12, 13, 14, 16, 17, 19, 20, 22, 24, 25, 27, 31}},
    .sharp_scale = {32, 32, 32, 32},
    .sharp_offset = {32, 32, 32, 32},
    .edge_threshold = {12, 6, 6, 2},
    .edge_scale = {2, 2, 2, 2},
    .edge_offset = {200, 200, 440, 100},
    .coring_b1 = 1,
    .coring_threshold = {200, 200, 200, 200},
    .coring_threshold_cmyk = 400,
    .coring_scale = {128, 128, 128, 128},
    .pile_edge_threshold = 50,
    .pile_threshold = {204, 204, 204, 204},
    .pile_lead_scale = {7, 7, 7, 7},
    .pile_trail_scale = {7, 7, 7, 7},
};

namespace {

color_reg_enhance_cfg_t &cfg = color_reg_enhance_trapping;

// Reads a switch's new state. Prints what is wrong and returns false when there is none.
bool read_switch(tuning_arguments arguments, const char *illegal, std::uint8_t *state)
{
    auto value = arguments.number(0);
    if (!value) {
        cmd_printf("Must specify 0 or 1!\n");
        return false;
    }
    if (*value != 0 && *value != 1) {
        cmd_printf(illegal, *value);
        return false;
    }
    *state = static_cast<std::uint8_t>(*value);
    return true;
}

constexpr char illegal_enable[] = "trap enable illegal value %ld\n";
constexpr char illegal_value[] = "illegal value %ld\n";

void set_enable(tuning_arguments arguments)
{
    if (!read_switch(arguments, illegal_enable, &cfg.trap_b31))
        return;
    cfg.cre_b31 = !cfg.trap_b31;  // without trapping, the block is bypassed
    cmd_printf("trap enable set to %ld\n", cfg.trap_b31);
}

void set_black_only(tuning_arguments arguments)
{
    if (read_switch(arguments, illegal_enable, &cfg.trap_b0))
        cmd_printf("K only set to %ld\n", cfg.trap_b0);
}

void set_two_pixels(tuning_arguments arguments)
{
    if (read_switch(arguments, illegal_value, &cfg.trap_b2))
        cmd_printf("Enable trapping 2 pixels away set to %ld\n", cfg.trap_b2);
}

void set_threshold(tuning_arguments arguments)
{
    static constexpr struct {
        char letter;
        const char *name;
    } colors[] = {{'c', "CYAN"}, {'m', "MAGENTA"}, {'y', "YELLOW"}, {'k', "BLACK"}};
    auto value = arguments.number(1);
    if (!value) {
        cmd_printf("Must specify a color and a value!\n");
        return;
    }
    if (*value < 0 || *value > UINT8_MAX) {
        cmd_printf(illegal_value, *value);
        return;
    }
    for (unsigned i = 0; i < std::size(colors); ++i) {
        if (arguments.letter(0) == colors[i].letter) {
            cmd_printf("threshold %c  set to %ld\n", colors[i].letter, *value);
            cmd_printf("Set to: %s\n", colors[i].name);
            cfg.trap_threshold[i] = static_cast<std::uint8_t>(*value);
            return;
        }
    }
    cmd_printf("ILLEGAL COLOR SPECIFIED\n");
}

void set_minimum_black(tuning_arguments arguments)
{
    auto value = arguments.number(0);
    if (!value) {
        cmd_printf("Must specify a value!\n");
        return;
    }
    if (*value < 0 || *value > UINT8_MAX) {
        cmd_printf("Illegal value for Minimum K line threshold\n");
        return;
    }
    cfg.trap_black_line_threshold = static_cast<std::uint8_t>(*value);
    cmd_printf("Minimum K value set to %ld\n", *value);
}

constexpr tuning_option options[] = {
    {"enable", "enable <0/1>", set_enable},
    {"k_only", "k_only <0/1>", set_black_only},
    {"thresh", "thresh <c:m:y:k> <0-255>", set_threshold},
    {"min_k", "min_k <0-255>", set_minimum_black},
    {"2_pix", "2_pix <0/1>", set_two_pixels},
    {"dump", "dump", [](tuning_arguments) {}},  // accepted, but there is nothing to show
};

int run_trap(int argc, char **argv)
{
    return run_tuning_option(options, "\nColor registration configuration command options:\n", argc,
                             argv);
}

}  // namespace

void color_reg_enhance_cfg_init()
{
    int result =
        cmd_register_once({"trap", "Color Registration Enhancement", nullptr, nullptr, run_trap});
    DBG_ASSERT_VALUE(CMD_OK == result, result);
}
