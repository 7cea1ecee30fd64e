#include "interpreter/pjl/pjl_accessors.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "interpreter/dbg/dbg.h"
#include "interpreter/om/option_manager.h"
#include "interpreter/om/option_text.h"
#include "interpreter/pjl/pcl_lists.h"
#include "interpreter/pjl/pjl_codes.h"
#include "interpreter/pjl/pjl_parser.h"
#include "interpreter/st/pipeline.h"

namespace {

// Levels of an option.

int getInt(int option, int entity, PJLlevel level)
{
    return (level == PJLlevel::current ? OMGetCurrentInt : OMGetDefaultInt)(option, entity);
}

int getInt(const PJLvariable &variable, PJLlevel level)
{
    return getInt(variable.option, variable.entity, level);
}

// Values that stay as they are need no password.
int setInt(int option, int entity, PJLlevel level, int value)
{
    if (getInt(option, entity, level) == value)
        return PJL_OK;
    if (level == PJLlevel::defaults)
        return OMTrySetDefaultInt(option, entity, value) ? PJL_LOCKED : PJL_OK;
    OMSetCurrentInt(option, entity, value);
    return PJL_OK;
}

int setInt(const PJLvariable &variable, PJLlevel level, int value)
{
    return setInt(variable.option, variable.entity, level, value);
}

void setText(PJLvalue &value, const char *text)
{
    std::strncpy(value.text, text, sizeof value.text - 1);
}

// A token's text, ended by a NUL. What is longer than any name or number isn't one.
class word {
public:
    explicit word(const PJLtoken &token)
    {
        if (token.length < static_cast<int>(sizeof text))
            token.view().copy(text, token.length);
    }
    operator const char *() const { return text; }

private:
    char text[80] = {};
};

// A refusal goes before a remark on the value.
int either(int refusal, int remark)
{
    return refusal ? refusal : remark;
}

// The number in the token, within the range. The code says whether it had to be changed.
int wholeNumber(const PJLtoken &token, const PJLrange &range, int &number)
{
    long given = std::strtol(word(token), nullptr, 10);
    number = static_cast<int>(std::clamp<long>(given, range.minimum, range.maximum));
    if (number != given)
        return PJL_LIMITED;
    return token.hasPoint ? PJL_ROUNDED : PJL_OK;
}

// Whole numbers.

int readNumeric(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    value.number = getInt(variable, level);
    return PJL_OK;
}

int writeNumeric(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    int number, remark = wholeNumber(value, variable.range, number);
    return either(setInt(variable, level, number), remark);
}

// Enumerated options by the names of their values.

int readEnum(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    auto get = level == PJLlevel::current ? OMGetCurrentEnum : OMGetDefaultEnum;
    setText(value,
            OMEnumName(variable.option, variable.entity, get(variable.option, variable.entity)));
    return PJL_OK;
}

int writeEnum(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    int option = variable.option, entity = variable.entity;
    int number = OMValueOfName(option, entity, word(value));
    if (number == -1)
        return PJL_NOT_ALLOWED;
    if (level == PJLlevel::current)
        OMSetCurrentEnum(option, entity, number);
    else if (number != OMGetDefaultEnum(option, entity) &&
             OMTrySetDefaultEnum(option, entity, number))
        return PJL_LOCKED;
    return PJL_OK;
}

const char *listEnum(const PJLvariable &variable, int position)
{
    int value, more = OMGetMinValue(variable.option, variable.entity, &value);
    while (more == 1 && position-- > 0)
        more = OMGetNextValue(variable.option, variable.entity, &value);
    return more == 1 ? OMEnumName(variable.option, variable.entity, value) : nullptr;
}

// Strings.

int readString(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    OMcountedString string;
    auto get = level == PJLlevel::current ? OMGetCurrentString : OMGetDefaultString;
    get(variable.option, variable.entity, string, OMcountedString::capacity);
    string.text().copy(value.text, sizeof value.text - 1);
    return PJL_OK;
}

int writeString(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD && value.type != PJLTKN_STRING)
        return PJL_WRONG_TYPE;
    std::string_view text = value.view();
    if (value.type == PJLTKN_STRING)
        text = text.substr(1, text.size() - 2);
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

int truthOf(const PJLtoken &value, int &truth)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    truth = value.is("ON") || value.is("YES");
    return truth || value.is("OFF") || value.is("NO") ? PJL_OK : PJL_NOT_ALLOWED;
}

int writeOnOff(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    int truth;
    if (int code = truthOf(value, truth))
        return code;
    return setInt(variable, level, truth);
}

int readDefaultOnly(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    return level == PJLlevel::defaults ? readNumeric(variable, level, value) : PJL_DEFAULT_ONLY;
}

int writeLock(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    return level == PJLlevel::defaults ? writeOnOff(variable, level, value) : PJL_DEFAULT_ONLY;
}

int writePassword(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (level != PJLlevel::defaults)
        return PJL_DEFAULT_ONLY;
    int code = writeNumeric(variable, level, value);
    PJLlockDefaults();
    return code;
}

// Languages that sleep between jobs go when they no longer may. Jobs can't change that for
// themselves.
int writeStatePreservation(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    if (!value.is("ON") && !value.is("OFF"))
        return PJL_NOT_ALLOWED;
    if (level == PJLlevel::current)
        return PJL_OK;
    if (value.is("OFF") && getInt(variable, level) && OMDefaultsUnlocked())
        pipelinePurgeSleeping();
    return setInt(variable, level, value.is("ON"));
}

// The orientation of PCL pages.

constexpr const char *orientations[] = {"PORTRAIT", "LANDSCAPE", "RPORTRAIT", "RLANDSCAPE"};

