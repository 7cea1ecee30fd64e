// smtp_settings.h: the stored account from which the printer sends e-mails, and who gets its
// alerts.
//
// They are changed through the OIDs OID_NETWORK_SMTP_* and OID_NETWORK_CLIENT_ADDRESS*_ENABLE. The
// password can be set, but not read there.
#pragma once

#include <cstdint>

constexpr int net_smtp_alert_addresses = 4;

// The record is stored as it is. Texts end with a NUL.
#pragma pack(push, 1)
struct net_smtp_vars {
    char server[64];  // a name or a dotted address
    std::uint16_t port = 25;
    char username[64];  // also the sender's address
    char password[64];
    char alert_address[net_smtp_alert_addresses][64];
    // Each 0 or 1: who gets alerts, and about what.
    std::uint8_t alert_address_enabled[net_smtp_alert_addresses];
    std::uint8_t alert_paper_empty;
    std::uint8_t alert_toner_low;
    std::uint8_t alert_toner_end;
    std::uint8_t alert_paper_jam;
};
#pragma pack(pop)
static_assert(sizeof(net_smtp_vars) == 458);

net_smtp_vars net_smtp_get_vars();

// Loads the record, and registers the OIDs.
void net_smtp_vars_init();
