/*
 * Writes a draft beside the target, and renames it into place only once closing it has succeeded.
 */
#include "program/text_file.h"

#include <cstdio>

bool text_file_write(const std::string &path, const std::string &text)
{
    std::string draft = path + ".new";
    std::remove(draft.c_str());
    // "x" refuses a name that exists, even a link.
    std::FILE *file = std::fopen(draft.c_str(), "wxe");
    bool is_written = file && std::fputs(text.c_str(), file) >= 0;
    if (file && std::fclose(file) != 0)
        is_written = false;
    return is_written && std::rename(draft.c_str(), path.c_str()) == 0;
}
