// interface_slots.h: the places of the network interfaces, as in g_net_iface_names.
#pragma once

enum interface_slot : unsigned { main_slot, access_point_slot };
