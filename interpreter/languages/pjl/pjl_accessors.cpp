/*
 * Reads and writes the values of PJL variables, which are kept as options of the option manager at
 * two levels, current and default. Each accessor at the end joins a reader, a writer and, where
 * values can be listed, a function that gives the choice at a position. A writer checks the
 * token's type, turns it into the option's own form and stores it, mostly through set_int. It
 * returns a PJL code, in which a refusal to store goes before a note that the value was changed.
 * Form lines and font numbers depend on other options, which are read at the same level.
 */
#include "interpreter/languages/pjl/pjl_accessors.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/graphics/page/paper.h"
#include "interpreter/languages/pcl5/font_numbers.h"
#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_text.h"

namespace {

// Levels of an option.

int get_int(int option, int entity, PJLlevel level)
{
    return (level == PJLlevel::current ? OMGetCurrentInt : OMGetDefaultInt)(option, entity);
}

int get_int(const PJLvariable &variable, PJLlevel level)
{
    return get_int(variable.option, variable.entity, level);
}

// Setting an unchanged value needs no password.
int set_int(int option, int entity, PJLlevel level, int value)
{
    if (get_int(option, entity, level) == value)
        return PJL_OK;
    // Only defaults can be locked. A non-zero result means that the option manager refused the
    // change.
    if (level == PJLlevel::defaults)
        return OMTrySetDefaultInt(option, entity, value) ? PJL_LOCKED : PJL_OK;
    OMSetCurrentInt(option, entity, value);
    return PJL_OK;
}

int set_int(const PJLvariable &variable, PJLlevel level, int value)
{
    return set_int(variable.option, variable.entity, level, value);
}

void set_text(PJLvalue &value, const char *text)
{
    // strncpy adds no NUL when the text fills the space, and the last byte isn't touched, so
    // `value` must come in zeroed.
    std::strncpy(value.text, text, sizeof value.text - 1);
}

// A token's text, ended by a NUL. Empty when it is longer than any name or number.
class word {
public:
    explicit word(const PJLtoken &token)
    {
        // At most 79 characters are copied, so the last byte remains the NUL set below. A longer
        // token leaves the text empty, which reads as the number 0.
        if (token.length < static_cast<int>(sizeof text))
            token.view().copy(text, token.length);
    }
    operator const char *() const { return text; }

private:
    char text[80] = {};
};

// Reads the number in the token, within the range. The code says whether it had to be changed.
int read_whole_number(const PJLtoken &token, const PJLrange &range, int &number)
{
    long given = std::strtol(word(token), nullptr, 10);
    // strtol stops at the decimal point and saturates on overflow, so the clamp gets a usable
    // value each time. With a range of 1 to 999, "3.7" gives 3 and PJL_ROUNDED, while "1200.5"
    // gives 999 and PJL_LIMITED: the limit is reported first.
    number = static_cast<int>(std::clamp<long>(given, range.minimum, range.maximum));
    if (number != given)
        return PJL_LIMITED;
    return token.hasPoint ? PJL_ROUNDED : PJL_OK;
}

// Whole numbers.

int read_numeric(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    value.number = get_int(variable, level);
    return PJL_OK;
}

int write_numeric(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    int number;
    int change = read_whole_number(value, variable.range, number);
    int refusal = set_int(variable, level, number);
    // The number may have been limited and then refused; the refusal is what the host needs to
    // know. This relies on PJL_OK being 0.
    return refusal ? refusal : change;
}

// Enumerated options by the names of their values.

int read_enum(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    auto get = level == PJLlevel::current ? OMGetCurrentEnum : OMGetDefaultEnum;
    set_text(value,
             OMEnumName(variable.option, variable.entity, get(variable.option, variable.entity)));
    return PJL_OK;
}

int write_enum(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    int option = variable.option, entity = variable.entity;
    int number = OMValueOfName(option, entity, word(value));
    // -1 stands for a name that the option doesn't have.
    if (number == -1)
        return PJL_NOT_ALLOWED;
    // As in set_int, a default that stays the same is not written, and so needs no password.
    if (level == PJLlevel::current)
        OMSetCurrentEnum(option, entity, number);
    else if (number != OMGetDefaultEnum(option, entity) &&
             OMTrySetDefaultEnum(option, entity, number))
        return PJL_LOCKED;
    return PJL_OK;
}

// Starts at the smallest value and takes `position` steps, afresh on every call. Null tells the
// caller that the list has ended.
const char *enum_choice(const PJLvariable &variable, int position)
{
    int value;
    bool has_value = OMGetMinValue(variable.option, variable.entity, &value) == 1;
    for (int i = 0; i < position && has_value; ++i)
        has_value = OMGetNextValue(variable.option, variable.entity, &value) == 1;
    return has_value ? OMEnumName(variable.option, variable.entity, value) : nullptr;
}

// Strings.

int read_string(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    OMcountedString string;
    auto get = level == PJLlevel::current ? OMGetCurrentString : OMGetDefaultString;
    get(variable.option, variable.entity, string, OMcountedString::capacity);
    // copy() adds no NUL, so the end of the text also depends on `value` being zeroed beforehand.
    string.text().copy(value.text, sizeof value.text - 1);
    return PJL_OK;
}

int write_string(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD && value.type != PJLTKN_STRING)
        return PJL_WRONG_TYPE;
    std::string_view text = value.view();
    // The token of a string includes both quotation marks: five characters with the quotes leave
    // three.
    if (value.type == PJLTKN_STRING)
        text = text.substr(1, text.size() - 2);
    // The text is checked before it is stored at either level; a non-zero result refuses it.
    if (OMCheckText(variable.option, variable.entity, text.data(), static_cast<int>(text.size())))
        return PJL_NOT_ALLOWED;
    OMcountedString string(text);
    if (level == PJLlevel::current)
        OMSetCurrentString(variable.option, variable.entity, string);
    else if (OMTrySetDefaultString(variable.option, variable.entity, string))
        return PJL_LOCKED;
    return PJL_OK;
}

