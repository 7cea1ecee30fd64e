// wifi_intf_parts.h: what the sources of the Wi-Fi interface layer share. `vif` is WIFI_INTF_STA or
// WIFI_INTF_UAP.
#pragma once

#include "common/network/wifi/interface/wifi_driver.h"

struct tm_interface;

// Whether the link layer wants the station.
bool wifi_intf_link_is_enabled();

// --- the queues between the stack and the module

void wifi_frames_init();
// From here on received frames are kept for that interface of the stack.
void wifi_intf_open(std::uint8_t vif, tm_interface *interface);
// The frames that wait, in either direction, are dropped.
void wifi_intf_close(std::uint8_t vif);
// Queues a frame of the stack's, which tcpip_send_complete() gives back. Returns 0, or -1 when the
// module can't send or the queue is full.
int wifi_intf_send(std::uint8_t vif, std::uint8_t *frame, int length);
// The next received frame, whose context wifi_intf_free_rx_buffer() takes. Returns 0, or -1 when
// there is none.
int wifi_intf_recv(std::uint8_t vif, std::uint8_t **frame, int *length, void **context);

// The station has received IP traffic, so its key is right.
void wifi_intf_ip_traffic_detected();
