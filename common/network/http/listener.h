// listener.h: accepts clients on the server's ports, and gives each a thread.
#pragma once

struct tm_sockaddr;

constexpr unsigned http_most_connections = 64;
// Print jobs hold their connections until they are printed. However many wait on one port, the web
// site is there on another.
constexpr unsigned http_most_connections_of_port = 48;

// Starts the listener's thread, which opens the ports when all services have started.
void http_listener_init();
// Has the listener open and close ports as the registry says.
void http_listener_update_ports();

unsigned http_listener_connections();
// Whether the connection from that address is still there, so that its client may send another
// request. An empty address stands for USB, which is always there.
bool http_listener_has_client(const tm_sockaddr &address);
