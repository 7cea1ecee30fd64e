// sane_folder.h: the folder "sane" in the state folder. Programs that scan with SANE, such as
// scanimage, find the printer with it behind its forwarded ports, where discovery doesn't reach.
#pragma once

#include <string>

// Takes URLs without a path. Returns the folder's whole path, for SANE_CONFIG_DIR.
std::string sane_folder_write(const std::string &state_folder, const std::string &web,
                              const std::string &wsd);
