/*
 * Ties each name that an image-quality file may use to a number, to the code that puts its value
 * into a scanvar, and to the code that prints it back. Rows made by setting() borrow apply and
 * print from a kind, while rows made by request() bring a function that checks the value and hands
 * it to a scanvar setter. The parser looks a row up by name and keeps only its number in the
 * entry, so the number is the link from a parsed value back to its row. The table is constant and
 * is searched from the top.
 */
#include "common/scan/quality/siq_keywords.h"

#include <algorithm>
#include <bit>

#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/siq.h"
#include "common/scan/quality/siq_kinds.h"
#include "common/scan/quality/tables.h"
#include "common/scan/settings/scanvar_settings.h"

namespace {

using namespace siq_kinds;

// --- kinds that few settings have

// Values of the filter's settings, in the order of their codes.
constexpr std::array radii{10, 15, 20};
// The position of a value matters, so adding or moving one changes what the others stand for. The
// same number can have another position elsewhere: 500 is second here and first in scales_20. The
// lists also differ in what they take: 125 is missing from scales_15, 1000 from scales_20, and 0
// from this one.
constexpr std::array scales_10{1000, 500, 250, 125};
constexpr std::array scales_15{1000, 500, 250, 0};
constexpr std::array scales_20{500, 250, 125, 0};
constexpr std::array output_scales{16, 32, 64, 128};

// Takes 1, 2 and 4 and refuses the rest, such as 0, 3 and 8. The reference would let a check
// change the value, but this one leaves it as it is.
constexpr bool is_halftone_depth(std::int32_t &value)
{
    return value == 1 || value == 2 || value == 4;
}

// An integer from 4 to 7 that has a separate flag in the scanvar to say that it was set. The kind
// keeps the print of integer and replaces only apply.
struct halftone_shift : integer<&scanvar::hp_alg_shift, between<4, 7>> {
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        // The base does the check and the store, and its result decides about the flag. A refused
        // value leaves hp_alg_shift_valid as it was, so a shift taken earlier stays valid.
        bool taken = integer::apply(self, entry, sv);
        if (taken)
            sv.hp_alg_shift_valid = true;
        return taken;
    }
};

// An integer that must fit into a field of the given number of bits. The range is tested here, so
// the base gets any as its check. The table uses widths of 1, 4 and 8, which allow 0 to 1, 0 to 15
// and 0 to 255.
template <auto field, int width>
struct bits : integer<field, any> {
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        const std::int32_t *number = entry.number();
        // Shifting out the allowed bits leaves zero only if the value fits. With a width of 4, 15
        // >> 4 is 0 and passes, while 16 >> 4 is 1 and is refused. The cast makes negative numbers
        // large, so that they fail as well: -1 becomes 4294967295, which leaves 268435455. The
        // width has to stay below 32, as a longer shift is undefined.
        if (!number || static_cast<std::uint32_t>(*number) >> width != 0) {
            // A string or a list has no number to show, so the log gives 0 for it.
            scanlog_print1("ignoring bad %s; found value of %ld for %d-bit value\n", self.name,
                           number ? *number : 0, width);
            return false;
        }
        return integer<field, any>::apply(self, entry, sv);
    }
};

// --- settings for one scan

constexpr char who[] = "scanvar_siq_merge_user_setting";

// An integer that the setter takes or refuses. That fails nothing.
SCANERR try_setting(const siq_entry &entry, const char *name, auto setter)
{
    const std::int32_t *value = entry.number();
    // The test for null comes first, so the setter isn't called for a string or a list. taken is
    // true only if the setter itself reports success.
    bool taken = value && setter(*value) == SCANERR_NONE;
    // Both formats get the same three arguments, so a change to one must keep to them. A value
    // that isn't an integer shows as 0: bpp = "x" is logged as an ignored bpp=0.
    scanlog_print1(taken ? "%s overriding %s=%d\n" : "%s ignoring invalid %s=%d\n", who, name,
                   value ? *value : 0);
    // The same result whether the value was taken or not, so only the log tells the two apart.
    return SCANERR_NONE;
}

