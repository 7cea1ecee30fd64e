// uap_private.h: private commands of the printer's own network "uap0".
#pragma once

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/ioctls/command_names.h"

// What wosl_private_request() (../card/card.h) does for this interface.
int wosl_uap_private_request(dlan_interface &iface, std::uint32_t number,
                             wireless_request &request);

// The commands that have a name, and what arguments they take.
std::vector<wireless_command_name> wosl_uap_command_names();

// Configures the network from a text, which uap_text_config.cpp describes. Returns 0 or a negative
// error number.
int wosl_uap_set_ap_cfg(dlan_interface &iface, wireless_request &request);
