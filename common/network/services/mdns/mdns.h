// mdns.h: the mDNS responder, as other services see it.
#pragma once

// Has every service announced again, with its current values. Doesn't wait.
void mdns_force_reregistration();
