#include "interpreter/runtime/options/option_manager.h"

#include <algorithm>
#include <cstring>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/nv_bits.h"
#include "interpreter/runtime/options/option_state.h"
#include "interpreter/runtime/options/option_tables.h"
#include "interpreter/runtime/options/option_text.h"

OMstate OMmanager;

namespace {

// Whether to trace the value of an option. The password is never shown.
bool traces(int option, std::uint32_t level)
{
    return OMmanager.traceReady && option != OMPASSWORD && (DBGmask(DBGOPTIONS) & level);
}

bool is_integer(const OMoption &record)
{
    return record.kind == OMSTORED_INT || record.kind == OMVOLATILE_INT;
}

bool is_enum(const OMoption &record)
{
    return record.kind == OMSTORED_ENUM || record.kind == OMVOLATILE_ENUM;
}

bool is_string(const OMoption &record)
{
    return record.kind == OMSTORED_STRING || record.kind == OMVOLATILE_STRING;
}

const OMoption &integer_of(int option, int entity)
{
    const OMoption &record = OMrecordOf(option, entity);
    if (!is_integer(record))
        DBGstop();
    return record;
}

const OMoption &enum_of(int option, int entity)
{
    const OMoption &record = OMrecordOf(option, entity);
    if (!is_enum(record))
        DBGstop();
    return record;
}

const OMoption &string_of(int option, int entity)
{
    const OMoption &record = OMrecordOf(option, entity);
    if (!is_string(record))
        DBGstop();
    return record;
}

// Whether new defaults of the entity hold at once. These ports are set from outside a job.
bool is_immediate(int entity)
{
    return entity == OMLOCALTALK || entity == OMETHERTALK || entity == OMPARALLEL ||
           entity == OMSERIALB || entity == OMSERIAL;
}

// The row of a value, which must be one that the option can take.
const OMintRow &row_of(const OMoption &record, int value, const char *volatile_complaint,
                       const char *stored_complaint)
{
    int i = OMrowOfValue(record, value), n = static_cast<int>(record.ranges.size());
    if (i == n && DBGenabled(DBG))
        BIOSprintf("%s\n", record.isStored() ? stored_complaint : volatile_complaint);
    DBGassert(i != n);
    const OMintRow &range = record.ranges[i];
    DBGassert(OMisOnStep(value, range.r_low, range.r_by));
    return range;
}

const OMenumRow &row_of(const OMoption &record, int value)
{
    auto row = std::ranges::find(record.values, value, &OMenumRow::value);
    DBGassert(row != record.values.end());
    return *row;
}

int value_of_index(const OMoption &record, int index)
{
    auto row = std::ranges::find(record.values, index, &OMenumRow::index);
    DBGassert(row != record.values.end());
    return row->value;
}

int stored_enum(const OMoption &record)
{
    return value_of_index(record,
                          static_cast<int>(OMnvGetField(record.bitOffset, record.bitWidth)));
}

// The value that a stored integer has by its index in the store.
int stored_integer(const OMoption &record)
{
    int index = static_cast<int>(OMnvGetField(record.bitOffset, record.bitWidth));
    int i = OMrowOfIndex(record, index), n = static_cast<int>(record.ranges.size());
    if (i == n && DBGenabled(DBG))
        BIOSprintf("NVRAM value out of range\n");
    DBGassert(i != n);
    const OMintRow &range = record.ranges[i];
    DBGassert(OMisOnStep(index, range.r_ilow, range.r_iby));
    if (index == range.r_ilow)
        return range.r_low;
    return range.r_low + (index - range.r_ilow) / range.r_iby * range.r_by;
}

int length_of(const char *string)
{
    return static_cast<unsigned char>(string[0]);
}

void copy_string(char *to, const char *from)
{
    std::memcpy(to, from, length_of(from) + 1);
}

void trace_string(const char *call, int option, int entity, const char *string)
{
    if (traces(option, OM_TRACE_SETTERS))
        BIOSprintf("%s(%s, %s, %.*s)\n", call, OMOptionName(option), OMEntityName(entity),
                   length_of(string), string + 1);
}

// Null, with a warning, when the entity doesn't have the option. An entity that doesn't exist or
// has no options is fatal.
const OMoption *OMpointing_record(int entity, int option)
{
    DBGprint(DBGOPTIONS, OM_TRACE_RECORDS, "OMpointing_record(entityID %d, optionID %d)\n", entity,
             option);
    DBGassert(entity >= 1 && entity <= OMMAXENTITY);
    DBGassert(!OMentityOptions(entity).empty());
    if (const OMoption *record = OMfindOption(option, entity))
        return record;
    if (DBGenabled(DBG)) {
        BIOSprintf("OMpointing_record: option %d is not defined in entity %d\n", option, entity);
        if (OMOptionName(option) && OMEntityName(entity))
            BIOSprintf("OMpointing_record: option %s is not defined in entity %s\n",
                       OMOptionName(option), OMEntityName(entity));
    }
    return nullptr;
}

}  // namespace

