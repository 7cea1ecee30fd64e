// uap_control.h: starts, stops and configures the printer's own network.
#pragma once

#include "common/network/wifi/w5j2/card/requests.h"

// `iface` is always "uap0". `order` is a uap_order, and others are refused. Returns 0 or a negative
// error number.
int wosl_uap_bss_ctrl(dlan_interface &iface, std::uint32_t order);

// Return 0 or -1. To change single fields, begin with wosl_uap_cfg_init() (uap_config.h). A get
// that fails leaves the record alone.
int wosl_uap_set_config(dlan_interface &iface, const dlan_uap_bss_config_rec &config);
int wosl_uap_get_config(dlan_interface &iface, dlan_uap_bss_config_rec &config);
