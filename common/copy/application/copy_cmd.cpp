// copy_cmd.cpp: drives the copier from the console. Most sub-commands set one of the saved
// settings.
#include "common/copy/application/copy_cmd.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"

namespace {

using setter = bool (*)(std::uint32_t value);

// Reports the outcome of a handler to the console and hands the code back unchanged, so the caller
// can return it at once.
int copyapp_cmd_result(int code)
{
    // A usage error counts as a failure here: whatever isn't CMD_OK reads "command failed".
    cmd_append_result(code == CMD_OK ? "ok" : "command failed");
    return code;
}

// Cuts the last word out of the command's name, which is the key into the tables below. In "copy
// tint" the last space is at 4, so the key starts at 5: "tint". Without a space, rfind() gives
// npos, and npos + 1 wraps to 0, so the whole name is the key.
std::string_view name_of(char **argv)
{
    std::string_view path{argv[0]};
    return path.substr(path.rfind(' ') + 1);
}

// The row of the command that runs.
template <typename Row, std::size_t count>
const Row &row_of(const Row (&rows)[count], char **argv)
{
    // The result of find() is used without a test for the end. The running command must therefore
    // have a row in the table: a new command that goes through set_level() or answer() needs one
    // before it is registered.
    return *std::ranges::find(rows, name_of(argv), &Row::name);
}

// --- numbers

constexpr std::uint32_t unscaled = 100;  // percent
// Both ends are allowed: 1 and 11 pass, 0 and 12 are refused. The limits hold for the levels and
// for the three tint values.
constexpr std::uint32_t min_level = 1, max_level = 11;

// Ties the last word of a command to the setter that stores its level, so that one handler serves
// all the commands in the table.
struct level_row {
    // Has to view a whole string literal. It is printed with %s through data(), which needs the
    // zero at the end.
    std::string_view name;
    const char *handler;  // what the command prints first
    // Gets the level after set_level() has checked its range.
    setter set;
};

// The names must equal the last words of the commands that are registered with set_level, letter
// for letter.
constexpr level_row levels[] = {
    {"background", "copyapp_cmd_background_cb", copyapp_nvram_set_background},
    {"brightness", "copyapp_cmd_brightness_cb", copyapp_nvram_set_brightness},
    {"contrast", "copyapp_cmd_contrast_cb", copyapp_nvram_set_contrast},
    {"sharpness", "copyapp_cmd_sharpness_cb", copyapp_nvram_set_sharpness},
};

// Handles the level commands. It finds out from argv[0] which one was typed, then checks the
// number and passes it to that row's setter.
int set_level(int argc, char **argv)
{
    const level_row &row = row_of(levels, argv);
    // Comes before the checks, so the line appears even when the arguments turn out to be wrong.
    cmd_printf("%s\n", row.handler);
    if (argc != 2)
        return CMD_USAGE_ERROR;
    std::uint32_t level;
    // str_to_u32() returns 0 when the word is a number. The level isn't read before that is known.
    if (str_to_u32(argv[1], &level) != 0) {
        cmd_printf("bad %s integer \"%s\"\n", row.name.data(), argv[1]);
        return CMD_USAGE_ERROR;
    }
    // A number out of range gets no message of its own, only the usage error. "copy contrast 12"
    // ends here and leaves the saved contrast as it was.
    if (level < min_level || level > max_level)
        return CMD_USAGE_ERROR;
    row.set(level);
    cmd_printf("copy %s set to %ld\n", row.name.data(), level);
    return CMD_OK;
}

// Reads as many numbers as there are formats. Each format is the message for a word that isn't one.
template <std::size_t count>
bool read_numbers(int argc, char **argv, const char *const (&formats)[count],
                  std::uint32_t (&numbers)[count])
{
    // argv[0] is the command itself, so four numbers need an argc of 5. The array sizes fix the
    // count at compile time, and a list of formats that doesn't fit the array of numbers won't
    // compile.
    if (argc != count + 1)
        return false;
    for (std::size_t i = 0; i < count; ++i) {
        if (str_to_u32(argv[i + 1], &numbers[i]) != 0) {
            // The format comes from the caller and must hold exactly one %s, for the word that was
            // refused.
            cmd_printf(formats[i], argv[i + 1]);
            // Stops at the first bad word. The numbers after it are not set, so a caller must not
            // use the array after false.
            return false;
        }
    }
    return true;
}

// Stores the three tint values together or not at all. It doesn't use read_numbers(), because its
// messages name the color and each value has a range to keep.
int set_tint(int argc, char **argv)
{
    cmd_printf("copyapp_cmd_color_tint_cb\n");
    if (argc != 4)
        return CMD_USAGE_ERROR;
    std::uint32_t tint[3];
    for (int i = 0; i < 3; ++i) {
        // Picks the letter for the messages from the position: 0 is r, 1 is g, 2 is b. The
        // arguments must come in the same order.
        const char color = "rgb"[i];
        if (str_to_u32(argv[i + 1], &tint[i]) != 0) {
            cmd_printf("bad '%c' integer \"%s\"\n", color, argv[i + 1]);
            return CMD_USAGE_ERROR;
        }
        // Checked inside the loop, so the first bad value is the one named. "copy tint 6 12 0"
        // complains about 'g' and never gets to b.
        if (tint[i] < min_level || tint[i] > max_level) {
            cmd_printf("'%c' value out of range %d..%d\n", color, min_level, max_level);
            return CMD_USAGE_ERROR;
        }
    }
    cmd_printf("adjust copy color by r:%ld g:%ld b:%ld\n", tint[0], tint[1], tint[2]);
    // Stands after the loop on purpose: a bad third value must not leave the first two stored.
    copyapp_nvram_set_color_tint(tint[0], tint[1], tint[2]);
    return CMD_OK;
}

int set_num_copies(int argc, char **argv)
{
    // An array of one, since read_numbers() takes its count from the array's size.
    std::uint32_t copies[1];
    if (!read_numbers(argc, argv, {"bad integer \"%s\" for num copies\n"}, copies))
        return CMD_USAGE_ERROR;
    copyapp_nvram_set_num_copies(copies[0]);
    cmd_printf("num copies set to *%lu\n", copies[0]);
    return CMD_OK;
}

// Stores the part of the glass to copy and switches the copier to that mode. The order of the
// numbers, x, y, width, height, is the same in the arguments, the messages and conf.region.
int set_region(int argc, char **argv)
{
    std::uint32_t region[4];
    if (!read_numbers(argc, argv,
                      {"bad X integer \"%s\"\n", "bad Y integer \"%s\"\n",
                       "bad width integer \"%s\"\n", "bad height integer \"%s\"\n"},
                      region))
        return CMD_USAGE_ERROR;
    // Must come before the settings are read. They are written back as a whole below, and a copy
    // of them read earlier would undo the change of mode.
    copyapp_nvram_set_resize(copy_resize_region, unscaled);
    CopyConf conf = copyapp_nvram_get_saved_copy_conf();
    // Only the region changes; the other settings go back as they were read.
    conf.region = {region[0], region[1], region[2], region[3]};
    copyapp_nvram_set_copy_conf(conf);
    return CMD_OK;
}

int set_log_level(int argc, char **argv)
{
    std::uint32_t level;
    // A missing word and one that isn't a number are treated alike: a usage error without a
    // message. The || keeps argv[1] from being read when it isn't there.
    if (argc != 2 || str_to_u32(argv[1], &level) != 0)
        return CMD_USAGE_ERROR;
    cmd_printf("Set copy log level to %d.\n", level);
    copyapp_set_debug_level(static_cast<std::int32_t>(level));
    return CMD_OK;
}

// --- words

// A word matches when it begins with a keyword; "auto" must be the whole word.
struct choice_row {
    // The last word of the command. Several rows share it, one for each word that the command
    // accepts.
    std::string_view name;
    // What the typed word has to begin with. Upper and lower case differ: "A4" is found, "a4"
    // isn't.
    std::string_view keyword;
    // Goes to the setter, and to the message as its argument.
    std::uint32_t value;
    // Used as a printf format with the value as its one argument. A text without a conversion
    // ignores it; a percent sign to be printed has to be doubled.
    const char *message;
    setter set;
};

// The codes that are stored. No copy depends on them.
enum print_quality : std::uint8_t {
    // The numbers don't follow the quality: better is 0 and best is 5. Renumbering them would
    // change the meaning of a setting that is already saved.
    print_quality_better = 0,
    print_quality_draft = 3,
    print_quality_normal = 4,
    print_quality_best = 5,
};

// Gives the orientation setter the signature that the table needs. The rows pass just 0 or 1, so
// the cast to eight bits loses nothing.
bool set_orientation(std::uint32_t landscape)
{
    copyapp_nvram_set_orientation(static_cast<std::uint8_t>(landscape));
    return true;
}

// Shared by the paper sizes, and the one message in the table with a %d: it prints the media code,
// not the name of the paper.
constexpr char paper_size_message[] = "Setting paper size to %d\n";

// clang-format off
constexpr choice_row choices[] = {
    {"collate", "on", 1, "enable copy collation\n", copyapp_set_fp_collation},
    {"collate", "off", 0, "disable copy collation\n", copyapp_set_fp_collation},
    {"poster", "on", copy_poster_2x2, "enable copy poster\n", copyapp_set_fp_Poster},
    {"poster", "off", copy_poster_none, "disable copy poster\n", copyapp_set_fp_Poster},
    {"pduplex", "on", 1, "enable print auto duplexing\n", copyapp_set_fp_print_duplex},
    {"pduplex", "off", 0, "disable print auto duplexing\n", copyapp_set_fp_print_duplex},
    {"sduplex", "on", 1, "enable scan auto duplexing\n", copyapp_set_fp_scan_duplex},
    {"sduplex", "off", 0, "disable scan auto duplexing\n", copyapp_set_fp_scan_duplex},
    {"color", "yes", COPY_CMODE_MONO, "Cannot set color on a mono engine.  Forcing to mono.\n", copyapp_nvram_set_color_mode},
    {"color", "no", COPY_CMODE_MONO, "turn off color copy (use monochrome)\n", copyapp_nvram_set_color_mode},
    {"orient", "portrait", 0, "copy n-up in portrait\n", set_orientation},
    {"orient", "landscape", 1, "copy n-up in landscape\n", set_orientation},
    {"printqual", "draft", print_quality_draft, "set print quality to draft\n", copyapp_nvram_set_print_quality},
    {"printqual", "normal", print_quality_normal, "set print quality to normal\n", copyapp_nvram_set_print_quality},
    {"printqual", "better", print_quality_better, "set print quality to better\n", copyapp_nvram_set_print_quality},
    {"printqual", "best", print_quality_best, "set print quality to best\n", copyapp_nvram_set_print_quality},
    {"quality", "text", copy_quality_text, "set copy quality to text\n", copyapp_nvram_set_quality},
    {"quality", "draft", copy_quality_draft, "set copy quality to draft\n", copyapp_nvram_set_quality},
    {"quality", "mixed", copy_quality_mixed, "set copy quality to mixed\n", copyapp_nvram_set_quality},
    {"quality", "auto", copy_quality_auto, "set copy quality to auto\n", copyapp_nvram_set_quality},
    {"quality", "film", copy_quality_film, "set copy quality to film\n", copyapp_nvram_set_quality},
    {"quality", "picture", copy_quality_picture, "set copy quality to picture\n", copyapp_nvram_set_quality},
    {"quality", "faxtext", copy_quality_fax_text, "set copy quality to faxtext\n", copyapp_nvram_set_quality},
    {"quality", "faxmixed", copy_quality_fax_mixed, "set copy quality to faxmixed\n", copyapp_nvram_set_quality},
    {"papersize", "A4", media_a4, paper_size_message, copyapp_set_fp_paper_size},
    {"papersize", "letter", media_letter, paper_size_message, copyapp_set_fp_paper_size},
    {"papersize", "legal", media_legal, paper_size_message, copyapp_set_fp_paper_size},
    {"papersize", "B5", media_jis_b5, paper_size_message, copyapp_set_fp_paper_size},
    {"papersize", "A5", media_a5, paper_size_message, copyapp_set_fp_paper_size},
};
// clang-format on

int set_choice(int argc, char **argv)
{
    // Exactly one word must follow the command. This also makes argv[1] below valid.
    if (argc != 2)
        return CMD_USAGE_ERROR;
    // The command's name and the typed word together select the row, as "on" or "draft" belongs to
    // more than one command.
    const std::string_view name = name_of(argv), word{argv[1]};
    for (const choice_row &row : choices) {
        // For the other keywords a longer word will do: "letterhead" selects letter. "automatic"
        // selects nothing, because "auto" is compared as a whole.
        bool matches = row.keyword == "auto" ? word == "auto" : word.starts_with(row.keyword);
        // The first row that fits wins. Within one command no keyword may begin with another one,
        // or the later row could become unreachable.
        if (row.name == name && matches) {
            cmd_printf(row.message, row.value);
            row.set(row.value);
            return CMD_OK;
        }
    }
    return CMD_USAGE_ERROR;
}

// One named scale or layout of "copy resize".
struct resize_row {
    std::string_view keyword;
    // Tells the copier which layout or pair of papers is meant; the percentage in the message is
    // only text.
    std::uint8_t code;
    // Printed as a format without arguments, hence the doubled percent signs.
    const char *message;
};

// No keyword here is the beginning of another, so the order of the rows doesn't matter. Keep it so
// when adding one, since the search takes the first match.
constexpr resize_row resizes[] = {
    {"1up", copy_resize_none, "copy 1 up Letter\n"},
    {"2up", copy_resize_2up, "copy 2 up\n"},
    {"4up", copy_resize_4up, "copy 4 up\n"},
    {"a5-a4", copy_a5_to_a4, "copy A5 to A4 (141%%)\n"},
    {"a5-b5", copy_a5_to_b5, "copy A5 to b5 (122%%)\n"},
    {"b5-a4", copy_b5_to_a4, "copy b5 to a4 (115%%)\n"},
    {"ltr-a4", copy_letter_to_a4, "copy Letter to A4 (97%%)\n"},
    {"a4-ltr", copy_a4_to_letter, "copy A4 to Letter (94%%)\n"},
    {"a4-b5", copy_a4_to_b5, "copy A4 to B5 (86%%)\n"},
    {"b5-a5", copy_b5_to_a5, "copy B5 to A5 (81%%)\n"},
    {"a4-a5", copy_a4_to_a5, "copy A4 to A5 (70%%)\n"},
    {"lgl-ltr", copy_legal_to_letter, "copy Legal to Letter (78%%)\n"},
    {"lgl-a4", copy_legal_to_a4, "copy Legal to A4 (83%%)\n"},
    {"full", copy_full_page, "copy full page (91%%)\n"},
    {"clone2x2", copy_resize_clone_2x2, "clone2X2 (50%%)\n"},
    {"clone3x3", copy_resize_clone_3x3, "e_CLONE_3X3 (33%%)\n"},
    {"clone4x4", copy_resize_clone_4x4, "e_CLONE_4X4 (25%%)\n"},
};

// Tries the word as a keyword first and as a percentage after that. "a4-a5" finds its row and
// stores that code; "120" matches no row and is stored as a custom scale of 120 percent if the
// setter accepts it.
int set_resize(int argc, char **argv)
{
    cmd_printf("copyapp_cmd_resize_cb\n");
    if (argc != 2)
        return CMD_USAGE_ERROR;
    const std::string_view word{argv[1]};
    for (const resize_row &row : resizes) {
        if (word.starts_with(row.keyword)) {
            cmd_printf(row.message);
            copyapp_nvram_set_resize(row.code, unscaled);  // the code has its own scale
            return CMD_OK;
        }
    }
    std::uint32_t percentage;
    if (str_to_u32(argv[1], &percentage) != 0) {
        cmd_printf("bad scale integer \"%s\"\n", argv[1]);
        return CMD_USAGE_ERROR;
    }
    // The range is checked by the setter, not here: false means that the percentage was refused,
    // and the message then shows the limits.
    if (!copyapp_nvram_set_resize(copy_resize_custom, percentage)) {
        cmd_printf("scale out of range %d..%d\n", copy_min_percentage, copy_max_percentage);
        return CMD_USAGE_ERROR;
    }
    cmd_printf("copy resize set to %ld\n", percentage);
    return CMD_OK;
}

// Takes no notice of its arguments: whatever number is typed, the usual tray is stored.
int set_input_tray(int, char **)
{
    cmd_printf("Setting input tray to 1\n");
    copyapp_nvram_set_tray(copy_usual_tray);
    return CMD_OK;
}

// Prints the settings as "name = value" lines. Part of them comes from the list in
// copy_settings.def, which is expanded here with the two macros.
void copyapp_print_copy_config(const CopyConf &conf)
{
// Each numeric entry of the list becomes one cmd_printf(), with the field's own name as its label.
// The setter and the limits aren't needed for printing. The braces make a field that doesn't
// surely fit 32 unsigned bits a compile error.
#define COPY_SETTING(setter, field, least, most)                                                   \
    cmd_printf("%s = %ld\n", #field, std::uint32_t{conf.field});
// A paper field is shown by the name of its size instead of its number.
#define COPY_PAPER(setter, field) cmd_printf("%s = %s\n", #field, media_size_name(conf.field));
#include "common/copy/settings/copy_settings.def"
    cmd_printf("resize = %d, %ld%%\n", conf.resize, conf.resize_percentage);
    cmd_printf("orientation = %d\n", conf.orientation_2up);
    cmd_printf("tint = %ld %ld %ld\n", conf.tint_red, conf.tint_green, conf.tint_blue);
    cmd_printf("region = %ld %ld %ld %ld\n", conf.region.x, conf.region.y, conf.region.width,
               conf.region.height);
}

// Without a word it prints the saved settings; with "reset" it replaces them.
int show_settings(int argc, char **argv)
{
    if (argc == 1) {
        copyapp_print_copy_config(copyapp_nvram_get_saved_copy_conf());
        return CMD_OK;
    }
    // The count is tested first, so argv[1] is read only when it exists. Longer words such as
    // "resets" are accepted too.
    if (argc != 2 || !std::string_view{argv[1]}.starts_with("reset"))
        return CMD_USAGE_ERROR;
    // Writes a complete set of fresh settings over the saved one, so nothing set before survives,
    // the region and the tint included.
    copyapp_nvram_set_copy_conf(copyapp_init_settings());
    cmd_printf("Set copy settings to factory defaults.\n");
    return CMD_OK;
}

// --- jobs

int start_job(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // False means that no job was started; the console then gets a reason and an error instead of
    // a usage text.
    if (!copyapp_start_job()) {
        cmd_printf("the scanner is busy or offline\n");
        return CMD_ERROR;
    }
    cmd_printf("copy job started \n");
    return CMD_OK;
}

// Links a word to the answer that a waiting copy gets. The table serves "copy next" as well as
// "copy id next".
struct answer_row {
    std::string_view name;
    copy_answer answer;
};
constexpr answer_row answers[] = {
    {"next", copy_answer_next}, {"finish", copy_answer_finish}, {"cancel", copy_answer_cancel}};

// The command's own name is the answer: "copy finish" looks up "finish". Words after it are
// ignored.
int answer(int, char **argv)
{
    copyapp_copy_input(row_of(answers, argv).answer);
    return CMD_OK;
}

// Starts an ID copy with "job", or passes one of the answers on to it. The answers go through
// copyapp_id_copy_input(), apart from those of a plain copy.
int copy_id(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    const std::string_view word{argv[1]};
    if (word.starts_with("job"))
        return copyapp_id_copy_start_job() ? CMD_OK : CMD_ERROR;
    for (const answer_row &row : answers) {
        // Matches by the beginning of the word, unlike answer(), which needs the exact name.
        if (word.starts_with(row.name)) {
            copyapp_id_copy_input(row.answer);
            return CMD_OK;
        }
    }
    return CMD_USAGE_ERROR;
}

// With a time, the first word isn't looked at: also "stop 10" starts.
int copy_continuously(int argc, char **argv)
{
    if (argc == 3) {
        std::uint32_t minutes;
        // The time is checked before anything starts, so a bad number leaves a running series as
        // it is.
        if (str_to_u32(argv[2], &minutes) != 0) {
            cmd_printf("bad time integer \"%s\"\n", argv[2]);
            return CMD_USAGE_ERROR;
        }
        cmd_printf("  continuous copy will be automatically stopped in %d minutes.\n", minutes);
        // Starting again while copies are running is allowed: it sets the new time and restarts
        // the clock.
        copy_continuous_start(minutes);
        return CMD_OK;
    }
    const std::string_view word{argc == 2 ? argv[1] : ""};
    // Prefixes again: "started" starts and "stopped" stops.
    if (word.starts_with("start")) {
        cmd_printf("starting continuous copy...\n");
        copy_continuous_start();
    } else if (word.starts_with("stop")) {
        cmd_printf("stopping continuous copy...\n");
        copy_continuous_stop();
    } else {
        return CMD_USAGE_ERROR;
    }
    return CMD_OK;
}

// Wraps a handler so that its result is also reported to the console. The handler is a template
// argument, so each one gets a plain function of its own that fits into the table, and the
// handlers can simply return their code.
template <cmd_handler handler>
int with_result(int argc, char **argv)
{
    return copyapp_cmd_result(handler(argc, argv));
}

// clang-format off
constexpr cmd_definition commands[] = {
    {"copy", nullptr, nullptr, nullptr, nullptr},
    {"copy job", "Start the copy job", nullptr, nullptr, with_result<start_job>},
    {"copy background", "change copy background", "<background integer>",
     "background level is an integer (check whether its in valid range)", with_result<set_level>},
    {"copy brightness", "change copy brightness", "<brightness integer>",
     "brightness level is an integer (check whether its in valid range)", with_result<set_level>},
    {"copy cancel", "Cancel the copy Job", nullptr, nullptr, with_result<answer>},
    {"copy finish", "Use to finish a 2up or 4up multi-scan copy pre,maturly.", nullptr, nullptr, with_result<answer>},
    {"copy collate", "enable/disable copy collation", "on|off", nullptr, with_result<set_choice>},
    {"copy poster", "enable/disable copy poster", "on|off", nullptr, with_result<set_choice>},
    {"copy color", "", "yes|no\n    Set color/mono for subsequent copies. yes=color, no=mono", nullptr,
     with_result<set_choice>},
    {"copy continuous", "",
     "start|stop [time in minutes]\n"
     "   Start or Stop continuous copy.\n"
     "   A continuous copy will run until stopped or time has expired.", "", with_result<copy_continuously>},
    {"copy contrast", "change copy contrast", "<contrast integer>",
     "contrast level is an integer (check whether its in valid range)", with_result<set_level>},
    {"copy id", "start copy id job",
     "cancel|finish|job|next\n"
     "         job = start the ID copy job, scan first ID from flatbed.\n"
     "         next = scan 'next' ID from flatbed.\n"
     "         finish = combine all the ID copies into one page and print.\n"
     "         cancel = stop copy ID job.", nullptr, with_result<copy_id>},
    {"copy inputtray", "set input tray for copy", "<tray number>\n", nullptr, with_result<set_input_tray>},
    {"copy next", "Use to scan subsequent documents when executing a multi-scan copy such as 2up or 4up.",
     nullptr, nullptr, with_result<answer>},
    {"copy numcopies", "used to specify number of copies", "<no of copies>",
     "Set the number of output documents per one input document.", with_result<set_num_copies>},
    {"copy nvram", "display the current copy attributes saved in nvram", "[reset]", nullptr,
     with_result<show_settings>},
    {"copy orient", "set copy image orientation",
     "landscape|portrait\n   Set the orientatin for all subsequent input documents.", nullptr,
     with_result<set_choice>},
    {"copy papersize", "set copy paper size", "A4|letter|legal|B5|A5|\n", nullptr, with_result<set_choice>},
    {"copy pduplex", "enable or disable printing duplex", "on|off", nullptr, with_result<set_choice>},
    {"copy printqual", "set print quality for the copy job", "draft|normal|better|best", "",
     with_result<set_choice>},
    {"copy quality", "set quality for the copy job", "draft|film|picture|mixed|text|faxtext|faxmixed", "",
     with_result<set_choice>},
    {"copy resize", "",
     "1up|2up|4up|a4-ltr|ltr-a4|lgl-ltr|lgl-a4|full|<scale factor>\n"
     "   Set the size for subsequent copies ('scale factor' is interpreted as %).\n"
     "    2up is used to place 2 scanned documents on one printed page.\n"
     "      Use copy orient to set the proper orientation for all input documents.\n"
     "      Use copy next to begin scanning subsequent documents.\n"
     "    4up is used to place 4 scanned documents on one printed page.\n"
     "      Use copy orient to set the proper orientation for all input documents.\n"
     "      Use copy next to begin scanning subsequent documents.", "", with_result<set_resize>},
    {"copy sduplex", "enable or disable scan duplex", "on|off", nullptr, with_result<set_choice>},
    {"copy sharpness", "change copy sharpness", "<sharpess integer>",
     "sharpness level is an integer (check whether its in valid range)", with_result<set_level>},
    {"copy tint", "adjust copy color balance", "<r adj> <g adj> <b adj>",
     " r, g, and b adj increase(+) or reduce(-) color", with_result<set_tint>},
    {"copy region", "Set rectangle scan region for copy", "x y width height", nullptr, with_result<set_region>},
    {"copy log", "set the copy log level", "<log level>\n",
     "<log level> options are 0,1,2,3. Verbosity increases as log level increases", with_result<set_log_level>},
};
// clang-format on

}  // namespace

// Makes the commands known to the console. The table is static, so its rows stay valid after this
// call. A new command needs a row there, and also one in levels, choices or answers if its handler
// looks up the name.
void copyappcmd_init()
{
    cmd_register_all(commands);
}
