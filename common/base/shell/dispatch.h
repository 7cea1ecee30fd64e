// dispatch.h: finds and calls the handler of a command line.
#pragma once

#include <string>
#include <vector>

#include "common/base/shell/context.h"

// Runs the command that the words begin with. Returns what its handler returned; on a usage error
// it has printed the usage line.
int cmd_dispatch(std::vector<std::string> &words, cmd_user user);
