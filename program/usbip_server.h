// usbip_server.h: the USB cable, as a USB/IP server on 127.0.0.1 (see local_port.h).
#pragma once

namespace machine {
class usb_cable;
}

// Takes port 3240 or the next free one, and adds it to the file "ports". Ends the program when
// there is none.
void usbip_server_start(machine::usb_cable &cable);

// Shows the command that attaches the printer.
void usbip_server_announce();
