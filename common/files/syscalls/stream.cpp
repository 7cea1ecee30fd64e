// stream.cpp: streams of the C library over the printer's files.
#include <string_view>

#include "common/files/syscalls/gloss.h"

namespace {

int descriptor_of(void *cookie)
{
    return static_cast<int>(reinterpret_cast<std::intptr_t>(cookie));
}

ssize_t read_stream(void *cookie, char *buffer, std::size_t length)
{
    return gloss_read(descriptor_of(cookie), buffer, static_cast<std::uint32_t>(length));
}

// The library expects 0 for a failure.
ssize_t write_stream(void *cookie, const char *data, std::size_t length)
{
    int count = gloss_write(descriptor_of(cookie), data, static_cast<std::uint32_t>(length));
    return count < 0 ? 0 : count;
}

int seek_stream(void *cookie, off64_t *position, int whence)
{
    std::int32_t result =
        gloss_lseek(descriptor_of(cookie), static_cast<std::int32_t>(*position), whence);
    // The library's position is changed only after a successful seek.
    if (result < 0)
        return -1;
    *position = result;
    return 0;
}

int close_stream(void *cookie)
{
    return gloss_close(descriptor_of(cookie));
}

// Returns -1 for a mode that isn't one.
int flags_for(std::string_view mode)
{
    // The first letter alone picks the base mode; a "b" after it is ignored.
    int flags = mode.starts_with('r')   ? gloss_read_only
                : mode.starts_with('w') ? gloss_write_only | gloss_create | gloss_truncate
                : mode.starts_with('a') ? gloss_write_only | gloss_create | gloss_append
                                        : -1;
    // A "+" swaps write-only for read-write and keeps the other flags, so "w+" still creates and
    // truncates while "r+" does neither. The sign is tested first because -1 is an error value,
    // not a set of flags.
    if (flags >= 0 && mode.find('+') != std::string_view::npos)
        flags = (flags & ~gloss_write_only) | gloss_read_write;
    if (flags >= 0 && mode.find('x') != std::string_view::npos)
        flags |= gloss_exclusive;
    return flags;
}

}  // namespace

std::FILE *gloss_fopen(const char *path, const char *mode)
{
    int flags = flags_for(mode);
    int descriptor = flags < 0 ? -1 : gloss_open(path, flags);
    if (descriptor < 0)
        return nullptr;
    // The pointer holds the descriptor number itself and is never dereferenced, so there is
    // nothing to allocate or free. Descriptor 0 becomes a null cookie.
    auto *cookie = reinterpret_cast<void *>(static_cast<std::intptr_t>(descriptor));
    std::FILE *stream =
        fopencookie(cookie, mode, {read_stream, write_stream, seek_stream, close_stream});
    // Without a stream nothing would ever call close_stream, so the descriptor has to be closed
    // here.
    if (!stream)
        gloss_close(descriptor);
    return stream;
}
