// netlink_portal.h: while a guest of the printer's own network sets the printer up, every name that
// it looks up can lead to the printer. So whatever it opens in a browser, it gets the web site.
//
// It is off until net_link_config_set_portal_enabled() (net_link.h) switches it on.
#pragma once

#include "common/base/bytes/byte_reader.h"

// Starts the thread that sends the answers.
void netlink_portal_init();

// A link calls this with each received frame, and the index of its interface. Returns false when
// the frame was a DNS query: the portal has taken it, and answers if it can, so the stack must not
// see it.
bool netlink_portal_check_frame(unsigned if_index, byte_span frame);
