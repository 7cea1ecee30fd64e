// wifi_wizard.h: how a user joins the printer's own network: its name and passphrase, and a QR code
// that leads a phone to the maker's set-up site.
//
// The site gets the printer's identity and the network's login in the address's query:
//     PD  product       FW  firmware version     SN  serial number
//     SSID  the network's name    PW  its passphrase in base64, or nothing when it is open
// The values stand there as they are, without percent-encoding.
#pragma once

#include <string>

// The prebuilt body of the page.
constexpr const char *ipage_wizard_path(bool is_chinese)
{
    return is_chinese ? "/data/intpage/wifi_wizard_ch.prn" : "/data/intpage/wifi_wizard_en.prn";
}

// Baselines of the network's name and passphrase. The prebuilt body has their labels there.
constexpr int ipage_hotspot_name_y = 1648, ipage_hotspot_passphrase_y = 1787;

std::string ipage_hotspot_name();

// A passphrase of more than 32 characters goes on in the second line.
struct ipage_passphrase_lines {
    std::string first, second;
};
// Empty when the network is open.
ipage_passphrase_lines ipage_hotspot_passphrase();

// What the QR code says. Empty when the network is secured, but has no passphrase.
std::string ipage_wifi_setup_text();

// Loads the stored names of the set-up sites, and registers the command that changes them.
void ipage_wifi_wizard_init();
