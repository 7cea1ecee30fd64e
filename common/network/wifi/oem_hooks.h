// oem_hooks.h: what the product decides about Wi-Fi, and where it adds something of its own.
#pragma once

#include <cstddef>
#include <cstdint>

// The passphrase of the printer's own network, and of Wi-Fi Direct, until somebody sets another.
const char *wifi_oem_default_passphrase();

// Names the printer's own network, where it has no name yet.
void wifi_oem_default_uap_names();

// A group of settings of an interface, or of the radio, went back to its defaults. The groups are
// those of wifi_settings.h.
void wifi_oem_restore_hook(std::uint8_t iface, std::uint8_t group);
void wifi_oem_hw_defaults_hook(std::uint8_t group);

// Starts the product's own part, such as its service commands. Called first.
void wifi_oem_init();
// Adds its own commands to the group "wifi".
void wifi_oem_register_commands();
