// device_commands.cpp: the scanner's registers, margins and document feeder.
#include <span>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/correction/pic.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/enhancement/pie_color.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/settings/scanvar.h"

namespace {

// --- registers

template <void (*dump)()>
int dump_without_words(int argc, char **)
{
    // The dump is a template argument, so each one gets a plain function of its own that fits the
    // command table.
    if (argc != 1)
        return CMD_USAGE_ERROR;
    dump();
    return CMD_OK;
}

// Dumps when the command has one word, and it is the expected one.
template <void (*dump)()>
int dump_for(std::string_view expected, int argc, char **argv)
{
    // argc is tested first, so argv[1] exists when it is compared. The comparison is of the text,
    // since `expected` is a string_view.
    if (argc != 2 || argv[1] != expected)
        return CMD_USAGE_ERROR;
    dump();
    return CMD_OK;
}

int scan_cmd_cisx_cb(int argc, char **argv)
{
    return dump_for<cisx_dump>("regs", argc, argv);
}

// Ignores words other than "cstats".
int scan_cmd_pie_cb(int argc, char **argv)
{
    // The result is dropped on purpose: a wrong or absent word prints nothing and still counts as
    // success.
    dump_for<pie_cstats_dump>("cstats", argc, argv);
    return CMD_OK;
}

// --- margins

bool read_dpi_and_mode(char **words, std::uint32_t &dpi, scan_cmode &cmode)
{
    // `words` needs two entries, the resolution and then the mode. An unknown mode becomes
    // SCAN_CMODE_NONE, which makes the function fail, so callers may use the outputs only after
    // true.
    std::string_view mode = words[1];
    cmode = mode == "mono" ? SCAN_CMODE_MONO : mode == "color" ? SCAN_CMODE_COLOR : SCAN_CMODE_NONE;
    return str_to_u32(words[0], &dpi) == 0 && cmode != SCAN_CMODE_NONE;
}

// Reads an unsigned number and keeps its bits as a signed one, so 4294967295 becomes -1. `number`
// is unchanged when the word is bad.
bool read_number(const char *word, std::int32_t &number)
{
    std::uint32_t value;
    if (str_to_u32(word, &value) != 0)
        return false;
    number = static_cast<std::int32_t>(value);
    return true;
}

// Takes the command and six words. The tests run from left to right and stop at the first failure,
// so argv is read only when argc is 7, and no margin is set unless all the words are good.
int scan_cmd_margin_cb(int argc, char **argv)
{
    scan_flatbed_margins m{};
    if (argc != 7 || !read_dpi_and_mode(argv + 1, m.dpi, m.cmode) ||
        !read_number(argv[3], m.left_margin_hinches_x) ||
        !read_number(argv[4], m.top_margin_hinches_y) ||
        !read_number(argv[5], m.right_margin_hinches_x) ||
        !read_number(argv[6], m.bottom_margin_hinches_y))
        return CMD_USAGE_ERROR;
    if (SCANERR scerr = scanmech_set_fb_margins(m); scerr != SCANERR_NONE) {
        cmd_printf("failed to set fb margins dpi=%d cmode=%d values=%d,%d,%d,%d; scerr=%d\n", m.dpi,
                   m.cmode, m.left_margin_hinches_x, m.top_margin_hinches_y,
                   m.right_margin_hinches_x, m.bottom_margin_hinches_y, scerr);
        return CMD_ERROR;
    }
    cmd_printf("flatbed margins dpi=%d cmode=%d successfully set to %d,%d,%d,%d\n", m.dpi, m.cmode,
               m.left_margin_hinches_x, m.top_margin_hinches_y, m.right_margin_hinches_x,
               m.bottom_margin_hinches_y);
    return CMD_OK;
}

void print(const scan_feeder_margins &m)
{
    cmd_printf("adf margins dpi=%d cmode=%d ftof=%d tof=%d bof=%d left=%d backtof=%d backbof=%d\n",
               m.dpi, m.cmode, m.ftof, m.tof, m.bof, m.left_margin_hinches, m.backtof, m.backbof);
}

using feeder_margin = std::int32_t scan_feeder_margins::*;

// `words` are the resolution, the colour mode and a number for each of `margins_to_set`. Changes
// these margins, and prints all as they then are.
int change_feeder_margins(char **words, std::span<const feeder_margin> margins_to_set)
{
    // Reads the current margins, replaces those named, writes all of them back and reads them once
    // more, so that the margins not named keep their values and what is printed is what the
    // scanner now holds.
    std::uint32_t dpi;
    scan_cmode cmode;
    if (!read_dpi_and_mode(words, dpi, cmode))
        return CMD_USAGE_ERROR;
    scan_feeder_margins margins;
    if (SCANERR scerr = scanmech_get_adf_margins(dpi, cmode, margins); scerr != SCANERR_NONE) {
        cmd_printf("failed to get current margins scerr=%d\n", scerr);
        return CMD_ERROR;
    }
    // The numbers go into the local copy only, so a bad one ends the command before anything is
    // set.
    for (std::size_t i = 0; i < margins_to_set.size(); ++i) {
        if (!read_number(words[2 + i], margins.*margins_to_set[i]))
            return CMD_USAGE_ERROR;
    }
    if (SCANERR scerr = scanmech_set_adf_margins(margins); scerr != SCANERR_NONE) {
        cmd_printf("failed to set adf margins; scerr=%d\n", scerr);
        // These are the margins that were refused, not those in force.
        print(margins);
        return CMD_ERROR;
    }
    cmd_printf("adf margin set successful; get to verify...\n");
    if (SCANERR scerr = scanmech_get_adf_margins(dpi, cmode, margins); scerr != SCANERR_NONE) {
        cmd_printf("failed to get new margins scerr=%d\n", scerr);
        return CMD_ERROR;
    }
    print(margins);
    return CMD_OK;
}

// Sets four, five or six margins, in the order of `in_order`. With an argc of 7 there are 4
// numbers, for ftof to left_margin_hinches; with 8 backtof is set too, and with 9 backbof as well.
int scan_cmd_adf_margin_cb(int argc, char **argv)
{
    using m = scan_feeder_margins;
    static constexpr feeder_margin in_order[] = {
        &m::ftof, &m::tof, &m::bof, &m::left_margin_hinches, &m::backtof, &m::backbof};
    // Negative when words are missing. The range check below has to come before the cast to
    // size_t, which would turn -1 into a huge count.
    int numbers = argc - 3;  // after the command, the resolution and the colour mode
    // The margins of the back may be left out.
    if (numbers < 4 || numbers > 6)
        return CMD_USAGE_ERROR;
    return change_feeder_margins(argv + 1,
                                 std::span{in_order}.first(static_cast<std::size_t>(numbers)));
}

// Sets the two margins of the back alone; those of the front are written back as they were read.
// An argc of 5 is the command, the resolution, the mode and two numbers.
int scan_cmd_adf_duplex_margin_cb(int argc, char **argv)
{
    using m = scan_feeder_margins;
    static constexpr feeder_margin of_the_back[] = {&m::backtof, &m::backbof};
    return argc == 5 ? change_feeder_margins(argv + 1, of_the_back) : CMD_USAGE_ERROR;
}

// --- the feeder

int scan_cmd_adf_pip_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // Goes into the command's result instead of being printed like the other messages here.
    cmd_append_result("%d", adf_get_paper_in_path());
    return CMD_OK;
}