OMcountedString::OMcountedString(std::string_view text)
{
    text = text.substr(0, capacity);
    bytes[0] = static_cast<char>(text.size());
    text.copy(bytes.data() + 1, text.size());
}

std::string_view OMcountedString::text() const
{
    return {bytes.data() + 1, static_cast<std::size_t>(length_of(bytes.data()))};
}

// Records.

const OMoption &OMrecordOf(int option, int entity)
{
    const OMoption *record = OMpointing_record(entity, option);
    DBGassert(record);
    return *record;
}

OMclass OMGetOptionClass(int option, int entity)
{
    const OMoption &record = OMrecordOf(option, entity);
    if (is_enum(record))
        return OMCLASS_ENUM;
    if (is_string(record))
        return OMCLASS_STRING;
    bool is_boolean = record.kind == OMSTORED_INT && record.bitWidth == 1;
    return is_boolean ? OMCLASS_BOOLEAN : OMCLASS_INTEGER;
}

int OMrowOfValue(const OMoption &record, int value)
{
    auto row = std::ranges::find_if(record.ranges, [value](const OMintRow &range) {
        return range.r_low <= value && value <= range.r_high;
    });
    return static_cast<int>(row - record.ranges.begin());
}

int OMrowOfIndex(const OMoption &record, int index)
{
    auto row = std::ranges::find_if(record.ranges, [index](const OMintRow &range) {
        return range.r_ilow <= index && index <= range.r_ihigh;
    });
    return static_cast<int>(row - record.ranges.begin());
}

bool OMisOnStep(int value, int low, int step)
{
    return value == low || (step && (value - low) % step == 0);
}

// Integers.

int OMCheckInt(int option, int entity, int value)
{
    const OMoption &record = integer_of(option, entity);
    std::size_t row = OMrowOfValue(record, value);
    bool fits = row < record.ranges.size() &&
                OMisOnStep(value, record.ranges[row].r_low, record.ranges[row].r_by);
    return fits ? 0 : -1;
}

int OMGetCurrentInt(int option, int entity)
{
    int value = *integer_of(option, entity).current.number;
    if (traces(option, OM_TRACE_GETTERS))
        BIOSprintf("%d = OMGetCurrentInt(%s,%s)\n", value, OMOptionName(option),
                   OMEntityName(entity));
    return value;
}

void OMSetCurrentInt(int option, int entity, int value)
{
    if (traces(option, OM_TRACE_SETTERS))
        BIOSprintf("OMSetCurrentInt(%s, %s, %d)\n", OMOptionName(option), OMEntityName(entity),
                   value);
    const OMoption &record = integer_of(option, entity);
    row_of(record, value, "Volatile memory value out of range", "NVRAM value out of range");
    *record.current.number = value;
}

