// usb_channels.h: connects the USB port's HTTP and IPP interfaces to the web server.
#pragma once

void usb_channels_init();
