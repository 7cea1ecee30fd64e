// ipp.h: the IPP server. It answers POSTs of application/ipp on ports 631 (IPP) and 443 (IPPS) of
// the web server, and over USB.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/network/http/http_resource.h"

// Call it after the web server, the network jobs, and the modules that add printer attributes have
// started. A model without a network link gets no server, not even over USB.
void ipp_init();

// --- the switches, which are stored. USB is served whatever they say.

enum ipp_protocol : std::uint8_t { ipp_protocol_ipp, ipp_protocol_ipps, NUM_IPP_PROTOCOLS };

bool ipp_vars_get_enabled(ipp_protocol protocol);
// Switches both protocols on.
void ipp_var_restore_defaults();
// A change has mDNS announce the services anew. Returns 0, or -1 before the start.
int ipp_set_protocol_active(bool enable, ipp_protocol protocol);

enum ipp_protocol_mode : std::uint8_t { ipp_mode_both, ipp_mode_ipp_only, ipp_mode_ipps_only };

// Also ipp_mode_both when both are off.
ipp_protocol_mode ipp_get_protocol_mode();
// Returns IPP_UNKNOWN_MODE, or what ipp_set_protocol_active() does.
constexpr int IPP_UNKNOWN_MODE = -11;
int ipp_set_protocol_mode(ipp_protocol_mode mode);

// --- for other services on the same ports

// The printer's own address on the request's connection; for USB, its IPv4 address. Returns 0 or
// -1.
constexpr std::size_t ipp_address_text_size = 46;
int ipp_get_local_address(http_request_t request, char (&text)[ipp_address_text_size]);