int OMGetDefaultInt(int option, int entity)
{
    const OMoption &record = integer_of(option, entity);
    int value = record.isStored() ? stored_integer(record) : *record.defaultPlace.number;
    if (traces(option, OM_TRACE_GETTERS))
        BIOSprintf("%d = OMGetDefaultInt(%s,%s)\n", value, OMOptionName(option),
                   OMEntityName(entity));
    return value;
}

void OMSetDefaultInt(int option, int entity, int value)
{
    if (traces(option, OM_TRACE_SETTERS))
        BIOSprintf("OMSetDefaultInt(%s, %s, %d)\n", OMOptionName(option), OMEntityName(entity),
                   value);
    const OMoption &record = integer_of(option, entity);
    const OMintRow &row =
        row_of(record, value, "Volatile memory value not in range", "NVRAM value not in range");
    if (record.isStored()) {
        int index = value == row.r_low ? row.r_ilow
                                       : row.r_ilow + (value - row.r_low) / row.r_by * row.r_iby;
        OMnvSetField(index, record.bitOffset, record.bitWidth);
    } else {
        *record.defaultPlace.number = value;
    }
    if (is_immediate(entity))
        *record.current.number = value;
}

int OMGetFactoryInt(int option, int entity)
{
    return integer_of(option, entity).factory;
}

int OMGetCurrentBool(int option, int entity)
{
    int newval = OMGetCurrentInt(option, entity);
    DBGassert(newval == 0 || newval == 1);
    return newval;
}

int OMGetDefaultBool(int option, int entity)
{
    int newval = OMGetDefaultInt(option, entity);
    DBGassert(newval == 0 || newval == 1);
    return newval;
}

int OMGetFactoryBool(int option, int entity)
{
    int newval = OMGetFactoryInt(option, entity);
    DBGassert(newval == 0 || newval == 1);
    return newval;
}

void OMSetCurrentBool(int option, int entity, int value)
{
    DBGassert(value == 0 || value == 1);
    OMSetCurrentInt(option, entity, value);
}

void OMSetDefaultBool(int option, int entity, int value)
{
    DBGassert(value == 0 || value == 1);
    OMSetDefaultInt(option, entity, value);
}

int OMIncrement(int option, int entity)
{
    int value = OMGetCurrentInt(option, entity) + 1;
    OMSetCurrentInt(option, entity, value);
    OMSetDefaultInt(option, entity, value);
    return 0;
}

// Enumerated values.

int OMGetCurrentEnum(int option, int entity)
{
    int value = *enum_of(option, entity).current.number;
    if (traces(option, OM_TRACE_GETTERS))
        BIOSprintf("%s = OMGetCurrentEnum(%s, %s)\n", OMNameOfValue(option, entity, value),
                   OMOptionName(option), OMEntityName(entity));
    return value;
}

void OMSetCurrentEnum(int option, int entity, int value)
{
    const OMoption &record = enum_of(option, entity);
    row_of(record, value);
    if (traces(option, OM_TRACE_COPIES))
        BIOSprintf("OMSetCurrentEnum(%s, %s, %s)\n", OMOptionName(option), OMEntityName(entity),
                   OMNameOfValue(option, entity, value));
    *record.current.number = value;
}

int OMGetDefaultEnum(int option, int entity)
{
    const OMoption &record = enum_of(option, entity);
    int value = record.isStored() ? stored_enum(record) : *record.defaultPlace.number;
    if (traces(option, OM_TRACE_GETTERS))
        BIOSprintf("%s = OMGetDefaultEnum(%s, %s)\n", OMNameOfValue(option, entity, value),
                   OMOptionName(option), OMEntityName(entity));
    return value;
}

void OMSetDefaultEnum(int option, int entity, int value)
{
    const OMoption &record = enum_of(option, entity);
    const OMenumRow &row = row_of(record, value);
    if (traces(option, OM_TRACE_SETTERS))
        BIOSprintf("OMSetDefaultEnum(%s, %s, %s)\n", OMOptionName(option), OMEntityName(entity),
                   OMNameOfValue(option, entity, value));
    if (record.isStored())
        OMnvSetField(row.index, record.bitOffset, record.bitWidth);
    else
        *record.defaultPlace.number = value;
    if (is_immediate(entity))
        *record.current.number = value;
}

