// var_commands.cpp: "scan var", "scan set" and "scan start": settings made by hand, and a scan with
// them. Its rows go to the pipeline's debug taps at most, since no client asked for it.
#include <algorithm>
#include <array>
#include <iterator>
#include <span>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"

namespace {

// The settings that the commands here work on. "scan var new" makes them, "scan var pop" or the
// next "new" deletes them, and "scan start" lends them to the scan task. They stay after the scan
// and can be changed and scanned again.
struct {
    scanvar *g_scanvar;
    std::uint32_t task_id;  // of the scan that uses it, or 0
} active;

// Returns whether the scan task still has the settings, and tells the user so.
bool report_if_in_use()
{
    // An unknown status means that the scan task no longer knows the number, so the settings are
    // free again. A task_id of 0 is never looked up.
    if (!active.g_scanvar || active.task_id == 0 ||
        scan_task_queue_status(active.task_id) == scan_request_status::unknown)
        return false;
    cmd_printf("The active scanvar is being scanned.\n");
    return true;
}

// The caller passes its name, since __func__ would give log_words here.
void log_words(const char *who, int argc, char **argv)
{
    scanlog_print2("%s argc=%d\n", who, argc);
    for (int i = 0; i < argc; ++i)
        scanlog_print2("%s i=%d argv=%s\n", who, i, argv[i]);
}

// --- scan var

struct constructor {
    std::string_view kind;
    scanvar *(*make)();
};

// The first word after "scan var new" selects a purpose, the second one of its kinds. usage is
// printed when the second doesn't fit.
struct scan_purpose {
    std::string_view name;
    const char *usage;
    std::array<constructor, 5> kinds;  // those left over are empty
};

constexpr scan_purpose purposes[] = {
    {"copy",
     "usage: scan var new copy [draft|text|mixed|film|picture]\n",
     {{{"draft", scanplat_new_mono_copy_draft_scanvar},
       {"text", scanplat_new_mono_copy_text_scanvar},
       {"mixed", scanplat_new_mono_copy_mixed_scanvar},
       {"film", scanplat_new_mono_copy_film_scanvar},
       {"picture", scanplat_new_mono_copy_picture_scanvar}}}},
    {"colorcopy",
     "usage: scan var new colorcopy [draft|text|mixed|film|picture]\n",
     {{{"draft", scanplat_new_color_copy_draft_scanvar},
       {"text", scanplat_new_color_copy_text_scanvar},
       {"mixed", scanplat_new_color_copy_mixed_scanvar},
       {"film", scanplat_new_color_copy_film_scanvar},
       {"picture", scanplat_new_color_copy_picture_scanvar}}}},
    {"scan",
     "usage: scan var new scan [mono|color]\n",
     {{{"color", scanplat_new_color_scan_scanvar}, {"mono", scanplat_new_mono_scan_scanvar}}}},
    {"fax",
     "usage: scan var new fax [mixed|text]\n",
     {{{"mixed", scanplat_new_fax_mixed_scanvar}, {"text", scanplat_new_fax_text_scanvar}}}},
};

int scan_cmd_var_new_cb(int argc, char **argv)
{
    // Settings that the scan task still reads must not be deleted, so this check comes before
    // everything else.
    if (report_if_in_use())
        return CMD_ERROR;
    if (active.g_scanvar) {
        cmd_printf("Deleting existing scanvar %p\n", active.g_scanvar);
        // The old settings go before the words are checked, so they are gone even when the command
        // ends in a usage message.
        scanvar_delete(active.g_scanvar);
    }
    log_words("scan_cmd_var_new_cb", argc, argv);
    // argv[0] is the command's own word: "scan var new copy text" arrives as 3 words with "copy"
    // in argv[1]. Any other count is treated like an unknown purpose.
    auto purpose =
        argc == 3 ? std::ranges::find(purposes, argv[1], &scan_purpose::name) : std::end(purposes);
    if (purpose == std::end(purposes)) {
        cmd_printf("usage: scan var new [copy|colorcopy|scan|fax]\n");
        return CMD_ERROR;
    }
    auto kind = std::ranges::find(purpose->kinds, argv[2], &constructor::kind);
    // A slot left over has an empty kind and no make, so an empty word can match it. The second
    // test keeps that from calling a null pointer.
    if (kind == purpose->kinds.end() || !kind->make) {
        cmd_printf("%s", purpose->usage);
        return CMD_ERROR;
    }
    active.g_scanvar = kind->make();
    // Null stays in active then, and set, print, pop and start answer that there is no active
    // scanvar.
    if (!active.g_scanvar) {
        cmd_printf("failed to get scanvar memory\n");
        return CMD_ERROR;
    }
    return CMD_OK;
}

int scan_cmd_var_pop_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    if (!active.g_scanvar) {
        cmd_printf("No active scanvar. Pop ignored.\n");
        return CMD_ERROR;
    }
    // Refused during a scan, which still works with the settings.
    if (report_if_in_use())
        return CMD_ERROR;
    scanvar_delete(active.g_scanvar);
    return CMD_OK;
}

