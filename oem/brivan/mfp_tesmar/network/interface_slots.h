// interface_slots.h: the slots of the network interfaces (see net_iface.h).
#pragma once

enum interface_slot : unsigned {
    main_slot,          // over Ethernet or the Wi-Fi station
    access_point_slot,  // the printer's own Wi-Fi network
};
