// usb_phy.h: the two USB PHYs, "device" and "wifi", and the PLL that they share.
#pragma once

// Powers what the boot loader has left off, and registers the command "usbphy". Returns 0.
int usb_phy_init();

// Both PHYs have power as long as one is in use.
void usb_phy_power_up(const char *name);
void usb_phy_power_down(const char *name);
