// service_access.h: the switch that lets remote users do what otherwise only the serial console
// may: run every debug command, write flash or identity, reset the printer.
//
// It is off at every start. Only the serial console and the program's options can switch it on.
#pragma once

bool service_access_is_on();
void service_access_set(bool on);

void service_access_cmd_register();
