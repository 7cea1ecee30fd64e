#include "interpreter/runtime/options/option_text.h"

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string_view>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_state.h"
#include "interpreter/runtime/options/option_tables.h"

namespace {

enum class level { factory, defaults, current };

// A text that may lie in the middle of a longer one, ended by a NUL.
class terminated {
public:
    terminated(const char *from, int length)
        : fits(length >= 0 && length < static_cast<int>(sizeof text))
    {
        if (fits)
            std::memcpy(text, from, length);
    }

    const char *get() const { return fits ? text : ""; }

private:
    char text[256] = {};
    bool fits;
};

// Decimal, octal with a leading 0 or hexadecimal with 0x; nothing may follow the number.
std::optional<int> to_integer(const char *text)
{
    char *end;
    errno = 0;
    long value = std::strtol(text, &end, 0);
    if (end == text || *end || errno || value < INT_MIN || value > INT_MAX)
        return std::nullopt;
    return static_cast<int>(value);
}

void write(std::string_view text, char *buffer, int buflen, int *length)
{
    DBGassert(static_cast<int>(text.size()) < buflen);
    text.copy(buffer, text.size());
    buffer[text.size()] = '\0';
    *length = static_cast<int>(text.size());
}

void write_integer(int value, char *buffer, int buflen, int *length)
{
    char digits[16];
    std::snprintf(digits, sizeof digits, "%d", value);
    write(digits, buffer, buflen, length);
}

void write_boolean(bool value, char *buffer, int buflen, int *length)
{
    DBGassert(buflen > 5);  // has room for either word
    write(value ? "TRUE" : "FALSE", buffer, buflen, length);
}

int integer_at(level from, int option, int entity)
{
    switch (from) {
    case level::factory:
        return OMGetFactoryInt(option, entity);
    case level::defaults:
        return OMGetDefaultInt(option, entity);
    default:
        return OMGetCurrentInt(option, entity);
    }
}

int enum_at(level from, int option, int entity)
{
    switch (from) {
    case level::factory:
        return OMGetFactoryEnum(option, entity);
    case level::defaults:
        return OMGetDefaultEnum(option, entity);
    default:
        return OMGetCurrentEnum(option, entity);
    }
}

void string_at(level from, int option, int entity, OMcountedString &string)
{
    auto get = from == level::factory    ? OMGetFactoryString
               : from == level::defaults ? OMGetDefaultString
                                         : OMGetCurrentString;
    get(option, entity, string, OMcountedString::capacity);
}

void value_to_text(level from, int option, int entity, char *buffer, int buflen, int *length)
{
    switch (OMGetOptionClass(option, entity)) {
    case OMCLASS_INTEGER:
        write_integer(integer_at(from, option, entity), buffer, buflen, length);
        break;
    case OMCLASS_BOOLEAN:
        write_boolean(integer_at(from, option, entity), buffer, buflen, length);
        break;
    case OMCLASS_ENUM:
        write(OMEnumName(option, entity, enum_at(from, option, entity)), buffer, buflen, length);
        break;
    case OMCLASS_STRING: {
        OMcountedString string;
        string_at(from, option, entity, string);
        write(string.text(), buffer, buflen, length);
        break;
    }
    default:
        DBGstop();
    }
}

int truth_of(std::string_view text)
{
    if (text != "TRUE" && text != "FALSE")
        DBGstop();
    return text == "TRUE";
}

using integer_setter = void (*)(int option, int entity, int value);

void set_number(integer_setter set_integer, integer_setter set_boolean, integer_setter set_enum,
                int option, int entity, const char *text)
{
    switch (OMGetOptionClass(option, entity)) {
    case OMCLASS_INTEGER:
        set_integer(option, entity, to_integer(text).value_or(0));
        break;
    case OMCLASS_BOOLEAN:
        set_boolean(option, entity, truth_of(text));
        break;
    case OMCLASS_ENUM:
        set_enum(option, entity, OMValueOfName(option, entity, text));
        break;
    default:
        DBGstop();
    }
}

// The value below an integer, going on at the top with `wrap`.
int step_down(bool wrap, const OMoption &record, int value)
{
    std::size_t row = OMrowOfValue(record, value);
    if (row == record.ranges.size())
        return value;
    const OMintRow &range = record.ranges[row];
    if (range.r_by && value - range.r_low >= range.r_by)
        return value - range.r_by;
    if (row + 1 < record.ranges.size())
        return record.ranges[row + 1].r_high;
    return wrap ? record.ranges.front().r_high : value;
}

// The next lower value has the next higher number.
int step_enum_down(bool wrap, const OMoption &record, int value)
{
    if (value != record.values.back().value)
        return value + 1;
    return wrap ? record.values.front().value : value;
}

int step_up(bool wrap, int option, int entity, int value)
{
    if (OMGetNextValue(option, entity, &value) == 0 && wrap)
        OMGetMinValue(option, entity, &value);
    return value;
}

void step_text(bool up, bool wrap, int option, int entity, char *buffer, int buflen, int *length)
{
    const OMoption &record = OMrecordOf(option, entity);
    *length = static_cast<int>(std::strlen(buffer));
    switch (OMGetOptionClass(option, entity)) {
    case OMCLASS_INTEGER:
        if (std::optional<int> value = to_integer(buffer)) {
            int next = up ? step_up(wrap, option, entity, *value) : step_down(wrap, record, *value);
            write_integer(next, buffer, buflen, length);
        }
        break;
    case OMCLASS_BOOLEAN:
        write_boolean(!std::strcmp(buffer, "TRUE"), buffer, buflen, length);
        break;
    case OMCLASS_ENUM:
        if (int value = OMValueOfName(option, entity, buffer); value != -1) {
            int next =
                up ? step_up(wrap, option, entity, value) : step_enum_down(wrap, record, value);
            write(OMEnumName(option, entity, next), buffer, buflen, length);
        }
        break;
    case OMCLASS_STRING:
        break;
    default:
        DBGstop();
    }
}

}  // namespace