int OMGetFactoryEnum(int option, int entity)
{
    const OMoption &record = enum_of(option, entity);
    return value_of_index(record, record.factory);
}

const char *OMEnumName(int option, int entity, int value)
{
    const char *name = OMnameIn(row_of(enum_of(option, entity), value).names, OMGetLanguage());
    DBGassert(name);
    return name;
}

// Strings.

void OMGetCurrentString(int option, int entity, char *buffer, int len)
{
    const char *string = string_of(option, entity).current.string;
    DBGassert(len >= length_of(string));
    copy_string(buffer, string);
    if (traces(option, OM_TRACE_GETTERS))
        BIOSprintf("%.*s = OMGetCurrentString(%s, %s)\n", length_of(buffer), buffer + 1,
                   OMOptionName(option), OMEntityName(entity));
}

void OMSetCurrentString(int option, int entity, char *string)
{
    trace_string("OMSetCurrentString", option, entity, string);
    const OMoption &record = string_of(option, entity);
    if (length_of(string) > record.size - 1) {
        string[0] = static_cast<char>(record.size - 1);
        DBGwarn(DBGOPTIONS, "OMSetCurrentString: String truncated to the storage limit\n");
    }
    copy_string(record.current.string, string);
}

void OMGetDefaultString(int option, int entity, char *buffer, int len)
{
    const OMoption &record = string_of(option, entity);
    DBGassert(len >= record.size - 1);
    if (record.isStored()) {
        OMcountedString stored;
        int err = OMnvReadBits(stored, record.bitOffset, record.bitWidth);
        DBGassert(err == 0);
        // The stored length may be corrupt.
        copy_string(buffer, OMcountedString(stored.text().substr(0, record.size - 1)));
    } else {
        copy_string(buffer, record.defaultPlace.string);
    }
    if (traces(option, OM_TRACE_GETTERS))
        BIOSprintf("%.*s = OMGetDefaultString(%s,%s)\n", length_of(buffer), buffer + 1,
                   OMOptionName(option), OMEntityName(entity));
}

void OMSetDefaultString(int option, int entity, const char *string)
{
    trace_string("OMSetDefaultString", option, entity, string);
    const OMoption &record = string_of(option, entity);
    DBGassert(length_of(string) <= record.size - 1);
    if (record.isStored()) {
        int err = OMnvWriteBits(string, record.bitOffset, (length_of(string) + 1) * 8);
        DBGassert(!err);
    } else {
        copy_string(record.defaultPlace.string, string);
    }
    if (is_immediate(entity))
        copy_string(record.current.string, string);
}

void OMGetFactoryString(int option, int entity, char *buffer, int len)
{
    const OMoption &record = string_of(option, entity);
    DBGassert(len >= record.size - 1);
    copy_string(buffer, OMcountedString(record.factoryText));
}

// Walking the values upward, which is backward through the rows.

int OMGetMinValue(int option, int entity, int *value)
{
    const OMoption &record = OMrecordOf(option, entity);
    if (is_string(record))
        return -1;
    *value = is_enum(record) ? record.values.back().value : record.ranges.back().r_low;
    return 1;
}

int OMGetNextValue(int option, int entity, int *value)
{
    const OMoption &record = OMrecordOf(option, entity);
    if (is_string(record))
        return -1;
    if (is_enum(record)) {
        auto row = std::ranges::find(record.values, *value, &OMenumRow::value);
        if (row == record.values.end() || row == record.values.begin())
            return 0;
        *value = std::prev(row)->value;
        return 1;
    }
    std::size_t row = OMrowOfValue(record, *value);
    if (row == record.ranges.size())
        return 0;
    if (*value < record.ranges[row].r_high) {
        *value += record.ranges[row].r_by;
        return 1;
    }
    if (row == 0)
        return 0;
    *value = record.ranges[row - 1].r_low;
    return 1;
}
