// delivery.h: posts messages to other computers' web services, all at the same time.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "kits/tcpip/address.h"

struct http_target {
    tm_sockaddr address;
    std::string host;  // as the URL has it, with the port
    std::string path;
    unsigned interface = 0;  // the index of the only one to send on; 0: any
};

// Looks the host's name up, unless the URL has an address. Nothing for anything but a URL with
// "http://", or for an unknown name.
std::optional<http_target> delivery_find_target(std::string_view url, unsigned interface = 0);

struct delivery {
    http_target target;
    std::string message;
    bool is_done = false;  // the receiver has answered with a status of 200 to 299
};

// Returns when all have answered or failed, at the latest after `timeout_ms`.
void delivery_send(std::span<delivery> deliveries, std::uint32_t timeout_ms);