void OMValueToText(int option, int entity, char *buffer, int buflen, int *length)
{
    value_to_text(level::current, option, entity, buffer, buflen, length);
}

void OMDefaultToText(int option, int entity, char *buffer, int buflen, int *length)
{
    value_to_text(level::defaults, option, entity, buffer, buflen, length);
}

void OMFactoryToText(int option, int entity, char *buffer, int buflen, int *length)
{
    value_to_text(level::factory, option, entity, buffer, buflen, length);
}

int OMCheckText(int option, int entity, const char *text, int length)
{
    const OMoption &record = OMrecordOf(option, entity);
    terminated value(text, length);
    bool valid = false;
    switch (OMGetOptionClass(option, entity)) {
    case OMCLASS_INTEGER:
        if (std::optional<int> number = to_integer(value.get()))
            valid = !OMCheckInt(option, entity, *number);
        break;
    case OMCLASS_BOOLEAN:
        valid = !std::strcmp(value.get(), "TRUE") || !std::strcmp(value.get(), "FALSE");
        break;
    case OMCLASS_ENUM:
        valid = OMValueOfName(option, entity, value.get()) != -1;
        break;
    case OMCLASS_STRING:
        valid = length >= 0 && length < record.size;
        break;
    default:
        DBGstop();
    }
    return valid ? 0 : -1;
}

int OMSetDefaultFromText(int option, int entity, const char *text, int length)
{
    if (OMGetOptionClass(option, entity) == OMCLASS_STRING)
        OMSetDefaultString(option, entity, OMcountedString({text, std::size_t(length)}));
    else
        set_number(OMSetDefaultInt, OMSetDefaultBool, OMSetDefaultEnum, option, entity,
                   terminated(text, length).get());
    return 0;
}

int OMSetCurrentFromText(int option, int entity, const char *text, int length)
{
    if (OMGetOptionClass(option, entity) == OMCLASS_STRING) {
        OMcountedString string({text, std::size_t(length)});
        OMSetCurrentString(option, entity, string);
    } else {
        set_number(OMSetCurrentInt, OMSetCurrentBool, OMSetCurrentEnum, option, entity,
                   terminated(text, length).get());
    }
    return 0;
}

// The last value that OMStepDownText() reaches, which is the lowest.
void OMLastValueText(int option, int entity, char *buffer, int buflen, int *length)
{
    int value = 0;
    switch (OMGetOptionClass(option, entity)) {
    case OMCLASS_INTEGER:
        OMGetMinValue(option, entity, &value);
        write_integer(value, buffer, buflen, length);
        break;
    case OMCLASS_ENUM:
        OMGetMinValue(option, entity, &value);
        write(OMEnumName(option, entity, value), buffer, buflen, length);
        break;
    default:
        OMValueToText(option, entity, buffer, buflen, length);
    }
}

void OMStepUpText(int wrap, int option, int entity, char *buffer, int buflen, int *length)
{
    step_text(true, wrap, option, entity, buffer, buflen, length);
}

void OMStepDownText(int wrap, int option, int entity, char *buffer, int buflen, int *length)
{
    step_text(false, wrap, option, entity, buffer, buflen, length);
}

void OMUsage()
{
    BIOSprintf("Options Manager:\n"
               " -os<entity:opt>=<val>  set an option by name\n"
               "     e.g., \"-osOMSYSTEM:OMDUPLEX=TRUE\" sets the default for duplex to on\n"
               " -os<option>=<value>    set OMSYSTEM option by name\n"
               "     e.g., \"-osOMDUPLEX=TRUE\" has the same effect\n"
               "     e.g., \"-osOMSYSTEM:OMINPUTTIMEOUT=5\" will set 5 sec timeout\n"
               "     e.g., \"-osOMPRINTER:OMPAPERSIZE=A4\" will set the default paper size to A4\n"
               "\n");
}
