// kept_files.h: descriptors that stay open while a firmware reset starts the program again. So
// nobody else gets the printer's ports or its folder meanwhile, and clients wait in the queues of
// its sockets.
#pragma once

#include <functional>
#include <string>
#include <vector>

// Returns the descriptors that had this name before the reset. At power-on, `open` opens them. If
// it returns a -1 among them, none is kept.
std::vector<int> kept_files(const std::string &name, const std::function<std::vector<int>()> &open);
int kept_file(const std::string &name, const std::function<int()> &open);

// Has the program that starts next keep them. All others but its input and output are closed then.
void kept_files_prepare_restart();
