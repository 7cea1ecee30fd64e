// usb_phy.h: the two USB PHYs, "device" and "wifi", and the PLL that they share.
#pragma once

// Powers what the boot loader has left off, and registers the command "usbphy". Returns 0.
int usb_phy_init();

// Tell that the PHY of that name is needed, or isn't any more. Both have power as long as one is.
void usb_phy_power_up(const char *name);
void usb_phy_power_down(const char *name);
