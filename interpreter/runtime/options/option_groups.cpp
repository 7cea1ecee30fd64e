// Copies between the factory, default and current values of many options at once, at start-up and
// when PJL resets them.
#include <algorithm>
#include <cstring>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/nv_bits.h"
#include "interpreter/runtime/options/nv_store.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_state.h"
#include "interpreter/runtime/options/option_tables.h"

namespace {

constexpr int store_bytes = 1024;
// The first bytes of a store that holds defaults. Anything else there means that it has none yet.
constexpr char signature[] = "Quelp Jux 53469    12";
constexpr int signature_bytes = sizeof signature - 1;

constexpr OMkey language_group[] = {{OMLANGUAGE, OMSYSTEM}};

void for_group(OMgroup group, int (*function)(int option, int entity))
{
    switch (group) {
    case OMGROUP_LANGUAGE:
        for (const OMkey &key : language_group)
            function(key.option, key.entity);
        break;
    case OMGROUP_PJL:
        for (const OMkey &key : OMpjlGroup())
            function(key.option, key.entity);
        break;
    case OMGROUP_NONE:
        break;
    case OMGROUP_ALL:
        OMDoForAll(function);
        break;
    default:
        DBGstop();
    }
}

void OMCheckSignature()
{
    char stored[signature_bytes];
    OMnvReadBits(stored, 0, signature_bytes * 8);
    if (!std::memcmp(stored, signature, signature_bytes))
        return;
    OMFactoryToDefault(OMGROUP_ALL);
    int err = OMnvWriteBits(signature, 0, signature_bytes * 8);
    DBGassert(err == 0);
}

bool holds_a_value(const OMoption &record)
{
    if (record.kind == OMSTORED_STRING)
        return true;
    int index = static_cast<int>(OMnvGetField(record.bitOffset, record.bitWidth));
    if (record.kind == OMSTORED_ENUM)
        return std::ranges::find(record.values, index, &OMenumRow::index) != record.values.end();
    std::size_t row = OMrowOfIndex(record, index);
    return row < record.ranges.size() &&
           OMisOnStep(index, record.ranges[row].r_ilow, record.ranges[row].r_iby);
}

// Volatile defaults start from the factory values, and so does a stored one that went bad: reading
// it would stop the interpreter.
int OMCheckStoredDefault(int option, int entity)
{
    const OMoption &record = OMrecordOf(option, entity);
    if (!record.isStored() || !holds_a_value(record))
        OMf2d(option, entity);
    return 0;
}

}  // namespace

int OMDoForAll(int (*function)(int option, int entity))
{
    for (int entity = 1; entity <= OMMAXENTITY; ++entity)
        for (const OMoption &record : OMentityOptions(entity)) {
            DBGprint(DBGOPTIONS, OM_TRACE_WALKS, "OMDoForAll(entityID %d, optionID %d)\n", entity,
                     record.id);
            if (int result = function(record.id, entity))
                return result;
        }
    return 0;
}

int OMd2c(int option, int entity)
{
    switch (OMGetOptionClass(option, entity)) {
    case OMCLASS_ENUM:
        OMSetCurrentEnum(option, entity, OMGetDefaultEnum(option, entity));
        break;
    case OMCLASS_STRING: {
        OMcountedString string;
        OMGetDefaultString(option, entity, string, OMcountedString::capacity);
        OMSetCurrentString(option, entity, string);
        break;
    }
    default:
        OMSetCurrentInt(option, entity, OMGetDefaultInt(option, entity));
    }
    return 0;
}

int OMf2d(int option, int entity)
{
    DBGprint(DBGOPTIONS, OM_TRACE_COPIES, "OMf2d(opt %d, ent %d)\n", option, entity);
    switch (OMGetOptionClass(option, entity)) {
    case OMCLASS_ENUM:
        OMSetDefaultEnum(option, entity, OMGetFactoryEnum(option, entity));
        break;
    case OMCLASS_STRING: {
        OMcountedString string;
        OMGetFactoryString(option, entity, string, OMcountedString::capacity);
        OMSetDefaultString(option, entity, string);
        break;
    }
    default:
        OMSetDefaultInt(option, entity, OMGetFactoryInt(option, entity));
    }
    return 0;
}

void OMFactoryToDefault(OMgroup group)
{
    DBGprint(DBGOPTIONS, OM_TRACE_GROUPS, "OMFactoryToDefault(group %d)\n", group);
    for_group(group, OMf2d);
}

void OMDefaulttoCurrent(OMgroup group)
{
    DBGprint(DBGOPTIONS, OM_TRACE_GROUPS, "OMDefaulttoCurrent(group %d)\n", group);
    for_group(group, OMd2c);
}

int OMPrologue([[maybe_unused]] int mode)
{
    OMmanager = {};
    DBGprint(DBGOPTIONS, OM_TRACE_GROUPS, "OMPrologue\n");
    if (!NVPrologue(store_bytes)) {
        DBGwarn(DBGOPTIONS, "OMPrologue: cannot NVPrologue(%d)\n", store_bytes);
        return -1;
    }
    OMCheckSignature();
    OMDoForAll(OMCheckStoredDefault);
    OMDefaulttoCurrent(OMGROUP_ALL);
    DBGprint(DBGOPTIONS, OM_TRACE_GROUPS, "OMPrologue done\n");
    OMmanager.traceReady = true;
    return 0;
}

int OMEpilogue()
{
    DBGprint(DBGOPTIONS, OM_TRACE_GROUPS, "OMEpilogue\n");
    NVEpilogue();
    return 0;
}

void OMnvInvalidate()
{
    constexpr char nothing[signature_bytes] = {};
    int err = OMnvWriteBits(nothing, 0, signature_bytes * 8);
    DBGassert(err == 0);
}
