// ued.cpp: the error diffusion's settings that can be tuned, and the command "uedcfg".
#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/config/ued_config.h"
#include "oem/brivan/mfp_tesmar/hardware/print_tuning/options.h"
#include "oem/brivan/mfp_tesmar/hardware/print_tuning/ued_tables.h"

namespace {

// Each plane has its own copy of the defaults, so tuning one leaves the others alone. These three
// can be reached from outside only through ued_cfg_of_plane, as const.
ued_cfg_t cyan = ued_two_bit_defaults, magenta = ued_two_bit_defaults,
          yellow = ued_two_bit_defaults;

}  // namespace

// Serves both monochrome and the black plane, so "ued_tune k" tunes the two together.
ued_cfg_t ued_mono_cfg = ued_two_bit_defaults;

// Planes count from 0 to 3: cyan, magenta, yellow, black. The reference is to the live settings,
// so later changes by "uedcfg" show through it. A plane of 4 or more trips the assertion.
const ued_cfg_t &ued_cfg_of_plane(unsigned plane)
{
    static constexpr const ued_cfg_t *planes[] = {&cyan, &magenta, &yellow, &ued_mono_cfg};
    DBG_ASSERT_VALUE(plane < std::size(planes), plane);
    return *planes[plane];
}

namespace {

// Where the options read and write. It points into one of the four settings above and is never
// null.
ued_cfg_t *tuned = &ued_mono_cfg;

// Describes a named run of entries within ued_cfg_t::fields, which holds all arrays in one flat
// list. Entry i is the field first_field + i.
struct ued_array {
    const char *name;
    unsigned first_field;
    unsigned entries;
};
// These descriptions are objects at namespace scope because set_entry takes them by reference as
// template arguments, which needs static storage.
constexpr ued_array threshold_array{"threshold", ued_threshold, ued_levels};
constexpr ued_array density_array{"density", ued_density, ued_levels};
constexpr ued_array size_array{"size", ued_size, ued_levels};
constexpr ued_array diffusion_array{"diffusion", ued_diffusion, ued_levels};
constexpr ued_array dweights_array{"dweights", ued_dweights, ued_neighbours};
constexpr ued_array weights_array{"weights", ued_weights, ued_neighbours};

// One instance per array, so that each fits the options table as a plain function. Both numbers
// must be readable before anything is written: "size 3 1x" changes nothing.
template <const ued_array &array>
void set_entry(tuning_arguments arguments)
{
    auto index = arguments.number(0), value = arguments.number(1);
    if (!index || !value) {
        cmd_printf("Must specify a index and value!\n");
        return;
    }
    // Since the arrays share one list of fields, an index outside its array would overwrite some
    // other setting. The sign is tested before the cast.
    if (*index < 0 || static_cast<unsigned>(*index) >= array.entries) {
        cmd_printf("Index OUT OF RANGE (%ld)!\n", *index);
        return;
    }
    tuned->fields[array.first_field + static_cast<unsigned>(*index)] =
        static_cast<std::uint32_t>(*value);
    cmd_printf("%s[%ld] set to %ld\n", array.name, *index, *value);
}

// Redirects the options that follow, "dump" included. An unknown letter keeps the current choice
// without a message.
void choose_color(tuning_arguments arguments)
{
    static constexpr struct {
        char letter;
        const char *name;
        ued_cfg_t *cfg;
    } colors[] = {
        {'c', "CYAN", &cyan},
        {'m', "MAGENTA", &magenta},
        {'y', "YELLOW", &yellow},
        {'k', "MONO", &ued_mono_cfg},
    };
    if (!arguments.has(1)) {
        cmd_printf("Must specify color c:m:y:k!\n");
        return;
    }
    for (const auto &color : colors) {
        if (arguments.letter(0) == color.letter) {
            tuned = color.cfg;
            cmd_printf("Set tuning UED to: %s\n", color.name);
        }
    }
}

void set_noise(tuning_arguments arguments)
{
    auto wanted = arguments.number(0), number = arguments.number(1);
    if (!wanted || !number) {
        cmd_printf("Must specify enable/disable and desired value\n");
        return;
    }
    // Any number above 0 switches the noise on; 0 and negative ones switch it off.
    std::uint32_t enable = *wanted > 0;
    // Only the low three bits are kept, so 8 becomes 0 and 9 becomes 1. The answer shows the value
    // that was stored.
    std::uint32_t value = static_cast<std::uint32_t>(*number) & 7;
    tuned->fields[ued_noise_enable] = enable;
    tuned->fields[ued_noise_value] = value;
    cmd_printf("ued noise enable %d %ld with value %ld\n", *wanted, enable, value);
}

// The line breaks after every `columns` entries. The number of entries must be a multiple of that,
// or the next title would follow on the same line; 30 by 5 and 8 by 4 both fit.
void dump_array(const char *title, const ued_array &array, unsigned columns)
{
    cmd_printf("%s\n", title);
    for (unsigned i = 0; i < array.entries; ++i)
        cmd_printf("0x%lx%s", tuned->fields[array.first_field + i], (i + 1) % columns ? " " : "\n");
}

void dump(tuning_arguments)
{
    dump_array("Threshold", threshold_array, 5);
    dump_array("Density", density_array, 5);
    dump_array("Size", size_array, 5);
    dump_array("Diffusion", diffusion_array, 5);
    dump_array("Dweights", dweights_array, 4);
    dump_array("Weights", weights_array, 4);
}

// Each row has the option's name, its usage text and the function that gets the arguments.
constexpr tuning_option options[] = {
    {"thresh", "thresh <0-29> <0-255>", set_entry<threshold_array>},
    {"density", "density <0-29> <0-255>", set_entry<density_array>},
    {"size", "size <0-29> <0-255>", set_entry<size_array>},
    {"diff", "diff <0-29> <0-255>", set_entry<diffusion_array>},
    {"dwgt", "dwgt <0-7> <0-255>", set_entry<dweights_array>},
    {"wgt", "wgt <0-7> <0-255>", set_entry<weights_array>},
    {"ued_tune", "ued_tune <c:m:y:k>", choose_color},
    {"noise", "ued_noise <0/1> <value>", set_noise},
    {"dump", "dump", dump},
};

int run_uedcfg(int argc, char **argv)
{
    return run_tuning_option(options, "UED configuration command options:\n", argc, argv);
}

}  // namespace

// Goes back to black as the choice but leaves all four settings as they were tuned. It may run
// repeatedly, provided that registering again still gives CMD_OK.
void ued_cfg_init()
{
    int result =
        cmd_register_once({"uedcfg", "Tune the error diffusion", nullptr, nullptr, run_uedcfg});
    DBG_ASSERT_VALUE(CMD_OK == result, result);
    tuned = &ued_mono_cfg;
}
