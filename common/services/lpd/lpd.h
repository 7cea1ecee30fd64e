// lpd.h: the line printer daemon protocol (RFC 1179), on TCP port 515.
//
// Any queue name is accepted. Nothing is spooled: a data file prints while it arrives. So the
// copies that a control file asks for count only when it comes before its data file.
#pragma once

#include <cstdint>

constexpr std::uint16_t net_lpd_port = 515;

// The codes with which a client's lines begin.
enum lpd_command : char {
    lpd_receive_job = 2,
    lpd_short_queue_state = 3,
    lpd_long_queue_state = 4,
};
enum lpd_subcommand : char {
    lpd_abort_job = 1,
    lpd_control_file = 2,
    lpd_data_file = 3,
};

void net_lpd_init();
