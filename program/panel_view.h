// panel_view.h: `./printer --panel`: shows, in this terminal, the panel of a printer that runs
// already, and presses its keys. It works through the socket of `--do`, beside scripts and over
// ssh.
#pragma once

#include <string>

// Returns the exit status when the user leaves, or the printer has gone.
int panel_view_run(const std::string &state_folder);
