// cth_commands.h: what a host's program may set, ask and steer.
#pragma once

#include "common/base/bytes/byte_reader.h"

// `parameters` are the command's and what follows it. False: unknown, or a value out of range; then
// nothing has changed. cth_start_job and cth_get_config aren't for here.
bool parse_cth_message(byte_reader parameters);
