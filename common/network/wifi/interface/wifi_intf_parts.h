// wifi_intf_parts.h: what the sources of the Wi-Fi interface layer share.
#pragma once

#include "common/network/wifi/interface/wifi_driver.h"

struct tm_interface;

// Whether the link layer wants the station.
bool wifi_intf_link_is_enabled();

// --- the queues between the stack and the module

void wifi_frames_init();
void wifi_intf_open(std::uint8_t vif, tm_interface *interface);
// The frames that wait, in either direction, are dropped.
void wifi_intf_close(std::uint8_t vif);
// Takes the frame over, or returns -1.
int wifi_intf_send(std::uint8_t vif, std::uint8_t *frame, int length);
// The next frame. Returns -1 when there is none.
int wifi_intf_recv(std::uint8_t vif, std::uint8_t **frame, int *length, void **context);

// The station has received IP traffic, so its key is right.
void wifi_intf_ip_traffic_detected();
