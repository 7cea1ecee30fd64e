// iperf3_port.h: measures a connection with the host's program iperf3, over the printer's network.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

struct iperf3_plan {
    std::string server;
    std::uint16_t port = 5201;
    unsigned seconds = 10;
    bool receives = false;  // otherwise the printer sends
};

// The calling thread waits, and `print` gets the program's report in pieces. Returns whether the
// measurement succeeded.
bool iperf3_port_run(const iperf3_plan &plan, const std::function<void(std::string_view)> &print);
