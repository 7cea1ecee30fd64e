// ping.h: what the stack's clock does for the ping sessions.
#pragma once

namespace tcpip {

void send_due_pings();

}  // namespace tcpip