// Pauses the feeder for 1 and lets it go on for 0. Any other number is a usage error, and a word
// that isn't a number also gets a message.
int scan_cmd_pause_cb(int argc, char **argv)
{
    std::uint32_t flag;
    if (argc != 2)
        return CMD_USAGE_ERROR;
    if (str_to_u32(argv[1], &flag) != 0) {
        cmd_printf("bad integer \"%s\" for flag\n", argv[1]);
        return CMD_USAGE_ERROR;
    }
    if (flag > 1)
        return CMD_USAGE_ERROR;
    SCANERR scerr = flag ? scanmech_adf_pause() : scanmech_adf_unpause();
    if (scerr == SCANERR_NONE)
        return CMD_OK;
    cmd_printf("%s failed scerr=%d\n", __func__, scerr);
    return CMD_ERROR;
}

// Entries without a callback, such as "scan pic" and "scan adf", only group the commands under
// them. "scan cisx" and "scan pie" have one, and look at their next word themselves.
constexpr cmd_definition commands[] = {
    {"scan regs", "dump some scan registers", nullptr, nullptr, dump_without_words<scif_dump>},
    {"scan cisx", nullptr, nullptr, nullptr, scan_cmd_cisx_cb},
    {"scan pic", nullptr, nullptr, nullptr, nullptr},
    {"scan pic regs", "dumps the PIC registers", nullptr, nullptr, dump_without_words<pic_dump>},
    {"scan pie", nullptr, nullptr, nullptr, scan_cmd_pie_cb},
    {"scan margin", "set the scanner flatbed margins",
     "<dpi> mono|color <left x> <top y> <right x> <bottom y>",
     "The last four values are the margins", scan_cmd_margin_cb},
    {"scan adf", nullptr, nullptr, nullptr, nullptr},
    {"scan adf margin", "adf margin debug tuning",
     "<dpi> mono|color first_tof tof bof left_margin_hinches", nullptr, scan_cmd_adf_margin_cb},
    {"scan adf duplex_margin", "adf duplex margin debug tuning",
     "dpi mono|color duplex_tof duplex_bof", nullptr, scan_cmd_adf_duplex_margin_cb},
    {"scan adf pip", "determine if there is paper in the ADF path", nullptr,
     "this command appends 1 if paper is in the ADF path, 0 otherwise", scan_cmd_adf_pip_cb,
     cmd_harmless},
    {"scan adf pause", "set the client pause flag", nullptr, "flag must be either 0 or 1",
     scan_cmd_pause_cb},
};

}  // namespace

void scan_device_commands_init()
{
    cmd_register_all(commands);
}
