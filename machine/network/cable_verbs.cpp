#include "machine/network/cable_verbs.h"

#include "machine/network/cable.h"
#include "machine/operator/operator.h"

namespace machine {

void add_cable_verbs(printer_operator &person, cable &ethernet)
{
    person.add(plain_verb("unplug", "pull the network cable", [&] { ethernet.unplug(); }));
    person.add(plain_verb("plug", "plug it in again", [&] { ethernet.plug(); }));
}

}  // namespace machine
