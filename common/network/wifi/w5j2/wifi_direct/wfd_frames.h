// wfd_frames.h: frames of Wi-Fi Direct that the module sends to a peer: questions for services, the
// answers, and others. The functions return 0 or -1.
#pragma once

#include <string>

#include "common/base/bytes/byte_reader.h"
#include "common/network/dns/dns_message.h"
#include "common/network/wifi/frames/headers.h"

// A Bonjour name, or a text of UPnP, as question or answer.
struct wfd_service {
    enum protocol_t : std::uint8_t { BONJOUR = 1, UPNP = 2 } protocol = BONJOUR;
    std::uint8_t transaction = 1;
    std::uint8_t version = 1;
    std::string name = "_afpovertcp._tcp.local.";  // Bonjour's
    std::uint8_t record_type = dns_ptr;            // Bonjour's; a dns_type
    std::string text;                              // UPnP's, or what Bonjour's record says
};

int wifidirect_send_sd_request(const wifi_address &peer, const wfd_service &service);
// The peer may ask for more after `comeback_delay`, in 1024 µs.
int wifidirect_send_sd_response(const wifi_address &peer, const wfd_service &service,
                                std::uint16_t comeback_delay = 0);
// For an answer that is too long for one frame.
int wifidirect_send_sd_comeback_request(const wifi_address &peer);
int wifidirect_send_sd_comeback_response(const wifi_address &peer, const wfd_service &service,
                                         std::uint8_t fragment = 1);

// Any other frame of Wi-Fi Direct, by its subtype.
int wifidirect_send_action_frame(const wifi_address &peer, std::uint8_t subtype,
                                 byte_span elements);
