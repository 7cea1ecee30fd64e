// cable_verbs.h: what the operator can do to the network cable.
#pragma once

namespace machine {

class cable;
class printer_operator;

void add_cable_verbs(printer_operator &person, cable &ethernet);

}  // namespace machine
