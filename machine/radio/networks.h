// networks.h: the networks that are in the air around every printer. Their channels and signals
// differ, so a list of them shows something.
#pragma once

#include "machine/network/lan_switch.h"
#include "machine/radio/access_point_mac.h"
#include "machine/radio/registrar.h"

namespace machine {

// "home", with WPA2, whose access point hangs on the same network as the printer's cable.
class home_network {
public:
    static constexpr const char *name = "home";
    static constexpr const char *passphrase = "home-network";

    home_network(air &around, lan_switch &lan);

    access_point_mac &access_point() { return point_; }
    wps_registrar &registrar() { return registrar_; }
    static access_point_settings settings();

private:
    unsigned port_;
    access_point_mac point_;
    wps_registrar registrar_{point_, {name, passphrase}};
};

// "cafe", which is open, and one that doesn't tell its name. They lead nowhere.
class neighbour_networks {
public:
    explicit neighbour_networks(air &around);

private:
    access_point_mac cafe_, nameless_;
};

}  // namespace machine
