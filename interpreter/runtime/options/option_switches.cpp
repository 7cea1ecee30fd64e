// The start-up switches that set options by name.
#include <cstring>

#include "interpreter/runtime/bios/switches.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_tables.h"
#include "interpreter/runtime/options/option_text.h"

namespace {

// Ends the text at the first `separator` and returns what follows it, or null without one.
char *split_at(char separator, char *text)
{
    char *found = std::strchr(text, separator);
    if (!found)
        return nullptr;
    *found = '\0';
    return found + 1;
}

// Sets the default of an option given as "entity:option". Returns whether it could.
bool set_by_name(char *key, const char *value)
{
    const char *entity_name = key, *option_name = split_at(':', key);
    if (!option_name) {
        option_name = key;
        entity_name = "OMSYSTEM";
        BIOSprintf("No entity given for %s, assuming OMSYSTEM\n", option_name);
    }
    int entity = OMEntityIdByName(entity_name);
    if (!entity) {
        BIOSprintf("Invalid entity: %s\n", entity_name);
        return false;
    }
    int option = OMOptionIdByName(option_name);
    if (!OMfindOption(option, entity)) {
        BIOSprintf("Invalid option name: %s\n", option_name);
        return false;
    }
    if (!value || !*value) {
        BIOSprintf("No value given for %s:%s\n", entity_name, option_name);
        return false;
    }
    int length = static_cast<int>(std::strlen(value));
    if (OMCheckText(option, entity, value, length)) {
        BIOSprintf("%s is not a valid value for %s:%s\n", value, entity_name, option_name);
        return false;
    }
    OMSetDefaultFromText(option, entity, value, length);
    return true;
}

}  // namespace

int startupOM2(int argc, char **argv)
{
    DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "startupOM2\n");
    int faults = 0;
    for (int i = 1; i < argc; ++i) {
        // "-osNAME=VALUE" or "-osNAME VALUE"; the dash may be missing.
        char *argument = argv[i];
        char *text = argument[0] == '-' ? argument + 1 : argument;
        if (std::strncmp(text, "os", 2))
            continue;
        char *key = text + 2;
        char *value = split_at('=', key);
        if (!value && i + 1 < argc)
            value = argv[++i];
        if (!set_by_name(key, value))
            ++faults;
        argument[0] = '\0';
        argv[i][0] = '\0';  // the value, where it stands apart
    }
    return faults;
}

int helpOM2(int argc, char **argv)
{
    if (optIsGiven(argc, argv, "-help"))
        OMUsage();
    return 0;
}