int readOrientation(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    setText(value, orientations[getInt(variable, level)]);
    return PJL_OK;
}

int writeOrientation(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    auto found =
        std::ranges::find_if(orientations, [&value](const char *name) { return value.is(name); });
    if (found == std::end(orientations))
        return PJL_NOT_ALLOWED;
    return setInt(variable, level, static_cast<int>(found - orientations));
}

const char *listOrientations(const PJLvariable &, int position)
{
    return position < static_cast<int>(std::size(orientations)) ? orientations[position] : nullptr;
}

// Lines of text on a page. All lengths are in 1/7200 inch.

constexpr int unitsPerInch = 7200;
constexpr int unitsPerDot = 24;  // at 300 dots per inch

// The page less one inch; a page too short for that still has room for a line.
int textLength(PJLlevel level)
{
    int paper =
        (level == PJLlevel::current ? OMGetCurrentEnum : OMGetDefaultEnum)(OMPAPERSIZE, OMPRINTER);
    PJLpaperSize size = PJLfindPaper(paper);
    bool isLandscape = getInt(OMORIENT, OMHPPCL4, level) % 2;
    int length = (isLandscape ? size.width : size.length) * unitsPerDot;
    return std::max(length - unitsPerInch, unitsPerInch / 6);
}

int readFormLines(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    int lineSpacing = std::max(getInt(variable, level), 1);
    value.number = textLength(level) / lineSpacing;
    return PJL_OK;
}

int writeFormLines(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    int lines, remark = wholeNumber(value, variable.range, lines);
    return either(setInt(variable, level, textLength(level) / lines), remark);
}

// Fonts.

int readFontSource(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    setText(value, HPFontSourceName(getInt(variable, level)));
    return PJL_OK;
}

int writeFontSource(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    int source = HPParseFontSource(value.view());
    if (source < 0)
        return value.is("M") ? PJL_NO_FONTS_THERE : PJL_NOT_ALLOWED;
    if (source == getInt(variable, level))
        return PJL_OK;
    if (int refusal = setInt(variable, level, source))
        return refusal;
    int first, last;
    HPCountFontsOfSource(source, first, last);
    return setInt(OMFONTNUM, OMHPPCL4, level, HPFontIndexOfNumber(first, source));
}

// The letters of the sources that hold fonts.
const char *listFontSources(const PJLvariable &, int position)
{
    for (int source = 1, first, last; source <= fontSources; ++source)
        if (HPCountFontsOfSource(source, first, last) && position-- == 0)
            return HPFontSourceName(source);
    return nullptr;
}

int readFontNumber(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    value.number = HPFontNumberOfIndex(getInt(variable, level), getInt(OMFONTSRC, OMHPPCL4, level));
    return PJL_OK;
}

int writeFontNumber(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    int number, remark = wholeNumber(value, PJLrangeOf(variable), number);
    if (remark == PJL_LIMITED)
        return remark;
    int index = HPFontIndexOfNumber(number, getInt(OMFONTSRC, OMHPPCL4, level));
    if (index < 0)
        return PJL_OUT_OF_RANGE;
    return either(setInt(variable, level, index), remark);
}

int writeHundredths(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    auto [minimum, maximum, step] = variable.range;
    double given = std::strtod(word(value), nullptr) * 100;
    double limited = std::clamp<double>(given, minimum, maximum);
    // Nearly the next hundredth: the number had no exact form.
    int hundredths = static_cast<int>(limited + 0.2);
    int rounded = (hundredths + step / 2) / step * step;
    int remark = limited != given ? PJL_LIMITED : rounded != hundredths ? PJL_ROUNDED : PJL_OK;
    return either(setInt(variable, level, rounded), remark);
}

int readSymbolSet(const PJLvariable &variable, PJLlevel level, PJLvalue &value)
{
    const char *name = PDI1symsetPJLName(getInt(variable, level));
    setText(value, name ? name : "");
    return PJL_OK;
}

int writeSymbolSet(const PJLvariable &variable, PJLlevel level, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    int symbolSet = PDI1symsetByPJLName(value.view());
    return symbolSet < 0 ? int{PJL_NOT_ALLOWED} : setInt(variable, level, symbolSet);
}

const char *listSymbolSets(const PJLvariable &, int position)
{
    int symbolSet = position ? HPsymsetListNext() : HPsymsetListStart();
    return symbolSet < 0 ? nullptr : PDI1symsetPJLName(symbolSet);
}

}  // namespace

const PJLaccessor PJLnumeric = {readNumeric, writeNumeric, nullptr};
const PJLaccessor PJLenumerated = {readEnum, writeEnum, listEnum};
const PJLaccessor PJLstring = {readString, writeString, nullptr};
const PJLaccessor PJLonOff = {readNumeric, writeOnOff, nullptr};
const PJLaccessor PJLlock = {readDefaultOnly, writeLock, nullptr};
const PJLaccessor PJLpassword = {readDefaultOnly, writePassword, nullptr};
const PJLaccessor PJLstatePreservation = {readNumeric, writeStatePreservation, nullptr};
const PJLaccessor PJLorientation = {readOrientation, writeOrientation, listOrientations};
const PJLaccessor PJLformLines = {readFormLines, writeFormLines, nullptr};
const PJLaccessor PJLfontSource = {readFontSource, writeFontSource, listFontSources};
const PJLaccessor PJLfontNumber = {readFontNumber, writeFontNumber, nullptr};
const PJLaccessor PJLhundredths = {readNumeric, writeHundredths, nullptr};
const PJLaccessor PJLsymbolSet = {readSymbolSet, writeSymbolSet, listSymbolSets};
