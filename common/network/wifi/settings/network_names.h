// network_names.h: Chinese names of networks, which users write in UTF-8 and many access points
// have in GBK. A name that can't be converted comes back as it is.
#pragma once

#include <string>

// The name in UTF-8, to be shown.
std::string wifi_ssid_convert_charset(std::string ssid);
// The name as the other of these two character sets spells it.
std::string wifi_ssid_convert_for_match(std::string ssid);
