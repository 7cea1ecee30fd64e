// cable_verbs.h: what the operator can do to the network cable and the Wi-Fi module.
#pragma once

namespace machine {

class cable;
class printer_operator;
class usb_host_port;

void add_cable_verbs(printer_operator &person, cable &ethernet, usb_host_port &wifi);

}  // namespace machine
