// raw_io.h: the raw ports: 9100 for printing and 9200 for scanning.
//
// What a client sends goes to the parsers, and their answers go back. The printer closes the
// connection when the client has ended its stream and all of it is taken, or when it is silent for
// too long. A web browser's request is closed at once.
#pragma once

#include <cstdint>

constexpr std::uint16_t net_raw_print_port = 9100;
constexpr std::uint16_t net_raw_scan_port = 9200;

void net_raw_print_init();
void net_raw_scan_init();

// Opens or closes the print port as the main interface's switch says, whatever the index, and has
// the printer announced anew. Doesn't wait.
void net_raw_io_update_iface(unsigned index);
