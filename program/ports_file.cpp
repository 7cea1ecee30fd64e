/*
 * Gathers a line for each port in memory and writes them together, so ports_file_write() has to
 * come after the last ports_file_add().
 */
#include "program/ports_file.h"

#include <cstdio>

#include "program/text_file.h"

namespace {

std::string lines;

std::string path_in(const std::string &state_folder)
{
    return state_folder + "/ports";
}

}  // namespace

void ports_file_remove(const std::string &state_folder)
{
    // Without a file this fails, which doesn't matter.
    std::remove(path_in(state_folder).c_str());
}

void ports_file_add(const std::string &name, std::uint16_t port)
{
    lines += name + " " + std::to_string(port) + "\n";
}

void ports_file_write(const std::string &state_folder)
{
    std::string path = path_in(state_folder);
    if (!text_file_write(path, lines))
        std::perror(("printer: can't write " + path).c_str());
}