int scan_cmd_var_print_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    if (!active.g_scanvar) {
        cmd_printf("No active scanvar. Print ignored.\n");
        return CMD_ERROR;
    }
    // Allowed during a scan too, as nothing is deleted or set here.
    scanvar_print(*active.g_scanvar);
    scanvar_siq_print(*active.g_scanvar);
    return CMD_OK;
}

int scan_cmd_var_dump_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    scanvar_print_stack();
    return CMD_OK;
}

// --- scan set

constexpr char set_cb[] = "scan_cmd_set_cb";
// The largest number that fits in 8 bits, and the limit for copybrightness and clipping.
constexpr std::uint32_t highest_level = 255;

using numbers = std::span<const std::uint32_t>;

// Prints the failure, if there is one.
int report(SCANERR scerr, const char *text)
{
    if (scerr == SCANERR_NONE)
        return CMD_OK;
    // text is a format and must take a %s and a %d, in this order.
    cmd_printf(text, set_cb, scerr);
    return CMD_ERROR;
}

// Keeps the 32 bits: 4294967291 becomes -5.
std::int32_t as_signed(std::uint32_t number)
{
    return static_cast<std::int32_t>(number);
}

int set_scale(scanvar &sv, numbers n)
{
    // "scan set scale 1 2 3 4" scales x by 1/2 and y by 3/4.
    cmd_printf("setting scale to x=%lu/%lu y=%lu/%lu\n", n[0], n[1], n[2], n[3]);
    scanvar_set_xyscale(sv,
                        {{as_signed(n[0]), as_signed(n[1])}, {as_signed(n[2]), as_signed(n[3])}});
    return CMD_OK;
}

int set_area(scanvar &sv, numbers n)
{
    SCANERR scerr =
        scanvar_set_area(sv, {as_signed(n[0]), as_signed(n[1]), as_signed(n[2]), as_signed(n[3])});
    if (scerr != SCANERR_NONE)
        return report(scerr, "%s scanvar_set_area failed scerr=%d\n");
    // Printed after the area was accepted, whereas dpi and bpp announce the number before they try
    // it.
    cmd_printf("scan area set to %lu %lu %lu %lu\n", n[0], n[1], n[2], n[3]);
    return CMD_OK;
}

int set_picout(scanvar &sv, numbers n)
{
    return report(scanvar_set_pic_bpp(sv, as_signed(n[0])),
                  "%s scanvar_set_pic_bpp failed scerr=%d\n");
}

int set_dpi(scanvar &sv, numbers n)
{
    cmd_printf("setting DPI to %lu\n", n[0]);
    return report(scanvar_set_dpi(sv, n[0]), "%s scanvar_set_dpi failed scerr=%d\n");
}

int set_bpp(scanvar &sv, numbers n)
{
    cmd_printf("setting bpp to %lu\n", n[0]);
    return report(scanvar_set_bpp(sv, as_signed(n[0])), "%s scanvar_set_bpp failed scerr=%d\n");
}

int set_gamma(scanvar &sv, numbers n)
{
    return report(scanvar_set_gamma(sv, as_signed(n[0])), "%s scanvar_set_gamma failed scerr=%d\n");
}

int set_contrast(scanvar &sv, numbers n)
{
    return report(scanvar_set_contrast(sv, as_signed(n[0])),
                  "%s scanvar_set_contrast failed scerr=%d\n");
}