// ON and OFF.

int write_on_off(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    // The names are accepted only as bare words, so "ON" in quotation marks has the wrong type.
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    if (value.is("ON") || value.is("YES"))
        return set_int(variable, level, 1);
    if (value.is("OFF") || value.is("NO"))
        return set_int(variable, level, 0);
    return PJL_NOT_ALLOWED;
}

int read_default_only(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    return level == PJLlevel::defaults ? read_numeric(variable, level, value) : PJL_DEFAULT_ONLY;
}

int write_lock(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    return level == PJLlevel::defaults ? write_on_off(variable, level, value) : PJL_DEFAULT_ONLY;
}

int write_password(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (level != PJLlevel::defaults)
        return PJL_DEFAULT_ONLY;
    // The defaults are locked after the write, because the write itself needs them unlocked. They
    // are locked whatever its result, even when the token had the wrong type.
    int code = write_numeric(variable, level, value);
    PJLlockDefaults();
    return code;
}

// Languages that sleep between jobs are ended when preservation is switched off. A job can't change
// this for its own language.
int write_state_preservation(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    if (!value.is("ON") && !value.is("OFF"))
        return PJL_NOT_ALLOWED;
    if (level == PJLlevel::current)
        return PJL_OK;
    // Sleeping languages are ended only if the setting really goes from on to off. With locked
    // defaults set_int refuses the change, so nothing may be ended for it.
    if (value.is("OFF") && get_int(variable, level) && OMDefaultsUnlocked())
        pipelinePurgeSleeping();
    return set_int(variable, level, value.is("ON"));
}

// The orientation of PCL pages.

constexpr const char *orientations[] = {"PORTRAIT", "LANDSCAPE", "RPORTRAIT", "RLANDSCAPE"};

int read_orientation(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    // The option's value is the index into the table, so it must lie between 0 and 3, and the
    // order of the names is fixed by the option.
    set_text(value, orientations[get_int(variable, level)]);
    return PJL_OK;
}

