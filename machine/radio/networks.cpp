/*
 * Sets up the simulated networks: the home access point passes frames between the air and a LAN
 * port but hands EAPOL to its registrar, while the neighbours get no handler for what they
 * receive.
 */
#include "machine/radio/networks.h"

namespace machine {
namespace {

constexpr int home_signal = -45, cafe_signal = -72, nameless_signal = -60;

}  // namespace

// The addresses differ from printer to printer, since the airs of two can be joined.
home_network::home_network(air &around, lan_switch &lan)
    : port_{lan.add_port([this](frame_view out) { point_.send(out); })},
      point_{around,
             random_mac(),
             {.frame =
                  [this, &lan](frame_view sent) {
                      if (ethernet_type(sent) == type_eapol)
                          registrar_.take(sent);
                      else
                          lan.take(port_, sent);
                  }},
             home_signal}
{
    // Starting waits for the body, since registrar_ is declared last and must exist before the
    // first EAPOL frame arrives.
    point_.start(settings());
}

access_point_settings home_network::settings()
{
    return {.name = name,
            .channel = 6,
            .security = {.type = network_security::kind::wpa2, .passphrase = passphrase}};
}

neighbour_networks::neighbour_networks(air &around)
    : cafe_{around, random_mac(), {}, cafe_signal},
      nameless_{around, random_mac(), {}, nameless_signal}
{
    cafe_.start({.name = "cafe", .channel = 1});
    nameless_.start({.is_hidden = true, .channel = 11});
}

}  // namespace machine
