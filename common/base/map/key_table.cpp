/*
 * Finds a name by its index, and an index by its name, walking the table up to the closing null.
 */
#include "common/base/map/key_table.h"

#include <strings.h>

const char *key_table_string_at(int index, key_table_t<const char> names)
{
    return key_table_at<const char>(index, names);
}

int key_table_index_of(const char *name, key_table_t<const char> table)
{
    DBG_ASSERT(table);
    for (int i = 0; table[i]; ++i) {
        if (strcasecmp(name, table[i]) == 0)
            return i;
    }
    return -1;
}