int write_orientation(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    auto found =
        std::ranges::find_if(orientations, [&value](const char *name) { return value.is(name); });
    if (found == std::end(orientations))
        return PJL_NOT_ALLOWED;
    return set_int(variable, level, static_cast<int>(found - orientations));
}

const char *orientation_choice(const PJLvariable &, int position)
{
    return position < static_cast<int>(std::size(orientations)) ? orientations[position] : nullptr;
}

// Lines of text on a page. Lengths are in 1/7200 inch, as the option OMVMI has them.

constexpr int units_per_inch = 7200;
// 7200 / 6 = 1200 units.
constexpr int shortest_text = units_per_inch / 6;  // a usual line
constexpr int dots_per_inch = 300;
// 7200 / 300 = 24, a whole number, so dots convert to units without loss.
constexpr int units_per_dot = units_per_inch / dots_per_inch;

// In dots. A paper without a size counts as Letter.
PDIipoint paper_size(int paper)
{
    const PDIpaperRecord *record = PDIfindPaper(paper, {dots_per_inch, dots_per_inch});
    // Letter itself must have a record, or this call would never end.
    return record ? record->size : paper_size(OMpaper::LETTER);
}

// The length of the page less one inch, but at least a line.
int text_length(PJLlevel level)
{
    int paper =
        (level == PJLlevel::current ? OMGetCurrentEnum : OMGetDefaultEnum)(OMPAPERSIZE, OMPRINTER);
    PDIipoint size = paper_size(paper);
    bool is_landscape = PDIisSideways(get_int(OMORIENT, OMHPPCL4, level));
    // A Letter page of 2550 by 3300 dots has 3300 * 24 = 79200 units upright, which leaves 72000
    // for text. Sideways it is 2550 * 24 = 61200, which leaves 54000.
    int length = (is_landscape ? size.x : size.y) * units_per_dot;
    return std::max(length - units_per_inch, shortest_text);
}

int read_form_lines(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    // The option holds the line spacing, not the count of lines: a spacing of 1200 on 72000 units
    // reads as 60 lines. If the page is turned later, the spacing stays and the same value reads
    // as 45. The lower bound of 1 keeps the division from failing.
    int line_spacing = std::max(get_int(variable, level), 1);
    value.number = text_length(level) / line_spacing;
    return PJL_OK;
}

int write_form_lines(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    int lines;
    int change = read_whole_number(value, variable.range, lines);
    // Turns lines back into a spacing: 60 lines on 72000 units store 1200. The variable's range
    // has to start at 1 or more, as `lines` is the divisor.
    int refusal = set_int(variable, level, text_length(level) / lines);
    return refusal ? refusal : change;
}

// Fonts.

int read_font_source(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    set_text(value, HPFontSourceName(get_int(variable, level)));
    return PJL_OK;
}

int write_font_source(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    int source = HPParseFontSource(value.view());
    // M is a source that never has fonts.
    if (source < 0)
        return value.is("M") ? PJL_NO_FONTS_THERE : PJL_NOT_ALLOWED;
    // Returning here keeps the font number that was chosen within this source; the code below
    // would reset it.
    if (source == get_int(variable, level))
        return PJL_OK;
    if (int refusal = set_int(variable, level, source))
        return refusal;
    int first, last;
    HPCountFontsOfSource(source, first, last);
    // A font number means something only within its source, so a new source starts with its first
    // font.
    return set_int(OMFONTNUM, OMHPPCL4, level, HPFontIndexOfNumber(first, source));
}

// The letters of the sources that hold fonts.
const char *font_source_choice(const PJLvariable &, int position)
{
    for (int source = 1; source <= fontSources; ++source) {
        int first, last;
        // Sources without fonts don't use up a position. If only 1 and 3 hold fonts, position 0
        // gives source 1 and position 1 gives source 3.
        if (!HPCountFontsOfSource(source, first, last))
            continue;
        if (position == 0)
            return HPFontSourceName(source);
        --position;
    }
    return nullptr;
}

