// source_name.h: sources are reported by their name alone.
#pragma once

#include <cstring>

inline const char *PMsourceName(const char *path)
{
    const char *slash = std::strrchr(path, '/');
    return slash ? slash + 1 : path;
}
