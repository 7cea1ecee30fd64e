// Defaults that a PJL password protects.
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_state.h"

void OMSetDefaultsUnlocked(int flag)
{
    OMmanager.defaultsUnlocked = flag;
}

int OMDefaultsUnlocked()
{
    return OMmanager.defaultsUnlocked;
}

int OMTrySetDefaultInt(int option, int entity, int value)
{
    if (!OMmanager.defaultsUnlocked)
        return 1;
    OMSetDefaultInt(option, entity, value);
    return 0;
}

int OMTrySetDefaultBool(int option, int entity, int value)
{
    if (!OMmanager.defaultsUnlocked)
        return 1;
    OMSetDefaultBool(option, entity, value);
    return 0;
}

int OMTrySetDefaultEnum(int option, int entity, int value)
{
    if (!OMmanager.defaultsUnlocked)
        return 1;
    OMSetDefaultEnum(option, entity, value);
    return 0;
}

int OMTrySetDefaultString(int option, int entity, const char *string)
{
    if (!OMmanager.defaultsUnlocked)
        return 1;
    OMSetDefaultString(option, entity, string);
    return 0;
}
