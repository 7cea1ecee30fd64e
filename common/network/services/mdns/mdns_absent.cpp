// Stands in until there is a responder.
#include "common/network/services/mdns/mdns.h"

void mdns_force_reregistration() {}
