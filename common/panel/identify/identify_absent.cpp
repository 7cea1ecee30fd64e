// Stands in until there is a panel.
#include "common/panel/identify/identify.h"

int airprn_identify()
{
    return -1;
}