int read_font_number(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    // The option holds an index, which becomes the number that the host sees only together with
    // the source of the same level.
    value.number =
        HPFontNumberOfIndex(get_int(variable, level), get_int(OMFONTSRC, OMHPPCL4, level));
    return PJL_OK;
}

int write_font_number(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    int number;
    // Asks PJLrangeOf() for the range instead of taking the one in the variable. A number outside
    // it is not limited and stored, as write_numeric does, but turned down.
    int change = read_whole_number(value, PJLrangeOf(variable), number);
    if (change == PJL_LIMITED)
        return change;
    int index = HPFontIndexOfNumber(number, get_int(OMFONTSRC, OMHPPCL4, level));
    if (index < 0)
        return PJL_OUT_OF_RANGE;
    int refusal = set_int(variable, level, index);
    return refusal ? refusal : change;
}

int write_hundredths(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    auto [minimum, maximum, step] = variable.range;
    // 1.15 * 100 comes out just below 115, and adding 0.2 before the cut gives 115. A third
    // decimal is dropped: 1.157 gives 115 too.
    double given = std::strtod(word(value), nullptr) * 100;
    double limited = std::clamp<double>(given, minimum, maximum);
    // Round up when just below the next hundredth: the number had no exact binary form.
    int hundredths = static_cast<int>(limited + 0.2);
    // Goes to the nearest multiple of the step: with a step of 25, 115 becomes (115 + 12) / 25 *
    // 25 = 125. This follows the limiting, so the ends of the range should be multiples of the
    // step.
    int rounded = (hundredths + step / 2) / step * step;
    if (int refusal = set_int(variable, level, rounded))
        return refusal;
    if (limited != given)
        return PJL_LIMITED;
    return rounded != hundredths ? PJL_ROUNDED : PJL_OK;
}

int read_symbol_set(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    const char *name = PDI1symsetPJLName(get_int(variable, level));
    // A set without a PJL name reads as an empty text.
    set_text(value, name ? name : "");
    return PJL_OK;
}

int write_symbol_set(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    int symbolSet = PDI1symsetByPJLName(value.view());
    // The beginning of a name is enough here, and the first set that fits is taken. The braces
    // make both branches an int.
    return symbolSet < 0 ? int{PJL_NOT_ALLOWED} : set_int(variable, level, symbolSet);
}

const char *symbol_set_choice(const PJLvariable &, int position)
{
    // Unlike the other lists, this one goes on from the previous call and looks at the position
    // only to see whether it is 0. Positions must therefore be asked for in order from 0, and no
    // further after null.
    int symbolSet = position ? HPsymsetListNext() : HPsymsetListStart();
    return symbolSet < 0 ? nullptr : PDI1symsetPJLName(symbolSet);
}

}  // namespace

// The members are the reader, the writer and the lister of choices, which is null where values
// aren't listed by name.
const PJLaccessor PJLnumeric = {read_numeric, write_numeric, nullptr};
const PJLaccessor PJLenumerated = {read_enum, write_enum, enum_choice};
const PJLaccessor PJLstring = {read_string, write_string, nullptr};
const PJLaccessor PJLonOff = {read_numeric, write_on_off, nullptr};
// With these two, reading or writing at the current level gives PJL_DEFAULT_ONLY.
const PJLaccessor PJLlock = {read_default_only, write_lock, nullptr};
const PJLaccessor PJLpassword = {read_default_only, write_password, nullptr};
const PJLaccessor PJLstatePreservation = {read_numeric, write_state_preservation, nullptr};
const PJLaccessor PJLorientation = {read_orientation, write_orientation, orientation_choice};
const PJLaccessor PJLformLines = {read_form_lines, write_form_lines, nullptr};
const PJLaccessor PJLfontSource = {read_font_source, write_font_source, font_source_choice};
const PJLaccessor PJLfontNumber = {read_font_number, write_font_number, nullptr};
// Reads back the stored hundredths as a whole number, so 1.15 is returned as 115.
const PJLaccessor PJLhundredths = {read_numeric, write_hundredths, nullptr};
const PJLaccessor PJLsymbolSet = {read_symbol_set, write_symbol_set, symbol_set_choice};
