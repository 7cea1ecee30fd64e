// smech_cmd.h: the debug command "smech", which moves the scanner's parts by hand.
#pragma once

void smech_register_commands();
