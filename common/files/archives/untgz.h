// untgz.h: lists and unpacks tar archives.
#pragma once

#include <string>

class gz_file;

enum class untgz_mode { extract, list };

// Walks the archive and prints what it finds or does, for a command of the shell. Extraction writes
// below the target directory only; listing ignores it. A damaged archive ends the walk with a
// message, and what was extracted before stays.
void untgz(gz_file &archive, untgz_mode mode, const std::string &target);
