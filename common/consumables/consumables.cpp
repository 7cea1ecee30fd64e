/*
 * Reports a fixed number of consumables: one.
 */
#include "common/consumables/consumables.h"

unsigned consumable_get_num_consumables()
{
    return 1;
}
