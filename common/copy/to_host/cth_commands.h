// cth_commands.h: what a host's program may set, ask and steer.
#pragma once

#include "common/base/bytes/byte_reader.h"

// Carries out the cth_command that `parameters` begin with. False: the command is unknown, a value
// is out of range, or an ID copy can't start. Doesn't know cth_start_job and cth_get_config, which
// write more than a status.
bool parse_cth_message(byte_reader parameters);
