// interface_slots.cpp: the printer has no network yet: no slot is taken, and nothing is linked.
#include "common/network/interface/net_iface.h"
#include "common/network/link/net_link.h"

unsigned net_iface_get_count()
{
    return 0;
}

unsigned net_iface_enum_to_index(unsigned)
{
    return 0;
}

int net_iface_get_link_index(unsigned, unsigned *)
{
    return -13;
}

int net_link_get_name(unsigned, char *, std::size_t)
{
    return -1;
}