// Four integers.
SCANERR set_four(const siq_entry &entry, const char *refused, auto setter)
{
    const auto *list = entry.list();
    // The size is tested before the four elements are read, because operator[] doesn't check its
    // index. A number or a string is turned away here too, since list() gives null for them.
    if (!list || list->size() != 4) {
        // The text has to take a string and two integers, in this order: who, the wanted count and
        // the found count. A value that isn't a list counts as 0 entries, so it logs the same as {
        // }.
        scanlog_print1(refused, who, 4, list ? static_cast<int>(list->size()) : 0);
        return SCANERR_INVALID_PARAM;
    }
    // The setter's own error goes back to the caller. That is the difference from try_setting,
    // which swallows it.
    return setter((*list)[0], (*list)[1], (*list)[2], (*list)[3]);
}

// A string or a list gives an error here, and so does a number that the setter refuses. Nothing is
// logged in this function.
SCANERR set_dpi(const siq_entry &entry, scanvar &sv)
{
    const std::int32_t *dpi = entry.number();
    // No range is tested before the cast, so the setter gets a negative number as a large one: -1
    // arrives as 4294967295.
    return dpi ? scanvar_set_dpi(sv, static_cast<std::uint32_t>(*dpi)) : SCANERR_INVALID_PARAM;
}

// Takes two fractions as numerator and denominator, first x, then y. For example, { 1, 2, 1, 1 }
// gives 1/2 for x and 1/1 for y.
SCANERR set_scale(const siq_entry &entry, scanvar &sv)
{
    return set_four(entry, "%s ignoring bad user scale; want %d entries, found %d entries\n",
                    [&](int x_numer, int x_denom, int y_numer, int y_denom) {
                        // One test for all four: if the smallest is above zero, the others are
                        // too. It keeps out zero denominators as well as zero or negative scales.
                        // { 1, 2, 0, 1 } has 0 as its smallest and is refused before the scanvar
                        // is touched.
                        if (std::min({x_numer, x_denom, y_numer, y_denom}) <= 0)
                            return SCANERR_INVALID_PARAM;
                        return scanvar_set_xyscale(sv, {{x_numer, x_denom}, {y_numer, y_denom}});
                    });
}

// The order is x, y, width, height. Only the count is tested here; the numbers go on unchanged,
// and what scanvar_set_area says about them is the result.
SCANERR set_area(const siq_entry &entry, scanvar &sv)
{
    return set_four(entry, "%s ignoring bad user area ; want %d entries, found %d entries\n",
                    [&](int x, int y, int width, int height) {
                        return scanvar_set_area(sv, {x, y, width, height});
                    });
}

SCANERR set_capture_cal(const siq_entry &entry, scanvar &sv)
{
    const std::int32_t *on = entry.number();
    // Other integers are refused, not read as true: 2 leaves the setting alone, as a string or a
    // list does. The null test must stand first, since the rest reads through the pointer.
    if (on && (*on == 0 || *on == 1))
        scanvar_set_capture_cal(sv, *on);
    else
        scanlog_print1("%s ignoring bad integer for capture_cal (want 0,1)\n", who);
    // A bad value is only logged, so it doesn't fail the request.
    return SCANERR_NONE;
}

SCANERR set_pieout(const siq_entry &entry, scanvar &sv)
{
    const std::int32_t *format = entry.number();
    // The two constants are the ends of the allowed range, so this relies on the order of the
    // formats in their enumeration. A format added outside these ends would be refused until the
    // test is changed. Like a bad capture_cal, a bad format is logged and doesn't count as an
    // error.
    if (!format || *format < PIE_PIXEL_XRGB || *format > PIE_PIXEL_RGB) {
        scanlog_print1("%s ignoring bad integer for pieout\n", who);
        return SCANERR_NONE;
    }
    scanlog_print1("%s overriding pieout=%d\n", who, *format);
    // The range test above has to come before this cast, so that no number from outside the two
    // ends gets into the scanvar.
    scanvar_set_pieout(sv, static_cast<scan_pieout>(*format));
    return SCANERR_NONE;
}

// Has no range of its own: the setter decides which depths it takes, and try_setting logs the
// outcome. The result is SCANERR_NONE even for a refused depth.
SCANERR set_bpp(const siq_entry &entry, scanvar &sv)
{
    return try_setting(entry, "bpp", [&](int value) { return scanvar_set_bpp(sv, value); });
}

