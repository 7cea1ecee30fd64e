// dispatch.h: finds and calls the handler of a command line.
#pragma once

#include <string>
#include <vector>

#include "common/base/shell/context.h"

// Runs the command that the words, at least one, begin with. They are the handler's to change.
// Returns what the handler returned, or CMD_ERROR for a command that is unknown or that the user
// may not run. On CMD_USAGE_ERROR, also for a group alone, the usage line has been printed.
int cmd_dispatch(std::vector<std::string> &words, cmd_user user);
