// text_file.h: small files in the state folder, for scripts and other programs.
#pragma once

#include <string>

// The file appears whole, in place of an older one. A link that somebody else put there isn't
// followed. Returns false, with errno, on failure.
bool text_file_write(const std::string &path, const std::string &text);