// Clip levels that are refused are reported like this, too.
constexpr char brightness_failed[] = "%s scanvar_set_brightness failed scerr=%d\n";

int set_brightness(scanvar &sv, numbers n)
{
    return report(scanvar_set_brightness(sv, as_signed(n[0])), brightness_failed);
}

int set_sharpness(scanvar &sv, numbers n)
{
    return report(scanvar_set_sharpness(sv, as_signed(n[0])),
                  "%s scanvar_set_sharpness failed scerr=%d\n");
}

int set_copy_brightness(scanvar &sv, numbers n)
{
    // Checked before the cast to 8 bits, which would turn 300 into 44.
    if (n[0] > highest_level)
        return CMD_ERROR;
    return report(scanvar_set_copy_brightness(sv, static_cast<std::uint8_t>(n[0])),
                  brightness_failed);
}

int set_clipping(scanvar &sv, numbers n)
{
    // Both levels are checked before either is set, and a level over 255 gives CMD_ERROR without a
    // message.
    if (n[0] > highest_level || n[1] > highest_level)
        return CMD_ERROR;
    return report(scanvar_set_black_white_clip_all(sv, static_cast<std::uint16_t>(n[0]),
                                                   static_cast<std::uint16_t>(n[1])),
                  brightness_failed);
}

// A keyword followed by count numbers. count can be 4 at most, the size of the array in
// set_numbers(), and set should read no more than count values: the span has 4, with zeros after
// the parsed ones.
struct number_setting {
    std::string_view keyword;
    int count;
    // Null for the settings that refuse a bad word without a message.
    const char *bad_number;  // printed with the word
    int (*set)(scanvar &sv, numbers values);
};

constexpr char bad_integer[] = "scan: bad integer \"%s\"\n";

constexpr number_setting number_settings[] = {
    {"scale", 4, bad_integer, set_scale},   {"area", 4, bad_integer, set_area},
    {"picout", 1, nullptr, set_picout},     {"dpi", 1, nullptr, set_dpi},
    {"bpp", 1, nullptr, set_bpp},           {"gamma", 1, nullptr, set_gamma},
    {"contrast", 1, nullptr, set_contrast}, {"brightness", 1, nullptr, set_brightness},
    {"sharpen", 1, nullptr, set_sharpness}, {"copybrightness", 1, nullptr, set_copy_brightness},
    {"clipping", 2, nullptr, set_clipping},
};

// The value is a template argument, so that each row of word_settings can hold a plain function
// that needs just the scanvar. set_scaler and set_source work the same way.
template <scan_pieout format>
void set_pieout(scanvar &sv)
{
    scanvar_set_pieout(sv, format);
}

template <std::int32_t mode>
void set_scaler(scanvar &sv)
{
    scanvar_set_xy_scaler_mode(sv, mode);
}

template <scan_doc_src source>
void set_source(scanvar &sv)
{
    scanvar_set_document_source(sv, source);
}

struct word_setting {
    std::string_view keyword, word;
    const char *message;
    void (*set)(scanvar &sv);
};

// "scale" is in number_settings, too; the number of words after it decides which table is used.
constexpr word_setting word_settings[] = {
    {"scale", "linear", "setting xy scaler mode to linear\n", set_scaler<PIE_XY_SCALER_LINEAR>},
    {"scale", "rapr", "setting xy scaler mode to rapr\n", set_scaler<PIE_XY_SCALER_RAPR>},
    {"pieout", "xrgb", "setting pie output to xrgb\n", set_pieout<PIE_PIXEL_XRGB>},
    {"pieout", "plane", "setting pie output to planar\n", set_pieout<PIE_PIXEL_PLANE>},
    {"pieout", "mono", "setting pie output to mono\n", set_pieout<PIE_PIXEL_MONO>},
    {"pieout", "rgbx", "setting pie output to rgbx\n", set_pieout<PIE_PIXEL_RGBX>},
    {"docsrc", "flatbed", "doc source set to flatbed\n", set_source<SCAN_DOC_FLATBED>},
    {"docsrc", "adf", "doc source set to adf\n", set_source<SCAN_DOC_ADF>},
    {"docsrc", "adfduplex", "doc source set to adfduplex\n", set_source<SCAN_DOC_ADF_DUPLEX>},
};

