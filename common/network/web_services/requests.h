// requests.h: which web services there are, their port, and the requests that they are serving.
#pragma once

#include <string>
#include <vector>

struct web_service;

// Those that were registered (web_service.h).
const std::vector<const web_service *> &web_services_all();

// Opens or closes the port of the services. Requests that have begun are served to their end.
void web_services_open_port(bool is_open);

struct served_request {
    std::string operation;
    unsigned state;  // of its thread: a tx_state
};
// The requests that are being served now.
std::vector<served_request> web_services_running();
