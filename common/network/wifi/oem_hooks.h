// oem_hooks.h: what the product decides about Wi-Fi, and where it adds something of its own.
#pragma once

#include <cstddef>
#include <cstdint>

// The passphrase of the printer's own network, and of Wi-Fi Direct, until somebody sets another.
const char *wifi_oem_default_passphrase();

// Names the printer's own network, where it has no name yet.
void wifi_oem_default_uap_names();

// Settings of an interface, or of the radio, went back to their defaults: those of one group, or
// all with wifi_all_groups or wifi_all_hw_groups (settings/wifi_settings.h).
void wifi_oem_restore_hook(std::uint8_t iface, std::uint8_t group);
void wifi_oem_hw_defaults_hook(std::uint8_t group);

// Starts the product's own part, such as its service commands, before the rest of the Wi-Fi layer.
void wifi_oem_init();
// Adds its own commands to the group "wifi".
void wifi_oem_register_commands();
