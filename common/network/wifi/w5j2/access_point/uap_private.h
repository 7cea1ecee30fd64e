// uap_private.h: private commands of the printer's own network "uap0".
#pragma once

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/ioctls/command_names.h"

// As wosl_private_request().
int wosl_uap_private_request(dlan_interface &iface, std::uint32_t number,
                             wireless_request &request);

std::vector<wireless_command_name> wosl_uap_command_names();

// The network as a text, such as "ASCII_CMD=AP_CFG,SSID=home,SEC=wpa2-psk,KEY=home-network,END".
int wosl_uap_set_ap_cfg(dlan_interface &iface, wireless_request &request);