// An unknown word is an error after "scale" alone.
int set_word(scanvar &sv, std::string_view keyword, const char *word)
{
    for (const word_setting &setting : word_settings) {
        if (setting.keyword == keyword && setting.word == word) {
            cmd_printf("%s", setting.message);
            setting.set(sv);
            return CMD_OK;
        }
    }
    // Only docsrc names the unknown word; for pieout it is ignored without a message.
    if (keyword == "docsrc")
        cmd_printf("unknown document source \"%s\"\n", word);
    return keyword == "scale" ? CMD_ERROR : CMD_OK;
}

int set_numbers(scanvar &sv, const number_setting &setting, char **words)
{
    // All words are converted before set is called, so one bad word leaves the settings as they
    // were.
    std::array<std::uint32_t, 4> values{};
    for (int i = 0; i < setting.count; ++i) {
        if (str_to_u32(words[i], &values[static_cast<std::size_t>(i)]) != 0) {
            if (setting.bad_number)
                cmd_printf(setting.bad_number, words[i]);
            return CMD_ERROR;
        }
    }
    return setting.set(sv, values);
}

int scan_cmd_set_cb(int argc, char **argv)
{
    log_words(set_cb, argc, argv);
    if (!active.g_scanvar) {
        cmd_printf("No active scanvar; use \"scan var new\" first.\n");
        return CMD_ERROR;
    }
    if (argc <= 1 || report_if_in_use())
        return CMD_ERROR;
    std::string_view keyword = argv[1];
    // 0 for a keyword alone, which no row accepts.
    int num_values = argc - 2;
    // "scale 1 2 3 4" is settled here. "scale linear" has one value where the row wants 4, so it
    // falls through to set_word(), and "scale 1 2" fits neither and ends in CMD_ERROR.
    for (const number_setting &setting : number_settings) {
        if (setting.keyword == keyword && setting.count == num_values)
            return set_numbers(*active.g_scanvar, setting, argv + 2);
    }
    bool takes_numbers = std::ranges::find(number_settings, keyword, &number_setting::keyword) !=
                         std::end(number_settings);
    bool takes_word = std::ranges::find(word_settings, keyword, &word_setting::keyword) !=
                      std::end(word_settings);
    if (takes_word && num_values == 1)
        return set_word(*active.g_scanvar, keyword, argv[2]);
    // The wrong number of values is an error. An unknown keyword is ignored.
    return takes_numbers || takes_word ? CMD_ERROR : CMD_OK;
}

// --- scan start

int scan_cmd_start_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    if (!active.g_scanvar) {
        cmd_printf("No active scanvar. Start ignored.\n");
        return CMD_ERROR;
    }
    // active holds one task_id, so a second start has to wait until the first scan is over.
    if (report_if_in_use())
        return CMD_ERROR;
    // scantask_scan_start() fills in the number by which report_if_in_use() finds the scan later.
    // After a failure, 0 unlocks the settings again.
    if (scantask_scan_start(active.g_scanvar, active.task_id) != SCANERR_NONE)
        active.task_id = 0;
    return CMD_OK;
}

// "scan var" has no callback and only groups the four commands below it.
constexpr cmd_definition commands[] = {
    {"scan start", "start a scan with your current scanvar settings", nullptr, nullptr,
     scan_cmd_start_cb},
    {"scan set", nullptr, nullptr, nullptr, scan_cmd_set_cb},
    {"scan var", nullptr, nullptr, nullptr, nullptr},
    {"scan var pop", "deletes the current active scanvar", nullptr, nullptr, scan_cmd_var_pop_cb},
    {"scan var dump", "dumps the scanvar stack", nullptr, nullptr, scan_cmd_var_dump_cb},
    {"scan var print", "prints information about the active scanvar", nullptr, nullptr,
     scan_cmd_var_print_cb},
    {"scan var new", nullptr, nullptr, nullptr, scan_cmd_var_new_cb},
};

}  // namespace

void scan_var_commands_init()
{
    cmd_register_all(commands);
}
