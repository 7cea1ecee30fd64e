// The names of options, entities and values.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_state.h"
#include "interpreter/runtime/options/option_tables.h"
#include "interpreter/runtime/options/option_text.h"

namespace {

// How many may be chosen. The last one has no slot for names: it gets the first names, as languages
// with an empty slot do.
constexpr int languages = 5;

// Rows from id 1 on, with a name in up to four languages.
constexpr const char *option_names[][4] = {
#define OM_OPTION_NAME(name) {#name},
    OM_OPTIONS(OM_OPTION_NAME)
#undef OM_OPTION_NAME
};

constexpr const char *entity_names[] = {
    "OMSYSSERV",  "OMHPPCL4",  "OMLOCALTALK", "OMETHERTALK", "OMLASERIII", "OMUSB",    "OMFAX",
    "OMPARALLEL", "OMSERIALB", "OMSERIAL",    "OMIOWEB",     "OMIOFS",     "OMSOCKET", "OMSPOOL",
    "OMSECDISK",  "OMDIRECT",  "OMNULL",      "OMQA",        "OMPRINTER",  "OMSYSTEM"};
static_assert(std::size(entity_names) == OMMAXENTITY);

}  // namespace

const char *OMnameIn(const char *const (&names)[4], int language)
{
    bool has_slot = language < static_cast<int>(std::size(names)) && names[language];
    return names[has_slot ? language : 0];
}

const char *OMOptionNameIn(int option, int language)
{
    if (option < 1 || option > static_cast<int>(std::size(option_names)))
        return nullptr;
    return OMnameIn(option_names[option - 1], language);
}

const char *OMOptionName(int option)
{
    return OMOptionNameIn(option, OMGetLanguage());
}

const char *OMEntityName(int entity)
{
    return entity >= 1 && entity <= OMMAXENTITY ? entity_names[entity - 1] : nullptr;
}

int OMOptionIdByName(const char *text)
{
    for (std::size_t i = 0; i < std::size(option_names); ++i)
        if (!std::strcmp(option_names[i][0], text))
            return static_cast<int>(i) + 1;
    return 0;
}

int OMEntityIdByName(const char *text)
{
    for (std::size_t i = 0; i < std::size(entity_names); ++i)
        if (!std::strcmp(entity_names[i], text))
            return static_cast<int>(i) + 1;
    return 0;
}

int OMSetLanguage(int language)
{
    if (language < 0 || language >= languages)
        return 1;
    OMmanager.language = language;
    return 0;
}

int OMGetLanguage()
{
    return OMmanager.language;
}

const char *OMNameOfValue(int option, int entity, int value)
{
    const OMoption &record = OMrecordOf(option, entity);
    auto row = std::ranges::find(record.values, value, &OMenumRow::value);
    return row == record.values.end() ? nullptr : OMnameIn(row->names, OMGetLanguage());
}

int OMValueOfName(int option, int entity, const char *name)
{
    const OMoption &record = OMrecordOf(option, entity);
    for (const OMenumRow &row : record.values)
        if (!std::strcmp(OMnameIn(row.names, OMGetLanguage()), name))
            return row.value;
    return -1;
}

int OMEnumCount(int option, int entity)
{
    const OMoption &record = OMrecordOf(option, entity);
    return record.values.empty() ? -1 : static_cast<int>(record.values.size());
}

int OMEntityOptionCount(int entity)
{
    DBGassert(entity > 0 && entity <= OMMAXENTITY);
    return static_cast<int>(OMentityOptions(entity).size());
}
