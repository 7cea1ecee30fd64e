// registry.h: the registered resources, and which of them gets a request.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "common/network/http/http_resource.h"

struct http_resource_node {
    std::optional<std::string> path;  // none: every path
    std::uint16_t port = 0;           // 0: every port
    http_request_filter filter = nullptr;
    // One of these two is set.
    http_event_callback on_event = nullptr;
    http_data_callback on_data = nullptr;
    void *context = nullptr;
    http_access access = http_access::everybody;
};

// Copies of the resources that match, the most specific path first. Port 0 stands for USB, and
// matches resources of every port.
std::vector<http_resource_node> http_registry_match(const std::string &path, std::uint16_t port);

// The server's own ports, and those that resources have asked for.
std::set<std::uint16_t> http_registry_ports();

// `ports_changed` is called after each registration and deregistration from now on.
void http_registry_init(void (*ports_changed)());