SCANERR set_docsrc(const siq_entry &entry, scanvar &sv)
{
    return try_setting(entry, "docsrc", [&](int value) {
        // The setter takes an unsigned number, so a negative one reaches it as a large value. The
        // log line in try_setting still shows the number as the file has it.
        return scanvar_set_document_source(sv, static_cast<std::uint32_t>(value));
    });
}

// The name is looked up from the scanvar's id, not kept from a file that was read. The quotes make
// it a string token, should the output be parsed again.
void print_name(const siq_keyword &self, const scanvar &sv)
{
    siq_printf("%s = \"%s\"\n", self.name, scanvar_class_name(sv.id));
}

// Writes the four numbers in the order in which set_scale reads them, with braces and commas as
// the grammar wants them. A change to the order must be made in both.
void print_scale(const siq_keyword &self, const scanvar &sv)
{
    const auto &[x, y] = sv.scale;
    siq_printf("%s = { %d, %d, %d, %d }\n", self.name, x.numer, x.denom, y.numer, y.denom);
}

void print_area(const siq_keyword &self, const scanvar &sv)
{
    // The binding goes by position, so the members of user_area_hinch have to be declared as x, y,
    // width, height. That is also the order in which set_area takes them.
    const auto &[x, y, width, height] = sv.user_area_hinch;
    siq_printf("%s = { %d, %d, %d, %d }\n", self.name, x, y, width, height);
}

// Lets a request print a plain field the way the number kind does. Each field gives a function
// with the signature that request() wants, so such rows need no print function of their own.
template <auto field>
void print_field(const siq_keyword &self, const scanvar &sv)
{
    number<field>::print(self, sv);
}

// Asks scanvar_get_bpp, the counterpart of the setter in set_bpp, where print_field would read a
// field directly.
void print_bpp(const siq_keyword &self, const scanvar &sv)
{
    siq_printf("%s = %d\n", self.name, scanvar_get_bpp(sv));
}

// --- the table

struct remarks {
    // Text for a value that was taken. A row that doesn't name it has null, as the csc matrix rows
    // do, so whoever uses it has to allow for that.
    const char *taken = nullptr;
    // Text for a value that was refused, null in many rows. Some of these texts have conversions,
    // such as %ld, or %d twice for the wanted and the found count. They must match the arguments
    // that are passed where the text is printed, so a text can't simply be moved to a row of
    // another kind.
    const char *refused = nullptr;
    // Names the switch that a setting belongs to, or null if it has none. A row names just one:
    // the te_ rows point to mf_te_enable, and only the row of mf_te_enable points on to mf_enable.
    bool scanvar::*when = nullptr;  // siq_keyword::shown_when
};

// Builds a row from a kind, which needs a static apply and a static print with the signatures that
// siq_keyword has. Those two may be inherited, as bits and halftone_shift do with print.
template <typename Kind>
constexpr siq_keyword setting(const char *name, std::int32_t id, remarks notes = {})
{
    // Filled by position, so this order must follow the members of siq_keyword. notes.taken and
    // notes.refused are both const char *, and swapping them would compile without a word. The
    // request member isn't given and keeps its default.
    return {name, id, Kind::apply, Kind::print, notes.taken, notes.refused, notes.when};
}

// Builds a row for a value that goes through a scanvar setter. Its function returns a SCANERR,
// while the apply of a kind returns only whether the value was taken.
constexpr siq_keyword request(const char *name, std::int32_t id,
                              SCANERR (*set)(const siq_entry &, scanvar &),
                              void (*print)(const siq_keyword &, const scanvar &))
{
    // Only these four members are set, so apply, the two texts and shown_when keep their defaults.
    // The row for name goes further and has no request either, so code that walks the table must
    // look before it calls one of these.
    return {.name = name, .id = id, .print = print, .request = set};
}

