// netlink_portal.h: while a guest of the printer's own network sets the printer up, every name that
// it looks up can lead to the printer. So whatever it opens in a browser, it gets the web site.
//
// It is off until net_link_config_set_portal_enabled() (net_link.h) switches it on.
#pragma once

#include "common/base/bytes/byte_reader.h"

void netlink_portal_init();

// For the link, with each received frame. Returns false when the frame was a DNS query that the
// portal answers. The stack must not see it then.
bool netlink_portal_check_frame(unsigned if_index, byte_span frame);
