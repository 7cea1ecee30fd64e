/*
 * Holds the interpreter's state between commands, and compares an ID with a stored identity.
 */
#include "interpreter/languages/pcl5/state.h"

HPprinter printer;
HPoptions options;
HPparse parse;
HPpageState pageState;
std::int32_t cursorY_piu;

bool HPID::matches(const HPidentity &identity, bool withAlias) const
{
    // Names come first: they match without an alias and whatever `withAlias` says.
    if (idType == STRINGID && identity.name && text() == identity.name)
        return true;
    if (idType == INVALID_ID || idType != identity.idType || (identity.name && !withAlias))
        return false;
    return idType == NUMERICID ? number == identity.number : text() == identity.stringID;
}