// A setting's number only tells it from the others, and no file has it: a new setting takes any
// free one.
constexpr siq_keyword keywords[] = {
    {.name = "name", .id = siq_name_id, .print = print_name},
    request("dpi", 6001, set_dpi, print_field<&scanvar::dpi>),
    request("scale", 6002, set_scale, print_scale),
    request("area", 6003, set_area, print_area),
    request("capture_cal", 6004, set_capture_cal, print_field<&scanvar::capture_cal>),
    request("pieout", 6005, set_pieout, print_field<&scanvar::pieout>),
    request("bpp", 6006, set_bpp, print_bpp),
    request("docsrc", 6007, set_docsrc, print_field<&scanvar::doc_src>),
    setting<triple<&scanvar::cal_white_digital, &scanvar::cal_white_digital_valid>>(
        "cal_white_digital", 10, {.taken = "overriding cal white digital\n"}),
    setting<triple<&scanvar::cal_black_digital, &scanvar::cal_black_digital_valid>>(
        "cal_black_digital", 11, {.taken = "overriding cal black digital\n"}),
    setting<triple<&scanvar::cal_white_analog, &scanvar::cal_white_analog_valid>>(
        "cal_white_analog", 12, {.taken = "overriding cal white analog\n"}),
    setting<triple<&scanvar::cal_black_analog, &scanvar::cal_black_analog_valid>>(
        "cal_black_analog", 13, {.taken = "overriding cal black analog\n"}),
    setting<triple<&scanvar::cal_analog_offset, &scanvar::cal_analog_offset_valid>>(
        "cal_analog_offset", 14, {.taken = "overriding cal analog offset\n"}),
    setting<triple<&scanvar::cal_analog_gain, &scanvar::cal_analog_gain_valid>>(
        "cal_analog_gain", 15, {.taken = "overriding cal analog gain\n"}),
    setting<triple<&scanvar::cal_led_pwm, &scanvar::cal_led_pwm_valid>>(
        "cal_led_pwm", 16, {.taken = "overriding cal led pwm\n"}),
    setting<triple<&scanvar::cal_led_exp, &scanvar::cal_led_exp_valid>>(
        "cal_led_exp", 17, {.taken = "overriding cal led exp\n"}),
    setting<triple<&scanvar::white_clip, &scanvar::white_clip_valid>>(
        "white_clip", siq_white_clip, {.taken = "overriding white point\n"}),
    setting<triple<&scanvar::black_clip, &scanvar::black_clip_valid>>(
        "black_clip", siq_black_clip, {.taken = "overriding black point\n"}),
    setting<integer<&scanvar::gamma, between<10, 100>>>("gamma", siq_gamma,
                                                        {.taken = "overriding gamma\n"}),
    setting<integer<&scanvar::contrast, low_byte>>("contrast", siq_contrast,
                                                   {.taken = "overriding contrast\n"}),
    setting<integer<&scanvar::brightness, low_byte>>("brightness", siq_brightness,
                                                     {.taken = "overriding brightness\n"}),
    setting<integer<&scanvar::copy_brightness, between<1, 11>>>(
        "copy_brightness", siq_copy_brightness,
        {.taken = "overriding COPY brightness\n",
         .refused = "ignoring invalid copy brightness value %#lx (%d)\n"}),
    setting<integer<&scanvar::sharpness, low_byte>>("sharpness", siq_sharpness,
                                                    {.taken = "overriding sharpness\n"}),
    setting<triple<&scanvar::rgb_tint>>(
        "rgb_tint", 28,
        {.taken = "overriding rgb_tint\n", .refused = "ignoring invalid rgb_tint\n"}),
    setting<integer<&scanvar::sw_filter, between<SCAN_FILTER_NONE, SCAN_FILTER_AFTER_PIE>>>(
        "sw_filter", 80,
        {.taken = "overriding software filter\n", .refused = "ignoring invalid filter value\n"}),
    setting<flag<&scanvar::use_fw_margins>>("fw_margins", 90,
                                            {.taken = "overriding FW margins bool\n"}),
    setting<flag<&scanvar::pic_bdr_enable>>("pic_bdr_enable", 110,
                                            {.taken = "overriding PIC BDR bool\n"}),
    setting<table<&scanvar::pic_bdr_lut, &scanvar::pic_bdr_lut_valid, PIC_BDR_LUT_SIZE>>(
        "pic_bdr_lut", 111, {.taken = "overriding PIC BDR LUT\n"}),
    setting<flag<&scanvar::csc_enable>>("csc_enable", 330, {.taken = "overriding CSC bool\n"}),
    setting<table<&scanvar::csc_rgb_lut, &scanvar::csc_rgb_lut_valid, PIE_CSC_RGB_LUT_SIZE>>(
        "csc_rgb_lut", 331, {.taken = "overriding csc rgb lut\n", .when = &scanvar::csc_enable}),
    setting<fixed_list<&scanvar::csc_rgb_matrix>>("csc_rgb_matrix", 332,
                                                  {.when = &scanvar::csc_enable}),
    setting<fixed_list<&scanvar::csc_rgbycc_matrix>>("csc_rgbycc_matrix", 333,
                                                     {.when = &scanvar::csc_enable}),
    setting<fixed_list<&scanvar::csc_yccrgb_matrix>>("csc_yccrgb_matrix", 334,
                                                     {.when = &scanvar::csc_enable}),
    setting<flag<&scanvar::csc_rgbsrgb_bypass>>(
        "csc_rgbsrgb_bypass", 335,
        {.taken = "overriding CSC RGB-sRGB bypass\n", .when = &scanvar::csc_enable}),
    setting<flag<&scanvar::csc_rgbycc_bypass>>(
        "csc_rgbycc_bypass", 336,
        {.taken = "overriding CSC sRGB-YCC bypass\n", .when = &scanvar::csc_enable}),
    setting<flag<&scanvar::csc_yccrgb_bypass>>(
        "csc_yccrgb_bypass", 337,
        {.taken = "overriding CSC YCC-RGB bypass\n", .when = &scanvar::csc_enable}),
    setting<table<&scanvar::csc_r_lut, &scanvar::csc_r_lut_valid, PIE_CSC_RGB_LUT_SIZE>>(
        "csc_r_lut", 338, {.taken = "overriding csc red lut\n", .when = &scanvar::csc_enable}),
    setting<table<&scanvar::csc_g_lut, &scanvar::csc_g_lut_valid, PIE_CSC_RGB_LUT_SIZE>>(
        "csc_g_lut", 339, {.taken = "overriding csc green lut\n", .when = &scanvar::csc_enable}),
    setting<table<&scanvar::csc_b_lut, &scanvar::csc_b_lut_valid, PIE_CSC_RGB_LUT_SIZE>>(
        "csc_b_lut", 340, {.taken = "overriding csc blue lut\n", .when = &scanvar::csc_enable}),
    setting<flag<&scanvar::tcns_enable>>("tcns_enable", 640, {.taken = "overriding TCNS bool\n"}),
    setting<lane<&scanvar::tcns_lut, &scanvar::tcns_lut_valid, PIE_TCNS_LUT_SIZE, tones_y_bit>>(
        "tcns_lut_y", 641, {.taken = "overriding TCNS Y LUT\n", .when = &scanvar::tcns_enable}),
    setting<lane<&scanvar::tcns_lut, &scanvar::tcns_lut_valid, PIE_TCNS_LUT_SIZE, tones_cb_bit>>(
        "tcns_lut_cb", 642, {.taken = "overriding TCNS CB LUT\n", .when = &scanvar::tcns_enable}),
    setting<lane<&scanvar::tcns_lut, &scanvar::tcns_lut_valid, PIE_TCNS_LUT_SIZE, tones_cr_bit>>(
        "tcns_lut_cr", 643, {.taken = "overriding TCNS CR LUT\n", .when = &scanvar::tcns_enable}),
    setting<flag<&scanvar::cis_colorshift_enable>>("cis_colorshift_enable", 675,
                                                   {.taken = "overriding cis colorshift bool\n"}),
    setting<number<&scanvar::cis_colorshift_round_mode>>(
        "cis_colorshift_round_mode", 676,
        {.taken = "overriding cis_colorshift_round_mode\n",
         .when = &scanvar::cis_colorshift_enable}),
    setting<fixed_list<&scanvar::cis_colorshift_mmode>>(
        "cis_colorshift_mmode", 677,
        {.taken = "overriding cis_colorshift_mmode\n",
         .refused = "ignoring invalid CIS Colorshift Multiplier Mode\n",
         .when = &scanvar::cis_colorshift_enable}),
    setting<fixed_list<&scanvar::cis_colorshift_mult>>(
        "cis_colorshift_mult", 678,
        {.taken = "overriding cis_colorshift_mult\n",
         .refused = "ignoring invalid CIS Colorshift Multiplier Array\n",
         .when = &scanvar::cis_colorshift_enable}),
    setting<flag<&scanvar::mf_enable>>("mf_enable", 750, {.taken = "overriding MF bool\n"}),
    setting<lane<&scanvar::mf_ai_lut, &scanvar::mf_ai_lut_valid, PIE_FILTER_LUT_SIZE, gains_y_bit>>(
        "mf_ai_lut_y", 751, {.taken = "overriding MF AI LUT Y\n", .when = &scanvar::mf_enable}),
    setting<lane<&scanvar::mf_ai_lut, &scanvar::mf_ai_lut_valid, PIE_FILTER_LUT_SIZE,
                 gains_chroma_bit>>(
        "mf_ai_lut_cbcr", 752,
        {.taken = "overriding MF AI LUT CbCr\n", .when = &scanvar::mf_enable}),
    setting<coded<&scanvar::mf_y_radius, radii>>(
        "mf_y_radius", 753,
        {.taken = "overriding MF Y radius\n",
         .refused = "ignoring invalid MF Y radius value %ld\n",
         .when = &scanvar::mf_enable}),
    setting<coded<&scanvar::mf_cbcr_radius, radii>>(
        "mf_cbcr_radius", 754,
        {.taken = "overriding MF CbCr radius\n",
         .refused = "ignoring invalid MF CbCr radius value %ld\n",
         .when = &scanvar::mf_enable}),
    setting<coded<&scanvar::mf_scale_10, scales_10>>(
        "mf_scale_10", 755,
        {.taken = "overriding MF scale 1.0\n",
         .refused = "ignoring invalid MF Scale 1.0 value %ld\n",
         .when = &scanvar::mf_enable}),
    setting<coded<&scanvar::mf_scale_15, scales_15>>(
        "mf_scale_15", 756,
        {.taken = "overriding MF scale 1.5\n",
         .refused = "ignoring invalid MF Scale 1.5 value %ld\n",
         .when = &scanvar::mf_enable}),
    setting<coded<&scanvar::mf_scale_20, scales_20>>(
        "mf_scale_20", 757,
        {.taken = "overriding MF scale 2.0\n",
         .refused = "ignoring invalid MF Scale 2.0 value %ld\n",
         .when = &scanvar::mf_enable}),
    setting<coded<&scanvar::mf_output_scale, output_scales>>(
        "mf_output_scale", 758,
        {.taken = "overriding MF output scale\n",
         .refused = "ignoring invalid MF LUT output scale %ld\n",
         .when = &scanvar::mf_enable}),
    setting<integer<&scanvar::mf_offset, between<0, 511>>>(
        "mf_offset", 759,
        {.taken = "overriding MF offset\n",
         .refused = "ignoring invalid MF offset\n",
         .when = &scanvar::mf_enable}),
    setting<flag<&scanvar::mf_enable_erosion>>(
        "mf_enable_erosion", 761,
        {.taken = "overriding MF erosion\n", .when = &scanvar::mf_enable}),
    setting<flag<&scanvar::mf_enable_dilation>>(
        "mf_enable_dilation", 762,
        {.taken = "overriding MF dilation\n", .when = &scanvar::mf_enable}),
    setting<flag<&scanvar::mf_enable_var_coeff>>(
        "mf_enable_var_coeff", 763,
        {.taken = "overriding enable MF variable coefficients\n", .when = &scanvar::mf_enable}),
    setting<fixed_list<&scanvar::mf_var_coeff_y>>(
        "mf_var_coeff_y", 764,
        {.taken = "overriding MF variable coefficient Y\n",
         .refused = "invalid MF Y LUT: num entries should be %d but is %d\n",
         .when = &scanvar::mf_enable}),
    setting<number<&scanvar::mf_var_coeff_y_sf>>(
        "mf_var_coeff_y_sf", 765,
        {.taken = "overriding mf coefficient Y SF\n", .when = &scanvar::mf_enable}),
    setting<number<&scanvar::mf_var_coeff_y_shift>>(
        "mf_var_coeff_y_shift", 766,
        {.taken = "overriding mf coefficient Y shift\n", .when = &scanvar::mf_enable}),
    setting<fixed_list<&scanvar::mf_var_coeff_chroma>>(
        "mf_var_coeff_chroma", 767,
        {.taken = "overriding MF variable coefficient chroma\n",
         .refused = "invalid MF chroma LUT: num entries should be %d but is %d\n",
         .when = &scanvar::mf_enable}),
    setting<number<&scanvar::mf_var_coeff_chroma_sf>>(
        "mf_var_coeff_chroma_sf", 768,
        {.taken = "overriding mf coefficient chroma SF\n", .when = &scanvar::mf_enable}),
    setting<number<&scanvar::mf_var_coeff_chroma_shift>>(
        "mf_var_coeff_chroma_shift", 769,
        {.taken = "overriding mf coefficient chroma shift\n", .when = &scanvar::mf_enable}),
    setting<flag<&scanvar::mf_te_enable>>(
        "mf_te_enable", 760, {.taken = "overriding MF TE bool\n", .when = &scanvar::mf_enable}),
    setting<number<&scanvar::te_count_black_min>>(
        "te_count_black_min", 900,
        {.taken = "overriding MF TE count black min\n", .when = &scanvar::mf_te_enable}),
    setting<number<&scanvar::te_count_white_min>>(
        "te_count_white_min", 901,
        {.taken = "overriding MF TE count white min\n", .when = &scanvar::mf_te_enable}),
    setting<number<&scanvar::te_count_white_plus_black_min>>(
        "te_count_white_plus_black_min", 902,
        {.taken = "overriding MF TE count white plus black min\n", .when = &scanvar::mf_te_enable}),
    setting<number<&scanvar::te_center_color_max>>(
        "te_center_color_max", 903,
        {.taken = "overriding MF TE center_color_max\n", .when = &scanvar::mf_te_enable}),
    setting<number<&scanvar::te_intense_color_max>>(
        "te_intense_color_max", 904,
        {.taken = "overriding MF TE intense_color_max\n", .when = &scanvar::mf_te_enable}),
    setting<number<&scanvar::te_black_y_max>>(
        "te_black_y_max", 905,
        {.taken = "overriding MF TE black_y_max\n", .when = &scanvar::mf_te_enable}),
    setting<number<&scanvar::te_black_CbCr_max>>(
        "te_black_CbCr_max", 906,
        {.taken = "overriding MF TE black_CbCr_max\n", .when = &scanvar::mf_te_enable}),
    // The text names black_y_min, and is to stay so.
    setting<number<&scanvar::te_white_y_min>>(
        "te_white_y_min", 907,
        {.taken = "overriding MF TE black_y_min\n", .when = &scanvar::mf_te_enable}),
    setting<number<&scanvar::te_white_CbCr_max>>(
        "te_white_CbCr_max", 908,
        {.taken = "overriding MF TE white_CbCr_max\n", .when = &scanvar::mf_te_enable}),
    setting<flag<&scanvar::te_use_5x5_matrix>>(
        "te_use_5x5_matrix", 909,
        {.taken = "overriding MF TE use 5x5 matrix\n", .when = &scanvar::mf_te_enable}),
    setting<integer<&scanvar::hp_bpp, is_halftone_depth>>(
        "hp_bpp", 2100,
        {.taken = "overriding hp bpp\n",
         .refused = "ignoring invalid HalfPack BPP value %ld\n",
         .when = &scanvar::use_hp}),
    setting<flag<&scanvar::hp_horiz_rep>>(
        "hp_horiz_rep", 2101,
        {.taken = "overriding HalfPack horiz rep bool\n", .when = &scanvar::use_hp}),
    setting<table<&scanvar::hp_size_lut, &scanvar::hp_size_lut_valid, PIE_HP_SIZE_LUT_SIZE>>(
        "hp_size_lut", 2102, {.taken = "overriding HalfPack Size LUT\n", .when = &scanvar::use_hp}),
    setting<table<&scanvar::hp_sbias_lut, &scanvar::hp_sbias_lut_valid, PIE_HP_SIZE_LUT_SIZE>>(
        "hp_sbias_lut", 2103,
        {.taken = "overriding HalfPack Signed Bias LUT\n", .when = &scanvar::use_hp}),
    setting<
        table<&scanvar::hp_density_lut, &scanvar::hp_density_lut_valid, PIE_HP_DENSITY_LUT_SIZE>>(
        "hp_density_lut", 2104,
        {.taken = "overriding HalfPack Density LUT\n", .when = &scanvar::use_hp}),
    setting<table<&scanvar::hp_diffus_lut, &scanvar::hp_diffus_lut_valid, PIE_HP_SIZE_LUT_SIZE>>(
        "hp_diffus_lut", 2105,
        {.taken = "overriding HalfPack Error Diffusion LUT\n", .when = &scanvar::use_hp}),
    setting<flag<&scanvar::hp_alg_invert_data>>(
        "hp_alg_invert_data", 2106,
        {.taken = "overriding HalfPack Invert Data\n", .when = &scanvar::use_hp}),
    setting<flag<&scanvar::hp_alg_accum_err>>(
        "hp_alg_accum_err", 2107,
        {.taken = "overriding HalfPack Accum Error\n", .when = &scanvar::use_hp}),
    setting<flag<&scanvar::hp_alg_sbias_idx>>(
        "hp_alg_sbias_idx", 2108,
        {.taken = "overriding HalfPack SBias Index\n", .when = &scanvar::use_hp}),
    setting<flag<&scanvar::hp_alg_sbias_dot>>(
        "hp_alg_sbias_dot", 2109,
        {.taken = "overriding HalfPack SBias DoADot\n", .when = &scanvar::use_hp}),
    setting<flag<&scanvar::hp_alg_doadot>>(
        "hp_alg_doadot", 2110, {.taken = "overriding HalfPack DoADot\n", .when = &scanvar::use_hp}),
    setting<halftone_shift>("hp_alg_shift", 2111,
                            {.taken = "overriding HalfPack shift\n",
                             .refused = "ignoring invalid shift value %ld; want value in [4-7]\n",
                             .when = &scanvar::use_hp}),
    setting<bits<&scanvar::hp_alg_errweight1, 4>>(
        "hp_alg_errweight1", 2112,
        {.taken = "overriding HalfPack error weight 1\n", .when = &scanvar::use_hp}),
    setting<bits<&scanvar::hp_alg_errweight2, 4>>(
        "hp_alg_errweight2", 2113,
        {.taken = "overriding HalfPack error weight 2\n", .when = &scanvar::use_hp}),
    setting<bits<&scanvar::hp_alg_errweight3, 4>>(
        "hp_alg_errweight3", 2114,
        {.taken = "overriding HalfPack error weight 3\n", .when = &scanvar::use_hp}),
    setting<bits<&scanvar::hp_bias_sram_cfg, 1>>(
        "hp_bias_sram_cfg", 2115,
        {.taken = "overriding HalfPack sram cfg\n", .when = &scanvar::use_hp}),
    setting<bits<&scanvar::hp_bias_reg0, 8>>(
        "hp_bias_reg0", 2116,
        {.taken = "overriding HalfPack bias reg0\n", .when = &scanvar::use_hp}),
    setting<bits<&scanvar::hp_bias_reg1, 8>>(
        "hp_bias_reg1", 2117,
        {.taken = "overriding HalfPack bias reg1\n", .when = &scanvar::use_hp}),
};

}  // namespace

// A view of the whole table in the order in which it is written, for callers that go through all
// settings. The table is static, so the span and pointers into it stay good while the program
// runs.
std::span<const siq_keyword> siq_keywords()
{
    return keywords;
}

// Finds the row for a name from a file, or null if there is none, which the parser takes as an
// unknown keyword. Names have to match in full and in case: te_black_CbCr_max is found,
// te_black_cbcr_max isn't.
const siq_keyword *siq_find_keyword(std::string_view name)
{
    // Searches from the top. If two rows had the same name, the lower one would never be found.
    const auto *found = std::ranges::find(keywords, name, &siq_keyword::name);
    return found == std::end(keywords) ? nullptr : found;
}

// Goes from the number in a siq_entry back to its row, or gives null for a number that no row has.
const siq_keyword *siq_find_keyword(std::int32_t id)
{
    // Numbers have to be unique across the whole table, the named siq_ constants included. With a
    // number used twice, this would give the upper row for both, and the parser would merge the
    // two settings into one entry. The rows needn't be sorted by number: mf_te_enable, with 760,
    // stands after 769.
    const auto *found = std::ranges::find(keywords, id, &siq_keyword::id);
    return found == std::end(keywords) ? nullptr : found;
}
