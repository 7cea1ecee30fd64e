// lpd.h: the line printer daemon protocol (RFC 1179), on TCP port 515.
//
// Any queue name is accepted. Nothing is spooled: a data file prints while it arrives. So the
// copies that a control file asks for count only when it comes before its data file.
#pragma once

#include <cstdint>

constexpr std::uint16_t net_lpd_port = 515;

void net_lpd_init();
