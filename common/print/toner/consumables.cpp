#include "common/print/toner/consumables.h"

unsigned consumable_get_num_consumables()
{
    return 1;
}
