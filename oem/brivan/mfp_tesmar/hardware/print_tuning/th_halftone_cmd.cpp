// th_halftone_cmd.cpp: the command "thcfg", which tunes the threshold halftone.
#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "oem/brivan/mfp_tesmar/hardware/print_tuning/options.h"
#include "oem/brivan/mfp_tesmar/hardware/print_tuning/th_halftone_tables.h"

namespace {

// The upper limit for both "edge" and "pw".
constexpr std::int32_t highest_factor = 15;

// The halftone that the options read and change. Only "th_tune" and th_halftone_cfg_init set it,
// so a choice lasts from one command to the next.
th_halftone_t tuned = th_mono_600_dpi;

// Gives the live settings, not a copy: a write through it changes th_halftone_cfgs at once. The
// reference belongs to the halftone chosen at the time of the call.
th_halftone_cfg_t &cfg()
{
    return th_halftone_cfgs[tuned];
}

// Reads an option's only number, or complains.
template <typename Number = std::int32_t>
std::optional<Number> only_number(tuning_arguments arguments)
{
    // The type sets the range: as a std::uint16_t, 70000 counts as no number at all and gets the
    // same complaint as a missing one.
    auto number = arguments.number<Number>(0);
    if (!number)
        cmd_printf("Must specify a threshold number!\n");
    return number;
}

// The array and the cell are template arguments, so that each of the four threshold options gets a
// plain function that fits the options table.
template <std::uint16_t (th_halftone_cfg_t::*thresholds)[2], unsigned cell>
void set_threshold(tuning_arguments arguments)
{
    auto value = only_number<std::uint16_t>(arguments);
    if (!value)
        return;
    (cfg().*thresholds)[cell] = *value;
    const char *which = thresholds == &th_halftone_cfg_t::ttr_lo ? "lo" : "hi";
    cmd_printf("threshold %s %d set to %ld\n", which, cell, *value);
}

// Changes one entry of the chosen halftone's own input table. Its settings point to that table
// through in_lut[0], so they need no update. The second table, in_lut[1], is out of reach of this
// option.
void set_in_lut(tuning_arguments arguments)
{
    auto index = arguments.number(0);
    auto value = arguments.number<std::uint16_t>(1);
    if (!index || !value) {
        cmd_printf("Must specify an index and value for the input LUT!\n");
        return;
    }
    // Indexes run from 0 to 255. The sign is tested before the cast to unsigned.
    if (*index < 0 || static_cast<std::uint32_t>(*index) >= th_levels) {
        cmd_printf("Index OUT OF RANGE for in LUT!\n");
        return;
    }
    th_in_luts[tuned].entries[*index] = *value;
    cmd_printf("inlut index: %d, value is %d\n", *index, *value);
}

// Moves the options that follow to another halftone. A letter that isn't in the list changes
// nothing and prints nothing.
void choose_halftone(tuning_arguments arguments)
{
    static constexpr struct {
        char letter;
        th_halftone_t halftone;
        const char *name;
    } halftones[] = {
        {'c', th_cyan, "CYAN"},
        {'m', th_magenta, "MAGENTA"},
        {'y', th_yellow, "YELLOW"},
        {'k', th_black, "BLACK"},
        {'4', th_mono_400_dpi, "MONOCHROME 400 dpi"},
        {'6', th_mono_600_dpi, "MONOCHROME 600 dpi"},
    };
    if (!arguments.has(1)) {
        cmd_printf("Must specify color c:m:y:k:4:6!\n");
        return;
    }
    for (const auto &choice : halftones) {
        if (arguments.letter(0) == choice.letter) {
            tuned = choice.halftone;
            cmd_printf("Set tuning halftone to: %s\n", choice.name);
        }
    }
}

// This halftone's noise is fixed.
void set_blue_noise(tuning_arguments arguments)
{
    // With both arguments present, the option changes nothing and stays silent.
    if (!arguments.has(2))
        cmd_printf("Must specify an index and value for the Blue Noise LUT!\n");
}

// Sets a factor from 0 to 15. The number is read at full width and checked before it is narrowed:
// 256 cast to 8 bits would become 0 and pass.
template <std::uint8_t th_halftone_cfg_t::*factor>
void set_factor(tuning_arguments arguments)
{
    auto value = only_number(arguments);
    if (!value)
        return;
    if (*value < 0 || *value > highest_factor) {
        cmd_printf("illegal value %ld\n", *value);
        return;
    }
    cfg().*factor = static_cast<std::uint8_t>(*value);
    const char *name = factor == &th_halftone_cfg_t::tter_hi ? "edge" : "pulse width";
    cmd_printf("threshold alt lut %s to %ld\n", name, *value);
}

template <std::uint8_t th_halftone_cfg_t::*flag>
void set_flag(tuning_arguments arguments)
{
    auto value = only_number(arguments);
    if (!value)
        return;
    // Any number but 0 counts as 1. The answer shows the stored flag, so "mix_off 5" reports 1.
    cfg().*flag = *value != 0;
    cmd_printf("threshold alt lut mix alt lut:  %ld\n", cfg().*flag);
}

// Prints the thresholds of the first cell only, then the whole input table in 64 rows of four. The
// step of 4 relies on th_levels being a multiple of 4; otherwise lut[i + 3] would run past the
// end.
void dump(tuning_arguments)
{
    cmd_printf("threshold low %ld %d\n", 0, cfg().ttr_lo[0]);
    cmd_printf("threshold hi %ld %d\n", 0, cfg().ttr_hi[0]);
    const std::uint16_t *lut = th_in_luts[tuned].entries;
    for (unsigned i = 0; i < th_levels; i += 4)
        cmd_printf("in lut %ld: %4d %4d %4d %4d\n", i, lut[i], lut[i + 1], lut[i + 2], lut[i + 3]);
}

// Despite its name, "mix_off 1" switches the mixing on.
constexpr tuning_option options[] = {
    {"thlo0", "thlo0 <0-65535>", set_threshold<&th_halftone_cfg_t::ttr_lo, 0>},
    {"thhi0", "thhi0 <0-65535>", set_threshold<&th_halftone_cfg_t::ttr_hi, 0>},
    {"thlo1", "thlo1 <0-65535>", set_threshold<&th_halftone_cfg_t::ttr_lo, 1>},
    {"thhi1", "thhi1 <0-65535>", set_threshold<&th_halftone_cfg_t::ttr_hi, 1>},
    {"inlut0", "inlut0 <0-255> <0-65535>", set_in_lut},
    {"inlut_def", "inlut_def", [](tuning_arguments) { th_halftone_restore_inluts(); }},
    {"th_tune", "th_tune <c:m:y:k:4:6>", choose_halftone},
    {"blue_noise", "blue_noise <index> <value>", set_blue_noise},
    {"dump", "dump", dump},
    {"edge", "edge <0-15>", set_factor<&th_halftone_cfg_t::tter_hi>},
    {"pw", "pw <0-15>", set_factor<&th_halftone_cfg_t::tter_lo>},
    {"mix_off", "mix_off <0/1>", set_flag<&th_halftone_cfg_t::tcr_b18>},
    {"partial_ht", "partial_ht <0/1>", set_flag<&th_halftone_cfg_t::tcr_b0>},
};

// The shell gets the result of the options table unchanged, also when the extra line is printed.
int run_thcfg(int argc, char **argv)
{
    int result = run_tuning_option(options, "Threshold halftone configuration command options:\n",
                                   argc, argv);
    if (result != CMD_OK)
        cmd_printf("\ndefault config is 0x%x\n", &cfg());
    return result;
}

}  // namespace

// May run again at any time after the first. Each run refills all the input tables and goes back
// to the 600 dpi halftone, while thresholds, factors and flags keep their tuned values.
void th_halftone_cfg_init()
{
    int result =
        cmd_register_once({"thcfg", "Tune the threshold halftone", nullptr, nullptr, run_thcfg});
    DBG_ASSERT_VALUE(CMD_OK == result, result);
    // Needed on the first run too: th_in_luts holds zeros until it is filled.
    th_halftone_restore_inluts();
    tuned = th_mono_600_dpi;
}
