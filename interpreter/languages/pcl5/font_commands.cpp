// The commands that change the two font requests, and underlining.
#include <algorithm>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/languages/pcl5/command_tables.h"
#include "interpreter/languages/pcl5/default_fonts.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/soft_fonts.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/pcl5/text.h"

namespace {

constexpr int least_pitch = 10, greatest_pitch = 57600;    // characters in 100 inches
constexpr int least_height = 25, greatest_height = 99975;  // hundredths of a point
constexpr int largest_typeface = 65535;
constexpr int symbol_set_numbers = 2048;
constexpr int default_font_value = 3;
constexpr int floating_underline_value = 3;

HPFontDesc &request_of(const HPcommand &command)
{
    return command.primary() ? HPfonts.primary : HPfonts.secondary;
}

// True when the trait had another value. The second one is for traits that can change an advance.
template <class T>
bool set_trait(HPFontDesc &request, T HPFontTraits::*trait, std::type_identity_t<T> value)
{
    bool changes = request.*trait != value;
    request.*trait = request.saved.*trait = value;
    HPMarkReselect(request);
    return changes;
}

template <class T>
bool set_width_trait(const HPcommand &command, T HPFontTraits::*trait,
                     std::type_identity_t<T> value)
{
    parse.advanceIsStale = true;
    return set_trait(request_of(command), trait, value);
}

void set_weight(const HPcommand &command)
{
    set_width_trait(command, &HPFontTraits::weight,
                    std::clamp(command.signedValue(), -HP_BOLDEST, HP_BOLDEST));
}

// A new advance ends what a backspace began: the next character isn't centred on the last one.
void set_pitch(const HPcommand &command)
{
    int hundredths = std::clamp<std::int64_t>(command.times(100), least_pitch, greatest_pitch);
    if (set_width_trait(command, &HPFontTraits::pitch, HPWidthOfPitch(hundredths)) &&
        PDIf->spacingFixed)
        parse.backspacePending = false;
}

void set_spacing(const HPcommand &command)
{
    if (command.value <= 1 && set_width_trait(command, &HPFontTraits::fixed, command.value == 0) &&
        &request_of(command) == &HPActiveRequest())
        parse.backspacePending = false;
}

void set_style(const HPcommand &command)
{
    set_width_trait(command, &HPFontTraits::style, std::min(command.value, PCL_MAX_VALUE));
}

void set_typeface(const HPcommand &command)
{
    set_width_trait(command, &HPFontTraits::typeface, std::min(command.value, largest_typeface));
}

void set_height(const HPcommand &command)
{
    int hundredths =
        std::clamp<std::int64_t>(command.timesRounded(100), least_height, greatest_height);
    set_trait(request_of(command), &HPFontTraits::height, HPHeightOfSize(hundredths));
}

void set_symbol_set(const HPcommand &command)
{
    bool goes_on = command.finalChar >= 'a';  // a symbol set must end its sequence
    if (command.value >= symbol_set_numbers || goes_on)
        return;
    HPFontDesc &request = request_of(command);
    request.setSymbolSet(PDIsymbolSet(command.value, command.finalChar));
    request.saved.setSymbolSet(request.symSet);
    HPMarkReselect(request);
}

// Selects a symbol set, by a number and a letter. With "@", 3 asks for the default font. 0 and 1
// give symbol sets that don't exist, so that Roman-8 is taken.
void HPDoParen(const HPcommand &command)
{
    if (command.finalChar == '@' && command.value == default_font_value)
        HPRequestDefaultFont(request_of(command));
    else if (command.finalChar != '@' || command.value <= 1)
        set_symbol_set(command);
}

void select_by_id(const HPcommand &command)
{
    HPSelectFontByID(HPID(std::min(command.value, MAX_NUMERIC_ID)), request_of(command));
}

// 0 is 10 characters an inch, 2 is 16.67, and 4 is 12.
void HPSetPitchMode(const HPcommand &command)
{
    constexpr int widths[] = {FONT_UNITS_PER_INCH / 10, 0, FONT_UNITS_PER_INCH * 6 / 100, 0,
                              FONT_UNITS_PER_INCH / 12};
    if (command.value >= std::ssize(widths) || !widths[command.value])
        return;
    for (HPFontDesc *request : {&HPfonts.primary, &HPfonts.secondary})
        set_trait(*request, &HPFontTraits::pitch, widths[command.value]);
    HPRefreshCharWidth();
}

// 0 is horizontal and -1 vertical. The state has the latter without its sign, as command.value has.
void set_text_path(const HPcommand &command)
{
    if (command.value == printer.textPath)
        return;
    if (command.value == 0 || command.signedValue() == -1) {
        printer.textPath = command.value;
        PDI1setTextPath(printer.textPath);
    }
    HPMarkReselect(HPActiveRequest());
}

void start_underline(const HPcommand &command)
{
    if (options.underline)
        return;
    auto kind = command.value == floating_underline_value ? UNDERLINE_FLOATING : UNDERLINE_FIXED;
    options.underline = kind;
    PDIunderspace(true);
    PDIunderline(kind);
}

void end_underline(const HPcommand &)
{
    options.underline = UNDERLINE_OFF;
    HPApplyUnderline();
}

constexpr HPcommandEntry commands[] = {
    {"(sB", set_weight},    {"(sH", set_pitch},       {"(sP", set_spacing},
    {"(sS", set_style},     {"(sT", set_typeface},    {"(sV", set_height},
    {"( X", select_by_id},  {"( ?", HPDoParen},       {"&kS", HPSetPitchMode},
    {"&cT", set_text_path}, {"&dD", start_underline}, {"&d@", end_underline},
};

}  // namespace

constinit const HPcommandTable HPfontCommands = commands;
