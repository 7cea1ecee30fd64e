// The start-up switches that set options by name.
#include <cstring>

#include "interpreter/bios/switches.h"
#include "interpreter/dbg/dbg.h"
#include "interpreter/om/option_manager.h"
#include "interpreter/om/option_tables.h"
#include "interpreter/om/option_text.h"

namespace {

// Ends the text at the first `separator` and returns what follows it, or null without one.
char *splitAt(char separator, char *text)
{
    char *found = std::strchr(text, separator);
    if (!found)
        return nullptr;
    *found = '\0';
    return found + 1;
}

// Sets the default of an option given as "entity:option". Returns whether it could.
bool setByName(char *key, const char *value)
{
    const char *entityName = key, *optionName = splitAt(':', key);
    if (!optionName) {
        optionName = key;
        entityName = "OMSYSTEM";
        BIOSprintf("No entity given for %s, assuming OMSYSTEM\n", optionName);
    }
    int entity = OMEntityIdByName(entityName);
    if (!entity) {
        BIOSprintf("Invalid entity: %s\n", entityName);
        return false;
    }
    int option = OMOptionIdByName(optionName);
    if (!OMfindOption(entity, option)) {
        BIOSprintf("Invalid option name: %s\n", optionName);
        return false;
    }
    if (!value || !*value) {
        BIOSprintf("No value given for %s:%s\n", entityName, optionName);
        return false;
    }
    int length = static_cast<int>(std::strlen(value));
    if (OMCheckText(option, entity, value, length)) {
        BIOSprintf("%s is not a valid value for %s:%s\n", value, entityName, optionName);
        return false;
    }
    OMSetDefaultFromText(option, entity, value, length);
    return true;
}

}  // namespace

int startupOM2(int argc, char **argv)
{
    DBGprint(DBGSYSTEM, 0x10, "startupOM2\n");
    int faults = 0;
    for (int i = 1; i < argc; ++i) {
        char *text = argv[i] + (argv[i][0] == '-');
        if (std::strncmp(text, "os", 2))
            continue;
        char *key = text + 2, *value = splitAt('=', key), *taken = argv[i];
        if (!value && i + 1 < argc)
            value = argv[++i];
        faults += !setByName(key, value);
        *taken = *argv[i] = '\0';
    }
    return faults;
}

int helpOM2(int argc, char **argv)
{
    if (optIsGiven(argc, argv, "-help"))
        OMUsage();
    return 0;
}
